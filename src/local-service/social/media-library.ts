/** The files that posts use, in the owner's folders. The files themselves lie beside the database. */

import { openAsBlob } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { mediaAddressOf, mediaFileName } from '#bridge/media.ts';
import { allRows } from '#common/all-rows.ts';
import type { socialMediaRoutes } from '#common/api/social.ts';
import type { TableRow } from '#common/database.ts';
import { trimmedText } from '#common/loose-values.ts';
import { cutText, storableText } from '#common/short-text.ts';
import type { SocialFolderCrumb, SocialMediaAsset, SocialMediaFolder } from '#common/social.ts';
import type { Handlers } from '#server/api/area.ts';
import { fileUpload, ownerOf, refusal } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ok, type ServerContext } from '#server/http.ts';
import { listReply, searchPattern } from './lists.ts';

type AssetRow = TableRow<'social_media_assets'>;
type FolderRow = TableRow<'social_media_folders'>;

/** What the platforms take at most. */
const MAX_FILE_MB = 512;
const MAX_NAME_CHARS = 200;
const ROOT = 'root';

export const mediaHandlers = (mediaFolder: string): Handlers<typeof socialMediaRoutes> => ({
  listMedia: (c, { type, folderId, search, ...page }) => {
    return listReply(
      c,
      page,
      (from, to) => {
        let rows = supabase
          .from('social_media_assets')
          .select('*', { count: 'exact' })
          .eq('owner_email', ownerOf(c));
        if (type) rows = rows.like('mime_type', `${type}/%`);
        const pattern = searchPattern(search);
        if (pattern) rows = rows.ilike('name', pattern);
        if (folderId === ROOT) rows = rows.is('folder_id', null);
        else if (folderId) rows = rows.eq('folder_id', String(folderId));
        return rows.order('created_at', { ascending: false }).order('id').range(from, to);
      },
      async (rows) => rows.map(assetOf),
    );
  },
  updateMedia: async (c, { id, name, folderId }) => {
    const changes = {
      ...(name !== undefined && { name: nameOf(name) }),
      ...(folderId !== undefined && {
        folder_id: folderId === null ? null : (await folderOf(c, folderId)).id,
      }),
    };
    const { data } = await supabase
      .from('social_media_assets')
      .update(changes)
      .eq('id', String(id))
      .eq('owner_email', ownerOf(c))
      .select()
      .maybeSingle();
    if (!data) throw refusal('NOT_FOUND', 'This file is gone.', 404);
    return ok(c, assetOf(data));
  },
  deleteMedia: async (c, { id }) => {
    const { data } = await supabase
      .from('social_media_assets')
      .delete()
      .eq('id', String(id))
      .eq('owner_email', ownerOf(c))
      .select();
    for (const { storage_key: fileName } of data) {
      if (fileName) await rm(path.join(mediaFolder, fileName), { force: true });
    }
    return ok(c, null);
  },
  listFolders: async (c, { parentId }) => {
    const listed = parentId && parentId !== ROOT ? String(parentId) : null;
    const folders = await foldersOf(ownerOf(c));
    const files = await allRows((from, to) =>
      supabase
        .from('social_media_assets')
        .select('id, folder_id')
        .eq('owner_email', ownerOf(c))
        .not('folder_id', 'is', null)
        .order('id')
        .range(from, to),
    );
    const shown = folders
      .filter(({ parent_id }) => parent_id === listed)
      .map(
        (row): SocialMediaFolder => ({
          id: row.id,
          parentId: row.parent_id,
          name: row.name,
          createdAt: row.created_at,
          updatedAt: row.updated_at,
          assetCount: files.filter(({ folder_id }) => folder_id === row.id).length,
          folderCount: folders.filter(({ parent_id }) => parent_id === row.id).length,
        }),
      );
    return ok(c, { folders: shown, breadcrumbs: chainTo(folders, listed) });
  },
  createFolder: async (c, { name, parentId }) => {
    const row = {
      owner_email: ownerOf(c),
      name: folderName(name),
      parent_id: parentId ? (await folderOf(c, parentId)).id : null,
    };
    return ok(c, (await supabase.from('social_media_folders').insert(row).select()).data, 201);
  },
  updateFolder: async (c, { id: folderId, name, parentId }) => {
    const folder = await folderOf(c, folderId);
    const parent = parentId ? await folderOf(c, parentId) : null;
    const isBelowItself =
      parent !== null &&
      chainTo(await foldersOf(ownerOf(c)), parent.id).some(({ id }) => id === folder.id);
    if (isBelowItself) {
      throw refusal('FOLDER_LOOP', "A folder can't be moved into itself.", 400);
    }
    const changes = {
      ...(name !== undefined && { name: folderName(name) }),
      ...(parentId !== undefined && { parent_id: parent?.id ?? null }),
    };
    await supabase.from('social_media_folders').update(changes).eq('id', folder.id);
    return ok(c, null);
  },
  deleteFolder: async (c, { id: folderId }) => {
    const folder = await folderOf(c, folderId);
    // What lies in it may belong to posts that wait for their hour: it moves up.
    const above = folder.parent_id;
    await supabase
      .from('social_media_assets')
      .update({ folder_id: above })
      .eq('folder_id', folder.id);
    await supabase
      .from('social_media_folders')
      .update({ parent_id: above })
      .eq('parent_id', folder.id);
    await supabase.from('social_media_folders').delete().eq('id', folder.id);
    return ok(c, null);
  },
});

/** Sent by the page itself, as a form. */
export const takeUpload = (mediaFolder: string) => async (c: ServerContext) => {
  const { file, fields } = await fileUpload(c, MAX_FILE_MB);
  if (!file) throw refusal('FILE_MISSING', 'Choose a file.', 400);
  const folder = fields.folderId ? await folderOf(c, fields.folderId) : null;
  const id = crypto.randomUUID();
  const fileName = /^(image|video)\//.test(file.type) ? mediaFileName(id, file.type) : null;
  if (!fileName) {
    const message = 'Posts take JPEG, PNG, GIF and WebP pictures, and MP4, MOV and WebM videos.';
    throw refusal('FILE_TYPE', message, 415);
  }
  await mkdir(mediaFolder, { recursive: true });
  await writeFile(path.join(mediaFolder, fileName), file.stream());
  const row = {
    id,
    owner_email: ownerOf(c),
    folder_id: folder?.id ?? null,
    name: nameOf(file.name),
    storage_key: fileName,
    public_url: mediaAddressOf(fileName),
    mime_type: file.type,
    size_bytes: file.size,
  };
  const { data } = await supabase.from('social_media_assets').insert(row).select().single();
  return ok(c, assetOf(data), 201);
};

/** By their ids; what was deleted isn't among them. */
export async function assetsOf(
  ownerEmail: string,
  ids: readonly string[],
): Promise<Map<string, SocialMediaAsset>> {
  if (ids.length === 0) return new Map();
  const { data } = await supabase
    .from('social_media_assets')
    .select()
    .eq('owner_email', ownerEmail)
    .in('id', [...new Set(ids)]);
  return new Map(data.map((row) => [row.id, assetOf(row)]));
}

export const openAsset = (mediaFolder: string, { id, mimeType }: SocialMediaAsset): Promise<Blob> =>
  openAsBlob(path.join(mediaFolder, mediaFileName(id, mimeType) ?? id), { type: mimeType });

const assetOf = (row: AssetRow): SocialMediaAsset => ({
  id: row.id,
  publicUrl: row.public_url ?? '',
  mimeType: row.mime_type ?? '',
  sizeBytes: Number(row.size_bytes ?? 0),
  createdAt: row.created_at,
  folderId: row.folder_id,
  name: row.name,
});

async function foldersOf(ownerEmail: string): Promise<FolderRow[]> {
  return allRows((from, to) =>
    supabase
      .from('social_media_folders')
      .select()
      .eq('owner_email', ownerEmail)
      .order('name')
      .order('id')
      .range(from, to),
  );
}

async function folderOf(c: ServerContext, id: unknown): Promise<FolderRow> {
  const { data } = await supabase
    .from('social_media_folders')
    .select()
    .eq('id', String(id))
    .eq('owner_email', ownerOf(c))
    .maybeSingle();
  if (!data) throw refusal('NOT_FOUND', 'This folder is gone.', 404);
  return data;
}

/** From the top down to the folder itself. */
function chainTo(folders: readonly FolderRow[], id: string | null): SocialFolderCrumb[] {
  const chain: SocialFolderCrumb[] = [];
  let folder = folders.find((one) => one.id === id);
  while (folder && !chain.some((one) => one.id === folder?.id)) {
    chain.unshift({ id: folder.id, name: folder.name });
    const above: string | null = folder.parent_id;
    folder = folders.find((one) => one.id === above);
  }
  return chain;
}

const nameOf = (value: unknown): string | null => {
  const name = trimmedText(value);
  return name && cutText(storableText(name), MAX_NAME_CHARS);
};

function folderName(value: unknown): string {
  const name = nameOf(value);
  if (!name) throw refusal('NAME_MISSING', 'Give the folder a name.', 400);
  return name;
}
