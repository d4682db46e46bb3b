/** The DataForSEO account from which everything comes. */

import { useQuery, useQueryClient } from '@tanstack/react-query';
import type { SeoReplies } from '#bridge/seo.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { seoKeys } from './keys.ts';

const PATH = '/settings/provider';

export const useSeoProviderStatus = () =>
  useQuery({
    queryKey: seoKeys.provider(),
    queryFn: async () => (await call<SeoReplies['GET /settings/provider']>('GET', PATH)).provider,
  });

export function useSetSeoProviderKey() {
  const queryClient = useQueryClient();
  return useSeoChange(
    async (key: { login: string; password: string }) => {
      const reply = await call<SeoReplies['PUT /settings/provider']>('PUT', PATH, key);
      queryClient.setQueryData(seoKeys.provider(), reply.provider);
      return reply.provider;
    },
    () => [],
  );
}

export const useRemoveSeoProviderKey = () =>
  useSeoChange(
    () => call('DELETE', PATH),
    () => [seoKeys.provider()],
  );
