/** The DataForSEO account from which everything comes, and the mailboxes from which letters go out. */

import { seoProviderRoutes as provider } from '#common/api/seo.ts';
import { seoMailboxRoutes as mailboxes } from '#common/api/seo-outreach.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useSeoProviderStatus = () =>
  useApiQuery(provider.getProvider, {}, { select: (reply) => reply.provider });

export const useSetSeoProviderKey = () => useApiChange(provider.setProvider, provider.getProvider);
export const useRemoveSeoProviderKey = () =>
  useApiChange(provider.removeProvider, provider.getProvider);

export const useSeoMailboxes = () =>
  useApiQuery(mailboxes.listMailboxes, {}, { select: (reply) => reply.mailboxes });

export const useUpsertSeoMailbox = () => useApiChange(mailboxes.saveMailbox, mailboxes);
export const useVerifySeoMailbox = () => useApiChange(mailboxes.verifyMailbox, mailboxes);
export const useDeleteSeoMailbox = () => useApiChange(mailboxes.deleteMailbox, mailboxes);
