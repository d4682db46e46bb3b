/** The scans that nobody has to ask for. */

import { HOUR_MS } from '#common/times.ts';
import { readLocalAuth } from './provider-login.ts';
import { runLocalScan } from './scans.ts';
import { listProjects } from './store/projects.ts';

/** Scans cost money, so the first one of a project is always its owner's own. */
export async function scanDueProjects(ownerEmail: string, now = Date.now()): Promise<number> {
  if (!(await readLocalAuth())) return 0;
  const due = listProjects(ownerEmail).filter(
    ({ enabled, lastManualScanAt, lastScannedAt, scanIntervalHours }) =>
      enabled &&
      lastManualScanAt &&
      Date.parse(lastScannedAt ?? '') + scanIntervalHours * HOUR_MS <= now,
  );
  for (const project of due) await runLocalScan(project, 'scheduled');
  return due.length;
}
