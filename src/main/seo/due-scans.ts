/** The scans that nobody has to ask for. */

import { HOUR_MS } from '#common/times.ts';
import { readLocalAuth } from './provider-login.ts';
import { runLocalScan } from './scans.ts';
import { listProjects } from './store/projects.ts';

/** Failed searches are paid for too: a project that had no others waits so long for the next try. */
const PAUSE_MS = 6 * HOUR_MS;

const failedAt = new Map<string, number>();

/** Scans cost money, so the first one of a project is always its owner's own. */
export async function scanDueProjects(ownerEmail: string, now = Date.now()): Promise<number> {
  if (!(await readLocalAuth())) return 0;
  const due = listProjects(ownerEmail).filter(
    ({ id, enabled, lastManualScanAt, lastScannedAt, scanIntervalHours }) =>
      enabled &&
      lastManualScanAt &&
      (failedAt.get(id) ?? 0) + PAUSE_MS <= now &&
      Date.parse(lastScannedAt ?? '') + scanIntervalHours * HOUR_MS <= now,
  );
  for (const project of due) {
    const { checked, failed } = await runLocalScan(project, 'scheduled');
    if (checked === 0 && failed > 0) failedAt.set(project.id, now);
  }
  return due.length;
}
