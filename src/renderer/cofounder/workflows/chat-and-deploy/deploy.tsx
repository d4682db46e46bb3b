/** Hands the workflow to the cloud, which runs it by the clock or when something is noticed. */

import { useQueryClient } from '@tanstack/react-query';
import { Rocket } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { type WorkflowRun, type WorkflowStatus, workflowRoutes } from '#common/api/workflows.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Button, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { FeedbackBanner, getErrorMessage } from '#renderer/ui/states.tsx';
import { useCofounderRuntime } from '../../settings/runtime.ts';
import { formatOutputJson } from '../side-panel/output-text.ts';
import { useWorkflowStore } from '../store.ts';
import { CloudWorkflows, useOtherWorkflows } from './cloud-workflows.tsx';

const CRON_PRESETS = [
  { label: 'Every morning (08:00)', value: '0 8 * * *' },
  { label: 'Every evening (18:00)', value: '0 18 * * *' },
  { label: 'Twice daily', value: '0 8,18 * * *' },
  { label: 'Weekdays 09:00', value: '0 9 * * 1-5' },
] as const;

const WORKFLOW_SIGNAL_OPTIONS = [
  { label: 'Anomaly', value: 'anomaly' },
  { label: 'Forecast breach', value: 'forecast_breach' },
  { label: 'Hypothesis due', value: 'hypothesis_due' },
  { label: 'Goal off-track', value: 'goal_offtrack' },
  { label: 'Knowledge drift', value: 'knowledge_drift' },
  { label: 'Mission update', value: 'mission_update' },
  { label: 'Churn spike', value: 'churn_spike' },
  { label: 'Runway low', value: 'runway_low' },
  { label: 'Manual', value: 'manual' },
] as const;

const RUN_LOOK_MS = 60_000;

export function WorkflowDeployButton() {
  const isDeployed = useWorkflowStore(({ deploy }) => deploy.status === 'deployed');
  const hasFailed = useLatestRun().data?.run?.status === 'failed';
  const { others } = useOtherWorkflows();
  const running = others.filter(({ status }) => status === 'deployed').length;
  const [isOpen, setOpen] = useState(false);
  const deployed = hasFailed ? 'Last run failed' : 'Deployed';
  // Those of another machine can be stopped here as well.
  const waiting = running > 0 ? `Deploy (${running} running)` : 'Deploy';
  const look = hasFailed ? 'text-destructive' : 'text-success';
  return (
    <>
      <Button
        variant="ghost"
        size="sm"
        className={isDeployed ? look : 'text-muted'}
        onClick={() => setOpen(true)}
      >
        {isDeployed ? deployed : waiting}
      </Button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        {isOpen && <DeployDialog onDone={() => setOpen(false)} />}
      </Dialog>
    </>
  );
}

/** In the cloud, of the workflow as it was deployed. */
function useLatestRun() {
  const workflowId = useWorkflowStore(({ deploy }) => deploy.workflowId);
  return useApiQuery(workflowRoutes.getLatestWorkflowRun, workflowId ? { workflowId } : null, {
    refetchInterval: RUN_LOOK_MS,
    // Whoever opens the dialog wants the newest.
    staleTime: 0,
  });
}

function useSave(onDone: () => void) {
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const queryClient = useQueryClient();
  const save = async (status: WorkflowStatus) => {
    const { name, nodes, edges, deploy, setDeploy } = useWorkflowStore.getState();
    const { workflowId, appId, ...settings } = deploy;
    setFailure(null);
    setSaving(true);
    try {
      const wanted = { ...settings, name, appId: appId.trim(), status, graph: { nodes, edges } };
      const upsert = (id: string) => {
        // Before there is an answer, which may be lost: another try is for the same workflow.
        setDeploy({ workflowId: id });
        return callApi(workflowRoutes.upsertWorkflow, { ...wanted, id });
      };
      await upsert(workflowId ?? crypto.randomUUID()).catch((error) => {
        // It belongs to the account that was signed in here before.
        if (!workflowId || !isMissing(error)) throw error;
        return upsert(crypto.randomUUID());
      });
      setDeploy({ status });
      void reload(queryClient, workflowRoutes);
      onDone();
    } catch (error) {
      setFailure(getErrorMessage(error) ?? 'Deploy failed');
    } finally {
      setSaving(false);
    }
  };
  return { isSaving, failure, save };
}

const isMissing = (error: unknown) => isRefusal(error, 'NOT_FOUND');

/** What is changed here stays, also without saving it to the cloud. */
function DeployDialog({ onDone }: { onDone: () => void }) {
  const deploy = useWorkflowStore((state) => state.deploy);
  const name = useWorkflowStore((state) => state.name);
  const { setDeploy, setName } = useWorkflowStore.getState();
  const { isSaving, failure, save } = useSave(onDone);
  const runsHere = useCofounderRuntime().data?.mode === 'local' || hostedService().isLocal;
  const isDeployed = deploy.status === 'deployed';
  const isDisabled = isSaving || runsHere;
  return (
    <DialogContent>
      <DialogHeader>
        <DialogTitle className="flex items-center gap-2">
          <Rocket aria-hidden className="size-4 text-muted" />
          Deploy playbook
        </DialogTitle>
        <DialogDescription>
          Production runs use schedule and/or co-founder signals. Manual Run still works locally.
        </DialogDescription>
      </DialogHeader>
      <div className="grid gap-3">
        {runsHere && (
          <FeedbackBanner tone="warning">
            Production runs need the cloud co-founder, and yours runs on this computer. Use Run to
            start the playbook yourself.
          </FeedbackBanner>
        )}
        {!runsHere && <CloudWorkflows onOpened={onDone} />}
        <LatestRun />
        <TextField label="Name" value={name} onChange={setName} />
        <TextField
          label="App Store ID"
          hint="Required for signal triggers and mission proposals."
          placeholder="1234567890"
          value={deploy.appId}
          onChange={(text) => setDeploy({ appId: text })}
        />
        <Choices
          label="Schedule"
          options={CRON_PRESETS}
          chosen={deploy.scheduleCrons}
          onChange={(scheduleCrons) => setDeploy({ scheduleCrons })}
        />
        <Choices
          label="Run on signals"
          options={WORKFLOW_SIGNAL_OPTIONS}
          chosen={deploy.triggerSignalKinds}
          onChange={(triggerSignalKinds) => setDeploy({ triggerSignalKinds })}
        />
        <SwitchRow
          label="Emit workflow_update signal"
          note="After each production run"
          checked={deploy.emitSignalOnComplete}
          onChange={(emitSignalOnComplete) => setDeploy({ emitSignalOnComplete })}
        />
        <SwitchRow
          label="Propose ASO mission on success"
          note="Creates a mission for founder approval"
          checked={deploy.proposeMissionOnSuccess}
          onChange={(proposeMissionOnSuccess) => setDeploy({ proposeMissionOnSuccess })}
        />
        <Failure error={failure} />
      </div>
      <DialogFooter className="justify-between">
        <Button
          variant="outline"
          disabled={isDisabled}
          onClick={() => save(isDeployed ? 'paused' : 'draft')}
        >
          {isDeployed ? 'Pause' : 'Save draft'}
        </Button>
        <Button disabled={isDisabled} isBusy={isSaving} onClick={() => save('deployed')}>
          {isSaving ? 'Saving…' : 'Deploy'}
        </Button>
      </DialogFooter>
    </DialogContent>
  );
}

/** Nothing for one that never ran. */
function LatestRun() {
  const { data, error } = useLatestRun();
  const run = data?.run;
  if (!run) return isMissing(error) ? null : <Failure error={error} />;
  const { status, startedAt, output } = run;
  return (
    <section aria-label="Last run" className="grid gap-1.5">
      <p className="text-muted">
        Last run: {RUN_WORDS[status]}, {formatRelativeTime(startedAt)}
      </p>
      <Failure error={run.error} />
      {output !== null && (
        <pre className="max-h-40 overflow-auto rounded-control border border-border p-2.5 font-mono text-caption whitespace-pre-wrap">
          {typeof output === 'string' ? output : formatOutputJson(output)}
        </pre>
      )}
    </section>
  );
}

const RUN_WORDS: Readonly<Record<WorkflowRun['status'], string>> = {
  running: 'under way',
  completed: 'completed',
  failed: 'failed',
};

type ChoicesProps = {
  label: string;
  options: readonly { label: string; value: string }[];
  chosen: readonly string[];
  onChange: (chosen: string[]) => void;
};

/** Any number of them, in the order in which they were switched on. */
function Choices({ label, options, chosen, onChange }: ChoicesProps) {
  return (
    <fieldset>
      <legend className="ui-label mb-1.5">{label}</legend>
      <div className="flex flex-wrap gap-1.5">
        {options.map(({ label: name, value }) => {
          const isOn = chosen.includes(value);
          return (
            <Button
              key={value}
              variant={isOn ? 'soft' : 'outline'}
              size="xs"
              aria-pressed={isOn}
              className={isOn ? undefined : 'text-muted'}
              onClick={() =>
                onChange(isOn ? chosen.filter((one) => one !== value) : [...chosen, value])
              }
            >
              {name}
            </Button>
          );
        })}
      </div>
    </fieldset>
  );
}

type SwitchRowProps = {
  label: ReactNode;
  note: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
};

const SwitchRow = ({ label, note, checked, onChange }: SwitchRowProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the switch is one.
  <label className="flex items-center justify-between gap-4">
    <span className="grid">
      {label}
      <span className="text-label text-muted">{note}</span>
    </span>
    <Switch checked={checked} onCheckedChange={onChange} />
  </label>
);
