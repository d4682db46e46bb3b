/**
 * The user's RevenueCat keys, one a project as RevenueCat hands them out, and what each of them reaches.
 */

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { errorMessage } from '#common/error-message.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { patientCall, readPages } from '#integrations/revenuecat/client.ts';
import { DB_PATHS, inTransaction } from '#main/databases/connector-store.ts';
import type { SyncErrors } from '#main/datasets/failures.ts';
import { secretPreview } from '#main/secrets/preview.ts';
import { deleteSecret, readSecret, saveSecret } from '#main/secrets/provider-secrets.ts';
import { forgetProjectBundles } from './attribution.ts';
import { revenueCatDb } from './tables.ts';

const PROVIDER = 'revenuecat';
const RC_PRIMARY_SECRET_KIND = 'secret_key';
/** A JSON list of the keys behind the first one. */
const RC_EXTRA_SECRET_KIND = 'extra_secret_keys';

export type RevenueCatProject = { id: string; name: string; icon_url?: string | null };

export type RevenueCatKeyOutcome = { keyId: string } & (
  | { projects: RevenueCatProject[]; error?: undefined }
  | { error: string; projects?: undefined }
);

// The list in the keychain

/** The keys in order, each once. The texts come from the keychain as they were saved. */
export function normalizeRevenueCatKeys(
  primary: string | null | undefined,
  extraJson: string | null | undefined,
): string[] {
  const candidates = [primary, ...extraKeys(extraJson)];
  return [
    ...new Set(
      candidates.map((key) => (typeof key === 'string' ? key.trim() : '')).filter(Boolean),
    ),
  ];
}

function extraKeys(json: string | null | undefined): unknown[] {
  try {
    const keys: unknown = JSON.parse(json || '[]');
    return Array.isArray(keys) ? keys : [];
  } catch {
    // A damaged list can't be rescued; the first key still works.
    return [];
  }
}

export async function listRevenueCatKeys(): Promise<string[]> {
  return normalizeRevenueCatKeys(
    await readSecret(PROVIDER, RC_PRIMARY_SECRET_KIND),
    await readSecret(PROVIDER, RC_EXTRA_SECRET_KIND),
  );
}

export async function writeRevenueCatKeys(keys: readonly string[]): Promise<void> {
  const [primary, ...extra] = normalizeRevenueCatKeys(null, JSON.stringify(keys));
  if (primary) await saveSecret(PROVIDER, RC_PRIMARY_SECRET_KIND, primary);
  else await removeQuietly(RC_PRIMARY_SECRET_KIND);
  if (extra.length > 0) await saveSecret(PROVIDER, RC_EXTRA_SECRET_KIND, JSON.stringify(extra));
  else await removeQuietly(RC_EXTRA_SECRET_KIND);
}

async function removeQuietly(kind: string): Promise<void> {
  try {
    await deleteSecret(PROVIDER, kind);
  } catch {
    // Keychains differ in whether removing what isn't there is an error.
  }
}

/** Names a key in tables, logs and pages without giving it away. */
export function revenueCatKeyId(key: string): string {
  return `rck_${createHash('sha256').update(key.trim()).digest('hex').slice(0, 16)}`;
}

export function revenueCatKeyPreview(key: string): string {
  return secretPreview(key);
}

// What the keys reach

/** Fails when RevenueCat refuses the key. */
export async function fetchRevenueCatProjects(key: string): Promise<RevenueCatProject[]> {
  const { items } = await readPages(key, '/projects', {
    params: { limit: 100 },
    ...patientCall(),
  });
  return items.flatMap(projectOf);
}

function projectOf({ id, name, icon_url: icon }: LooseRecord): RevenueCatProject[] {
  if (typeof id !== 'string' || !id) return [];
  return [
    {
      id,
      name: typeof name === 'string' && name ? name : id,
      icon_url: typeof icon === 'string' ? icon : null,
    },
  ];
}

/** What every key reaches; the errors name those that were refused. */
export function reachProjects(
  keys: ReadonlyMap<string, string>,
  errors: SyncErrors,
): Promise<RevenueCatKeyOutcome[]> {
  return Promise.all(
    [...keys].map(async ([keyId, key]) => {
      try {
        return { keyId, projects: await fetchRevenueCatProjects(key) };
      } catch (error) {
        errors.add(keyId, error);
        return { keyId, error: errorMessage(error) };
      }
    }),
  );
}

type ProjectAssignment = { keyId: string; project: RevenueCatProject };

/** A project that several keys reach is read with the first of them. */
export function mergeProjectsByKey(outcomes: readonly RevenueCatKeyOutcome[]): ProjectAssignment[] {
  const assigned = new Map<string, ProjectAssignment>();
  for (const { keyId, projects = [] } of outcomes) {
    for (const project of projects) {
      if (!assigned.has(project.id)) assigned.set(project.id, { keyId, project });
    }
  }
  return [...assigned.values()];
}

/** Part of the caller's transaction. */
export function writeKeyProjects(
  db: DatabaseSync,
  keyId: string,
  outcome: RevenueCatKeyOutcome,
  checkedAt: string,
): void {
  db.prepare('DELETE FROM revenuecat_key_projects WHERE key_id = ?').run(keyId);
  const insert = db.prepare(
    `INSERT OR REPLACE INTO revenuecat_key_projects
       (key_id, project_id, project_name, icon_url, error, checked_at) VALUES (?, ?, ?, ?, ?, ?)`,
  );
  const projects = outcome.projects ?? [];
  if (projects.length === 0) {
    insert.run(keyId, '', null, null, outcome.error ?? 'No projects', checkedAt);
  }
  for (const { id, name, icon_url: icon } of projects) {
    insert.run(keyId, id, name, icon ?? null, null, checkedAt);
  }
}

export function recordRevenueCatKeyProjects(keyId: string, outcome: RevenueCatKeyOutcome): void {
  const db = revenueCatDb();
  inTransaction(db, () => writeKeyProjects(db, keyId, outcome, new Date().toISOString()));
}

/** What a project that no key reaches any more earned by ads is unknown from now on. */
export function forgetRevenueCatKeyProjects(keyId: string): void {
  const db = revenueCatDb();
  const projects = db.prepare('SELECT project_id FROM revenuecat_key_projects WHERE key_id = ?');
  const left = projects.all(keyId).map((row) => String(row.project_id));
  db.prepare('DELETE FROM revenuecat_key_projects WHERE key_id = ?').run(keyId);
  const reached = db.prepare('SELECT 1 FROM revenuecat_key_projects WHERE project_id = ?');
  for (const id of left) if (!reached.get(id)) forgetProjectBundles(id);
}

type RememberedKeyProjects = {
  keyId: string;
  projects: { projectId: string; projectName: string; iconUrl: string | null }[];
  error: string | null;
  checkedAt: string | null;
};

type KeyProjectRow = {
  key_id: string;
  project_id: string;
  project_name: string | null;
  icon_url: string | null;
  error: string | null;
  checked_at: string | null;
};

/** By key id; the projects in the order of their names. */
export function readRevenueCatKeyProjects(): Map<string, RememberedKeyProjects> {
  const remembered = new Map<string, RememberedKeyProjects>();
  if (!existsSync(DB_PATHS.monetization)) return remembered;
  const rows = revenueCatDb()
    .prepare('SELECT * FROM revenuecat_key_projects ORDER BY project_name')
    .all() as KeyProjectRow[];
  for (const row of rows) {
    const entry = remembered.get(row.key_id) ?? {
      keyId: row.key_id,
      projects: [],
      error: null,
      checkedAt: row.checked_at,
    };
    remembered.set(row.key_id, entry);
    if (row.error) entry.error = row.error;
    if (row.project_id && row.project_name) {
      entry.projects.push({
        projectId: row.project_id,
        projectName: row.project_name,
        iconUrl: row.icon_url,
      });
    }
  }
  return remembered;
}
