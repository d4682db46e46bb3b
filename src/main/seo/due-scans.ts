/** The scans that nobody has to ask for. */

import { HOUR_MS } from '#common/times.ts';
import { getBudgetState } from './provider-budget.ts';
import { readLocalAuth } from './provider-login.ts';
import { runLocalScan } from './scans.ts';
import { listWaitingKeywords } from './store/keywords.ts';
import {
  hadFailedSearches,
  latestRound,
  listProjects,
  noteFailedSearches,
} from './store/projects.ts';

/** Failed searches are paid for too: a project that had no others waits so long for the next try. */
const PAUSE_MS = 6 * HOUR_MS;

/** Scans cost money, so the first one of a project is always its owner's own. */
export async function scanDueProjects(ownerEmail: string, now = Date.now()): Promise<number> {
  if (!(await readLocalAuth())) return 0;
  const isoTime = (ms: number) => new Date(ms).toISOString();
  let scanned = 0;
  for (const project of listProjects(ownerEmail)) {
    const { id, enabled, lastManualScanAt, scanIntervalHours } = project;
    if (!enabled || !lastManualScanAt) continue;
    if (hadFailedSearches(id, isoTime(now - PAUSE_MS), isoTime(now))) continue;
    const isRest = Date.parse(latestRound(id) ?? '') + scanIntervalHours * HOUR_MS > now;
    if (isRest && (getBudgetState(project).exhausted || listWaitingKeywords(id, 1).length === 0)) {
      continue;
    }
    const { checked, failed } = await runLocalScan(project, { checkSource: 'scheduled', isRest });
    if (checked === 0 && failed > 0) noteFailedSearches(id, isoTime(now));
    scanned += 1;
  }
  return scanned;
}
