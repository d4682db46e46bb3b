/** Pages that could link to the project, the letters to their owners, and the links that came of it. */

import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { seoKeys } from './keys.ts';

export type SeoOpportunity = {
  id: string;
  url: string;
  pageTitle: string | null;
  domain: string;
  discoveredFromKeyword: string | null;
  opportunityType: string;
  relevanceScore: number | null;
  contactEmail: string | null;
  contactFormUrl: string | null;
  /** "new", "ignored", and what comes of a pitch. */
  status: string;
};

type SeoOpportunityDiscovery = {
  pagesInspected: number;
  candidatesConsidered: number;
  created: number;
  skippedAlreadyLinked: number;
};

export type SeoThread = {
  id: string;
  subject: string;
  pitchBody: string;
  personalizationNotes: string[];
  /** Null when the pitch goes through the page's contact form. */
  contactEmail: string | null;
  status: 'draft' | 'queued' | 'sent' | 'replied' | 'won' | 'lost';
  sendError: string | null;
  followupCount: number;
  maxFollowups: number;
  lastMessageAt: string | null;
  sentAt: string | null;
  updatedAt: string | null;
};

type SeoThreadMessage = {
  id: string;
  direction: 'inbound' | 'outbound';
  sentAt: string;
  body: string;
};

export type SeoThreadDetail = {
  thread: SeoThread;
  /** The page that the pitch is about, while it is known. */
  opportunity?: SeoOpportunity;
  messages: SeoThreadMessage[];
};

export type SeoBacklink = {
  id: string;
  sourceUrl: string;
  targetUrl: string;
  anchorText: string | null;
  status: 'live' | 'changed' | 'lost' | 'pending';
  verifyError: string | null;
  /** None for a link that search engines follow. */
  relAttributes: string[];
  lastVerifiedAt: string | null;
};

const keys = {
  opportunities: [...seoKeys.all, 'opportunities'],
  threads: [...seoKeys.all, 'threads'],
  thread: (id: string) => [...seoKeys.all, 'thread', id],
  backlinks: [...seoKeys.all, 'backlinks'],
};

/** The overview counts them. */
const outdatesLinks = () => [keys.backlinks, seoKeys.stats()];

/** An empty status is any. */
export const useSeoBacklinks = (projectId: string, status: string) =>
  useQuery({
    queryKey: [...keys.backlinks, projectId, status],
    queryFn: async () => {
      const query = { project: projectId, status: status || undefined, limit: 200 };
      const path = withQuery('/backlinks', query);
      return (await call<{ backlinks: SeoBacklink[] }>('GET', path)).backlinks;
    },
    staleTime: 60_000,
  });

export const useAddBacklink = () =>
  useSeoChange(
    (link: { projectId: string; sourceUrl: string }) => call('POST', '/backlinks', link),
    outdatesLinks,
  );

export const useVerifyBacklink = () =>
  useSeoChange((id: string) => call('POST', `/backlinks/${id}/verify`), outdatesLinks);

export const useRemoveBacklink = () =>
  useSeoChange((id: string) => call('DELETE', `/backlinks/${id}`), outdatesLinks);

export const useSeoOpportunities = (projectId: string, status: string) =>
  useQuery({
    queryKey: [...keys.opportunities, projectId, status],
    queryFn: async () => {
      const query = { project: projectId, status: status || undefined, limit: 100 };
      const path = withQuery('/opportunities', query);
      return (await call<{ opportunities: SeoOpportunity[] }>('GET', path)).opportunities;
    },
    staleTime: 30_000,
    placeholderData: keepPreviousData,
  });

const outdatesProspects = () => [keys.opportunities, seoKeys.stats()];

export const useDiscoverOpportunities = () =>
  useSeoChange(
    async (projectId: string) =>
      (
        await call<{ discovery: SeoOpportunityDiscovery }>('POST', '/opportunities/discover', {
          projectId,
        })
      ).discovery,
    outdatesProspects,
  );

export const useAddOpportunity = () =>
  useSeoChange(
    (page: { projectId: string; url: string }) => call('POST', '/opportunities', page),
    outdatesProspects,
  );

export const useIgnoreOpportunity = () =>
  useSeoChange(
    (id: string) => call('PATCH', `/opportunities/${id}`, { status: 'ignored' }),
    outdatesProspects,
  );

export const useDraftPitch = () =>
  useSeoChange(
    (id: string) => call('POST', `/opportunities/${id}/draft`, {}),
    () => [keys.opportunities, keys.threads, seoKeys.stats()],
  );

export const useSeoThreads = (projectId: string, status: string) =>
  useQuery({
    queryKey: [...keys.threads, projectId, status],
    queryFn: async () => {
      const query = { project: projectId, status: status || undefined, limit: 100 };
      return (await call<{ threads: SeoThread[] }>('GET', withQuery('/threads', query))).threads;
    },
    staleTime: 20_000,
    placeholderData: keepPreviousData,
  });

export const useSeoThread = (id: string) =>
  useQuery({
    queryKey: keys.thread(id),
    queryFn: () => call<SeoThreadDetail>('GET', `/threads/${id}`),
  });

type PitchTexts = { id: string; subject: string; pitchBody: string };

export const useUpdateThread = () =>
  useSeoChange(
    ({ id, ...texts }: PitchTexts) => call('PATCH', `/threads/${id}`, texts),
    (_, { id }) => [keys.thread(id), keys.threads],
  );

export type ThreadAction = 'queue' | 'send' | 'stop' | 'won';

type ThreadChange = {
  id: string;
  action: ThreadAction;
  /** Where the won link stands, when it is known. */
  sourceUrl?: string;
};

export const useThreadAction = () =>
  useSeoChange(
    ({ id, action, sourceUrl }: ThreadChange) =>
      call('POST', `/threads/${id}/${action}`, sourceUrl ? { sourceUrl } : undefined),
    (_, { id }) => [
      keys.thread(id),
      keys.threads,
      keys.opportunities,
      keys.backlinks,
      seoKeys.stats(),
    ],
  );
