/** Posts on X, by the keys that the owner made there. */

import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  trimmedText,
} from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { type RequestFailure, type RequestOptions, requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import {
  incompleteAnswer,
  type PlatformClient,
  platformError,
  posted,
  UPLOAD_TIMEOUT_MS,
  untilProcessed,
} from './platform.ts';
import { signedHeader } from './signature.ts';

type Keys = SocialCredentials['twitter'];

const PART_BYTES = 4 * 2 ** 20;

export const x: PlatformClient<Keys> = {
  readProfile: async (keys) => {
    const { id, username } = fieldsOf(await call(keys, 'GET', '/2/users/me'));
    if (!id || !username) throw incompleteAnswer('X');
    return { id: String(id), name: `@${username}` };
  },
  publish: async (keys, profile, { text, media }) => {
    const ids: string[] = [];
    for (const file of media) ids.push(await upload(keys, file));
    const body = { text, ...(ids.length > 0 && { media: { media_ids: ids } }) };
    const id = await posted(post(keys, body));
    return `https://x.com/${profile.name.replace('@', '')}/status/${id}`;
  },
};

async function post(keys: Keys, body: object): Promise<string> {
  const { id } = await call(keys, 'POST', '/2/tweets', { body });
  if (!id) throw incompleteAnswer('X');
  return String(id);
}

async function upload(keys: Keys, file: Blob): Promise<string> {
  const { id } = await call(keys, 'POST', '/2/media/upload/initialize', {
    body: { media_type: file.type, total_bytes: file.size, media_category: categoryOf(file.type) },
  });
  if (!id) throw incompleteAnswer('X');
  for (let part = 0; part * PART_BYTES < file.size; part += 1) {
    const body = new FormData();
    body.set('segment_index', String(part));
    body.set('media', file.slice(part * PART_BYTES, (part + 1) * PART_BYTES));
    await call(keys, 'POST', `/2/media/upload/${id}/append`, { body });
  }
  let state = await call(keys, 'POST', `/2/media/upload/${id}/finalize`);
  await untilProcessed('X', async () => {
    const processing = asRecord(state.processing_info);
    if (processing?.state === 'failed') {
      const reason = trimmedText(fieldsOf(processing.error).message);
      throw new ServiceError('X', 400, 'MEDIA', reason ?? 'X could not read the video.');
    }
    if (!processing || processing.state === 'succeeded') return null;
    const query = { command: 'STATUS', media_id: String(id) };
    state = await call(keys, 'GET', '/2/media/upload', { query });
    return Number(processing.check_after_secs ?? 1);
  });
  return String(id);
}

function categoryOf(type: string): string {
  if (type === 'image/gif') return 'tweet_gif';
  return type.startsWith('video/') ? 'tweet_video' : 'tweet_image';
}

type Call = { body?: unknown; query?: Record<string, string> };

async function call(
  keys: Keys,
  method: 'GET' | 'POST',
  path: string,
  { body, query }: Call = {},
): Promise<LooseRecord> {
  const address = serviceAddress('x') + path;
  const options: RequestOptions = {
    method,
    body,
    query,
    // Each attempt needs a signature of its own.
    headers: () => ({ Authorization: signedHeader({ method, address, query }, keys) }),
    isTimed: true,
    // A file that goes up twice is seen by nobody.
    isRead: path !== '/2/tweets',
    toError: platformError(reasonIn),
    ...(body instanceof FormData && { timeoutMs: UPLOAD_TIMEOUT_MS }),
  };
  return fieldsOf((await requestJson('x', path, options)).data);
}

function reasonIn({ body }: RequestFailure): string | null {
  const [first] = asArray(body?.errors).map(fieldsOf);
  return trimmedText(body?.detail) ?? trimmedText(first?.message) ?? trimmedText(body?.title);
}
