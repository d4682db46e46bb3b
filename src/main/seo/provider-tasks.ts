/** Work at the provider for one project: every task it sends is booked, those that fail too. */

import { countryName } from '#common/english-names.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import type { SeoProject } from '#common/seo.ts';
import {
  type DataForSeoAuth,
  dfsPost,
  hasSearchData,
  marketFields,
  ProviderRequestError,
} from '#integrations/dataforseo.ts';
import { LocalSeoError } from './errors.ts';
import { recordSpend, type SpendStep } from './provider-budget.ts';
import { requireLocalAuth } from './provider-login.ts';
import type { Market } from './store/keyword-metrics.ts';

/** The results of one task; those about searches are told where people search. */
export type SendTask = (path: string, task: LooseRecord, market?: Market) => Promise<unknown[]>;

/** Where what the provider knows of searches and websites is asked for. */
export const LABS = '/v3/dataforseo_labs/google';

export class NoSearchDataError extends LocalSeoError {
  constructor(country: string) {
    const place = countryName(country.toUpperCase());
    super(
      'NO_SEARCH_DATA',
      `DataForSEO knows no searches of ${place}, only where websites stand there: add the keywords that matter to you yourself.`,
      400,
    );
  }
}

export async function atProvider<Result>(
  { id: projectId, ownerEmail }: SeoProject,
  step: SpendStep,
  work: (send: SendTask) => Promise<Result>,
  unitsOf: (result: Result) => number = () => 1,
): Promise<{ result: Result; costMicros: number }> {
  let auth: DataForSeoAuth | null = null;
  let costMicros = 0;
  const send: SendTask = async (path, task, market) => {
    auth ??= await requireLocalAuth();
    if (market && path.startsWith(LABS) && !(await hasSearchData(market.country, auth))) {
      throw new NoSearchDataError(market.country);
    }
    const place = market && (await marketFields(market, auth));
    try {
      const answer = await dfsPost(path, { ...task, ...place }, auth);
      costMicros += answer.costMicros;
      return answer.results;
    } catch (error) {
      if (error instanceof ProviderRequestError) costMicros += error.costMicros;
      throw error;
    }
  };
  const book = (units: number) => {
    recordSpend({ projectId, ownerEmail, provider: 'dataforseo', step, units, costMicros });
  };
  try {
    const result = await work(send);
    book(unitsOf(result));
    return { result, costMicros };
  } catch (error) {
    if (costMicros > 0) book(1);
    throw error;
  }
}
