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
    const request = { ...optionsOf(keys), method: 'POST', body };
    const { headers } = await posted(requestBytes('linkedin', '/rest/posts', request));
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
    const { status } = await requestJson('linkedin', path, optionsOf(keys));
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
  const options = { ...optionsOf(keys), method: 'POST', query: { action }, body };
  return fieldsOf((await requestJson('linkedin', path, options)).value);
}

const optionsOf = ({ accessToken }: Keys): RequestOptions => ({
  headers: {
    Authorization: `Bearer ${accessToken}`,
    'LinkedIn-Version': config.linkedin.apiVersion,
    'X-Restli-Protocol-Version': '2.0.0',
  },
  toError: platformError(({ body }) => trimmedText(body?.message)),
});
