import { roleAtLeast } from '#common/workspace-roles.ts';
import { AttributionTab } from '#renderer/analytics/analytics-tab/attribution-tab.tsx';
import { appTitle, normalizePlatform } from '#renderer/data/user-apps.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import type { AppPage } from './tabs.tsx';

/** Each store's build is measured by itself. */
export function AnalyticsTab({
  build,
  siblings,
  activePlatform,
  onPlatformChange,
  onTabChange,
}: AppPage) {
  const role = useWorkspaceStore(({ active }) => active?.role ?? 'owner');
  const platforms = [...new Set(siblings.map(({ platform }) => normalizePlatform(platform)))];
  const storeIds = siblings
    .filter(({ is_live }) => is_live)
    .map((one) => [normalizePlatform(one.platform), one.store_app_id ?? '']);
  usePageHeaderExtension({
    extraActions: (
      <PlatformSelect
        value={activePlatform}
        options={platforms}
        onChange={onPlatformChange}
        size="sm"
      />
    ),
  });
  return (
    <AttributionTab
      storeAppId={build.is_live ? (build.store_app_id ?? '') : ''}
      storeIds={Object.fromEntries(storeIds)}
      appName={appTitle(build)}
      platform={normalizePlatform(build.platform)}
      canManage={roleAtLeast(role, 'editor')}
      onAddStorePage={() => onTabChange('settings')}
    />
  );
}
