/** Looks up where a project stands for one of its keywords, and remembers it. */

import type { SeoKeyword, SeoProject, SeoRankCheck } from '#common/seo.ts';
import { ServiceError, type ServiceFailureKind } from '#common/service-error.ts';
import { ProviderUnavailableError } from '#integrations/dataforseo.ts';
import { createLogger } from '#node/logger.ts';
import { reasonOf } from './errors.ts';
import { recordSpend, searchWithinBudget } from './provider-budget.ts';
import { atProvider } from './provider-tasks.ts';
import { extractProjectPositions, fetchSerp } from './search-results.ts';
import { recordRankCheck } from './store/rank-checks.ts';
import { getCachedSerp, type SerpResult, storeSerpSnapshot } from './store/serp-snapshots.ts';

const log = createLogger('seo-local');

type RankCheckOutcome =
  | { status: 'checked'; rankCheck: SeoRankCheck; serp: SerpResult; fromCache: boolean }
  | { status: 'skipped_budget' }
  | { status: 'failed'; error: string; isForAll: boolean };

type RankCheckOptions = {
  project: SeoProject;
  keyword: SeoKeyword;
  checkSource?: SeoRankCheck['checkSource'];
  /** For one keyword that its owner asks for: searches anew, and the budget doesn't hold it up. */
  isForced?: boolean;
};

type FoundSerp = { serp: SerpResult; snapshotId: string | null; fromCache: boolean };

export async function checkKeywordRank(options: RankCheckOptions): Promise<RankCheckOutcome> {
  const { project, keyword, checkSource = 'scheduled' } = options;
  try {
    const found = await findSerp(options);
    if (!found) return { status: 'skipped_budget' };
    const { serp, snapshotId, fromCache } = found;
    const rankCheck = recordRankCheck({
      keyword,
      ...extractProjectPositions(serp, project),
      aiOverviewPresent: serp.aiOverview.present,
      aiOverviewCitedDomains: serp.aiOverview.citedDomains,
      topResults: serp.organic,
      totalResults: serp.totalResults,
      provider: fromCache ? 'pool' : serp.provider,
      snapshotId,
      checkSource,
    });
    return { status: 'checked', rankCheck, serp, fromCache };
  } catch (error) {
    log.warn(`keyword check failed (${keyword.keyword})`, error);
    return { status: 'failed', error: reasonOf(error), isForAll: isForAll(error) };
  }
}

const FOR_ALL: ReadonlySet<ServiceFailureKind> = new Set([
  'unreachable',
  'intercepted',
  'clock',
  'auth',
  'forbidden',
  'rate_limit',
]);

/** The network or the account fails, whatever is searched, and nothing was paid for. */
const isForAll = (error: unknown): boolean =>
  error instanceof ProviderUnavailableError ||
  (error instanceof ServiceError && FOR_ALL.has(error.kind));

/** A search that was paid for today costs nothing more. Null while the budget allows no new one. */
async function findSerp({
  project,
  keyword,
  isForced,
}: RankCheckOptions): Promise<FoundSerp | null> {
  const cached = project.dataPoolEnabled && !isForced ? getCachedSerp(keyword) : null;
  if (cached) {
    const { id: projectId, ownerEmail } = project;
    const { provider } = cached.serp;
    recordSpend({ projectId, ownerEmail, provider, step: 'pool_hit', costMicros: 0 });
    return { ...cached, fromCache: true };
  }
  const search = () => atProvider(project, 'serp', (send) => fetchSerp(send, keyword));
  const found = await (isForced ? search() : searchWithinBudget(project, search));
  if (!found) return null;
  const { result: serp } = found;
  return { serp, snapshotId: storeSerpSnapshot(serp), fromCache: false };
}
