/** Files of the media library have addresses of a scheme of their own, which the page server answers. */

const MEDIA_ADDRESS = 'orvanta-media://asset/';

export const MEDIA_PATH = '/media/asset/';

/** Where a page finds what the address names; other addresses stay as they are. */
export function pageAddressOf(address: string): string {
  return address.startsWith(MEDIA_ADDRESS)
    ? MEDIA_PATH + address.slice(MEDIA_ADDRESS.length)
    : address;
}

/** What the libraries keep, by the extension of its file. */
const MEDIA_TYPES: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
};

/** Null for a type that no library keeps. */
export function mediaFileName(id: string, mimeType: string): string | null {
  const entry = Object.entries(MEDIA_TYPES).find(([, type]) => type === mimeType);
  return entry ? `${id}.${entry[0]}` : null;
}

/** Null for a name that isn't one of a library's files. */
export function mediaTypeOf(fileName: string): string | null {
  const extension = /^[\w-]+\.(\w+)$/.exec(fileName)?.[1] ?? '';
  return MEDIA_TYPES[extension] ?? null;
}

export const mediaAddressOf = (fileName: string): string => MEDIA_ADDRESS + fileName;
