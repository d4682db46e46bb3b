/** Lists of the compose page from which one picks: accounts, and the app that the post promotes. */

import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import type { SocialAccount } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { platformLabel } from '#common/store-platform.ts';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { getUserAppLabel, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { findable } from '#renderer/ui/findable.ts';
import { Badge } from '#renderer/ui/states.tsx';
import { SocialReconnectButton } from '../account-connection/reconnect-button.tsx';
import { accountName, accountNeedsReconnect } from '../api/accounts.ts';
import { SocialPlatformIcon } from '../api/platforms.tsx';

type AccountChoicesProps = {
  accounts: readonly SocialAccount[];
  selectedIds: readonly string[];
  onToggle: (accountId: string) => void;
};

export function AccountChoices({ accounts, selectedIds, onToggle }: AccountChoicesProps) {
  return (
    <ul>
      {accounts.map((account) => {
        const isSelected = selectedIds.includes(account.id);
        const toggle = () => onToggle(account.id);
        return (
          <li key={account.id}>
            {accountNeedsReconnect(account) ? (
              <StaleAccount account={account} onRemove={isSelected ? toggle : null} />
            ) : (
              <ToggleRow
                mark={<SocialPlatformIcon platform={account.platform} className="size-5" />}
                title={socialPlatformName(account.platform)}
                detail={accountName(account)}
                isSelected={isSelected}
                onToggle={toggle}
              />
            )}
          </li>
        );
      })}
    </ul>
  );
}

type StaleAccountProps = {
  account: SocialAccount;
  /** Null for one that isn't selected. */
  onRemove: (() => void) | null;
};

function StaleAccount({ account, onRemove }: StaleAccountProps) {
  return (
    <div title={account.lastError} className="grid gap-2 px-4 py-2.5">
      <div className="flex items-center gap-3">
        <SocialPlatformIcon platform={account.platform} className="size-5 opacity-40" />
        <span className="grid min-w-0 flex-1">
          <span className="flex items-center gap-2 font-medium">
            {socialPlatformName(account.platform)}
            <Badge variant="warning" size="sm">
              Reconnect needed
            </Badge>
          </span>
          <span className="truncate text-label text-muted">{accountName(account)}</span>
        </span>
      </div>
      <div className="flex gap-1 pl-8">
        <SocialReconnectButton platform={account.platform} size="xs" />
        {onRemove && (
          <Button size="xs" variant="ghost" onClick={onRemove}>
            Remove
          </Button>
        )}
      </div>
    </div>
  );
}

type AppChoicesProps = {
  apps: readonly UserApp[];
  linkedAppId: string | null;
  onChange: (appId: string | null) => void;
};

export function AppChoices({ apps, linkedAppId, onChange }: AppChoicesProps) {
  return (
    <ul>
      {findable(apps, getUserAppLabel).map((app) => (
        <li key={app.id}>
          <ToggleRow
            mark={<AppMark app={app} className="size-7 rounded-control text-caption" />}
            title={app.app_name || 'Untitled app'}
            detail={app.platform ? platformLabel(normalizePlatform(app.platform)) : ''}
            isSelected={app.id === linkedAppId}
            onToggle={() => onChange(app.id === linkedAppId ? null : app.id)}
          />
        </li>
      ))}
    </ul>
  );
}

type ToggleRowProps = {
  mark: ReactNode;
  title: string;
  detail: string;
  isSelected: boolean;
  onToggle: () => void;
};

function ToggleRow({ mark, title, detail, isSelected, onToggle }: ToggleRowProps) {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onToggle}
      className="flex w-full items-center gap-3 px-4 py-2 text-left -outline-offset-2 transition-colors hover:bg-muted aria-pressed:bg-selected"
    >
      {mark}
      <span className="grid min-w-0 flex-1">
        <span title={title} className="truncate font-medium">
          {title}
        </span>
        <span title={detail} className="truncate text-label text-muted">
          {detail}
        </span>
      </span>
      {isSelected && <Check aria-hidden className="size-4 shrink-0" />}
    </button>
  );
}
