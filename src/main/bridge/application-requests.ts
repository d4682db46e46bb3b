/** The application itself, for pages. */

import { analyticsSdkPlaces } from '#main/analytics/analytics-sdk-places.ts';
import type { AnalyticsSource } from '#main/analytics/analytics-source.ts';
import { takeNotices } from '#node/notices.ts';
import { checkForUpdatesManual, getAppVersion, installUpdate } from '#shell/auto-update.ts';
import type { Desktop } from '#shell/desktop.ts';
import { checkedLink } from './open-external.ts';
import type { RequestHandlers } from './register.ts';

export function applicationRequests(
  desktop: Desktop,
  analytics: AnalyticsSource,
  showMainWindow: () => void,
) {
  return {
    openExternal: (url) => desktop.openLink(checkedLink(url)),
    showMainWindow: async () => showMainWindow(),
    takeNotices,
    getAppVersion,
    checkForUpdates: checkForUpdatesManual,
    installUpdate,
    getAnalyticsSdkPlaces: async () => analyticsSdkPlaces(process.env),
    getAnalyticsSource: analytics.getAnalyticsSource,
    analyticsSourceUpdate: analytics.updateAnalyticsSource,
    analyticsSourceClear: analytics.analyticsSourceClear,
  } satisfies Partial<RequestHandlers>;
}
