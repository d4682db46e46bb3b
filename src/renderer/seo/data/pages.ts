/** Pages worth writing: what reviewers complain of, briefs for writers, and templates of many pages. */

import { useQuery } from '@tanstack/react-query';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { call } from '../request-routing.ts';
import { useSeoChange } from './change.ts';
import { seoKeys } from './keys.ts';

export type PageType = 'problem' | 'vs' | 'alternative' | 'roundup' | 'use_case';

export type MinedApp = {
  platform: string;
  appId: string;
  name: string;
  iconUrl: string | null;
  lowRatingCount: number;
};

export type SeoComplaintCluster = {
  theme: string;
  suggestedPageType: PageType;
  /** Their names. */
  apps: string[];
  frequency: string;
  quotes: string[];
  searchQueries: string[];
};

export type SeoComplaintMine = {
  id: string;
  projectId: string;
  status: 'queued' | 'running' | 'done' | 'failed';
  apps: MinedApp[];
  clusters: SeoComplaintCluster[];
  /** Low-rated reviews that were read. */
  reviewCount: number;
  /** Also tells why nothing was found. */
  error: string | null;
  createdAt: string;
  finishedAt: string | null;
};

export type SeoPageBrief = {
  id: string;
  projectId: string;
  keyword: string;
  pageType: PageType;
  /** "published" is a live page. */
  status: string;
  publishedUrl: string | null;
  createdAt: string;
  brief: {
    title: string;
    metaDescription: string;
    h1: string;
    answerFirst100Words: string;
    outline: { h2: string; bullets: string[] }[];
    competitorsToInclude: { name: string; honestPositioning: string }[];
    secondaryKeywords: string[];
    faq: { question: string; answer: string }[];
    ctaLine: string;
    screenshotBrief: string;
  };
};

export type SeoTemplatePreset = { variable: string; label: string; values: string[] };

export type ExpandedKeyword = {
  keyword: string;
  searchVolume: number | null;
  zeroVolume: boolean;
  alreadyTracked: boolean;
};

const keys = {
  mines: (projectId: string) => [...seoKeys.all, 'complaint-mines', projectId],
  mine: (id: string) => [...seoKeys.all, 'complaint-mine', id],
  briefs: (projectId: string) => [...seoKeys.all, 'briefs', projectId],
  brief: (id: string) => [...seoKeys.all, 'brief', id],
};

export const isMining = ({ status }: Pick<SeoComplaintMine, 'status'>): boolean =>
  status === 'queued' || status === 'running';

const POLL_MS = 4000;

export const useComplaintMines = (projectId: string) =>
  useQuery({
    queryKey: keys.mines(projectId),
    queryFn: async () => {
      const path = withQuery('/complaints', { project: projectId, limit: 20 });
      return (await call<{ mines: SeoComplaintMine[] }>('GET', path)).mines;
    },
    refetchInterval: ({ state }) => (state.data?.some(isMining) ? POLL_MS : false),
  });

export const useComplaintMine = (id: string) =>
  useQuery({
    queryKey: keys.mine(id),
    queryFn: async () => (await call<{ mine: SeoComplaintMine }>('GET', `/complaints/${id}`)).mine,
    refetchInterval: ({ state }) => (state.data && isMining(state.data) ? POLL_MS : false),
  });

type MiningRequest = { projectId: string; apps: Omit<MinedApp, 'lowRatingCount'>[] };

export const useStartComplaintMine = () =>
  useSeoChange(
    async (wanted: MiningRequest) =>
      (await call<{ mine: SeoComplaintMine }>('POST', '/complaints/mine', wanted)).mine,
    ({ projectId }) => [keys.mines(projectId)],
  );

export const useTrackComplaintQueries = (mineId: string) =>
  useSeoChange((queries: readonly string[]) =>
    call('POST', `/complaints/${mineId}/track`, { queries }),
  );

export const usePageBriefs = (projectId: string) =>
  useQuery({
    queryKey: keys.briefs(projectId),
    queryFn: async () => {
      const path = withQuery('/briefs', { project: projectId, limit: 100 });
      return (await call<{ briefs: SeoPageBrief[] }>('GET', path)).briefs;
    },
    staleTime: 15_000,
  });

export const usePageBriefMarkdown = (id: string) =>
  useQuery({
    queryKey: keys.brief(id),
    queryFn: () =>
      call<{ brief: SeoPageBrief; markdown: string }>('GET', `/briefs/${id}?format=markdown`),
    staleTime: 60_000,
  });

export type BriefRequest = {
  projectId: string;
  keyword: string;
  pageType: PageType;
  sourceKind: 'manual' | 'complaint';
  complaintMineId?: string;
  /** From 0. */
  clusterIndex?: number;
  notes?: string;
};

export const useCreatePageBrief = () =>
  useSeoChange(
    async (wanted: BriefRequest) =>
      (await call<{ brief: SeoPageBrief }>('POST', '/briefs', wanted)).brief,
    ({ projectId }) => [keys.briefs(projectId)],
  );

export const usePublishPageBrief = () =>
  useSeoChange(
    async ({ id, publishedUrl }: { id: string; publishedUrl: string | null }) => {
      const change = { status: 'published', publishedUrl };
      return (await call<{ brief: SeoPageBrief }>('PATCH', `/briefs/${id}`, change)).brief;
    },
    ({ id, projectId }) => [keys.briefs(projectId), keys.brief(id)],
  );

export const useDeletePageBrief = (projectId: string) =>
  useSeoChange(
    (id: string) => call('DELETE', `/briefs/${id}`),
    () => [keys.briefs(projectId)],
  );

export const useTemplatePresets = (projectId: string) =>
  useQuery({
    queryKey: [...seoKeys.all, 'template-presets', projectId],
    queryFn: async () => {
      const path = withQuery('/templates/presets', { project: projectId });
      return (await call<{ presets: SeoTemplatePreset[] }>('GET', path)).presets;
    },
  });

type Template = {
  projectId: string;
  template: string;
  /** Those that the user typed; of the others the service knows the values. */
  variables: Readonly<Record<string, readonly string[]>>;
};

export const useExpandTemplate = () =>
  useSeoChange(
    async (template: Template) =>
      (await call<{ rows: ExpandedKeyword[] }>('POST', '/templates/expand', template)).rows,
    () => [],
  );

export const useTrackTemplateKeywords = () =>
  useSeoChange((tracked: { projectId: string; keywords: readonly string[] }) =>
    call('POST', '/templates/track', tracked),
  );
