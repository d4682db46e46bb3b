/** Scans every project of the owner that is switched on. */

import { SYNC_STOPPED, type SyncSummary } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { grouped } from '#common/figures.ts';
import { failed } from '#main/syncs/sync-runner.ts';
import { createLogger } from '#node/logger.ts';
import { reasonOf } from './errors.ts';
import { readLocalAuth } from './provider-login.ts';
import { runSyncScan } from './scans.ts';
import { countActiveKeywords } from './store/keywords.ts';
import { listProjects } from './store/projects.ts';

const log = createLogger('seo-local');

let ending = new AbortController();

export async function runSeoGrowthSync(ownerEmail: string): Promise<SyncSummary> {
  if (!ownerEmail.trim()) return failed('Sign in to Orvanta before syncing SEO Growth.');
  ending = new AbortController();
  try {
    return await scanProjects(ownerEmail, ending.signal);
  } catch (error) {
    log.error('the sync failed', error);
    return failed(reasonOf(error));
  }
}

/** What is being searched is paid for, and still waited for. */
export const stopSeoGrowthSync = () => ending.abort();

async function scanProjects(ownerEmail: string, signal: AbortSignal): Promise<SyncSummary> {
  if (!(await readLocalAuth())) {
    return failed('Add your DataForSEO login in Settings → Connections before syncing.');
  }
  const enabled = listProjects(ownerEmail).filter((project) => project.enabled);
  if (enabled.length === 0) {
    return failed('Create an SEO project first — there is nothing to scan yet.');
  }
  const projects = enabled.filter(({ id }) => countActiveKeywords(id) > 0);
  if (projects.length === 0) {
    return failed('Add keywords to the rank tracker first — a scan has nothing to check yet.');
  }

  const total = { checked: 0, fromPool: 0, failed: 0, notTried: 0, skippedBudget: 0 };
  const failures: string[] = [];
  let failure: string | undefined;
  for (const project of projects) {
    try {
      const summary = await runSyncScan(project, signal);
      for (const count of Object.keys(total) as (keyof typeof total)[]) {
        total[count] += summary[count];
      }
      failure ??= summary.failure;
    } catch (error) {
      log.warn(`the scan of ${project.name} failed`, error);
      failures.push(`${project.name}: ${reasonOf(error)}`);
    }
  }
  if (signal.aborted) return failed(SYNC_STOPPED);
  const problems = failures.join(' · ');
  if (total.checked === 0) {
    if (problems) return failed(problems);
    if (total.failed + total.notTried > 0 && total.skippedBudget === 0) {
      return failed(failure ?? 'No keyword could be checked.');
    }
  }
  const parts = [
    `${grouped(total.checked)} rank checks`,
    total.fromPool > 0 && `${grouped(total.fromPool)} from today's cache`,
    total.skippedBudget > 0 && `${grouped(total.skippedBudget)} skipped (daily budget)`,
    total.failed > 0 && `${grouped(total.failed)} failed`,
    total.notTried > 0 && `${grouped(total.notTried)} not tried`,
    problems,
  ].filter(Boolean);
  return {
    status: 'success',
    rowsImported: total.checked,
    message: `Scanned ${counted(projects.length, 'project')} — ${parts.join(', ')}.`,
    failures: [...failures, ...(failure ? [failure] : [])].map((message) => ({
      message,
      kind: null,
    })),
  };
}
