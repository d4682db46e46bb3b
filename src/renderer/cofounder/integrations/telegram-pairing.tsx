import { ExternalLink } from 'lucide-react';
import type { TelegramPairing as Pairing } from '#common/api/integrations.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { useCofounderIntegrations, useStartTelegramLink } from './client.ts';

type TelegramPairingProps = {
  /** Null where the service has one for everybody. */
  botUsername: string | null;
  onChangeBot?: () => void;
};

const open = (url: string) => desktop().openExternal(url);

/** The bot is there; the owner's chat with it is not yet known. */
export function TelegramPairing({ botUsername, onChangeBot }: TelegramPairingProps) {
  const { data: pairing, mutate, isPending, error } = useStartTelegramLink();
  const bot = pairing?.botUsername ?? botUsername;
  return (
    <div className="grid justify-items-start gap-4">
      <p className="text-muted">
        Tap the button below to mint a one-time pairing link. It opens {bot ? `@${bot}` : 'our bot'}{' '}
        on Telegram and pairs this account when you press Start.
      </p>
      <Failure error={error} otherwise="Couldn't start the connection" />
      {pairing ? (
        <PairingPanel pairing={pairing} />
      ) : (
        <div className="flex gap-2">
          <Button
            isBusy={isPending}
            onClick={() => mutate(undefined, { onSuccess: ({ url }) => open(url) })}
          >
            <ExternalLink aria-hidden />
            Pair with Telegram
          </Button>
          {onChangeBot && (
            <Button variant="ghost" disabled={isPending} onClick={onChangeBot}>
              Use another bot
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

function PairingPanel({ pairing: { url, expiresAt } }: { pairing: Pairing }) {
  useCofounderIntegrations({ isPairing: true });
  return (
    <Panel tone="info" padding="sm" className="grid w-full gap-2">
      <p>Open this link on the device with Telegram:</p>
      <div className="flex items-center gap-1">
        <code className="min-w-0 flex-1 truncate rounded-control bg-muted px-2 py-1 text-label">
          {url}
        </code>
        <CopyButton text={url} label="the link" />
        <Button variant="outline" size="xs" onClick={() => open(url)}>
          Open
        </Button>
      </div>
      <p className="text-label text-muted">Link expires {formatDate(expiresAt)}</p>
    </Panel>
  );
}
