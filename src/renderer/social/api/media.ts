/** The files that posts use. */

import {
  keepPreviousData,
  useInfiniteQuery,
  useMutation,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { pageAddressOf } from '#bridge/media.ts';
import type { SocialFolderCrumb, SocialMediaAsset, SocialMediaFolder } from '#bridge/social.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { activeWorkspaceHeaders } from '#renderer/data/hosted-api/calls.ts';
import { getAccessToken } from '#renderer/data/session.ts';
import { callSocial, readSocialPage } from './calls.ts';

const LIBRARY = 'social-media-library';
const FOLDERS = 'social-media-folders';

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
  folderId?: string | null;
  enabled?: boolean;
};

const USUAL_ROWS = 24;

const readLibrary = (page: number, limit: number, type?: string, folderId?: string | null) =>
  readSocialPage(
    '/media',
    { page, limit, type, folderId: folderId === null ? 'root' : folderId },
    normalizeMediaAsset,
  );

export const useSocialMediaLibrary = ({
  page = 1,
  limit = USUAL_ROWS,
  type,
  folderId,
  enabled = true,
}: LibraryOptions = {}) =>
  useQuery({
    queryKey: [LIBRARY, page, limit, type, folderId === undefined ? 'all' : (folderId ?? 'root')],
    queryFn: () => readLibrary(page, limit, type, folderId),
    staleTime: 30_000,
    placeholderData: keepPreviousData,
    enabled,
  });

/** All files, a page more whenever somebody has come to the end. */
export const useWholeMediaLibrary = (enabled: boolean) =>
  useInfiniteQuery({
    queryKey: [LIBRARY, 'whole'],
    queryFn: ({ pageParam }) => readLibrary(pageParam, USUAL_ROWS),
    initialPageParam: 1,
    getNextPageParam: ({ meta }) =>
      meta.page * meta.limit < meta.total ? meta.page + 1 : undefined,
    staleTime: 30_000,
    enabled,
  });

export async function readMediaFolders(
  parentId: string | null,
): Promise<{ folders: SocialMediaFolder[]; breadcrumbs: SocialFolderCrumb[] }> {
  const query = new URLSearchParams({ parentId: parentId ?? 'root' });
  const answer = fieldsOf(await callSocial('GET', `/folders?${query}`));
  return {
    folders: asArray(answer.folders).map(normalizeFolder),
    breadcrumbs: asArray(answer.breadcrumbs) as SocialFolderCrumb[],
  };
}

export const useSocialMediaFolders = (parentId: string | null, enabled = true) =>
  useQuery({
    queryKey: [FOLDERS, parentId ?? 'root'],
    queryFn: () => readMediaFolders(parentId),
    staleTime: 15_000,
    placeholderData: keepPreviousData,
    enabled,
  });

/** Files were added, moved or removed. */
export function useLibraryChanged(): () => void {
  const queryClient = useQueryClient();
  return () => {
    for (const family of [LIBRARY, FOLDERS]) {
      void queryClient.invalidateQueries({ queryKey: [family] });
    }
  };
}

function useLibraryChange<Input>(change: (input: Input) => Promise<unknown>) {
  return useMutation({ mutationFn: change, onSuccess: useLibraryChanged() });
}

const folderPath = (id: string) => `/folders/${encodeURIComponent(id)}`;
const assetPath = (id: string) => `/media/${encodeURIComponent(id)}`;

export const useCreateSocialMediaFolder = () =>
  useLibraryChange((input: { name: string; parentId: string | null }) =>
    callSocial('POST', '/folders', input),
  );

export const useUpdateSocialMediaFolder = () =>
  useLibraryChange(
    ({ folderId, ...changes }: { folderId: string; name?: string; parentId?: string | null }) =>
      callSocial('PATCH', folderPath(folderId), changes),
  );

export const useDeleteSocialMediaFolder = () =>
  useLibraryChange((folderId: string) => callSocial('DELETE', folderPath(folderId)));

export const useUpdateSocialMediaAsset = () =>
  useLibraryChange(
    ({ assetId, ...changes }: { assetId: string; name?: string; folderId?: string | null }) =>
      callSocial('PATCH', assetPath(assetId), changes),
  );

export const useDeleteSocialMediaAsset = () =>
  useLibraryChange((assetId: string) => callSocial('DELETE', assetPath(assetId)));
