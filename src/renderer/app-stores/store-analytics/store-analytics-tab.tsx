/** A product's figures in the store that the user looks at. */

import type { ReactNode } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { RangePills } from '../date-ranges.tsx';
import { SyncFailures } from '../local-data/sync-run-note.tsx';
import { AppStorePanel, GooglePlayPanel } from './store-panel.tsx';
import { PlayVitalsAnalytics } from './vitals-panel.tsx';

const STORES: readonly StorePlatform[] = ['apple', 'google'];

const PROVIDERS = { apple: 'app_store_connect', google: 'google_play' };

const NOT_LINKED = {
  google:
    "Link this product's Google Play listing to see Play Console installs and store analytics here.",
  apple:
    "Link this product's App Store listing to see App Store Connect sales and engagement analytics here.",
};

type StoreAnalyticsTabProps = {
  app: UserApp;
  /** The builds of the product, one a store. */
  siblings?: readonly UserApp[];
  activePlatform?: StorePlatform;
  /** Without it there is no choice of store. */
  onPlatformChange?: (platform: StorePlatform) => void;
  /** Finds the product's build in a store that has none yet. */
  onLinkPlatform?: (platform: StorePlatform) => void;
  rangeDays: number;
  onRangeDaysChange: (days: number) => void;
  /** Fills the local store with a store's figures. */
  syncAction?: (platform: StorePlatform) => ReactNode;
  /** Opens the form for a provider's keys. */
  onConnect: (provider: string) => void;
};

export function StoreAnalyticsTab({
  app,
  siblings = [],
  activePlatform = normalizePlatform(app.platform),
  onPlatformChange,
  onLinkPlatform,
  rangeDays,
  onRangeDaysChange,
  syncAction,
  onConnect,
}: StoreAnalyticsTabProps) {
  const builds = buildsByPlatform(siblings.length > 0 ? siblings : [app]);
  const build =
    siblings.length === 0 || !onPlatformChange ? app : (builds.get(activePlatform) ?? null);

  const StorePanel = activePlatform === 'google' ? GooglePlayPanel : AppStorePanel;
  const choose = (platform: StorePlatform) => {
    if (platform === activePlatform) return;
    if (builds.has(platform)) onPlatformChange?.(platform);
    else onLinkPlatform?.(platform);
  };
  usePageHeaderExtension({
    extraActions: (
      <>
        {onPlatformChange && (
          <PlatformSelect
            size="sm"
            value={activePlatform}
            options={STORES}
            onChange={choose}
            getLabel={(platform) =>
              builds.has(platform) ? platformLabel(platform) : `${platformLabel(platform)} +`
            }
          />
        )}
        <RangePills value={rangeDays} onChange={onRangeDaysChange} />
      </>
    ),
  });
  return (
    <div className="flex flex-col gap-4">
      {build ? (
        <>
          <SyncFailures provider={PROVIDERS[activePlatform]} onConnect={onConnect} />
          <StorePanel
            key={build.id}
            app={build}
            rangeDays={rangeDays}
            emptyAction={syncAction?.(activePlatform)}
          />
          {activePlatform === 'google' && <PlayVitalsAnalytics app={build} rangeDays={rangeDays} />}
        </>
      ) : (
        <EmptyState
          title={`${platformLabel(activePlatform)} not connected`}
          description={NOT_LINKED[activePlatform]}
          action={
            onLinkPlatform && (
              <Button variant="outline" size="sm" onClick={() => onLinkPlatform(activePlatform)}>
                Connect {platformLabel(activePlatform)}
              </Button>
            )
          }
        />
      )}
    </div>
  );
}

/** Of two builds in one store the later counts. */
const buildsByPlatform = (apps: readonly UserApp[]): ReadonlyMap<StorePlatform, UserApp> =>
  new Map(apps.map((app) => [normalizePlatform(app.platform), app]));
