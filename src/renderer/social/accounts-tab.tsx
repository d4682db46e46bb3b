/** Every platform with the owner's accounts on it. */

import { ChevronRight, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { socialAccountRoutes } from '#common/api/social.ts';
import type { SocialAccount, SocialPlatformAvailability } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Input } from '#renderer/ui/controls.tsx';
import { formatList } from '#renderer/ui/formatters.ts';
import { SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, LoadingState } from '#renderer/ui/states.tsx';
import { accountName, accountNeedsReconnect, useSocialAccounts } from './api/accounts.ts';
import { SOCIAL_PLATFORMS, type SocialPlatform, SocialPlatformIcon } from './api/platforms.tsx';
import { SocialMediaLink } from './navigation/context.tsx';
import { platformHref } from './navigation/paths.ts';
import { ConnectionDot } from './posts-list.tsx';

export function AccountsTab() {
  const accounts = useSocialAccounts();
  const platforms = useApiQuery(socialAccountRoutes.listPlatforms, {});
  const [query, setQuery] = useState('');
  const metaOf = (id: string) => platforms.data?.platforms.find(({ platform }) => platform === id);
  if (platforms.isLoading) return <LoadingState label="Loading…" />;
  return (
    <QueryView query={accounts} failure="Couldn't load your accounts">
      {(all) => {
        const isConnected = ({ id }: SocialPlatform) => all.some(({ platform }) => platform === id);
        const isOffered = (platform: SocialPlatform) => {
          const { configured, comingSoon } = metaOf(platform.id) ?? { configured: true };
          return configured || comingSoon || isConnected(platform);
        };
        const missing = SOCIAL_PLATFORMS.filter((platform) => !isOffered(platform));
        const found = SOCIAL_PLATFORMS.filter(isOffered).filter(({ name, blurb }) =>
          `${name} ${blurb}`.toLowerCase().includes(query.trim().toLowerCase()),
        );
        const sections = [
          { title: 'Connected', platforms: found.filter(isConnected) },
          { title: 'Platforms', platforms: found.filter((platform) => !isConnected(platform)) },
        ];
        return (
          <div className="flex flex-col gap-6">
            <Input
              type="search"
              aria-label="Search platforms"
              placeholder="Search platforms"
              className="max-w-72"
              value={query}
              onChange={({ target }) => setQuery(target.value)}
            />
            {found.length === 0 && <p className="text-muted">No platform matches.</p>}
            {sections.map(
              (section) =>
                section.platforms.length > 0 && (
                  <CategorySection key={section.title} title={section.title}>
                    {section.platforms.map((platform) => (
                      <PlatformRow
                        key={platform.id}
                        platform={platform}
                        accounts={all.filter((account) => account.platform === platform.id)}
                        meta={metaOf(platform.id)}
                      />
                    ))}
                  </CategorySection>
                ),
            )}
            {missing.length > 0 && (
              <p className="text-label text-muted">
                Not available in this installation: {formatList(missing.map(({ name }) => name))}.
              </p>
            )}
          </div>
        );
      }}
    </QueryView>
  );
}

function CategorySection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="grid gap-2">
      <SectionTitle>{title}</SectionTitle>
      <div className="grid gap-2 md:grid-cols-2">{children}</div>
    </section>
  );
}

type PlatformRowProps = {
  platform: SocialPlatform;
  accounts: readonly SocialAccount[];
  meta: SocialPlatformAvailability | undefined;
};

function PlatformRow({ platform, accounts, meta }: PlatformRowProps) {
  const isComingSoon = meta?.comingSoon ?? false;
  const isUnavailable = !isComingSoon && !(meta?.configured ?? true);
  const names = accounts.map(accountName).filter(Boolean).join(', ');
  const blurb =
    names || (isComingSoon ? 'Coming soon' : isUnavailable ? 'Unavailable' : platform.blurb);
  const needsReconnect = accounts.some(accountNeedsReconnect);
  return (
    <SocialMediaLink
      href={platformHref(platform.id)}
      className="group flex w-full min-w-0 items-center gap-3 rounded-panel border border-border bg-card p-3 text-left transition-colors hover:border-strong"
    >
      <span className="grid size-9 shrink-0 place-items-center rounded-control bg-muted">
        <SocialPlatformIcon platform={platform.id} />
      </span>
      <span className="grid min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span title={platform.name} className="truncate font-medium">
            {platform.name}
          </span>
          {needsReconnect ? (
            <Badge variant="warning" size="sm">
              Reconnect needed
            </Badge>
          ) : (
            accounts.length > 0 && <ConnectionDot account={accounts[0]} />
          )}
          {isUnavailable && (
            <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
          )}
        </span>
        <span title={blurb} className="truncate text-label text-muted">
          {blurb}
        </span>
      </span>
      <ChevronRight
        aria-hidden
        className="size-4 shrink-0 text-muted transition-transform group-hover:translate-x-0.5"
      />
    </SocialMediaLink>
  );
}

type ConnectedAccountsStripProps = {
  accounts: readonly SocialAccount[];
  /** Leads to the page of an account's platform. */
  onOpen: (href: string) => void;
  onManage: () => void;
};

export function ConnectedAccountsStrip({
  accounts,
  onOpen,
  onManage,
}: ConnectedAccountsStripProps) {
  if (accounts.length === 0) return null;
  return (
    <div className="flex flex-wrap items-center gap-1">
      {accounts.map((account) => (
        <button
          key={account.id}
          type="button"
          onClick={() => onOpen(platformHref(account.platform))}
          className="flex max-w-40 items-center gap-1.5 rounded-control px-2 py-1 text-label transition-colors hover:bg-muted"
        >
          <SocialPlatformIcon platform={account.platform} className="size-3.5" />
          <span className="truncate">
            {account.displayName || socialPlatformName(account.platform)}
          </span>
          {accountNeedsReconnect(account) && <ConnectionDot account={account} />}
        </button>
      ))}
      <button
        type="button"
        onClick={onManage}
        className="rounded-control px-2 py-1 text-label text-muted transition-colors hover:bg-muted"
      >
        Manage
      </button>
    </div>
  );
}
