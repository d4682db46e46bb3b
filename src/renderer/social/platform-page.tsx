/** One platform: its accounts, the boards of Pinterest, and what Orvanta does there. */

import { Check } from 'lucide-react';
import { socialAccountRoutes } from '#common/api/social.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { HeaderActionsSlot } from '#renderer/ui/layout/page-header.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { ConnectionPanel } from './account-connection/connection-panel.tsx';
import { PinterestBoardsPanel } from './account-connection/pinterest-boards.tsx';
import { accountNeedsReconnect, useSocialAccounts } from './api/accounts.ts';
import type { SocialPlatform } from './api/platforms.tsx';
import { SOCIAL_MEDIA_HREF } from './navigation/paths.ts';
import { useSocialTrail } from './navigation/trail.ts';

type SocialPlatformDetailProps = {
  platform: SocialPlatform;
  backHref?: string;
  backLabel?: string;
  onCreatePin?: (accountId: string) => void;
};

export function SocialPlatformDetail({
  platform,
  backHref = `${SOCIAL_MEDIA_HREF}?tab=accounts`,
  backLabel = 'Social Media',
  onCreatePin,
}: SocialPlatformDetailProps) {
  const accounts = useSocialAccounts();
  const platforms = useApiQuery(socialAccountRoutes.listPlatforms, {});
  useSocialTrail(platform.name, backHref, backLabel);
  const own = (accounts.data ?? []).filter((account) => account.platform === platform.id);
  const [first] = own;
  const needsReconnect = own.some(accountNeedsReconnect);
  const meta = platforms.data?.platforms.find((one) => one.platform === platform.id);
  return (
    <DashboardPageContent maxWidth="3xl">
      <HeaderActionsSlot updateKey={`${first !== undefined} ${needsReconnect}`}>
        {first && (
          <Badge variant={needsReconnect ? 'warning' : 'success'}>
            {needsReconnect ? (
              'Reconnect needed'
            ) : (
              <>
                <Check aria-hidden />
                Connected
              </>
            )}
          </Badge>
        )}
      </HeaderActionsSlot>
      <DashboardPanel title={accounts.data && !first ? 'Get connected' : 'Connection'}>
        <DashboardPanelBody>
          <QueryView query={accounts} failure="Couldn't load your accounts" dense>
            {() => (
              <ConnectionPanel
                platform={platform}
                accounts={own}
                comingSoon={meta?.comingSoon ?? false}
                configured={meta?.configured ?? true}
                isLoading={platforms.isLoading}
                onChange={accounts.refetch}
              />
            )}
          </QueryView>
        </DashboardPanelBody>
      </DashboardPanel>
      {platform.id === 'pinterest' && first && (
        <DashboardPanel title="Boards">
          <DashboardPanelBody>
            <PinterestBoardsPanel account={first} onCreatePin={onCreatePin} />
          </DashboardPanelBody>
        </DashboardPanel>
      )}
      <DashboardPanel title="What it does">
        <ul className="grid gap-2 p-4">
          {platform.features.map((feature) => (
            <li key={feature} className="flex items-center gap-2">
              <Check aria-hidden className="size-4 shrink-0 text-success" />
              {feature}
            </li>
          ))}
        </ul>
      </DashboardPanel>
    </DashboardPageContent>
  );
}
