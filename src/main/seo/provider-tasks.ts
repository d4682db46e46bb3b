/** Work at the provider for one project: every task it sends is booked, those that fail too. */

import type { LooseRecord } from '#common/loose-values.ts';
import type { SeoProject } from '#common/seo.ts';
import {
  type DataForSeoAuth,
  dfsPost,
  marketFields,
  ProviderRequestError,
} from '#integrations/dataforseo.ts';
import { recordSpend, type SpendStep } from './provider-budget.ts';
import { requireLocalAuth } from './provider-login.ts';
import type { Market } from './store/keyword-metrics.ts';

/** The results of one task; those about searches are told where people search. */
export type SendTask = (path: string, task: LooseRecord, market?: Market) => Promise<unknown[]>;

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
