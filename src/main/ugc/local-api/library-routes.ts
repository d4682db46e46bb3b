import type { mediaLibraryRoutes } from '#common/api/ugc.ts';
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
import { Reply, type StudioHandlers } from './route-table.ts';

export const library: StudioHandlers<typeof mediaLibraryRoutes> = {
  listAssets: (given) => {
    const { data, meta } = libraryPage(given);
    return new Reply(200, data, meta);
  },

  listFolders: (given) => folders(given),

  createFolder: ({ name, parentId }) =>
    publicFolder(createFolder(asText(name) ?? '', trimmedText(parentId))),

  importAssets: ({ folderId }) => importAssets(trimmedText(folderId)),

  revealAsset: async ({ assetId }) => {
    await ugcDeps().revealFile(assetFilePath(requireAsset(String(assetId))));
    return { revealed: true };
  },

  exportAsset: ({ assetId }) => exportAsset(String(assetId)),

  uploadAsset: ({ assetId, again }, accessToken) =>
    uploadAssetToCloud(String(assetId), accessToken, again === true),
};
