/** An app's analytics: from the hosted service or the owner's own server, or the way to set them up. */

import { ChartNoAxesCombined } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { AnalyticsSourceConfig } from '#bridge/application.ts';
import type { ServerApp } from '#common/analytics.ts';
import { serverAppKey } from '#common/api/analytics.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, ErrorState, LoadingState } from '#renderer/ui/states.tsx';
import {
  serverAppLink,
  useAnalyticsSource,
  useCloudAnalyticsApps,
  useCreateServerApp,
  useEnableAnalytics,
  useServerApps,
  useUpdateServerApp,
} from '../data/source.ts';
import { AttributionViews, type StoreIds } from './attribution-views.tsx';
import { SourcePanel } from './source-panel.tsx';

type AttributionTabProps = {
  /** Empty for an app that is in no store yet. */
  storeAppId: string;
  storeIds: StoreIds;
  appName: string;
  platform: StorePlatform;
  /** Whether the user may change what is measured. */
  canManage: boolean;
  /** Leads to where the app is found in its store. */
  onAddStorePage: () => void;
};

const loading = <LoadingState label="Loading…" />;

export function AttributionTab(app: AttributionTabProps) {
  const source = useAnalyticsSource();
  if (!app.storeAppId) {
    return (
      <NotSetUp>
        <EmptyState
          icon={ChartNoAxesCombined}
          title="Analytics begin with the app's store page"
          description={`Once ${app.appName} is published, find it in its store: then its installs and revenue show here.`}
          action={
            <Button size="sm" onClick={() => app.onAddStorePage()}>
              Add the store page
            </Button>
          }
        />
      </NotSetUp>
    );
  }
  return (
    <QueryView query={source} loading={loading}>
      {(config) =>
        config.mode === 'self-host' && config.baseUrl ? (
          <SelfHostAttribution {...app} source={config} baseUrl={config.baseUrl} />
        ) : (
          <CloudAttribution {...app} source={config} />
        )
      }
    </QueryView>
  );
}

type NotSetUpProps = { source?: AnalyticsSourceConfig; children: ReactNode };

/** A notice with the data source below it, which may be what has to change. */
function NotSetUp({ source, children }: NotSetUpProps) {
  return (
    <div className="mx-auto grid w-full max-w-xl gap-4">
      {children}
      {source && <SourcePanel key={JSON.stringify(source)} source={source} />}
    </div>
  );
}

type SourceProps = AttributionTabProps & { source: AnalyticsSourceConfig };

function CloudAttribution({ source, ...app }: SourceProps) {
  const apps = useCloudAnalyticsApps();
  const enable = useEnableAnalytics();
  const panel = <SourcePanel key={JSON.stringify(source)} source={source} />;
  if (apps.isPending) return loading;
  if (!apps.data) {
    return (
      <NotSetUp source={source}>
        <ErrorState
          error={apps.error}
          onRetry={() => void apps.refetch()}
          retrying={apps.isFetching}
        />
      </NotSetUp>
    );
  }
  if (!apps.data.configured) {
    return (
      <NotSetUp source={source}>
        <EmptyState
          title="Attribution isn't available yet"
          description={
            hostedService().isLocal
              ? 'Connect your own analytics server to see this.'
              : "It's being set up on Orvanta's side. Check back soon, or connect your own server."
          }
        />
      </NotSetUp>
    );
  }
  const link = apps.data.apps.find(({ appId }) => appId === app.storeAppId);
  if (!link) {
    return (
      <NotSetUp source={source}>
        <EmptyState
          icon={ChartNoAxesCombined}
          title={`See where ${app.appName}'s installs and revenue come from`}
          description="Add the Orvanta SDK to your app to measure installs by source (Apple Search Ads down to the keyword, smart links, campaigns, organic), revenue from RevenueCat, funnels, retention, LTV and ROAS."
          footer={<Failure error={enable.error} />}
          action={
            app.canManage && (
              <Button
                size="sm"
                disabled={enable.isPending}
                onClick={() => enable.mutate({ appId: app.storeAppId })}
              >
                {enable.isPending ? 'Turning on…' : 'Turn on attribution'}
              </Button>
            )
          }
        />
      </NotSetUp>
    );
  }
  return (
    <AttributionViews
      {...app}
      analyticsKey={app.storeAppId}
      link={link}
      baseUrl={null}
      aside={panel}
    />
  );
}

function SelfHostAttribution({ source, baseUrl, ...app }: SourceProps & { baseUrl: string }) {
  const apps = useServerApps();
  if (apps.isPending) return loading;
  if (!apps.data) {
    return (
      <NotSetUp source={source}>
        <ErrorState
          title="Couldn't load your server"
          description={null}
          error={apps.error}
          onRetry={() => void apps.refetch()}
          retrying={apps.isFetching}
        />
      </NotSetUp>
    );
  }
  const known = apps.data.find(({ storeAppId }) => storeAppId === app.storeAppId);
  if (!known) {
    return (
      <NotSetUp source={source}>
        <NotOnServer key={app.storeAppId} {...app} host={new URL(baseUrl).host} apps={apps.data} />
      </NotSetUp>
    );
  }
  return (
    <AttributionViews
      {...app}
      analyticsKey={serverAppKey(known.id)}
      link={serverAppLink(known, baseUrl)}
      baseUrl={baseUrl}
      aside={<SourcePanel key={JSON.stringify(source)} source={source} />}
    />
  );
}

type NotOnServerProps = AttributionTabProps & { host: string; apps: readonly ServerApp[] };

function NotOnServer({ storeAppId, appName, platform, canManage, host, apps }: NotOnServerProps) {
  const [picked, setPicked] = useState('');
  const create = useCreateServerApp();
  const link = useUpdateServerApp();
  const isBusy = create.isPending || link.isPending;
  const candidates = apps.filter((app) => !app.storeAppId && app.platform === platform);
  return (
    <EmptyState
      icon={ChartNoAxesCombined}
      title={`${appName} isn't on your server yet`}
      description={`Add it to ${host} to get a publishable key for the SDK, or link an app you already created there.`}
      footer={<Failure error={create.error ?? link.error} />}
      action={
        canManage && (
          <>
            <Button
              size="sm"
              disabled={isBusy}
              onClick={() => create.mutate({ name: appName, platform, storeAppId })}
            >
              {create.isPending ? 'Adding…' : 'Add to my server'}
            </Button>
            {candidates.length > 0 && (
              <>
                <Choice
                  aria-label="Existing app on your server"
                  size="sm"
                  value={picked}
                  onChange={setPicked}
                  placeholder="Pick an existing app"
                  options={candidates.map(({ id, name }) => ({ value: id, label: name }))}
                />
                <Button
                  size="sm"
                  variant="outline"
                  disabled={isBusy || !picked}
                  onClick={() => link.mutate({ id: picked, storeAppId })}
                >
                  Link
                </Button>
              </>
            )}
          </>
        )
      }
    />
  );
}
