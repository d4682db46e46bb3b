/** Checks all keywords of a project, a few at a time, and one scan a project at a time. */

import { errorMessage } from '#common/error-message.ts';
import { pMap } from '#common/p-map.ts';
import type { SeoKeyword, SeoProject, SeoRankCheck, SeoScanSummary } from '#common/seo.ts';
import { movement } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import { discoverCompetitors } from './competitors.ts';
import { LocalSeoError } from './errors.ts';
import { fetchKeywordMetrics } from './keyword-research.ts';
import { getBudgetState } from './provider-budget.ts';
import { atProvider } from './provider-tasks.ts';
import { checkKeywordRank } from './rank-checks.ts';
import { findStaleKeywords, saveKeywordMetrics } from './store/keyword-metrics.ts';
import { listActiveKeywords, listWaitingKeywords, markFailed } from './store/keywords.ts';
import {
  beginRound,
  claimManualScanSlot,
  markScanned,
  noteScanFailure,
  releaseManualScanSlot,
  requireProject,
} from './store/projects.ts';
import { pruneSnapshots } from './store/serp-snapshots.ts';

const log = createLogger('seo-local');

const MAX_KEYWORDS = 500;

/** A search takes some ten seconds. */
const CONCURRENT_CHECKS = 5;

/** Refused searches are paid for too: after so many in a row the other keywords wait. */
const MAX_REFUSALS = 5;

const running = new Map<string, Promise<SeoScanSummary>>();

type ScanOptions = {
  checkSource: SeoRankCheck['checkSource'];
  /** Only what had no turn in the latest round: a spent budget, a lost network or the owner ended it. */
  isRest?: boolean;
  signal?: AbortSignal | undefined;
};

/** Whoever asks for a scan while one runs gets that one: a second would cost its owner twice. */
export function runLocalScan(project: SeoProject, options: ScanOptions): Promise<SeoScanSummary> {
  const { id } = project;
  return running.getOrInsertComputed(id, () =>
    scan(project, options).finally(() => running.delete(id)),
  );
}

async function scan(
  project: SeoProject,
  { checkSource, isRest = false, signal }: ScanOptions,
): Promise<SeoScanSummary> {
  const summary: SeoScanSummary = {
    checked: 0,
    fromPool: 0,
    improved: 0,
    declined: 0,
    failed: 0,
    notTried: 0,
    skippedBudget: 0,
    competitorsAdded: 0,
  };
  if (!project.enabled) return { ...summary, skipped: 'disabled' };
  const waiting = isRest ? listWaitingKeywords : listActiveKeywords;
  const keywords = waiting(project.id, MAX_KEYWORDS);
  if (keywords.length === 0) return { ...summary, skipped: 'no_keywords' };
  if (!isRest) beginRound(project.id);
  pruneSnapshots();

  let refusals = 0;
  await pMap(keywords, CONCURRENT_CHECKS, async (keyword) => {
    if (signal?.aborted) return;
    if (refusals >= MAX_REFUSALS) {
      summary.notTried += 1;
      return;
    }
    const outcome = await checkKeywordRank({ project, keyword, checkSource });
    if (outcome.status === 'skipped_budget') summary.skippedBudget += 1;
    else if (outcome.status === 'failed') {
      summary.failure ??= outcome.error;
      if (outcome.isForAll) {
        refusals = MAX_REFUSALS;
        summary.notTried += 1;
        return;
      }
      refusals += 1;
      summary.failed += 1;
      markFailed(keyword.id);
    } else {
      summary.checked += 1;
      if (outcome.fromCache) summary.fromPool += 1;
      else refusals = 0;
      const moved = movement({
        latest: outcome.rankCheck.websitePosition,
        previous: keyword.latestWebsitePosition,
        isCompared: keyword.lastCheckedAt !== null,
      });
      if (moved === 'improved' || moved === 'declined') summary[moved] += 1;
    }
  });
  noteScanFailure(project.id, refusals >= MAX_REFUSALS ? (summary.failure ?? null) : null);
  if (summary.checked === 0) {
    log.info('complete with no ranks written', summary);
    return summary;
  }
  if (!signal?.aborted) await refreshStaleMetrics(project, keywords);
  summary.competitorsAdded = await discoverCompetitors(project);
  markScanned(project.id);
  return summary;
}

async function refreshStaleMetrics(
  project: SeoProject,
  keywords: readonly SeoKeyword[],
): Promise<void> {
  const texts = keywords.map(({ keyword }) => keyword);
  const stale = findStaleKeywords(texts, project);
  if (stale.length === 0 || getBudgetState(project).exhausted) return;
  try {
    const { result } = await atProvider(
      project,
      'keyword_metrics',
      (send) => fetchKeywordMetrics(send, stale, project),
      () => stale.length,
    );
    saveKeywordMetrics(result);
  } catch (error) {
    log.warn(`metrics refresh failed: ${errorMessage(error)}`);
  }
}

export function runManualScan(ownerEmail: string, projectId: string): Promise<SeoScanSummary> {
  const project = requireProject(ownerEmail, projectId);
  if (!claimManualScanSlot(project)) {
    throw new LocalSeoError(
      'SCAN_COOLDOWN',
      'A scan just started for this project. Try again in a few seconds.',
      429,
    );
  }
  return scanInSlot(project);
}

/** A sync that the owner starts: regular scans begin with it as with any by hand. */
export function runSyncScan(project: SeoProject, signal: AbortSignal): Promise<SeoScanSummary> {
  claimManualScanSlot(project);
  return scanInSlot(project, signal);
}

async function scanInSlot(project: SeoProject, signal?: AbortSignal): Promise<SeoScanSummary> {
  let isDone = false;
  try {
    const summary = await runLocalScan(project, { checkSource: 'live', signal });
    isDone = summary.checked > 0;
    return summary;
  } finally {
    // Nothing was done, so that trying again makes sense.
    if (!isDone) releaseManualScanSlot(project);
  }
}
