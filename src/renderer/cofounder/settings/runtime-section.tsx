import { CircleAlert, CircleCheck, Cloud, CloudOff } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { CofounderRuntimeStatus, CofounderRuntimeUpdate } from '#bridge/cofounder.ts';
import { capitalized } from '#common/capitalized.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { RadioGrid, SettingsGroup, SettingsRow } from '#renderer/ui/settings-page.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { usePreferences } from '../data/preferences.ts';
import { useIsModelKeyMissing } from './add-model-key.tsx';
import { LocalModelRow } from './model-row.tsx';
import { PauseCloud } from './pause-cloud.tsx';
import {
  useCofounderRuntime,
  useImportLocalCofounderData,
  useUpdateCofounderRuntime,
} from './runtime.ts';
import { scheduleLine } from './schedule-line.ts';

/** Without a hosted service the account service of this machine answers, and syncs don't fill that. */
const hasCloud = () => !hostedService().isLocal;

const modes = () =>
  [
    {
      value: 'cloud',
      title: 'Orvanta cloud',
      blurb: hasCloud()
        ? "Works on Orvanta's servers, day and night."
        : 'Not connected here: it would answer without your synced figures.',
    },
    {
      value: 'local',
      title: capitalized(THIS_MACHINE),
      blurb: 'Works here, on its own database, while Orvanta is open.',
    },
  ] as const;

const STORAGES = [
  { value: 'embedded', title: 'Built in', blurb: `A database in a folder on ${THIS_MACHINE}.` },
  { value: 'postgres', title: 'Your own Postgres', blurb: 'A database server that you run.' },
] as const;

const SAVED = '•••••••• (saved)';

type CofounderRuntimeSectionProps = { onOpenModelSettings?: () => void };

/** On this machine or in the cloud, and what the co-founder on this machine needs. */
export function CofounderRuntimeSection({ onOpenModelSettings }: CofounderRuntimeSectionProps) {
  const runtime = useCofounderRuntime({ isWatched: true });
  const update = useUpdateCofounderRuntime();
  const isActive = usePreferences().data?.enabled;
  const [isAsking, setAsking] = useState(false);
  const choose = (mode: CofounderRuntimeStatus['mode']) => {
    if (mode === 'local' && hasCloud() && isActive) setAsking(true);
    else update.mutate({ mode });
  };
  return (
    <SettingsGroup
      title="Where it runs"
      description={`Switch any time. The cloud and ${THIS_MACHINE} keep separate histories; switching doesn't copy or delete either one.`}
    >
      <QueryView query={runtime} failure="Where it runs isn't known" dense>
        {(status) => (
          <>
            <RadioGrid
              options={modes()}
              value={status.mode}
              onChange={(mode) => mode !== status.mode && choose(mode)}
            />
            {isAsking && (
              <PauseCloud
                onClose={() => setAsking(false)}
                onSwitch={() => update.mutate({ mode: 'local' })}
              />
            )}
            {status.mode === 'local' && (
              <LocalSettings
                status={status}
                isUpdating={update.isPending}
                onUpdate={update.mutateAsync}
                onOpenModelSettings={onOpenModelSettings}
              />
            )}
            <StatusLine status={status} isUpdating={update.isPending} updateError={update.error} />
          </>
        )}
      </QueryView>
    </SettingsGroup>
  );
}

type LocalSettingsProps = CofounderRuntimeSectionProps & {
  status: CofounderRuntimeStatus;
  isUpdating: boolean;
  onUpdate: (update: CofounderRuntimeUpdate) => Promise<unknown>;
};

function LocalSettings({ status, isUpdating, onUpdate, onOpenModelSettings }: LocalSettingsProps) {
  const { storage, postgresConfigured, orvantaApiKeyConfigured } = status;
  /** A server needs its address before it can be chosen. */
  const [wantsPostgres, setWantsPostgres] = useState(false);
  const shownStorage = wantsPostgres ? 'postgres' : storage;

  function chooseStorage(chosen: typeof storage) {
    const needsAddress = chosen === 'postgres' && !postgresConfigured;
    setWantsPostgres(needsAddress);
    if (!needsAddress && chosen !== storage) onUpdate({ storage: chosen }).catch(shownBelow);
  }

  async function savePostgres(postgresUrl: string) {
    await onUpdate({ postgresUrl, ...(storage !== 'postgres' && { storage: 'postgres' }) });
    setWantsPostgres(false);
  }

  return (
    <>
      <SettingsRow label="Storage" stacked>
        <RadioGrid options={STORAGES} value={shownStorage} onChange={chooseStorage} />
      </SettingsRow>
      <LocalModelRow onChange={onOpenModelSettings} />
      {shownStorage === 'postgres' && (
        <SecretRow
          label="Postgres connection URL"
          hint={
            postgresConfigured
              ? 'Saved. Use a database just for Orvanta: the co-founder creates its tables there.'
              : `postgres://user:password@host:5432/orvanta — kept on ${THIS_MACHINE}, never sent to Orvanta.`
          }
          placeholder={postgresConfigured ? SAVED : 'postgres://…'}
          isBusy={isUpdating}
          onSave={savePostgres}
        />
      )}
      <SecretRow
        label="Orvanta API key (optional)"
        hint={
          orvantaApiKeyConfigured
            ? 'Saved. Market data (keywords, competitors, reviews) uses this key and its credits instead of your sign-in.'
            : 'Market data (keywords, competitors, reviews) works with your Orvanta sign-in. Add a key only to use your own metered API key instead, e.g. for heavier usage.'
        }
        placeholder={orvantaApiKeyConfigured ? SAVED : 'orv_…'}
        isBusy={isUpdating}
        onSave={(orvantaApiKey) => onUpdate({ orvantaApiKey })}
        onRemove={
          orvantaApiKeyConfigured
            ? () => void onUpdate({ orvantaApiKey: '' }).catch(shownBelow)
            : undefined
        }
      />
      <SyncedDataRow lastImport={status.lastImport} />
    </>
  );
}

/** The status line tells of every refused change. */
const shownBelow = () => undefined;

type SecretRowProps = {
  label: string;
  hint: string;
  placeholder: string;
  isBusy: boolean;
  onSave: (secret: string) => Promise<unknown>;
  onRemove?: () => void;
};

function SecretRow({ label, hint, placeholder, isBusy, onSave, onRemove }: SecretRowProps) {
  const [secret, setSecret] = useState('');
  const save = (event: FormEvent) => {
    event.preventDefault();
    onSave(secret).then(() => setSecret(''), shownBelow);
  };
  return (
    <SettingsRow label={label} hint={hint} stacked>
      <form onSubmit={save} className="flex gap-2">
        <Input
          type="password"
          autoComplete="off"
          aria-label={label}
          placeholder={placeholder}
          value={secret}
          onChange={(event) => setSecret(event.target.value)}
        />
        <Button type="submit" variant="outline" disabled={isBusy || !secret.trim()}>
          Save
        </Button>
        {onRemove && (
          <Button variant="destructive" disabled={isBusy} onClick={onRemove}>
            Remove
          </Button>
        )}
      </form>
    </SettingsRow>
  );
}

function SyncedDataRow({ lastImport }: Pick<CofounderRuntimeStatus, 'lastImport'>) {
  const { mutate, isPending, error } = useImportLocalCofounderData();
  const hint = lastImport
    ? `${formatNumber(lastImport.rows)} rows from ${lastImport.tables} tables, imported ${formatRelativeTime(lastImport.at)}.`
    : 'What you have synced is copied in when the co-founder starts.';
  return (
    <SettingsRow label="Your synced data" hint={error ? <Failure error={error} /> : hint}>
      <Button variant="outline" size="sm" isBusy={isPending} onClick={() => mutate()}>
        Import now
      </Button>
    </SettingsRow>
  );
}

type StatusLineProps = {
  status: CofounderRuntimeStatus;
  isUpdating: boolean;
  updateError: Error | null;
};

function StatusLine({ status, isUpdating, updateError }: StatusLineProps) {
  const isKeyMissing = useIsModelKeyMissing();
  const failure = getErrorMessage(updateError) ?? status.error;
  if (failure) return <Line icon={<CircleAlert className="text-destructive" />}>{failure}</Line>;
  if (isUpdating || status.starting) {
    return (
      <Line icon={<Spinner />}>
        {status.starting
          ? 'Starting the local co-founder… (first start sets up the database, ~15s)'
          : 'Switching…'}
      </Line>
    );
  }
  if (status.mode === 'cloud') {
    return hasCloud() ? (
      <Line icon={<Cloud className="text-muted" />}>Running in Orvanta cloud.</Line>
    ) : (
      <Line icon={<CloudOff className="text-warning" />}>
        No Orvanta cloud is connected, so it answers without your synced figures. Choose{' '}
        {THIS_MACHINE} to have them.
      </Line>
    );
  }
  return (
    <Line icon={<CircleCheck className="text-success" />}>
      {status.running
        ? [
            `Running on ${THIS_MACHINE}.`,
            status.scheduler && !isKeyMissing && scheduleLine(status.scheduler),
          ]
            .filter(Boolean)
            .join(' ')
        : 'Starts with Orvanta when you are signed in.'}
    </Line>
  );
}

function Line({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <p
      role="status"
      className="flex items-start gap-2 text-label text-muted [&>svg]:size-4 [&>svg]:shrink-0"
    >
      {icon}
      <span className="wrap-anywhere">{children}</span>
    </p>
  );
}
