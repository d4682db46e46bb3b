/** Smart links, the conversions that are sent back to ad networks, and what Superwall reports. */

import {
  hostedAnalyticsRoutes,
  smartLinkRoutes as links,
  adSignalRoutes as signals,
  superwallRoutes as superwall,
} from '#common/api/analytics.ts';
import { useApiChange } from '#renderer/data/api/hooks.ts';

export const useCreateSmartLink = () => useApiChange(links.createLink, links);
export const useUpdateSmartLink = () => useApiChange(links.updateLink, links);
export const useDeleteSmartLink = () => useApiChange(links.deleteLink, links);

/** The post shows its link too. */
export const useCreatePostLink = () =>
  useApiChange(links.createLink, hostedAnalyticsRoutes.getOrganic, links);

/** The log tells of every change. */
export const useUpdateSignalsConfig = () => useApiChange(signals.updateSignals, signals);
export const useSendSignalTest = () => useApiChange(signals.sendTest, signals);
export const useRetrySignalDelivery = () => useApiChange(signals.retryDelivery, signals);

export const useUpdateSuperwallWebhook = () => useApiChange(superwall.updateWebhook, superwall);
