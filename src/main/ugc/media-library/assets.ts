/** The media library: files in the media folder, and a row for each. */

import path from 'node:path';
import { MEDIA_PATH } from '#bridge/media.ts';
import { asText } from '#common/loose-values.ts';
import type { PublicAsset } from '#common/ugc.ts';
import { connectorFolder } from '#node/folders.ts';
import { notFound } from '#ugc/errors.ts';
import { LOCAL_OWNER, ugcDb } from '../ugc-database.ts';

export type MediaAsset = {
  id: string;
  /** Below the media folder. */
  path: string;
  mimeType: string;
  sizeBytes: number;
  width: number | null;
  height: number | null;
  durationMs: number | null;
  folderId: string | null;
  /** With its extension. */
  name: string | null;
  /** Where fal's models last found it, and since when. */
  falUrl: string | null;
  falUploadedAt: string | null;
  /** Its copy in the hosted library. */
  cloudAssetId: string | null;
  createdAt: string;
};

export const mediaDir = (): string => path.join(connectorFolder(), 'media');

export const assetFilePath = (asset: Pick<MediaAsset, 'path'>): string =>
  path.join(mediaDir(), asset.path);

/** As the file is named on disk, for where it has no name of its own. */
export const storedName = (asset: Pick<MediaAsset, 'path'>): string => path.basename(asset.path);

/** Where pages find it. */
export const assetUrl = (asset: Pick<MediaAsset, 'path'>): string => MEDIA_PATH + storedName(asset);

const numberOrNull = (value: unknown) => (typeof value === 'number' ? value : null);

const rowToAsset = (row: Record<string, unknown>): MediaAsset => ({
  id: String(row.id),
  path: String(row.path),
  mimeType: String(row.mime_type),
  sizeBytes: Number(row.size_bytes),
  width: numberOrNull(row.width),
  height: numberOrNull(row.height),
  durationMs: numberOrNull(row.duration_ms),
  folderId: asText(row.folder_id),
  name: asText(row.name),
  falUrl: asText(row.fal_url),
  falUploadedAt: asText(row.fal_uploaded_at),
  cloudAssetId: asText(row.cloud_asset_id),
  createdAt: String(row.created_at),
});

export function getAsset(id: string): MediaAsset | null {
  const row = ugcDb().prepare('SELECT * FROM ugc_assets WHERE id = ?').get(id);
  return row ? rowToAsset(row) : null;
}

export function requireAsset(id: string): MediaAsset {
  const asset = getAsset(id);
  if (!asset) throw notFound('This file is no longer in the library', 'ASSET_NOT_FOUND');
  return asset;
}

/** Those that are still there, in the order of the ids. */
export const assetsOf = (ids: readonly string[]): MediaAsset[] =>
  ids.flatMap((id) => getAsset(id) ?? []);

/** The file is complete on disk by then. */
export function insertAsset(
  asset: Pick<MediaAsset, 'id' | 'path' | 'mimeType' | 'sizeBytes' | 'folderId' | 'name'> & {
    durationMs?: number | null;
  },
): MediaAsset {
  const { id, mimeType, sizeBytes, durationMs = null, folderId, name } = asset;
  ugcDb()
    .prepare(
      `INSERT INTO ugc_assets
         (id, path, mime_type, size_bytes, duration_ms, folder_id, name, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      ...([id, asset.path, mimeType, sizeBytes, durationMs, folderId, name] as const),
      new Date().toISOString(),
    );
  return requireAsset(id);
}

export function markUploadedToCloud(id: string, cloudAssetId: string): void {
  ugcDb().prepare('UPDATE ugc_assets SET cloud_asset_id = ? WHERE id = ?').run(cloudAssetId, id);
}

export function markUploadedToFal(id: string, url: string): void {
  ugcDb()
    .prepare('UPDATE ugc_assets SET fal_url = ?, fal_uploaded_at = ? WHERE id = ?')
    .run(url, new Date().toISOString(), id);
}

type AssetQuery = {
  page: number;
  limit: number;
  type: 'image' | 'video' | null;
  /** Null for the files outside any folder; absent for all. */
  folderId?: string | null;
};

/** The newest first. */
export function listAssets(query: AssetQuery): { rows: MediaAsset[]; total: number } {
  const { page, limit, type, folderId } = query;
  const isInFolder = folderId === undefined ? 'TRUE' : 'folder_id IS ?2';
  const where = `WHERE (?1 IS NULL OR mime_type LIKE ?1 || '/%') AND ${isInFolder}`;
  const values = folderId === undefined ? [type] : [type, folderId];
  const db = ugcDb();
  const counted = db.prepare(`SELECT count(*) AS total FROM ugc_assets ${where}`).get(...values);
  const rows = db
    .prepare(
      `SELECT * FROM ugc_assets ${where} ORDER BY created_at DESC, rowid DESC
       LIMIT ${limit} OFFSET ${(page - 1) * limit}`,
    )
    .all(...values);
  return { rows: rows.map(rowToAsset), total: Number(counted?.total) };
}

export function publicAsset(asset: MediaAsset): PublicAsset {
  const { path: storageKey, falUrl: _, falUploadedAt: __, ...shown } = asset;
  const url = assetUrl(asset);
  return {
    ...shown,
    ownerEmail: LOCAL_OWNER,
    storageKey,
    publicUrl: url,
    previewUrl: url,
    local: true,
  };
}
