/** Posts on LinkedIn, in the name of the member whose access token the owner gave. */

import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { type RequestOptions, requestBytes, requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';
import {
  incompleteAnswer,
  type PlatformClient,
  platformError,
  posted,
  UPLOAD_TIMEOUT_MS,
  untilProcessed,
} from './platform.ts';

type Keys = SocialCredentials['linkedin'];

const PROCESSING_LOOK_SECONDS = 3;

export const linkedIn: PlatformClient<Keys> = {
  readProfile: async (keys) => {
    const { sub, name } = await requestJson('linkedin', '/v2/userinfo', optionsOf(keys));
    if (!sub) throw incompleteAnswer('LinkedIn');
    return { id: String(sub), name: trimmedText(name) ?? String(sub) };
  },
  publish: async (keys, profile, { text, media }) => {
    const author = `urn:li:person:${profile.id}`;
    const ids: string[] = [];
    for (const file of media) {
      const upload = file.type.startsWith('video/') ? uploadVideo : uploadImage;
      ids.push(await upload(keys, author, file));
    }
    const [first] = ids;
    const content =
      ids.length > 1
        ? { multiImage: { images: ids.map((id) => ({ id })) } }
        : first && { media: { id: first } };
    const body = {
      author,
      commentary: linkedInText(text),
      visibility: 'PUBLIC',
      distribution: {
        feedDistribution: 'MAIN_FEED',
        targetEntities: [],
        thirdPartyDistributionChannels: [],
      },
      ...(content && { content }),
      lifecycleState: 'PUBLISHED',
      isReshareDisabledByAuthor: false,
    };
    const { headers } = await atVersion((version) => {
      const request = { ...optionsOf(keys, version), method: 'POST', body };
      return posted(requestBytes('linkedin', '/rest/posts', request));
    });
    return `https://www.linkedin.com/feed/update/${headers.get('x-restli-id') ?? ''}`;
  },
};

/**
 * An unmarked character of its mark-up ends the post there, and LinkedIn reports no error. Only the sign
 * of a hashtag stays as it is.
 */
export const linkedInText = (text: string): string =>
  text.replace(/[\\|{}@[\]()<>*_~]|#(?![\p{L}\p{N}])|(?<=[\p{L}\p{N}])#/gu, '\\$&');

async function uploadImage(keys: Keys, owner: string, file: Blob): Promise<string> {
  const { uploadUrl, image } = await act(keys, '/rest/images', 'initializeUpload', {
    initializeUploadRequest: { owner },
  });
  if (!uploadUrl || !image) throw incompleteAnswer('LinkedIn');
  await sendPart(keys, uploadUrl, file);
  return String(image);
}

async function uploadVideo(keys: Keys, owner: string, file: Blob): Promise<string> {
  const { uploadInstructions, uploadToken, video } = await act(
    keys,
    '/rest/videos',
    'initializeUpload',
    {
      initializeUploadRequest: {
        owner,
        fileSizeBytes: file.size,
        uploadCaptions: false,
        uploadThumbnail: false,
      },
    },
  );
  if (!video) throw incompleteAnswer('LinkedIn');
  const uploadedPartIds: string[] = [];
  for (const { uploadUrl, firstByte, lastByte } of asArray(uploadInstructions).map(fieldsOf)) {
    const part = file.slice(Number(firstByte), Number(lastByte) + 1);
    uploadedPartIds.push(await sendPart(keys, uploadUrl, part));
  }
  await act(keys, '/rest/videos', 'finalizeUpload', {
    finalizeUploadRequest: { video, uploadToken: uploadToken ?? '', uploadedPartIds },
  });
  await untilProcessed('LinkedIn', async () => {
    const path = `/rest/videos/${encodeURIComponent(String(video))}`;
    const { status } = await atVersion((version) =>
      requestJson('linkedin', path, optionsOf(keys, version)),
    );
    if (status === 'PROCESSING_FAILED') {
      throw new ServiceError('LinkedIn', 400, 'MEDIA', 'LinkedIn could not read the video.');
    }
    return status === 'AVAILABLE' ? null : PROCESSING_LOOK_SECONDS;
  });
  return String(video);
}

/** Answers the id of the part. */
async function sendPart(keys: Keys, address: unknown, part: Blob): Promise<string> {
  const { headers } = await requestBytes({ name: 'LinkedIn', address: String(address) }, '', {
    ...optionsOf(keys),
    method: 'PUT',
    isRead: true,
    body: new Uint8Array(await part.arrayBuffer()),
    timeoutMs: UPLOAD_TIMEOUT_MS,
  });
  return headers.get('etag') ?? '';
}

async function act(
  keys: Keys,
  path: string,
  action: string,
  body: LooseRecord,
): Promise<LooseRecord> {
  const { value } = await atVersion((version) => {
    return requestJson('linkedin', path, {
      ...optionsOf(keys, version),
      method: 'POST',
      // A file that goes up twice is seen by nobody.
      isRead: true,
      query: { action },
      body,
    });
  });
  return fieldsOf(value);
}

/** The one that LinkedIn took last. */
let knownVersion = config.linkedin.apiVersion;

const VERSION_ENDED = 426;

/** LinkedIn ends each version of its API after a year: a newer one then takes its place. */
async function atVersion<Answer>(ask: (version: string) => Promise<Answer>): Promise<Answer> {
  for (const version of [knownVersion, ...recentVersions()]) {
    try {
      const answer = await ask(version);
      knownVersion = version;
      return answer;
    } catch (error) {
      if (!(error instanceof ServiceError && error.status === VERSION_ENDED)) throw error;
    }
  }
  const message = "LinkedIn doesn't take posts from this version of Orvanta any more. Update it.";
  throw new ServiceError('LinkedIn', VERSION_ENDED, 'VERSION_ENDED', message);
}

/** There is one a month, named after it; the latest may not be out yet, or may miss. */
const recentVersions = (now = new Date()): string[] =>
  [2, 3, 4, 5].map((monthsAgo) =>
    new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - monthsAgo))
      .toISOString()
      .slice(0, 7)
      .replace('-', ''),
  );

const optionsOf = ({ accessToken }: Keys, version?: string): RequestOptions => ({
  headers: {
    Authorization: `Bearer ${accessToken}`,
    ...(version && { 'LinkedIn-Version': version }),
    'X-Restli-Protocol-Version': '2.0.0',
  },
  toError: platformError(({ body }) => trimmedText(body?.message)),
});
