/** The library as pages ask for it. */

import { copyFile } from 'node:fs/promises';
import path from 'node:path';
import type { ReplyOf } from '#common/api/route.ts';
import type { mediaLibraryRoutes } from '#common/api/ugc.ts';
import type { PublicAsset, PublicFolder } from '#common/ugc.ts';
import { LocalUgcError } from '#ugc/errors.ts';
import { ugcDeps } from '../deps.ts';
import {
  assetFilePath,
  assetUrl,
  listAssets,
  markUploadedToCloud,
  publicAsset,
  requireAsset,
  storedName,
} from './assets.ts';
import {
  breadcrumbs,
  listAllFolders,
  listFolders,
  publicFolder,
  requireFolder,
} from './folders.ts';
import { storeFile } from './storing.ts';

type Query = Readonly<Record<string, unknown>>;

const PAGE_ROWS = 24;
const MOST_PAGE_ROWS = 100;

/** How a query names the files outside any folder. */
const NO_FOLDER = ['', 'root', 'null'];

export function libraryPage({ page, limit, type, folderId }: Query) {
  const wanted = {
    page: Math.max(Math.trunc(Number(page)) || 1, 1),
    limit: Math.min(Math.max(Math.trunc(Number(limit)) || PAGE_ROWS, 1), MOST_PAGE_ROWS),
  };
  const { rows, total } = listAssets({
    ...wanted,
    type: type === 'image' || type === 'video' ? type : null,
    ...(folderId !== undefined && {
      folderId: NO_FOLDER.includes(String(folderId)) ? null : String(folderId),
    }),
  });
  return { data: rows.map(publicAsset), meta: { ...wanted, total } };
}

export function folders({ parentId, all }: Query): {
  folders: PublicFolder[];
  breadcrumbs?: { id: string; name: string }[];
} {
  if (all === '1' || all === 'true') return { folders: listAllFolders().map(publicFolder) };
  const parent = parentId ? requireFolder(String(parentId)).id : null;
  return {
    folders: listFolders(parent).map(publicFolder),
    breadcrumbs: parent === null ? [] : breadcrumbs(parent),
  };
}

const unsupported = (message: string) => new LocalUgcError(message, 'LOCAL_UNSUPPORTED', 501);

const MEDIA_EXTENSIONS = [
  ...['mp4', 'mov', 'webm'],
  ...['png', 'jpg', 'jpeg', 'webp'],
  ...['mp3', 'wav', 'm4a', 'aac'],
];

/** Files that can't be stored are left out; when none is left, the last one says why. */
export async function importAssets(folderId: string | null): Promise<{ assets: PublicAsset[] }> {
  const dialogs = ugcDeps().dialogs();
  if (!dialogs) throw unsupported("Opening files isn't available here");
  if (folderId !== null) requireFolder(folderId);
  const paths = await dialogs.openFiles(MEDIA_EXTENSIONS);
  const assets: PublicAsset[] = [];
  let refusal: unknown = null;
  for (const file of paths) {
    try {
      assets.push(publicAsset(await storeFile(file, { folderId, name: path.basename(file) })));
    } catch (error) {
      refusal = error;
    }
  }
  if (refusal && assets.length === 0) throw refusal;
  return { assets };
}

export async function exportAsset(
  id: string,
): Promise<ReplyOf<typeof mediaLibraryRoutes.exportAsset>> {
  const asset = requireAsset(id);
  const name = asset.name ?? storedName(asset);
  const dialogs = ugcDeps().dialogs();
  if (!dialogs) return { name, address: assetUrl(asset) };
  const place = await dialogs.saveFile(name);
  if (place === null) return { cancelled: true };
  await copyFile(assetFilePath(asset), place);
  return { path: place };
}

/** Once: a file that has its copy there answers with it. */
export async function uploadAssetToCloud(
  id: string,
  accessToken: string | null,
  again = false,
): Promise<{ cloudAssetId: string; isNew: boolean }> {
  const asset = requireAsset(id);
  if (asset.cloudAssetId && !again) return { cloudAssetId: asset.cloudAssetId, isNew: false };
  if (!accessToken) {
    const message = 'Sign in to Orvanta to upload to the cloud library.';
    throw new LocalUgcError(message, 'AUTH_REQUIRED', 401);
  }
  const copy = await ugcDeps().cloudUpload({
    filePath: assetFilePath(asset),
    fileName: asset.name ?? storedName(asset),
    mimeType: asset.mimeType,
    accessToken,
  });
  markUploadedToCloud(id, copy.id);
  return { cloudAssetId: copy.id, isNew: true };
}
