import { Check } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { SeoProviderStatus } from '#common/seo.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge, InlineError } from '#renderer/ui/states.tsx';
import {
  useRemoveSeoProviderKey,
  useSeoProviderStatus,
  useSetSeoProviderKey,
} from '../data/provider.ts';
import { useIsLocalSeo } from '../mode.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';

export function ProviderSettings() {
  const isLocal = useIsLocalSeo();
  const status = useSeoProviderStatus();
  const { data } = status;
  const [login, setLogin] = useState('');
  const [password, setPassword] = useState('');
  const saving = useSetSeoProviderKey();
  const removing = useRemoveSeoProviderKey();
  const isComplete = login.trim() !== '' && password.trim() !== '';
  const save = (event: FormEvent) => {
    event.preventDefault();
    saving.mutate({ login: login.trim(), password }, { onSuccess: () => setPassword('') });
  };
  return (
    <DashboardPanel
      title="Data provider"
      description={
        isLocal
          ? `Every SEO feature reads from DataForSEO. The login and password go into the keychain and are used straight from ${THIS_MACHINE}.`
          : 'Every SEO feature reads from DataForSEO — positions, search volumes, competitor keywords. Connect your account and you pay the vendor directly at their rates.'
      }
      className="bg-card"
    >
      <form onSubmit={save} className="grid gap-4 p-4">
        <QueryView query={status} dense loading={<Spinner />}>
          {(known) => <ProviderState status={known} />}
        </QueryView>
        {data?.verifyError && (
          <InlineError className="justify-start">{data.verifyError}</InlineError>
        )}
        <div className="grid grid-cols-2 gap-4">
          <Field label="DataForSEO login">
            {(described) => (
              <Input
                {...described}
                // Without a login it is what somebody came for.
                autoFocus={data?.configured === false}
                autoComplete="off"
                placeholder="you@example.com"
                value={login}
                onChange={(event) => setLogin(event.target.value)}
                className="scroll-mb-24"
              />
            )}
          </Field>
          <Field label="API password">
            {(described) => (
              <Input
                {...described}
                type="password"
                autoComplete="new-password"
                placeholder="••••••••"
                value={password}
                onChange={(event) => setPassword(event.target.value)}
              />
            )}
          </Field>
        </div>
        <SeoActionError error={saving.error} />
        <div className="flex items-center justify-end gap-2">
          <a
            href="https://app.dataforseo.com/api-dashboard"
            target="_blank"
            rel="noreferrer"
            className="mr-auto rounded-control text-label text-info underline-offset-4 hover:underline"
          >
            Get a DataForSEO login
          </a>
          {data?.configured && !data.usingPlatformKey && (
            <ConfirmDialog
              trigger={<Button variant="outline">Disconnect</Button>}
              title="Disconnect this API key?"
              description="SEO data stops refreshing until you add a key again."
              confirmLabel="Disconnect"
              run={() => removing.mutateAsync({})}
            />
          )}
          <Button type="submit" disabled={!isComplete} isBusy={saving.isPending}>
            Save credentials
          </Button>
        </div>
      </form>
    </DashboardPanel>
  );
}

function ProviderState({ status }: { status: SeoProviderStatus }) {
  if (!status.configured) {
    return (
      <p className="text-muted">
        Not connected — scans, research and competitor analysis stay idle until you add a key.
      </p>
    );
  }
  const { usingPlatformKey, login, balanceUsd, lastVerifiedAt } = status;
  return (
    <p className="flex items-center gap-2 text-muted">
      <Badge variant="success">
        <Check aria-hidden />
        Connected
      </Badge>
      <span>
        {usingPlatformKey
          ? 'Using the shared Orvanta key · rank scans every 3 days. Add your own key to scan on demand.'
          : login}
        {balanceUsd !== null && ` · ${formatUsd(balanceUsd)} balance`}
        {lastVerifiedAt && ` · checked ${formatCheckTime(lastVerifiedAt)}`}
      </span>
    </p>
  );
}
