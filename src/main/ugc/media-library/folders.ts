/** The library's folders. Each has one of its own on disk, named by its id. */

import { randomUUID } from 'node:crypto';
import { asText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import type { MediaFolder, PublicFolder } from '#common/ugc.ts';
import { badRequest, notFound } from '#ugc/errors.ts';
import { ugcDb } from '../ugc-database.ts';

const MAX_NAME_CHARS = 120;

/** What was made without a folder of its own. */
const DEFAULT_FOLDER = 'Studio';

const folderFrom = (row: Record<string, unknown>): MediaFolder => ({
  id: String(row.id),
  parentId: asText(row.parent_id),
  name: String(row.name),
  createdAt: String(row.created_at),
  updatedAt: String(row.updated_at),
});

function getFolder(id: string): MediaFolder | null {
  const row = ugcDb().prepare('SELECT * FROM ugc_folders WHERE id = ?').get(id);
  return row ? folderFrom(row) : null;
}

/** Also keeps ids that would lead out of the media folder from becoming a path. */
export function requireFolder(id: string): MediaFolder {
  const folder = getFolder(id);
  if (!folder) throw notFound('Folder not found', 'FOLDER_NOT_FOUND');
  return folder;
}

export const listFolders = (parentId: string | null): MediaFolder[] =>
  ugcDb()
    .prepare('SELECT * FROM ugc_folders WHERE parent_id IS ? ORDER BY name, rowid')
    .all(parentId)
    .map(folderFrom);

export const listAllFolders = (): MediaFolder[] =>
  ugcDb().prepare('SELECT * FROM ugc_folders ORDER BY name, rowid').all().map(folderFrom);

export function createFolder(name: string, parentId: string | null): MediaFolder {
  const shown = cutText(name.trim(), MAX_NAME_CHARS);
  if (!shown) throw badRequest('Folder name is required', 'INVALID_NAME');
  if (parentId !== null) requireFolder(parentId);
  const id = randomUUID();
  ugcDb()
    .prepare('INSERT INTO ugc_folders VALUES (?, ?, ?, ?4, ?4)')
    .run(id, parentId, shown, new Date().toISOString());
  return requireFolder(id);
}

function ensureFolder(name: string): string {
  const wanted = cutText(name.trim(), MAX_NAME_CHARS);
  const found = listFolders(null).find((folder) => folder.name === wanted);
  return (found ?? createFolder(wanted, null)).id;
}

export const ensureDefaultFolder = (): string => ensureFolder(DEFAULT_FOLDER);

/** Personas of one name share a folder. */
export const ensurePersonaFolder = (name: string): string => ensureFolder(name);

/** From the top level down to the folder itself. */
export function breadcrumbs(id: string): { id: string; name: string }[] {
  const trail: MediaFolder[] = [];
  let folder = getFolder(id);
  while (folder && !trail.some((passed) => passed.id === folder?.id)) {
    trail.unshift(folder);
    folder = folder.parentId === null ? null : getFolder(folder.parentId);
  }
  return trail.map((passed) => ({ id: passed.id, name: passed.name }));
}

export function publicFolder(folder: MediaFolder): PublicFolder {
  const counted = ugcDb()
    .prepare(
      `SELECT (SELECT count(*) FROM ugc_assets WHERE folder_id = ?1) AS assets,
         (SELECT count(*) FROM ugc_folders WHERE parent_id = ?1) AS folders`,
    )
    .get(folder.id);
  return {
    ...folder,
    assetCount: Number(counted?.assets),
    folderCount: Number(counted?.folders),
  };
}
