/** What several screens read of one app in one storefront. */

import { keepPreviousData } from '@tanstack/react-query';
import type { AiVisibilityModel } from '#common/ai-visibility.ts';
import { aiVisibilityRoutes as routes } from '#common/api/ai-visibility.ts';
import { HOUR_MS, MINUTE_MS } from '#common/times.ts';
import { mayPass } from '#renderer/data/api/error.ts';
import { apiQuery, useApiQuery } from '#renderer/data/api/hooks.ts';
import { readBootstrapQueued } from './bootstrap-queued.ts';

/** During a set-up, while the owner waits. */
export const SET_UP_POLL_MS = 8000;

/** Scans and set-ups change it by themselves. */
export const SOON_STALE = { staleTime: MINUTE_MS / 2, placeholderData: keepPreviousData };

export const settingsQuery = (appId: string, country: string) =>
  apiQuery(routes.getSettings, { appId, country }, SOON_STALE);

export const useAiVisibilityStatus = (appId: string, country: string) =>
  useApiQuery(
    routes.getStatus,
    { appId, country },
    {
      staleTime: SOON_STALE.staleTime,
      refetchInterval: ({ state: { data, error } }) => {
        if (readBootstrapQueued(appId, country)) return SET_UP_POLL_MS;
        // Whether a scan runs isn't known after a failure either.
        const mayRun = data?.latestRun?.status === 'running' || (error !== null && mayPass(error));
        const next = data?.setup.enabled ? Date.parse(data.setup.nextScanAt ?? '') : Number.NaN;
        if (mayRun || next <= Date.now()) return SOON_STALE.staleTime;
        return Math.min(next - Date.now(), HOUR_MS) || false;
      },
    },
  );

export const intentsQuery = (appId: string, country: string, model: AiVisibilityModel) =>
  apiQuery(
    routes.listIntents,
    { appId, country, model },
    { staleTime: MINUTE_MS, placeholderData: keepPreviousData },
  );
