/** Finds the files that the pages show: those of posts and those of the studio lie in folders of their own. */

import { existsSync } from 'node:fs';
import path from 'node:path';
import { mediaTypeOf } from '#bridge/media.ts';
import { localServiceFolder } from '#main/account/local-service.ts';
import { assetFilePath, getAsset } from '#main/ugc/media-library/assets.ts';

type MediaFile = { path: string; mimeType: string };

export async function findMediaFile(name: string): Promise<MediaFile | null> {
  const mimeType = mediaTypeOf(name);
  if (!mimeType) return null;
  const ofPosts = path.join(localServiceFolder(), 'media', name);
  if (existsSync(ofPosts)) return { path: ofPosts, mimeType };
  const asset = getAsset(path.parse(name).name);
  const ofStudio = asset && assetFilePath(asset);
  return ofStudio && existsSync(ofStudio) ? { path: ofStudio, mimeType } : null;
}
