import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import type { FfmpegInfo } from '#common/ugc.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { useSession } from '#renderer/data/session.ts';
import { ugcLocalKeys } from '#renderer/ugc/data/keys.ts';
import { useSetUgcMode, useUgcMode } from '#renderer/ugc/data/mode.tsx';
import { useUgcLocalStatus } from '#renderer/ugc/data/queries.ts';
import { Button, Input, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { LoadFailure, useLoadError } from '#renderer/ui/query-view.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { SettingsRow } from './settings-row.tsx';

type KeyProvider = {
  provider: string;
  name: string;
  need: 'Required' | 'Optional';
  description: string;
  placeholder: string;
  page: string;
};

const KEY_PROVIDERS: readonly KeyProvider[] = [
  {
    provider: 'fal',
    name: 'fal',
    need: 'Required',
    description: 'Makes the photos, videos, speech and music.',
    placeholder: 'Key ID and secret, with a colon between them',
    page: 'https://fal.ai/dashboard/keys',
  },
  {
    provider: 'elevenlabs',
    name: 'ElevenLabs',
    need: 'Optional',
    description: 'Speaks with the voices of your own account, clones too.',
    placeholder: 'sk_…',
    page: 'https://elevenlabs.io/app/settings/api-keys',
  },
];

const SECRET_KIND = 'api_key';

/** Where videos are made, and the keys that making them here takes. */
export function UgcKeysPanel() {
  const { data: mode = 'cloud' } = useUgcMode();
  return (
    <>
      {hostedService().isLocal ? (
        <p className="text-muted">
          Creators and Studio run on {THIS_MACHINE} with your own keys: fal bills each generation,
          and videos are cut here.
        </p>
      ) : (
        <>
          <p className="text-muted">
            UGC creators and Studio run either in the cloud or on {THIS_MACHINE} with your own keys.
            Personas, Studio files and videos don't move between the two.
          </p>
          <ModeChoice />
        </>
      )}
      <SettingsGroup title={hostedService().isLocal ? 'Your keys' : 'Keys for local mode'}>
        {KEY_PROVIDERS.map((entry) => (
          <KeyRow key={entry.provider} entry={entry} />
        ))}
      </SettingsGroup>
      {mode === 'local' && <RuntimeStatus />}
    </>
  );
}

function ModeChoice() {
  const { data: mode = 'cloud', isPending } = useUgcMode();
  const { accessToken } = useSession();
  const change = useSetUgcMode();
  const isLocal = mode === 'local';
  return (
    <div className="ui-settings-rows">
      <div className="flex items-center justify-between gap-6">
        <div>
          <p className="font-medium">
            {isLocal ? `Local — ${THIS_MACHINE}, your keys` : 'Cloud — Orvanta'}
          </p>
          <p className="text-label text-muted">
            {isLocal
              ? `Generations run with your fal key (billed by fal), videos are cut with ffmpeg on ${THIS_MACHINE} and saved under ~/.orvanta/media.`
              : "Generations run on Orvanta's servers."}
          </p>
        </div>
        {isPending ? (
          <Spinner />
        ) : (
          <Switch
            aria-label="Run UGC locally"
            checked={isLocal}
            onCheckedChange={(local) =>
              change.mutate({ mode: local ? 'local' : 'cloud', accessToken })
            }
          />
        )}
      </div>
      <Failure error={change.error} />
    </div>
  );
}

function KeyRow({ entry }: { entry: KeyProvider }) {
  const { provider, name, need, description, placeholder, page } = entry;
  const queryClient = useQueryClient();
  const [typed, setTyped] = useState('');
  const key = typed.trim();
  const form = useQuery({
    queryKey: [...ugcLocalKeys.all, 'key', provider],
    queryFn: () => desktop().getConnectionForm(provider),
    retry: false,
    staleTime: 0,
  });
  const saved = form.data;
  const unread = useLoadError(form);
  const change = useMutation({
    mutationFn: async (kind: 'save' | 'remove') => {
      if (kind === 'remove') await desktop().deleteSecret(provider, SECRET_KIND);
      else {
        const secret = { provider, secretKind: SECRET_KIND, value: key, accountLabel: name };
        await desktop().saveSecret(secret);
        setTyped('');
      }
      // The engine's status and the list of voices follow.
      await queryClient.invalidateQueries({ queryKey: ugcLocalKeys.all });
    },
  });
  const hasKey = saved?.hasSecret ?? false;
  return (
    <form
      className="grid gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (key && !change.isPending) change.mutate('save');
      }}
    >
      <div className="flex items-baseline justify-between gap-4">
        <div>
          <p className="font-medium">
            {name} <span className="ml-1 text-label font-normal text-faint">{need}</span>
          </p>
          <p className="text-label text-muted">{description}</p>
        </div>
        <span className={hasKey ? 'shrink-0 text-success' : 'shrink-0 text-muted'}>
          {unread
            ? 'Unknown'
            : !saved
              ? '…'
              : hasKey
                ? ['Saved', saved.keyPreview].filter(Boolean).join(' · ')
                : 'Not set'}
        </span>
      </div>
      <LoadFailure query={form} what="the key" />
      <div className="flex gap-2">
        <Input
          type="password"
          aria-label={`${name} key`}
          autoComplete="off"
          placeholder={hasKey ? 'Replace key…' : placeholder}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
        />
        <Button type="submit" disabled={!key} isBusy={change.isPending}>
          Save
        </Button>
        {hasKey && (
          <ConfirmDialog
            title="Remove this key?"
            description="UGC generation stops using it until you add a key again."
            confirmLabel="Remove"
            run={() => change.mutateAsync('remove')}
            trigger={<Button variant="ghost">Remove</Button>}
          />
        )}
      </div>
      <div className="flex items-center justify-between gap-4 text-label">
        <Button
          variant="link"
          size="xs"
          className="px-0"
          onClick={() => desktop().openExternal(page)}
        >
          Get {/^[aeiou]/i.test(name) ? 'an' : 'a'} {name} key
        </Button>
        <Failure error={change.error} otherwise="Couldn't save the key" />
        {change.isSuccess && (
          <span role="status" className="text-muted">
            {change.variables === 'save' ? 'Saved to Keychain' : 'Removed'}
          </span>
        )}
      </div>
    </form>
  );
}

function RuntimeStatus() {
  const { data: status, isPending } = useUgcLocalStatus();
  if (isPending) return <LoadingState size="sm" />;
  if (!status) {
    return <p className="text-muted">The local UGC runtime isn't available in this build yet.</p>;
  }
  const { ffmpeg, mediaDir } = status;
  return (
    <SettingsGroup title={`On ${THIS_MACHINE}`}>
      <SettingsRow label="ffmpeg">
        <span className={ffmpeg.ok ? 'text-muted' : 'text-warning'}>{encoderState(ffmpeg)}</span>
      </SettingsRow>
      <SettingsRow label="Media folder" hint={mediaDir}>
        {null}
      </SettingsRow>
    </SettingsGroup>
  );
}

function encoderState({ ok, version }: FfmpegInfo): string {
  if (ok) return version ? `ready (${version})` : 'ready';
  return version
    ? "can't draw captions — Final edits can't render"
    : "not found — Final edits can't render";
}
