/** Puts files into the library: the bytes first, then the row that names them. */

import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, rm, stat, statfs, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { mediaFileName, mediaTypeOf } from '#bridge/media.ts';
import { DISK_FULL } from '#common/error-message.ts';
import { ServiceError } from '#common/service-error.ts';
import { connectorFolder } from '#node/folders.ts';
import { requestBytes } from '#node/request.ts';
import type { MediaUpload } from '#shell/page-server.ts';
import { badRequest, LocalUgcError, MediaJobError } from '#ugc/errors.ts';
import { assetFilePath, insertAsset, type MediaAsset, mediaDir } from './assets.ts';
import { ensureDefaultFolder, requireFolder } from './folders.ts';

const UNKNOWN_TYPE = 'application/octet-stream';
const DOWNLOAD_MS = 180_000;

/** More than any model makes at once. */
const LEAST_ROOM_BYTES = 200 * 2 ** 20;

/** Refuses before anything is paid for that couldn't be kept. */
export async function requireRoom(): Promise<void> {
  const { bavail, bsize } = await statfs(connectorFolder());
  if (bavail * bsize >= LEAST_ROOM_BYTES) return;
  throw new MediaJobError(DISK_FULL, 'DISK_FULL', 507);
}

type Place = {
  /** The default folder unless it is given. */
  folderId?: string | null;
  name: string;
};

/** Browsers and services have several names for some types. */
const SAME_TYPES: Readonly<Record<string, string>> = {
  'image/jpg': 'image/jpeg',
  'audio/mp3': 'audio/mpeg',
  'audio/wave': 'audio/wav',
  'audio/x-wav': 'audio/wav',
  'audio/x-m4a': 'audio/mp4',
  'audio/m4a': 'audio/mp4',
  'audio/x-aac': 'audio/aac',
};

function plainType(contentType: string): string {
  const type = contentType.split(';', 1)[0]?.trim().toLowerCase() || UNKNOWN_TYPE;
  return SAME_TYPES[type] ?? type;
}

/** By the file's extension; null for what is no picture, video or sound. */
function mimeFromPath(file: string): string | null {
  const extension = path.extname(file).toLowerCase();
  return mediaTypeOf(`file${extension === '.jpeg' ? '.jpg' : extension}`);
}

async function storeWith(
  { folderId, name }: Place,
  mimeType: string,
  write: (file: string) => Promise<void>,
  durationMs: number | null = null,
): Promise<MediaAsset> {
  const folder = folderId ? requireFolder(folderId).id : ensureDefaultFolder();
  const id = randomUUID();
  const relative = path.join(folder, mediaFileName(id, mimeType) ?? `${id}.bin`);
  const file = assetFilePath({ path: relative });
  await mkdir(path.join(mediaDir(), folder), { recursive: true, mode: 0o700 });
  try {
    await write(file);
    const { size } = await stat(file);
    return insertAsset({
      ...{ id, path: relative, mimeType, sizeBytes: size, durationMs },
      ...{ folderId: folder, name },
    });
  } catch (error) {
    await rm(file, { force: true });
    throw error;
  }
}

const withExtension = (name: string, mimeType: string) => mediaFileName(name, mimeType) ?? name;

/** The name gets the extension of the type. */
export function storeBytes(
  data: Uint8Array,
  contentType: string,
  { folderId = null, name }: Place,
): Promise<MediaAsset> {
  const mimeType = plainType(contentType);
  const place = { folderId, name: withExtension(name, mimeType) };
  return storeWith(place, mimeType, (file) => writeFile(file, data));
}

export async function storeFromUrl(
  { url, contentType }: { url: string; contentType: string | null },
  place: Place,
  signal?: AbortSignal,
): Promise<MediaAsset> {
  const { origin, pathname, search } = new URL(url);
  const { bytes, headers } = await requestBytes(
    { name: 'fal', address: origin },
    pathname + search,
    {
      timeoutMs: DOWNLOAD_MS,
      signal,
      toError: (failure) => {
        const { status, kind, message } = failure;
        const sentence = status === null ? message : `download failed (${status})`;
        return new ServiceError('fal', status, kind.toUpperCase(), sentence, failure);
      },
    },
  );
  const named = plainType(contentType ?? headers.get('content-type') ?? UNKNOWN_TYPE);
  const type = named === UNKNOWN_TYPE ? (mimeFromPath(pathname) ?? named) : named;
  return storeBytes(bytes, type, place);
}

/** Copies the file. The name stays as it is given. */
export async function storeFile(
  source: string,
  {
    mimeType = mimeFromPath(source),
    durationMs,
    ...place
  }: Place & {
    mimeType?: string | null;
    durationMs?: number;
  },
): Promise<MediaAsset> {
  if (!mimeType) {
    throw badRequest(
      'Only images, videos and audio files can go into the library',
      'UNSUPPORTED_FILE',
    );
  }
  return storeWith(place, mimeType, (file) => copyFile(source, file), durationMs);
}

const MAX_UPLOAD_MB = 500;
const MAX_UPLOAD_BYTES = MAX_UPLOAD_MB * 2 ** 20;
const MAX_NAME_CHARS = 200;

const tooLarge = () =>
  new LocalUgcError(`Files can be up to ${MAX_UPLOAD_MB} MB`, 'FILE_TOO_LARGE', 413);

/** Writes what a page sends as it comes in, so that its size costs no memory. */
export async function storeUpload(upload: MediaUpload): Promise<MediaAsset> {
  const mimeType = plainType(upload.contentType);
  const bareName = upload.name
    .trim()
    .replace(/\.[a-z0-9]{1,5}$/i, '')
    .slice(0, MAX_NAME_CHARS);
  if (!bareName) throw badRequest('The file has no name', 'INVALID_UPLOAD');
  if (/^image\/hei[cf]$/.test(mimeType)) {
    throw badRequest(
      'This is a HEIC photo: export it as JPEG, then upload that',
      'UNSUPPORTED_FILE',
    );
  }
  if (!mediaFileName('file', mimeType)) {
    throw badRequest(
      'Upload a photo, an MP4 / MOV / WebM video, or an audio file',
      'UNSUPPORTED_FILE',
    );
  }
  if ((upload.sizeBytes ?? 0) > MAX_UPLOAD_BYTES) throw tooLarge();
  const place = { folderId: upload.folderId, name: withExtension(bareName, mimeType) };
  return storeWith(place, mimeType, (file) => writeFile(file, measured(upload.body)));
}

async function* measured(body: AsyncIterable<Uint8Array>) {
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_UPLOAD_BYTES) throw tooLarge();
    yield chunk;
  }
  if (size === 0) throw badRequest('The file is empty', 'INVALID_UPLOAD');
}
