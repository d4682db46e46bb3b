/** Purchases that Superwall reports to the hosted service; one address for the whole account. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { SuperwallWebhook } from '#common/analytics.ts';
import { cloud, worthRetrying } from './calls.ts';
import { appAnalyticsKeys } from './keys.ts';

export const useSuperwallWebhook = () =>
  useQuery({
    queryKey: appAnalyticsKeys.superwall(),
    queryFn: () => cloud<SuperwallWebhook | null>('GET', '/analytics/superwall'),
    retry: worthRetrying,
  });

/** Nothing asks for an address, `rotate` for another one. */
type WebhookChange = { signingSecret?: string; rotate?: true };

export function useUpdateSuperwallWebhook() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (change: WebhookChange) =>
      cloud<SuperwallWebhook>('POST', '/analytics/superwall', change),
    onSuccess: (webhook) => queryClient.setQueryData(appAnalyticsKeys.superwall(), webhook),
  });
}
