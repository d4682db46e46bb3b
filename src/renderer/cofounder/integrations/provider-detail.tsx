/** One connection: whether it stands, how it comes about, and what it is good for. */

import { Check, ExternalLink } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { IntegrationRow } from '#common/api/integrations.ts';
import { getProvider, type Integration, type IntegrationField } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { useCofounderBreadcrumb } from '../navigation.tsx';
import { useCofounderRuntime } from '../settings/runtime.ts';
import { SavedMark, useSavedMark } from '../settings/saved-mark.tsx';
import {
  useCofounderIntegrations,
  useDisconnectIntegration,
  useSaveIntegration,
  useSignsIn,
} from './client.ts';
import { ConnectForm, textOf } from './connect-form.tsx';
import { formatAuthMethodLabel, formatTokenFreshness } from './connection-text.ts';
import { GithubAppRepoPanel, GithubConnectionDetails } from './github-panels.tsx';
import { NotionDatabasePanel } from './notion-panel.tsx';
import { OAuthButton } from './oauth-button.tsx';
import { TelegramPairing } from './telegram-pairing.tsx';

export function IntegrationDetailPage({ provider }: { provider: string }) {
  const integration = getProvider(provider);
  useCofounderBreadcrumb([
    { label: 'Integrations', to: { section: 'integrations' } },
    { label: providerLabel(provider) },
  ]);
  return (
    <DashboardPageContent maxWidth="3xl" className="grid content-start gap-4">
      {integration ? (
        <ProviderDetail key={provider} integration={integration} />
      ) : (
        <EmptyState tone="plain" title="Unknown integration provider." />
      )}
    </DashboardPageContent>
  );
}

function ProviderDetail({ integration }: { integration: Integration }) {
  const { id, configFields, features, docsUrl } = integration;
  const { query, byProvider } = useCofounderIntegrations();
  const row = byProvider.get(id);
  const isConnected = row?.enabled === true;
  // A hosted service sends from an address of its own.
  const isShared = useCofounderRuntime().data?.mode === 'cloud' && id === 'email';
  usePageHeaderExtension({
    inlineMeta: isConnected && (
      <Badge variant="success" size="sm" className="uppercase">
        <Check aria-hidden />
        Connected
      </Badge>
    ),
  });
  return (
    <>
      <DetailSection title={isConnected ? 'Connection' : 'Get connected'}>
        <QueryView query={query} failure="Couldn't load this integration" dense>
          {() =>
            isConnected ? (
              <Connection integration={integration} row={row} />
            ) : (
              <NewConnection integration={integration} row={row} />
            )
          }
        </QueryView>
      </DetailSection>
      {isConnected && id === 'github' && <GithubAppRepoPanel row={row} />}
      {isConnected && id === 'notion' && <NotionDatabasePanel row={row} />}
      {isConnected && configFields && !isShared && <ConfigPanel fields={configFields} row={row} />}
      <DetailSection title="What it does">
        <ul className="grid gap-2">
          {features.map((feature) => (
            <li key={feature} className="flex items-center gap-2">
              <Check aria-hidden className="size-4 shrink-0 text-success" />
              {feature}
            </li>
          ))}
        </ul>
      </DetailSection>
      {docsUrl && (
        <DetailSection title="Resources">
          <Button
            variant="link"
            className="h-auto p-0"
            onClick={() => desktop().openExternal(docsUrl)}
          >
            Read the {providerLabel(id)} docs
            <ExternalLink aria-hidden />
          </Button>
        </DetailSection>
      )}
    </>
  );
}

const DetailSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <DashboardPanel title={title} className="bg-card">
    <DashboardPanelBody>{children}</DashboardPanelBody>
  </DashboardPanel>
);

type ConnectionProps = { integration: Integration; row: IntegrationRow | undefined };

function NewConnection({ integration, row }: ConnectionProps) {
  const runtime = useCofounderRuntime().data;
  const [wantsBot, setWantsBot] = useState(false);
  const signsIn = useSignsIn(integration.id);
  const botUsername = textOf(row?.config.botUsername) || null;
  const name = providerLabel(integration.id);
  const isTeammate = useWorkspaceStore(({ active }) => active?.isOwn === false);
  if (!runtime) return <LoadingState size="sm" />;
  // Whoever pairs a chat pairs it with their own account, whose briefings are others.
  if (isTeammate && integration.isPaired) {
    return (
      <p className="text-muted">
        This workspace's briefings go to its owner's {name}, so only they can pair it.
      </p>
    );
  }
  if (signsIn) {
    return (
      <div className="grid gap-4">
        <p className="text-muted">
          You'll be sent to {name} to authorize Launchmate, then redirected back here.
        </p>
        <OAuthButton provider={integration.id}>Connect {name}</OAuthButton>
      </div>
    );
  }
  // A hosted service has a mail account of its own, which was only switched off.
  if (row && integration.id === 'email') return <MailSwitch />;
  if (!integration.isPaired) return <ConnectForm integration={integration} config={row?.config} />;
  // In the cloud one bot serves everybody.
  const hasBot = runtime.mode === 'cloud' || botUsername !== null;
  if (hasBot && !wantsBot) {
    const onChangeBot = botUsername ? () => setWantsBot(true) : undefined;
    return <TelegramPairing botUsername={botUsername} onChangeBot={onChangeBot} />;
  }
  return (
    <ConnectForm
      integration={integration}
      onConnected={() => setWantsBot(false)}
      onCancel={wantsBot ? () => setWantsBot(false) : undefined}
    />
  );
}

function MailSwitch() {
  const { mutate, isPending, error } = useSaveIntegration();
  return (
    <div className="grid justify-items-start gap-4">
      <p className="text-muted">Mails go to the address that you sign in with.</p>
      <Failure error={error} />
      <Button isBusy={isPending} onClick={() => mutate({ provider: 'email', enabled: true })}>
        Connect {providerLabel('email')}
      </Button>
    </div>
  );
}

function Connection({ integration, row }: { integration: Integration; row: IntegrationRow }) {
  const { id } = integration;
  const name = providerLabel(id);
  const signsIn = useSignsIn(id);
  const [isReconnecting, setIsReconnecting] = useState(false);
  const { mutateAsync: disconnect } = useDisconnectIntegration();
  if (isReconnecting) {
    const close = () => setIsReconnecting(false);
    return (
      <ConnectForm
        integration={integration}
        config={row.config}
        onConnected={close}
        onCancel={close}
      />
    );
  }
  const facts: [string, string | null][] = [
    ['Account', row.oauth_account_label],
    ['Auth method', integration.isPaired ? null : formatAuthMethodLabel(row)],
    ['Token status', integration.isPaired ? null : formatTokenFreshness(row)],
    ['Last used', row.last_used_at && formatDateLong(row.last_used_at)],
    ['Connected', formatDateLong(row.updated_at)],
  ];
  return (
    <div className="grid gap-4">
      {id === 'github' ? (
        <>
          <GithubConnectionDetails row={row} />
          {signsIn && (
            <div className="grid gap-1">
              <OAuthButton
                key={row.updated_at}
                provider={id}
                variant="outline"
                another
                failure="Couldn't open GitHub"
              >
                Connect another GitHub account or team
              </OAuthButton>
              <p className="text-label text-muted">
                Opens GitHub — pick the account or organization, then confirm which repositories to
                share.
              </p>
            </div>
          )}
        </>
      ) : (
        <>
          <Properties values={facts.filter(([, value]) => value)} />
          {row.last_error && (
            <FeedbackBanner tone="warning">Last error: {row.last_error}</FeedbackBanner>
          )}
        </>
      )}
      <div className="flex gap-2">
        {signsIn ? (
          <OAuthButton
            key={row.updated_at}
            provider={id}
            variant="outline"
            failure="Couldn't reconnect"
          >
            Reconnect
          </OAuthButton>
        ) : (
          <Button variant="outline" onClick={() => setIsReconnecting(true)}>
            Reconnect
          </Button>
        )}
        <ConfirmDialog
          trigger={<Button variant="destructive">Disconnect</Button>}
          title={`Disconnect ${name}?`}
          description={`The agent will stop using ${name} until you reconnect. Saved settings will be cleared. You can reconnect at any time.`}
          confirmLabel="Disconnect"
          run={() => disconnect({ provider: id })}
        />
      </div>
    </div>
  );
}

type ConfigPanelProps = { fields: readonly IntegrationField[]; row: IntegrationRow };

function ConfigPanel({ fields, row: { provider, config } }: ConfigPanelProps) {
  const [edits, setEdits] = useState<Record<string, string>>({});
  const [isSaved, showSaved] = useSavedMark();
  const { mutate, isPending, error } = useSaveIntegration();
  const isDirty = fields.some(
    ({ key }) => (edits[key] ?? textOf(config[key])) !== textOf(config[key]),
  );
  const save = (event: FormEvent) => {
    event.preventDefault();
    const onSuccess = () => {
      setEdits({});
      showSaved();
    };
    mutate({ provider, integrationConfig: edits }, { onSuccess });
  };
  return (
    <DetailSection title="Settings">
      <form onSubmit={save} className="grid gap-4">
        {fields.map(({ key, label, placeholder, help }) => (
          <TextField
            key={key}
            label={label}
            hint={help}
            autoComplete="off"
            placeholder={placeholder}
            value={edits[key] ?? textOf(config[key])}
            onChange={(text) => setEdits((now) => ({ ...now, [key]: text }))}
          />
        ))}
        <Failure error={error} what="Couldn't save" />
        <div className="flex items-center gap-3">
          <Button type="submit" disabled={!isDirty} isBusy={isPending}>
            Save changes
          </Button>
          {isSaved && <SavedMark />}
        </div>
      </form>
    </DetailSection>
  );
}
