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
import { buildDashboardData, type DashboardData } from '../dashboard-data.ts';
import { buildIntentMatrix, type IntentMatrixRow } from '../intent-matrix.ts';
import {
  competitorsQuery,
  intentsQuery,
  overviewQuery,
  settingsQuery,
  useAiVisibilityIntents,
} from './queries.ts';

type ByModel<Value> = Partial<Record<AiVisibilityModel, Value>>;

/** All four until the settings say otherwise. */
export function useAiVisibilityEnabledModels(app: string | null, country: string) {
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
    ready: app !== null && !settings.isPending,
  };
}

const byModel = <Value>(
  models: readonly AiVisibilityModel[],
  values: readonly (Value | undefined)[],
): ByModel<Value> =>
  Object.fromEntries(
    models.flatMap((model, place) =>
      values[place] === undefined ? [] : [[model, values[place]] as const],
    ),
  ) as ByModel<Value>;

type Result<Value> = { data: Value | undefined; isLoading: boolean; error: Error | null };

const together = <Value>(results: readonly Result<Value>[]) => ({
  data: results.map(({ data }) => data),
  isLoading: results.some(({ isLoading }) => isLoading),
  /** Of one that has nothing to show. */
  error: results.find(({ data, error }) => error && data === undefined)?.error ?? null,
});

export type AiVisibilityDashboardData = DashboardData & {
  overviewsByModel: ByModel<AiVisibilityOverview>;
};

export function useAiVisibilityDashboard(
  app: string | null,
  country: string,
  ownerTrackId: string | null,
  windowDays = 14,
) {
  const { models, primaryModel, ready } = useAiVisibilityEnabledModels(app, country);
  const competitors = useQueries({
    queries: models.map((model) => ({
      ...competitorsQuery(app, country, model, windowDays),
      enabled: ready,
    })),
    combine: together<AiVisibilityCompetitor[]>,
  });
  const overviews = useQueries({
    queries: models.map((model) => ({ ...overviewQuery(app, country, model), enabled: ready })),
    combine: together<AiVisibilityOverview>,
  });
  const intents = useAiVisibilityIntents(app, country, primaryModel, { enabled: ready });
  const data = useMemo((): AiVisibilityDashboardData => {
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
  return {
    data: app === null ? null : data,
    isLoading: !ready || competitors.isLoading || overviews.isLoading || intents.isLoading,
    error: competitors.error ?? overviews.error,
    intents: intents.data,
    intentsModel: primaryModel,
  };
}

/** How each assistant sees each intent. */
export function useAiVisibilityIntentMatrix(
  app: string | null,
  country: string,
): { models: AiVisibilityModel[]; rows: IntentMatrixRow[]; isLoading: boolean } {
  const { models, ready } = useAiVisibilityEnabledModels(app, country);
  const intents = useQueries({
    queries: models.map((model) => ({ ...intentsQuery(app, country, model), enabled: ready })),
    combine: together<AiVisibilityIntent[]>,
  });
  const rows = useMemo(
    () => buildIntentMatrix(byModel(models, intents.data), models),
    [models, intents.data],
  );
  return { models, rows, isLoading: app !== null && (!ready || intents.isLoading) };
}
