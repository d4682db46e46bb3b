import { gunzipSync } from 'node:zlib';

/** A file as it was before gzip. Some services never compress it, and some networks unpack it on its way. */
export function gunzipped(file: Buffer): Buffer {
  return file[0] === 0x1f && file[1] === 0x8b ? gunzipSync(file) : file;
}
