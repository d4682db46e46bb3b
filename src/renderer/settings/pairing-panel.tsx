import { useQuery } from '@tanstack/react-query';
import { KeyRound, RotateCw, Shield, ShieldCheck } from 'lucide-react';
import type { DesktopOverview } from '#bridge/sync.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { Badge, FeedbackBanner } from '#renderer/ui/states.tsx';

/** A code serves once, and it is another program that enters it. */
const LOOK_AGAIN_MS = 2000;

const KEYS_PLACE = {
  keychain: 'Your keys are in the system keychain.',
  file: 'Your keys are in an encrypted file.',
  none: 'No keys are saved.',
} as const;

type PairingPanelProps = { overview: DesktopOverview; onRefresh: () => Promise<void> };

export function PairingPanel({ overview, onRefresh }: PairingPanelProps) {
  const { connector } = overview;
  useQuery({
    queryKey: ['pairing'],
    queryFn: async () => {
      await onRefresh();
      return null;
    },
    staleTime: 0,
    refetchInterval: LOOK_AGAIN_MS,
  });
  const run = (change: () => Promise<unknown>) => () =>
    change()
      .then(onRefresh)
      .catch((error) => console.warn(error));
  return (
    <>
      <SettingsGroup
        title="Connector"
        action={
          connector.paired ? (
            <Badge variant="success">Paired</Badge>
          ) : (
            <Badge variant="outline">Not paired</Badge>
          )
        }
        plain
      >
        {connector.paired ? (
          <Panel tone="success" padding="sm" className="flex gap-3">
            <ShieldCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-success" />
            <div>
              <p className="font-medium">This connector is paired</p>
              <p className="text-label text-muted">
                Cursor, Codex, and other MCP clients can call the local connector with the saved
                token. Use the code below to pair another client.
              </p>
            </div>
          </Panel>
        ) : (
          <p className="text-muted">
            Enter this code in Cursor, Codex, or your MCP client to pair with this desktop
            connector.
          </p>
        )}
        <Panel
          tone="muted"
          padding="lg"
          className="text-center font-mono text-figure tracking-[0.3em]"
        >
          {connector.pairingCode}
        </Panel>
        {connector.error && <FeedbackBanner tone="warning">{connector.error}</FeedbackBanner>}
        <div className="text-label text-muted">
          <p>{connector.url ?? 'Not running'}</p>
          <p className="first-letter:uppercase">{connector.state}</p>
          <p>{KEYS_PLACE[connector.credentialsBackend]}</p>
        </div>
        <div className="flex gap-2">
          <Button variant="outline" size="sm" onClick={run(() => desktop().refreshPairingCode())}>
            <KeyRound aria-hidden />
            New pairing code
          </Button>
          <Button variant="outline" size="sm" onClick={run(() => desktop().restartConnector(true))}>
            <RotateCw aria-hidden />
            Restart connector
          </Button>
        </div>
      </SettingsGroup>
      <SettingsGroup
        title={
          <span className="flex items-center gap-2">
            <Shield aria-hidden className="size-4 text-muted" />
            Allowed origins
          </span>
        }
        plain
      >
        <ul className="grid gap-1 font-mono text-label break-all text-muted">
          {connector.allowedOrigins.map((origin) => (
            <li key={origin}>{origin}</li>
          ))}
        </ul>
      </SettingsGroup>
    </>
  );
}
