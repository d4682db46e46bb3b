import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import type { RevenueCatKeySummary } from '#bridge/connections.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { RevenueCat } from '#renderer/ui/brand-marks.tsx';
import { Button, Input, Label } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { OpenPage } from './connections/service-page.tsx';

const KEYS = ['revenuecat-keys'];

const REVENUECAT = { name: 'RevenueCat', address: 'https://app.revenuecat.com' };

type Change = { add: string } | { remove: string };

/** RevenueCat hands out one key a project, so several are kept. */
export function RevenueCatKeysSection({ onSaved }: { onSaved: () => Promise<void> }) {
  const inputId = useId();
  const queryClient = useQueryClient();
  const [typed, setTyped] = useState('');
  const query = useQuery({
    queryKey: KEYS,
    queryFn: () => desktop().listRevenueCatKeys(),
    // A sync finds the projects of each key.
    staleTime: 0,
  });
  const keys = query.data;
  const change = useMutation({
    mutationFn: (asked: Change) =>
      'add' in asked
        ? desktop().addRevenueCatKey(asked.add)
        : desktop().removeRevenueCatKey(asked.remove),
    onSuccess: (answer, asked) => {
      queryClient.setQueryData(KEYS, answer.keys);
      if ('add' in asked) setTyped('');
      return onSaved();
    },
  });
  const running = change.isPending ? change.variables : null;
  const isAdding = running !== null && 'add' in running;
  const key = typed.trim();
  return (
    <div className="grid gap-4">
      <p className="text-muted">
        RevenueCat secret keys are per project. In RevenueCat, open each project's{' '}
        <strong className="text-foreground">Project settings → API keys</strong> and create a{' '}
        <strong className="text-foreground">v2 secret key</strong> (sk_…). Add one key per project;
        Sync pulls every project into the local cache. <OpenPage page={REVENUECAT} />
      </p>
      <QueryView
        query={query}
        loading={<LoadingState size="sm" label="Loading saved keys…" />}
        failure="Your saved keys did not load"
        dense
        isEmpty={({ length }) => length === 0}
        empty={
          <EmptyState
            tone="dashed"
            dense
            title="No RevenueCat keys yet"
            description="Paste a secret key below."
          />
        }
      >
        {(saved) => (
          <ul className="divide-y divide-border rounded-control border border-border">
            {saved.map((one) => (
              <KeyRow
                key={one.keyId}
                summary={one}
                isBusy={running !== null}
                onRemove={() => change.mutateAsync({ remove: one.keyId })}
              />
            ))}
          </ul>
        )}
      </QueryView>
      <form
        className="grid gap-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          if (key && !running) change.mutate({ add: key });
        }}
      >
        <Label htmlFor={inputId}>
          {keys?.length ? "Add another project's secret key" : 'RevenueCat secret key'}
        </Label>
        <div className="flex gap-2">
          <Input
            id={inputId}
            type="password"
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            placeholder="sk_…"
            autoComplete="off"
            spellCheck={false}
            className="font-mono"
          />
          <Button type="submit" disabled={!key || running !== null} isBusy={isAdding}>
            Add key
          </Button>
        </div>
        <p className="text-label text-muted">
          Kept on {THIS_MACHINE}. The key is checked with RevenueCat before saving.
        </p>
      </form>
      <Feedback asked={change.variables} error={change.error} isDone={change.isSuccess} />
    </div>
  );
}

type KeyRowProps = {
  summary: RevenueCatKeySummary;
  isBusy: boolean;
  onRemove: () => Promise<unknown>;
};

function KeyRow({ summary, isBusy, onRemove }: KeyRowProps) {
  const { projects, preview, primary, error } = summary;
  const icon = projects[0]?.iconUrl;
  const names = projects.map(({ projectName }) => projectName).join(', ');
  return (
    <li className="flex items-center gap-3 px-3 py-2">
      {icon ? (
        <img src={icon} alt="" className="size-7 shrink-0 rounded-control object-cover" />
      ) : (
        <RevenueCat className="size-7 shrink-0" />
      )}
      <div className="min-w-0 flex-1">
        <p title={names} className="truncate font-medium">
          {names || 'Project not synced yet'}
        </p>
        <p className="text-label text-muted">
          <span className="font-mono">{preview}</span>
          {primary && ' · first key'}
        </p>
        {error && (
          <p title={error} className="truncate text-label text-destructive">
            {error}
          </p>
        )}
      </div>
      <ConfirmDialog
        title={names ? `Remove the key of ${names}?` : 'Remove this key?'}
        description="The figures of its project leave with the next sync."
        confirmLabel="Remove key"
        run={onRemove}
        trigger={
          <Button variant="ghost" size="icon-sm" aria-label="Remove key" disabled={isBusy}>
            <Trash2 aria-hidden />
          </Button>
        }
      />
    </li>
  );
}

type FeedbackProps = { asked: Change | undefined; error: Error | null; isDone: boolean };

function Feedback({ asked, error, isDone }: FeedbackProps) {
  if (!asked || (!error && !isDone)) return null;
  const isAdded = 'add' in asked;
  if (error) {
    const fallback = isAdded ? 'Could not save the key' : 'Could not remove the key';
    return <Failure error={error} otherwise={fallback} />;
  }
  return (
    <FeedbackBanner tone="success">
      {isAdded
        ? 'Key saved. Run Sync to pull its project.'
        : 'Key removed. Its project leaves the cache on the next Sync.'}
    </FeedbackBanner>
  );
}
