/** What the owner said they would do. */

import type { FormEvent } from 'react';
import type { Commitment } from '#common/api/ledger.ts';
import { useSession } from '#renderer/data/session.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { getUserAppLabel, type UserApp, useLiveApps } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextField } from '#renderer/ui/field.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import {
  useCancelCommitment,
  useCreateCommitment,
  useOpenCommitments,
  useUpdateCommitment,
} from '../data/ledger.ts';
import { formatDue, isOverdue } from '../due-day.ts';
import { AppChoice } from './app-choice.tsx';

export function CommitmentsTab() {
  const { userId } = useSession();
  const apps = useLiveApps(userId).data ?? [];
  const commitments = useOpenCommitments();
  return (
    <div className="grid gap-4">
      <p className="text-muted">
        The things <em className="text-foreground">you</em> said you'd do. Your co-founder captures
        these from chat automatically and follows up in your briefings — especially when one goes
        overdue. You can also add or resolve them here.
      </p>
      <AddCommitment apps={apps} />
      <QueryView
        query={commitments}
        loading={<Placeholders />}
        failure="Couldn't load commitments"
        dense
        isEmpty={(reply) => reply.commitments.length === 0}
        empty={
          <EmptyState
            tone="dashed"
            dense
            title="No open commitments"
            description="Tell your co-founder something like “I'll ship the paywall test this week” in chat and it'll remember."
          />
        }
      >
        {(reply) => (
          <ul className="grid gap-2">
            {reply.commitments.map((commitment) => (
              <CommitmentCard
                key={commitment.id}
                commitment={commitment}
                app={apps.find(({ app_id }) => String(app_id) === commitment.appId)}
              />
            ))}
          </ul>
        )}
      </QueryView>
    </div>
  );
}

const Placeholders = () => (
  <div className="grid gap-2">
    <Skeleton className="h-14 rounded-panel" />
    <Skeleton className="h-14 rounded-panel" />
  </div>
);

function AddCommitment({ apps }: { apps: readonly UserApp[] }) {
  const [body, setBody] = useUnsaved('commitment', '');
  const [appId, setAppId] = useUnsaved<string | null>('commitment app', null);
  const [dueAt, setDueAt] = useUnsaved('commitment deadline', '');
  const { mutateAsync, isPending, error } = useCreateCommitment();
  const isValid = body.trim() !== '';

  function add(event: FormEvent) {
    event.preventDefault();
    if (!isValid || isPending) return;
    const clear = () => {
      setBody('');
      setAppId(null);
      setDueAt('');
    };
    // Also when the page was left meanwhile, or it would be offered to be added again.
    mutateAsync({ body: body.trim(), appId, dueAt: dueAt || null }).then(clear, () => undefined);
  }

  return (
    <Panel className="bg-card">
      <form onSubmit={add} className="grid gap-3">
        <Input
          aria-label="What you will do"
          placeholder="e.g. Ship the paywall A/B test"
          value={body}
          onChange={(event) => setBody(event.target.value)}
        />
        <div className="flex flex-wrap items-end gap-3">
          <Field label="App">
            {(described) => (
              <AppChoice
                {...described}
                apps={apps}
                value={appId}
                onChange={setAppId}
                none={['General (all apps)', 'General']}
              />
            )}
          </Field>
          <TextField
            label="Deadline (optional)"
            type="date"
            className="w-40"
            value={dueAt}
            onChange={setDueAt}
          />
          <Button type="submit" disabled={!isValid} isBusy={isPending} className="ml-auto">
            Add
          </Button>
        </div>
        <Failure error={error} />
      </form>
    </Panel>
  );
}

type CommitmentCardProps = { commitment: Commitment; app: UserApp | undefined };

function CommitmentCard({ commitment, app }: CommitmentCardProps) {
  const { id, body, dueAt, source } = commitment;
  const update = useUpdateCommitment();
  const remove = useCancelCommitment();
  const isBusy = update.isPending || remove.isPending;
  return (
    <li>
      <Panel padding="sm" className="flex items-center gap-3 bg-card">
        <div className="grid min-w-0 flex-1 gap-1">
          <p className="wrap-anywhere">{body}</p>
          <p className="flex flex-wrap items-center gap-2">
            <Badge variant="muted" size="sm">
              {app ? getUserAppLabel(app) : 'General'}
            </Badge>
            {dueAt && (
              <Badge variant={isOverdue(dueAt) ? 'destructive' : 'muted'} size="sm">
                {formatDue(dueAt)}
              </Badge>
            )}
            {source === 'chat' && <span className="text-label text-muted">from chat</span>}
          </p>
          <Failure error={update.error} />
        </div>
        <Button
          variant="soft"
          size="sm"
          disabled={isBusy}
          isBusy={update.isPending}
          onClick={() => update.mutate({ id, status: 'done' })}
        >
          Done
        </Button>
        <ConfirmDialog
          title="Cancel this commitment?"
          description="Your co-founder stops asking about it."
          confirmLabel="Cancel it"
          cancelLabel="Keep it"
          run={() => remove.mutateAsync({ id })}
          trigger={
            <Button variant="ghost" size="sm" disabled={isBusy}>
              Cancel
            </Button>
          }
        />
      </Panel>
    </li>
  );
}
