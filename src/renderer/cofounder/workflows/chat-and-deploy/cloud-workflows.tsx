/** The workflows in the cloud that aren't the one in the editor: another machine may have deployed them. */

import { useState } from 'react';
import { type Workflow, workflowRoutes } from '#common/api/workflows.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { useWorkflowStore } from '../store.ts';

export function useOtherWorkflows() {
  const openId = useWorkflowStore(({ deploy }) => deploy.workflowId);
  // Whoever opens the dialog wants the newest.
  const query = useApiQuery(workflowRoutes.listWorkflows, { limit: 200 }, { staleTime: 0 });
  const others = query.data?.workflows.filter(({ id }) => id !== openId) ?? [];
  return { query, others };
}

const STATUS_WORDS = { draft: 'Draft', deployed: 'Deployed', paused: 'Paused' } as const;

export function CloudWorkflows({ onOpened }: { onOpened: () => void }) {
  const { query, others } = useOtherWorkflows();
  const [asked, setAsked] = useState<Workflow | null>(null);
  const change = useApiChange(workflowRoutes.upsertWorkflow, workflowRoutes.listWorkflows);
  const open = (workflow: Workflow) => {
    useWorkflowStore.getState().open(workflow);
    onOpened();
  };
  if (others.length === 0) return <LoadFailure query={query} what="your other workflows" />;
  return (
    <section aria-label="Other workflows" className="grid gap-1.5">
      <h3 className="ui-label">Also in the cloud</h3>
      <ul className="max-h-40 divide-y divide-border overflow-auto rounded-control border border-border">
        {others.map((workflow) => (
          <li key={workflow.id} className="flex items-center gap-2 px-3 py-1.5">
            <span className="grid min-w-0 flex-1">
              <span title={workflow.name} className="truncate">
                {workflow.name}
              </span>
              <span className="text-label text-muted">{STATUS_WORDS[workflow.status]}</span>
            </span>
            {workflow.status === 'deployed' && (
              <Button
                variant="ghost"
                size="sm"
                disabled={change.isPending}
                onClick={() => change.mutate({ ...workflow, status: 'paused' })}
              >
                Pause
              </Button>
            )}
            <Button variant="outline" size="sm" onClick={() => setAsked(workflow)}>
              Open
            </Button>
          </li>
        ))}
      </ul>
      <Failure error={change.error} />
      <ConfirmDialog
        isOpen={asked !== null}
        onClose={() => setAsked(null)}
        title={`Open "${asked?.name}" in the editor?`}
        description="It takes the place of the workflow that is there. What you haven't saved or deployed of that one is gone."
        confirmLabel="Open"
        run={() => asked && open(asked)}
      />
    </section>
  );
}
