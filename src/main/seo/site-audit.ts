/** Audits of websites: started at once, done in the background, and kept. */

import { addressOf } from '#common/domains.ts';
import type { SeoProject, SeoSiteAudit, SeoSiteAuditDetail } from '#common/seo.ts';
import { createLogger } from '#node/logger.ts';
import { seoDb } from './database.ts';
import { LocalSeoError, reasonOf } from './errors.ts';
import { auditInWorker } from './site-crawler/audit-in-worker.ts';
import { heldBetween, newId, type Row, recordOf } from './store/rows.ts';

const log = createLogger('seo');

const DEFAULT_MAX_PAGES = 100;
const MAX_PAGES_LIMIT = 1000;
const PROGRESS_EVERY_PAGES = 5;

/** Those that this process has started and that go on. */
const runningAudits = new Map<string, AbortController>();

const LIST_COLS = `id, project_id, start_url, status, max_pages, pages_crawled, health_score,
  issue_counts, summary, error, created_at, finished_at`;

const auditOf = (row: Row): SeoSiteAuditDetail =>
  recordOf(row, {
    json: {
      issueCounts: { error: 0, warning: 0, notice: 0 },
      summary: [],
      pages: [],
      issues: [],
    },
  });

export function startSiteAudit(
  project: SeoProject,
  url: string | null,
  maxPages: number | null,
): SeoSiteAudit {
  const startUrl = resolveStartUrl(project, url);
  const pageCap = heldBetween(maxPages ?? undefined, 1, MAX_PAGES_LIMIT, DEFAULT_MAX_PAGES);
  if (listSiteAudits(project, 5).some(isUnderWay)) {
    throw new LocalSeoError(
      'already_running',
      'An audit is already running for this project.',
      409,
    );
  }
  const now = new Date().toISOString();
  const row = seoDb()
    .prepare(
      `INSERT INTO seo_site_audits (id, project_id, owner_email, start_url, status, max_pages,
         created_at, updated_at)
       VALUES (?, ?, ?, ?, 'running', ?, ?, ?) RETURNING ${LIST_COLS}`,
    )
    .get(newId('audit'), project.id, project.ownerEmail, startUrl, pageCap, now, now);
  if (!row) throw new Error('The audit could not be stored.');
  const audit = auditOf(row);
  const ending = new AbortController();
  runningAudits.set(audit.id, ending);
  runAudit(audit, ending.signal).finally(() => runningAudits.delete(audit.id));
  return audit;
}

const isUnderWay = ({ status }: SeoSiteAudit) => status === 'running' || status === 'queued';

function resolveStartUrl(project: SeoProject, url: string | null): string {
  const invalid = (message: string) => new LocalSeoError('invalid_url', message, 400);
  const typed = (url ?? project.websiteUrl)?.trim();
  if (!typed) throw invalid('This project has no website. Enter a URL to audit.');
  const address = addressOf(typed);
  if (!address || !/^https?:$/.test(address.protocol)) {
    throw invalid('Enter a valid website URL, like https://example.com.');
  }
  return address.href;
}

async function runAudit(
  { id, startUrl, maxPages }: SeoSiteAudit,
  signal: AbortSignal,
): Promise<void> {
  let written = 0;
  const onProgress = (pages: number) => {
    if (pages < written + PROGRESS_EVERY_PAGES) return;
    written = pages;
    update(id, { pages_crawled: pages });
  };
  const finished = (values: Record<string, string | number>) =>
    update(id, { ...values, finished_at: new Date().toISOString() });
  try {
    const found = await auditInWorker({ startUrl, maxPages }, onProgress, signal);
    finished({ status: 'done', ...found });
  } catch (error) {
    log.warn(`local site audit ${id} failed`, error);
    finished({ status: 'failed', error: reasonOf(error).slice(0, 500) });
  }
}

function update(id: string, values: Record<string, string | number>): void {
  const columns = Object.keys(values).map((column) => `${column} = ?`);
  seoDb()
    .prepare(`UPDATE seo_site_audits SET ${columns.join(', ')}, updated_at = ? WHERE id = ?`)
    .run(...Object.values(values), new Date().toISOString(), id);
}

/** The application was closed while they ran, or crashed. */
function failOrphaned(audits: readonly SeoSiteAudit[]): boolean {
  const orphans = audits.filter((audit) => isUnderWay(audit) && !runningAudits.has(audit.id));
  for (const { id } of orphans) {
    update(id, {
      status: 'failed',
      error: 'The audit stopped before finishing (the app was closed). Run it again.',
      finished_at: new Date().toISOString(),
    });
  }
  return orphans.length > 0;
}

export function getSiteAudit(ownerEmail: string, id: string): SeoSiteAuditDetail | null {
  const row = seoDb()
    .prepare(
      `SELECT ${LIST_COLS}, pages, issues FROM seo_site_audits WHERE id = ? AND owner_email = ?`,
    )
    .get(id, ownerEmail);
  if (!row) return null;
  const audit = auditOf(row);
  return failOrphaned([audit]) ? getSiteAudit(ownerEmail, id) : audit;
}

/** Without their pages and issues, the newest first. */
export function listSiteAudits(project: SeoProject, limit: number): SeoSiteAudit[] {
  const audits = seoDb()
    .prepare(
      `SELECT ${LIST_COLS} FROM seo_site_audits WHERE project_id = ?
       ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    )
    .all(project.id, limit)
    .map(auditOf);
  return failOrphaned(audits) ? listSiteAudits(project, limit) : audits;
}

export function deleteSiteAudit(ownerEmail: string, id: string): boolean {
  const removal = seoDb().prepare('DELETE FROM seo_site_audits WHERE id = ? AND owner_email = ?');
  const isDeleted = removal.run(id, ownerEmail).changes > 0;
  if (isDeleted) runningAudits.get(id)?.abort();
  return isDeleted;
}
