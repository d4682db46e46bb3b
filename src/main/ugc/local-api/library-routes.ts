import { asText, trimmedText } from '#common/loose-values.ts';
import { ugcDeps } from '../deps.ts';
import { assetFilePath, requireAsset } from '../media-library/assets.ts';
import { createFolder, publicFolder } from '../media-library/folders.ts';
import {
  exportAsset,
  folders,
  importAssets,
  libraryPage,
  uploadAssetToCloud,
} from '../media-library/requests.ts';
import { Reply, type UgcRoutes } from './route-table.ts';

export const libraryRoutes = {
  'GET social/media?page&limit&type&folderId': ({ query }) => {
    const { data, meta } = libraryPage(query);
    return new Reply(200, data, meta);
  },

  'GET social/folders?parentId&all': ({ query }) => folders(query),

  'POST social/folders': ({ body }) =>
    publicFolder(createFolder(asText(body.name) ?? '', trimmedText(body.parentId))),

  'POST ugc/local/import': ({ body }) => importAssets(trimmedText(body.folderId)),

  'POST ugc/local/assets/:assetId/reveal': async ({ params }) => {
    await ugcDeps().revealFile(assetFilePath(requireAsset(params.assetId)));
    return { revealed: true };
  },

  'POST ugc/local/assets/:assetId/export': ({ params }) => exportAsset(params.assetId),

  'POST ugc/local/assets/:assetId/upload': ({ params, body, accessToken }) =>
    uploadAssetToCloud(params.assetId, accessToken, body.again === true),
} satisfies Partial<UgcRoutes>;
