/** Tells ad networks which of their clicks brought money, so that they find more such people. */

import { adSignalRoutes, isServerAppKey } from '#common/api/analytics.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { Section } from '../view-kit.tsx';
import { DeliveryLog } from './delivery-log.tsx';
import { PlatformPanel } from './platform-panel.tsx';

type SignalsViewProps = { appId: string; canManage: boolean };

export function SignalsView({ appId, canManage }: SignalsViewProps) {
  const query = useApiQuery(adSignalRoutes.getSignals, isServerAppKey(appId) ? null : { appId }, {
    retries: 2,
  });
  if (isServerAppKey(appId)) {
    return (
      <EmptyState
        title="Ad signals aren't available on a self-hosted server"
        description="Sending conversions to TikTok, Meta and Google Ads uses the ad accounts connected to Orvanta. Switch the data source to Orvanta's hosted analytics to use them."
      />
    );
  }
  return (
    <QueryView query={query} loading={<LoadingState label="Loading…" />}>
      {({ platforms, eventKinds, appleSearchAds }) => (
        <>
          <p className="max-w-prose text-muted">
            When a user who installed from an ad smart link starts a trial or pays, Orvanta sends
            the event to that ad platform with the click id the link captured. Ad links need the
            campaign id (for ROAS) and the platform's click id in the URL (for signals).
          </p>
          <div className="grid min-w-0 gap-4 lg:grid-cols-2">
            {platforms.map((config) => (
              <PlatformPanel
                key={config.platform}
                {...{ appId, config, canManage }}
                kinds={eventKinds}
              />
            ))}
            <Section
              title="Apple Search Ads"
              actions={
                <Badge size="sm" variant="muted">
                  Not supported by Apple
                </Badge>
              }
              bodyClassName="px-4 pb-4 text-muted"
            >
              {appleSearchAds.note}
            </Section>
          </div>
          <DeliveryLog appId={appId} canManage={canManage} />
        </>
      )}
    </QueryView>
  );
}
