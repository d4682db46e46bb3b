/** Pages of the open web, which can be of any size and any charset. */

import { constants, createGunzip } from 'node:zlib';

const MAX_BYTES = 5 * 1024 * 1024;

/** Of a longer page its beginning. */
export const readPageBytes = ({ body }: Response): Promise<Buffer> => beginningOf(body ?? []);

/** Large sites zip their sitemaps, and servers send these as they are. Of these, too, the beginning. */
export async function unzipped(bytes: Buffer): Promise<Buffer> {
  const isZipped = bytes[0] === 0x1f && bytes[1] === 0x8b;
  if (!isZipped) return bytes;
  // The end may be missing.
  const unzipping = createGunzip({ finishFlush: constants.Z_SYNC_FLUSH });
  unzipping.end(bytes);
  return beginningOf(unzipping);
}

async function beginningOf(parts: Iterable<Uint8Array> | AsyncIterable<Uint8Array>) {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of parts) {
    chunks.push(chunk);
    size += chunk.length;
    if (size >= MAX_BYTES) break;
  }
  return Buffer.concat(chunks).subarray(0, MAX_BYTES);
}

/** Older pages say in themselves how they are written. */
export function decodedPage(bytes: Buffer, contentType: string): string {
  const head = bytes.subarray(0, 2048).toString('latin1');
  const charset =
    /charset\s*=\s*["']?([\w-]+)/i.exec(contentType) ??
    /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(head);
  try {
    return new TextDecoder(charset?.[1]).decode(bytes);
  } catch {
    // A name that nobody knows.
    return new TextDecoder().decode(bytes);
  }
}
