/** Projects: a website, and the app behind it, that wants to be found. */

import type { SQLInputValue } from 'node:sqlite';
import { normalizeDomain } from '#common/domains.ts';
import type { NewSeoProject, SeoProject, SeoProjectFields } from '#common/seo.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { seoDb } from '../database.ts';
import { notFound } from '../errors.ts';
import { updatePositions } from './rank-checks.ts';
import { newId, type Row, recordOf } from './rows.ts';

/** Long enough for a second click, and far shorter than a scan. */
const MANUAL_SCAN_COOLDOWN_MS = 15_000;

const PATCH_COLUMNS: Readonly<Record<keyof SeoProjectFields, string>> = {
  userAppId: 'user_app_id',
  appId: 'app_id',
  platform: 'platform',
  name: 'name',
  websiteUrl: 'website_url',
  appStoreUrl: 'app_store_url',
  country: 'country',
  languageCode: 'language_code',
  device: 'device',
  productDescription: 'product_description',
  targetAudience: 'target_audience',
  outreachPersona: 'outreach_persona',
  scanIntervalHours: 'scan_interval_hours',
  enabled: 'enabled',
  dataPoolEnabled: 'data_pool_enabled',
  outreachEnabled: 'outreach_enabled',
  outreachAutopilot: 'outreach_autopilot',
  dailyProviderBudgetCents: 'daily_provider_budget_cents',
};

const FLAGS = ['enabled', 'dataPoolEnabled', 'outreachEnabled', 'outreachAutopilot'];

const PROJECTS = `SELECT *, EXISTS (
    SELECT 1 FROM seo_keywords
    WHERE project_id = seo_projects.id AND is_active = 1 AND last_checked_at IS NOT NULL
  ) AS has_checked_keywords
  FROM seo_projects`;

const projectOf = (row: Row) =>
  recordOf<SeoProject>(row, { flags: [...FLAGS, 'hasCheckedKeywords'] });

export function createProject(ownerEmail: string, input: NewSeoProject): SeoProject {
  const id = newId('proj');
  const now = new Date().toISOString();
  seoDb()
    .prepare(
      `INSERT INTO seo_projects (id, owner_email, name, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?)`,
    )
    .run(id, ownerEmail, input.name, now, now);
  const project = updateProject(ownerEmail, id, input);
  if (!project) throw new Error('Project insert did not persist');
  return project;
}

/** Null for a project that the owner doesn't have. */
export function updateProject(
  ownerEmail: string,
  projectId: string,
  patch: Partial<SeoProjectFields>,
): SeoProject | null {
  const changes = changedColumns(patch);
  const before = changes.length > 0 && getProject(ownerEmail, projectId);
  if (!before) return getProject(ownerEmail, projectId);
  return inTransaction(seoDb(), () => {
    const columns = changes.map(([column]) => `${column} = ?`).join(', ');
    const values = changes.map(([, value]) => value);
    seoDb()
      .prepare(
        `UPDATE seo_projects SET ${columns}, updated_at = ? WHERE id = ? AND owner_email = ?`,
      )
      .run(...values, new Date().toISOString(), projectId, ownerEmail);
    moveKeywords(before);
    return getProject(ownerEmail, projectId);
  });
}

const MARKET = '(SELECT country, language_code, device FROM seo_projects WHERE id = project_id)';

/** The keywords are searched where their project is, and stand as they were last found there. */
function moveKeywords({ id, country, device }: SeoProject): void {
  const moved = seoDb()
    .prepare(
      `UPDATE OR IGNORE seo_keywords SET (country, language_code, device) = ${MARKET}
       WHERE project_id = ? AND country = ? AND device = ?
         AND (country, language_code, device) <> ${MARKET}
       RETURNING id`,
    )
    .all(id, country, device);
  for (const keyword of moved) updatePositions(String(keyword.id));
}

function changedColumns(patch: Partial<SeoProjectFields>): [column: string, SQLInputValue][] {
  const changes = Object.entries(PATCH_COLUMNS).flatMap(([field, column]) => {
    const value = patch[field as keyof SeoProjectFields];
    if (value === undefined) return [];
    return [[column, stored(field, value)] as [string, SQLInputValue]];
  });
  const website = patch.websiteUrl;
  return website === undefined
    ? changes
    : [...changes, ['website_domain', normalizeDomain(website)]];
}

function stored(field: string, value: string | number | boolean | null): SQLInputValue {
  if (FLAGS.includes(field)) return value ? 1 : 0;
  if (typeof value !== 'string') return Number.isFinite(value) ? (value as number) : null;
  if (field === 'country' || field === 'languageCode') return value.trim().toLowerCase();
  if (field === 'name') return value.trim();
  return field.endsWith('Url') ? value.trim() || null : value;
}

export function getProject(ownerEmail: string, id: string): SeoProject | null {
  const row = seoDb().prepare(`${PROJECTS} WHERE id = ? AND owner_email = ?`).get(id, ownerEmail);
  return row ? projectOf(row) : null;
}

export function requireProject(ownerEmail: string, id: string): SeoProject {
  const project = getProject(ownerEmail, id);
  if (!project) throw notFound('Project not found.');
  return project;
}

/** The newest first. */
export function listProjects(ownerEmail: string): SeoProject[] {
  return seoDb()
    .prepare(`${PROJECTS} WHERE owner_email = ? ORDER BY created_at DESC, rowid DESC`)
    .all(ownerEmail)
    .map(projectOf);
}

export function deleteProject(ownerEmail: string, id: string): boolean {
  const removal = seoDb().prepare('DELETE FROM seo_projects WHERE id = ? AND owner_email = ?');
  return removal.run(id, ownerEmail).changes > 0;
}

export function markScanned(projectId: string): void {
  seoDb()
    .prepare('UPDATE seo_projects SET last_scanned_at = ? WHERE id = ?')
    .run(new Date().toISOString(), projectId);
}

export function noteScanFailure(projectId: string, failure: string | null): void {
  seoDb().prepare('UPDATE seo_projects SET scan_failure = ? WHERE id = ?').run(failure, projectId);
}

/** From now on every keyword has its turn once, however often that is interrupted. */
export function beginRound(projectId: string): void {
  seoDb()
    .prepare('UPDATE seo_projects SET round_began_at = ? WHERE id = ?')
    .run(new Date().toISOString(), projectId);
}

/** Null before the first one. One that a clock ahead of time has dated doesn't hold up the next. */
export function latestRound(projectId: string): string | null {
  const row = seoDb()
    .prepare('SELECT round_began_at FROM seo_projects WHERE id = ? AND round_began_at <= ?')
    .get(projectId, new Date().toISOString());
  return row?.round_began_at ? String(row.round_began_at) : null;
}

export function noteFailedSearches(projectId: string, at: string): void {
  seoDb().prepare('UPDATE seo_projects SET searches_failed_at = ? WHERE id = ?').run(at, projectId);
}

export function hadFailedSearches(projectId: string, since: string, until: string): boolean {
  const row = seoDb().prepare(
    'SELECT 1 FROM seo_projects WHERE id = ? AND searches_failed_at BETWEEN ? AND ?',
  );
  return row.get(projectId, since, until) !== undefined;
}

/** False while another scan by hand has only just begun. */
export function claimManualScanSlot({ id }: SeoProject): boolean {
  const now = new Date();
  const claim = seoDb().prepare(
    `UPDATE seo_projects SET last_manual_scan_at = ?1 WHERE id = ?2
       AND (last_manual_scan_at IS NULL OR last_manual_scan_at < ?3 OR last_manual_scan_at > ?1)`,
  );
  const earliest = new Date(now.getTime() - MANUAL_SCAN_COOLDOWN_MS).toISOString();
  return claim.run(now.toISOString(), id, earliest).changes > 0;
}

/** The project as it was before the claim. */
export function releaseManualScanSlot({ id, lastManualScanAt }: SeoProject): void {
  seoDb()
    .prepare('UPDATE seo_projects SET last_manual_scan_at = ? WHERE id = ?')
    .run(lastManualScanAt, id);
}
