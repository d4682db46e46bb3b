/** The files that posts use. */

import {
  keepPreviousData,
  useInfiniteQuery,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { pageAddressOf } from '#bridge/media.ts';
import type { Page } from '#common/api/route.ts';
import { socialMediaRoutes as routes } from '#common/api/social.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { SocialMediaAsset, SocialMediaFolder } from '#common/social.ts';
import { MINUTE_MS } from '#common/times.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, apiQuery, reload, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';
import { activeWorkspaceHeaders } from '#renderer/data/workspaces.ts';
import { pageOf } from './pages.ts';

/** The hosted service writes some rows in one letter case, some in the other. */
export function normalizeMediaAsset(value: unknown): SocialMediaAsset {
  const row = fieldsOf(value);
  const previewUrl = trimmedText(row.previewUrl);
  return {
    id: String(row.id),
    publicUrl: String(row.publicUrl ?? row.public_url ?? ''),
    ...(previewUrl && { previewUrl }),
    mimeType: String(row.mimeType ?? row.mime_type ?? ''),
    sizeBytes: Number(row.sizeBytes ?? row.size_bytes ?? 0),
    createdAt: timeIn(row.createdAt ?? row.created_at),
    folderId: trimmedText(row.folderId ?? row.folder_id),
    name: trimmedText(row.name),
  };
}

function normalizeFolder(value: unknown): SocialMediaFolder {
  const row = fieldsOf(value);
  return {
    id: String(row.id),
    parentId: trimmedText(row.parentId ?? row.parent_id),
    name: String(row.name ?? ''),
    createdAt: timeIn(row.createdAt ?? row.created_at),
    updatedAt: timeIn(row.updatedAt ?? row.updated_at),
    assetCount: Number(row.assetCount ?? row.asset_count ?? 0),
    folderCount: Number(row.folderCount ?? row.folder_count ?? 0),
  };
}

const timeIn = (value: unknown) => trimmedText(value) ?? new Date().toISOString();

/** Where a page finds the file. */
export const assetDisplayUrl = ({
  previewUrl,
  publicUrl,
}: Pick<SocialMediaAsset, 'previewUrl' | 'publicUrl'>): string =>
  pageAddressOf(previewUrl ?? publicUrl);

export const isVideo = ({ mimeType }: Pick<SocialMediaAsset, 'mimeType'>): boolean =>
  mimeType.startsWith('video/');

export const assetLabel = (asset: SocialMediaAsset): string =>
  asset.name ?? (isVideo(asset) ? 'Video' : 'Image');

type UploadOptions = { folderId?: string | null };

/** Sent by the page itself: the bridge carries no files. */
export async function uploadSocialMedia(
  file: File,
  { folderId }: UploadOptions = {},
): Promise<SocialMediaAsset> {
  const body = new FormData();
  body.set('file', file);
  if (folderId) body.set('folderId', folderId);
  const reply = await fetch(`${hostedService().coreApi}/social/media/upload`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${await getAccessToken()}`, ...activeWorkspaceHeaders() },
    body,
  });
  const answer = parseRecord(await reply.text()) ?? {};
  if (!reply.ok) {
    const reason = trimmedText(fieldsOf(answer.error).message);
    throw new Error(reason ?? `Upload failed (${reply.status})`);
  }
  const asset = 'data' in answer ? answer.data : answer;
  if (!fieldsOf(asset).id) throw new Error('Upload returned no asset');
  return normalizeMediaAsset(asset);
}

type LibraryOptions = {
  page?: number;
  limit?: number;
  /** `image` or `video`. */
  type?: string;
  /** Null for the root; all files when left out. */
  folderId?: string | null | undefined;
  /** A part of the name. */
  search?: string | undefined;
  enabled?: boolean;
};

const USUAL_ROWS = 24;

const inLibrary = (folderId: string | null | undefined) => (folderId === null ? 'root' : folderId);

const pageOfMedia = (reply: Page<SocialMediaAsset>) => pageOf(reply, normalizeMediaAsset);

export const useSocialMediaLibrary = ({
  page = 1,
  limit = USUAL_ROWS,
  type,
  folderId,
  search,
  enabled = true,
}: LibraryOptions = {}) =>
  useApiQuery(
    routes.listMedia,
    enabled ? { page, limit, type, search, folderId: inLibrary(folderId) } : null,
    { staleTime: MINUTE_MS / 2, placeholderData: keepPreviousData, select: pageOfMedia },
  );

/** All files, a page more whenever somebody has come to the end. */
export const useWholeMediaLibrary = (enabled: boolean, search = '') =>
  useInfiniteQuery({
    queryKey: [...apiKey(routes.listMedia), 'whole', search],
    queryFn: async ({ pageParam: page }) => {
      const asked = { page, limit: USUAL_ROWS, ...(search && { search }) };
      return pageOfMedia(await callApi(routes.listMedia, asked));
    },
    placeholderData: keepPreviousData,
    initialPageParam: 1,
    getNextPageParam: ({ meta }) =>
      meta.page * meta.limit < meta.total ? meta.page + 1 : undefined,
    staleTime: MINUTE_MS / 2,
    enabled,
  });

/** Null for the root. */
const foldersQuery = (parentId: string | null, enabled = true) =>
  apiQuery(routes.listFolders, enabled ? { parentId: parentId ?? 'root' } : null, {
    staleTime: MINUTE_MS / 4,
    placeholderData: keepPreviousData,
    select: ({ folders, breadcrumbs }) => ({ folders: folders.map(normalizeFolder), breadcrumbs }),
  });

export const useSocialMediaFolders = (parentId: string | null, enabled = true) =>
  useQuery(foldersQuery(parentId, enabled));

/** Files were added, moved or removed. */
export function useLibraryChanged(): () => void {
  const queryClient = useQueryClient();
  return () => void reload(queryClient, routes);
}

export const useCreateSocialMediaFolder = () => useApiChange(routes.createFolder, routes);
export const useUpdateSocialMediaFolder = () => useApiChange(routes.updateFolder, routes);
export const useDeleteSocialMediaFolder = () => useApiChange(routes.deleteFolder, routes);
export const useUpdateSocialMediaAsset = () => useApiChange(routes.updateMedia, routes);
export const useDeleteSocialMediaAsset = () => useApiChange(routes.deleteMedia, routes);
