/** The accounts of one platform: connecting the first, renewing them, adding and removing some. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Link2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { socialAccountRoutes } from '#common/api/social.ts';
import type { SocialAccount } from '#common/social.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { accountName, accountNeedsReconnect, reloadAccounts } from '../api/accounts.ts';
import type { SocialPlatform } from '../api/platforms.tsx';
import { SocialMediaLink } from '../navigation/context.tsx';
import { SOCIAL_MEDIA_HREF, socialComposeHref } from '../navigation/paths.ts';
import { connectSocialInBrowser } from './connect-flow.ts';
import { KeyForm } from './key-form.tsx';
import { takesOwnKeys } from './own-keys.ts';

type PanelProps = {
  platform: Pick<SocialPlatform, 'id' | 'name'>;
  /** Of this platform. */
  accounts: readonly SocialAccount[];
  /** Reads the accounts again. */
  onChange: () => Promise<unknown>;
};

type ConnectionPanelProps = PanelProps & {
  comingSoon: boolean;
  configured: boolean;
  isLoading: boolean;
};

export function ConnectionPanel({
  comingSoon,
  configured,
  isLoading,
  ...panel
}: ConnectionPanelProps) {
  const { name } = panel.platform;
  if (isLoading) return <LoadingState label="Loading…" size="sm" />;
  if (comingSoon) {
    return (
      <Explanation>
        {name} connect is coming soon. You'll connect your own account when we launch this platform.
      </Explanation>
    );
  }
  if (!configured) {
    return <Explanation>{name} is not available on this deployment yet.</Explanation>;
  }
  return panel.accounts.length > 0 ? (
    <ConnectedState {...panel} />
  ) : (
    <DisconnectedState {...panel} />
  );
}

const Explanation = ({ children }: { children: ReactNode }) => (
  <p className="max-w-prose text-muted">{children}</p>
);

function useBrowserConnection({ platform: { id, name }, onChange }: PanelProps) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async () => {
      if (await connectSocialInBrowser(id, queryClient)) await onChange();
      else throw new Error(`The ${name} connection wasn't finished in the browser. Try again.`);
    },
  });
}

function DisconnectedState(panel: PanelProps) {
  const {
    platform: { id, name },
    onChange,
  } = panel;
  const connect = useBrowserConnection(panel);
  if (takesOwnKeys(id)) {
    return <KeyForm platform={id} onConnected={async () => void (await onChange())} />;
  }
  return (
    <div className="grid justify-items-start gap-4">
      <Explanation>
        {name} opens in your browser to authorize Orvanta. This page updates once you're done.
      </Explanation>
      <Failure error={connect.error} otherwise="Couldn't start the connection" />
      <Button isBusy={connect.isPending} onClick={() => connect.mutate()}>
        <Link2 aria-hidden />
        {connect.isPending ? 'Finish in your browser…' : `Connect ${name}`}
      </Button>
    </div>
  );
}

function ConnectedState(panel: PanelProps) {
  const {
    platform: { id, name },
    accounts,
    onChange,
  } = panel;
  const queryClient = useQueryClient();
  const [isTakingKeys, setIsTakingKeys] = useState(false);
  const reconnect = useBrowserConnection(panel);
  const disconnect = async (accountId: string) => {
    await callApi(socialAccountRoutes.disconnectAccount, { id: accountId });
    await reloadAccounts(queryClient);
    await onChange();
  };
  const stale = accounts.filter(accountNeedsReconnect);
  const [primary] = accounts;
  return (
    <div className="grid gap-4">
      {stale.length > 0 ? (
        <FeedbackBanner tone="warning">
          <span className="font-medium">Reconnect needed</span>
          {stale.map((account) => (
            <p key={account.id}>{account.lastError || `Reconnect ${name} to keep publishing.`}</p>
          ))}
          <p>Scheduled posts for this account fail until you reconnect.</p>
        </FeedbackBanner>
      ) : (
        <FeedbackBanner tone="success">
          <span className="font-medium">Connected</span>
          <p>
            Publish and schedule from the{' '}
            <SocialMediaLink href={SOCIAL_MEDIA_HREF} className="text-info hover:underline">
              Social Media dashboard
            </SocialMediaLink>
            .
          </p>
        </FeedbackBanner>
      )}
      <Properties
        values={[
          [accounts.length === 1 ? 'Account' : 'Accounts', accounts.map(accountName).join(', ')],
          ...(primary?.createdAt
            ? [['Connected', formatDateLong(primary.createdAt)] as const]
            : []),
        ]}
      />
      <Failure error={reconnect.error} />
      {isTakingKeys && takesOwnKeys(id) ? (
        <KeyForm
          platform={id}
          onConnected={async () => {
            await onChange();
            setIsTakingKeys(false);
          }}
          onCancel={() => setIsTakingKeys(false)}
        />
      ) : (
        <div className="flex flex-wrap gap-2">
          <Button asChild variant="soft">
            <SocialMediaLink
              href={socialComposeHref({ platform: id, ...(primary && { account: primary.id }) })}
            >
              Compose
            </SocialMediaLink>
          </Button>
          <Button
            variant={stale.length > 0 ? 'default' : 'outline'}
            isBusy={reconnect.isPending}
            onClick={() => (takesOwnKeys(id) ? setIsTakingKeys(true) : reconnect.mutate())}
          >
            {stale.length > 0 || accounts.length === 1 ? 'Reconnect' : 'Add another account'}
          </Button>
          {accounts.map((account) => (
            <ConfirmDialog
              key={account.id}
              trigger={
                <Button variant="ghost" className="text-destructive">
                  {accounts.length > 1 ? `Disconnect ${accountName(account)}` : 'Disconnect'}
                </Button>
              }
              title={`Disconnect ${name}?`}
              description="Scheduled posts for this account will fail until you reconnect."
              confirmLabel="Disconnect"
              run={() => disconnect(account.id)}
            />
          ))}
        </div>
      )}
    </div>
  );
}
