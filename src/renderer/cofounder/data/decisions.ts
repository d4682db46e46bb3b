import { skipToken, useInfiniteQuery } from '@tanstack/react-query';
import { DECISIONS_AT_ONCE, decisionRoutes } from '#common/api/decisions.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useDecisionLog = (appId: string | null, lookbackDays: number) =>
  useInfiniteQuery({
    queryKey: [...apiKey(decisionRoutes.getDecisionLog), { appId, lookbackDays }],
    queryFn:
      appId === null
        ? skipToken
        : ({ pageParam: offset }) =>
            callApi(decisionRoutes.getDecisionLog, { appId, lookbackDays, offset }),
    initialPageParam: 0,
    getNextPageParam: ({ decisions }, pages) =>
      decisions.length < DECISIONS_AT_ONCE ? undefined : pages.length * DECISIONS_AT_ONCE,
    select: ({ pages }) => pages.flatMap(({ decisions }) => decisions),
  });

/** Of all apps without an id. */
export const useScorecard = (appId: string | null, days: number) =>
  useApiQuery(decisionRoutes.getScorecard, { appId, days }, { staleTime: 30_000 });
