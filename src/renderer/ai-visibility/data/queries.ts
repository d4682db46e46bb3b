/** What the screens read of one app in one storefront. Without an app every read waits. */

import { keepPreviousData, type QueryKey, useQuery } from '@tanstack/react-query';
import type {
  AiVisibilityAnswer,
  AiVisibilityCatalogEntry,
  AiVisibilityCompetitor,
  AiVisibilityFix,
  AiVisibilityIntent,
  AiVisibilityIntentDetail,
  AiVisibilityModel,
  AiVisibilityOpportunities,
  AiVisibilityOverview,
  AiVisibilityRun,
  AiVisibilityRunDetail,
  AiVisibilitySettings,
  AiVisibilitySources,
  AiVisibilityStatus,
  AiVisibilityStorefronts,
  AiVisibilityTrendPoint,
} from '#common/ai-visibility.ts';
import { withQuery } from '#renderer/data/orvanta-client.ts';
import { readBootstrapQueued } from './bootstrap-queued.ts';
import { type AiVisibilityError, apiGet } from './calls.ts';
import { aiVisibilityKeys } from './keys.ts';

type App = string | null;

/** During a set-up, while the owner waits. */
export const SET_UP_POLL_MS = 8000;
const SOON_MS = 30_000;
const LATER_MS = 60_000;
const NOT_HERE = 501;

/** Whoever asks again for what was refused gets the same answer, only later. */
const mayPass = (error: Error | null): boolean => {
  const { status } = (error ?? {}) as Partial<AiVisibilityError>;
  return status !== undefined && status >= 500 && status !== NOT_HERE;
};

export const readOf = <Reply>(queryKey: QueryKey, path: string, staleTime: number) => ({
  queryKey,
  queryFn: () => apiGet<Reply>(path),
  staleTime,
  retry: (failures: number, error: Error) => failures < 2 && mayPass(error),
});

export const settingsQuery = (app: App, country: string) => ({
  ...readOf<{ settings: AiVisibilitySettings | null }>(
    aiVisibilityKeys.settings(app, country),
    withQuery(`/${app}/settings`, { country }),
    SOON_MS,
  ),
  enabled: app !== null,
});

export const useAiVisibilitySettings = (app: App, country = 'us') =>
  useQuery({ ...settingsQuery(app, country), placeholderData: keepPreviousData });

export const useAiVisibilityStatus = (app: App, country: string) =>
  useQuery({
    ...readOf<AiVisibilityStatus>(
      aiVisibilityKeys.status(app, country),
      withQuery(`/${app}/status`, { country }),
      SOON_MS,
    ),
    enabled: app !== null,
    refetchInterval: ({ state: { data, error } }) => {
      if (app && readBootstrapQueued(app, country)) return SET_UP_POLL_MS;
      // Whether a scan runs isn't known after a failure either.
      return data?.latestRun?.status === 'running' || mayPass(error) ? SOON_MS : false;
    },
  });

export const intentsQuery = (app: App, country: string, model: AiVisibilityModel) => ({
  ...readOf<AiVisibilityIntent[]>(
    aiVisibilityKeys.intents(app, country, model),
    withQuery(`/${app}/intents`, { country, model }),
    LATER_MS,
  ),
  enabled: app !== null,
});

export const useAiVisibilityIntents = (
  app: App,
  country: string,
  model: AiVisibilityModel,
  { enabled = true, refetchInterval }: { enabled?: boolean; refetchInterval?: number } = {},
) =>
  useQuery({
    ...intentsQuery(app, country, model),
    enabled: app !== null && enabled,
    placeholderData: keepPreviousData,
    refetchInterval,
  });

export const useAiVisibilityIntentDetail = (
  app: App,
  intent: string | null,
  country: string,
  model: AiVisibilityModel,
  enabled = true,
) =>
  useQuery({
    ...readOf<AiVisibilityIntentDetail>(
      aiVisibilityKeys.intentDetail(app, intent, country, model),
      withQuery(`/${app}/intents/${intent}`, { country, model }),
      LATER_MS,
    ),
    enabled: app !== null && intent !== null && enabled,
  });

export const competitorsQuery = (
  app: App,
  country: string,
  model: AiVisibilityModel,
  windowDays: number,
) => ({
  ...readOf<AiVisibilityCompetitor[]>(
    aiVisibilityKeys.competitors(app, country, model, windowDays),
    withQuery(`/${app}/competitors`, { country, model, windowDays }),
    LATER_MS,
  ),
  enabled: app !== null,
});

export const overviewQuery = (app: App, country: string, model: AiVisibilityModel) => ({
  ...readOf<AiVisibilityOverview>(
    aiVisibilityKeys.overview(app, country, model),
    withQuery(`/${app}/overview`, { country, model }),
    LATER_MS,
  ),
  enabled: app !== null,
});

/** Of the whole app unless an intent is named. */
export const useAiVisibilityTrend = (
  app: App,
  country: string,
  model: AiVisibilityModel,
  windowDays = 30,
  intentId: string | null = null,
  enabled = true,
) =>
  useQuery({
    ...readOf<AiVisibilityTrendPoint[]>(
      aiVisibilityKeys.trend(app, country, model, windowDays, intentId),
      withQuery(`/${app}/trend`, { country, model, windowDays, intentId: intentId ?? undefined }),
      LATER_MS,
    ),
    enabled: app !== null && enabled,
    placeholderData: keepPreviousData,
  });

type Runs = { runs: AiVisibilityRun[] };

/** Newest first. */
export const useAiVisibilityRuns = (
  app: App,
  country: string,
  { refetchInterval }: { refetchInterval?: (runs: readonly AiVisibilityRun[]) => number | false },
) =>
  useQuery({
    ...readOf<Runs>(
      aiVisibilityKeys.runs(app, country),
      withQuery(`/${app}/runs`, { country, limit: 30 }),
      SOON_MS,
    ),
    enabled: app !== null,
    placeholderData: keepPreviousData,
    refetchInterval: ({ state }) => refetchInterval?.(state.data?.runs ?? []) ?? false,
  });

export const useAiVisibilityRunDetail = (app: App, country: string, run: string | null) =>
  useQuery({
    ...readOf<AiVisibilityRunDetail>(
      aiVisibilityKeys.runDetail(app, country, run),
      withQuery(`/${app}/runs/${run}`, { country }),
      SOON_MS,
    ),
    enabled: app !== null && run !== null,
    placeholderData: keepPreviousData,
  });

export const useAiVisibilityAnswer = (app: App, answer: string | null) =>
  useQuery({
    ...readOf<AiVisibilityAnswer>(
      aiVisibilityKeys.answer(app, answer),
      `/${app}/answers/${answer}`,
      LATER_MS,
    ),
    enabled: app !== null && answer !== null,
  });

export const useAiVisibilityOpportunities = (
  app: App,
  country: string,
  days = 30,
  enabled = true,
) =>
  useQuery({
    ...readOf<AiVisibilityOpportunities>(
      aiVisibilityKeys.opportunities(app, country, days),
      withQuery(`/${app}/opportunities`, { country, days }),
      LATER_MS,
    ),
    enabled: app !== null && enabled,
  });

export const useAiVisibilityIntentSources = (
  app: App,
  intent: string | null,
  country = 'us',
  days = 30,
) =>
  useQuery({
    ...readOf<AiVisibilitySources>(
      [...aiVisibilityKeys.intentSources(app, intent, country), days],
      withQuery(`/${app}/intents/${intent}/sources`, { country, days }),
      LATER_MS,
    ),
    enabled: app !== null && intent !== null,
  });

export const useAiVisibilityFixes = (app: App, country = 'us', intentId: string | null = null) =>
  useQuery({
    ...readOf<{ fixes: AiVisibilityFix[] }>(
      aiVisibilityKeys.fixes(app, country, intentId),
      withQuery(`/${app}/fixes`, { country, intentId: intentId ?? undefined }),
      SOON_MS,
    ),
    enabled: app !== null,
    select: ({ fixes }) => fixes,
  });

export const useAiVisibilityStorefronts = (app: App) =>
  useQuery({
    ...readOf<AiVisibilityStorefronts>(
      aiVisibilityKeys.storefronts(app),
      `/${app}/storefronts`,
      LATER_MS,
    ),
    enabled: app !== null,
  });

/** Where AI visibility is on, for all apps. */
export const useAiVisibilityCatalog = () =>
  useQuery(readOf<AiVisibilityCatalogEntry[]>(aiVisibilityKeys.catalog(), '/catalog', LATER_MS));
