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

/** From which the owner's letters go out; only the hosted service sends any. */
type SeoMailbox = {
  id: string;
  enabled: boolean;
  fromName: string;
  fromEmail: string;
  smtpHost: string;
  smtpPort: number;
  sentToday: number;
  dailySendLimit: number;
  lastVerifiedAt: string | null;
  verifyError: string | null;
};

export type NewMailbox = Pick<SeoMailbox, 'fromName' | 'fromEmail' | 'smtpHost' | 'smtpPort'> & {
  smtpUser: string;
  smtpPass: string;
  imapHost: string | null;
  imapUser: string;
  imapPass: string;
};

const MAILBOXES = '/settings/mailboxes';
const mailboxesKey = [...seoKeys.all, 'mailboxes'];
const outdatesMailboxes = () => [mailboxesKey];

export const useSeoMailboxes = () =>
  useQuery({
    queryKey: mailboxesKey,
    queryFn: async () => (await call<{ mailboxes: SeoMailbox[] }>('GET', MAILBOXES)).mailboxes,
  });

export const useUpsertSeoMailbox = () =>
  useSeoChange((mailbox: NewMailbox) => call('PUT', MAILBOXES, mailbox), outdatesMailboxes);

export const useVerifySeoMailbox = () =>
  useSeoChange((id: string) => call('POST', `${MAILBOXES}/${id}/verify`), outdatesMailboxes);

export const useDeleteSeoMailbox = () =>
  useSeoChange((id: string) => call('DELETE', `${MAILBOXES}/${id}`), outdatesMailboxes);
