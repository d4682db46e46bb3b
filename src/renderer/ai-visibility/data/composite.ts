/** What takes several reads: one for each assistant that is scanned. */

import { useQueries, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityCompetitor,
  type AiVisibilityIntent,
  type AiVisibilityModel,
  type AiVisibilityOverview,
  assistantsIn,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { sumOf } from '#common/figures.ts';
import { MINUTE_MS } from '#common/times.ts';
import { apiQuery } from '#renderer/data/api/hooks.ts';
import type { Query } from '#renderer/ui/query-view.tsx';
import { buildDashboardData, type DashboardData } from '../dashboard-data.ts';
import { buildIntentMatrix, type IntentMatrixRow } from '../intent-matrix.ts';
import { intentsQuery, settingsQuery } from './queries.ts';

type ByModel<Value> = Partial<Record<AiVisibilityModel, Value>>;

/** All four until the settings say otherwise. */
export function useAiVisibilityEnabledModels(app: string, country: string) {
  const settings = useQuery(settingsQuery(app, country));
  // The texts are the same after every read, so that nothing below begins anew.
  const chosen = settings.data?.settings?.models.join() ?? '';
  const models = useMemo(() => {
    const known = assistantsIn(chosen.split(','));
    return known.length > 0 ? known : [...AI_VISIBILITY_MODEL_SLUGS];
  }, [chosen]);
  return {
    models,
    primaryModel: models[0] ?? 'chatgpt',
    ready: !settings.isPending,
  };
}

const byModel = <Value>(
  models: readonly AiVisibilityModel[],
  values: readonly Value[],
): ByModel<Value> =>
  Object.fromEntries(models.map((model, place) => [model, values[place]])) as ByModel<Value>;

/** There when all of them are: what only some assistants say would pass for a bad result. */
function together<Value>(reads: readonly Query<Value>[]): Query<Value[]> {
  const data = reads.flatMap((read) => (read.data === undefined ? [] : [read.data]));
  const missing = reads.filter((read) => read.data === undefined);
  const asked = missing.length > 0 ? missing : reads;
  return {
    data: missing.length > 0 ? undefined : data,
    error: asked.find(({ error }) => error)?.error ?? null,
    errorUpdateCount: sumOf(asked.map(({ errorUpdateCount }) => errorUpdateCount)),
    isFetching: reads.some(({ isFetching }) => isFetching),
    refetch: () => Promise.all(asked.map(({ refetch }) => refetch())),
  };
}

export type AiVisibilityDashboardData = DashboardData & {
  overviewsByModel: ByModel<AiVisibilityOverview>;
};

export function useAiVisibilityDashboard(
  app: string,
  country: string,
  ownerTrackId: string | null,
) {
  const { models, primaryModel, ready } = useAiVisibilityEnabledModels(app, country);
  const competitors = useQueries({
    queries: models.map((model) => ({
      ...apiQuery(
        aiVisibilityRoutes.listCompetitors,
        { appId: app, country, model },
        { staleTime: MINUTE_MS },
      ),
      enabled: ready,
    })),
    combine: together<AiVisibilityCompetitor[]>,
  });
  const overviews = useQueries({
    queries: models.map((model) => ({
      ...apiQuery(
        aiVisibilityRoutes.getOverview,
        { appId: app, country, model },
        { staleTime: MINUTE_MS },
      ),
      enabled: ready,
    })),
    combine: together<AiVisibilityOverview>,
  });
  const intents = useQuery({ ...intentsQuery(app, country, primaryModel), enabled: ready });
  const data = useMemo((): AiVisibilityDashboardData | undefined => {
    if (!competitors.data || !overviews.data) return undefined;
    const overviewsByModel = byModel(models, overviews.data);
    return {
      ...buildDashboardData(
        byModel(models, competitors.data),
        overviewsByModel,
        intents.data,
        ownerTrackId,
      ),
      overviewsByModel,
    };
  }, [models, competitors.data, overviews.data, intents.data, ownerTrackId]);
  const figures: Query<AiVisibilityDashboardData> = {
    ...together<unknown>([competitors, overviews]),
    data,
  };
  return { figures, intents: intents.data, intentsModel: primaryModel };
}

/** How each assistant sees each intent. */
export function useAiVisibilityIntentMatrix(app: string, country: string) {
  const { models, ready } = useAiVisibilityEnabledModels(app, country);
  const intents = useQueries({
    queries: models.map((model) => ({ ...intentsQuery(app, country, model), enabled: ready })),
    combine: together<AiVisibilityIntent[]>,
  });
  const data = useMemo(
    () => intents.data && buildIntentMatrix(byModel(models, intents.data), models),
    [models, intents.data],
  );
  const matrix: Query<IntentMatrixRow[]> = { ...intents, data };
  return { models, matrix };
}
