/** LinkedIn with one member of the company. What its mark-up ends, it leaves out without a word. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import { type DemoService, startService } from './service.ts';

type LinkedInPost = { id: string; text: string; media: string[] };

export type LinkedInService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  accessToken: string;
  /** As their readers see them, in the order in which they came. */
  posts: LinkedInPost[];
};

type VideoRequest = {
  initializeUploadRequest?: { fileSizeBytes: number };
  finalizeUploadRequest?: { uploadedPartIds: string[] };
};

type Attached = { id: string };

type PostRequest = {
  author: string;
  commentary: string;
  content?: { media?: Attached; multiImage?: { images: Attached[] } };
};

const PART_BYTES = 4 * 2 ** 20;

const refusal = (status: number, message: string) => ({ status, message, serviceErrorCode: 100 });

export async function startLinkedIn(member = 'Maya Holm'): Promise<LinkedInService> {
  const accessToken = 'linkedin0123456789lanternrow';
  const id = 'Lr7204417';
  const posts: LinkedInPost[] = [];
  /** How many bytes of each file have come. */
  const files = new Map<string, number>();
  let address = '';

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) => {
    if (c.req.header('authorization') !== `Bearer ${accessToken}`) {
      return c.json(refusal(401, 'Invalid access token'), 401);
    }
    return next();
  });
  app.use('/rest/*', async (c, next) => {
    const version = c.req.header('linkedin-version') ?? '';
    if (!isActive(version)) {
      return c.json(refusal(426, `Requested version ${version} is not active`), 426);
    }
    return next();
  });
  app.get('/v2/userinfo', (c) => c.json({ sub: id, name: member, locale: 'en-US' }));
  app.post('/rest/images', async (c) => {
    const image = `urn:li:image:C4E${files.size}`;
    files.set(image, 0);
    return c.json({ value: { image, uploadUrl: `${address}/upload/${image}/0` } });
  });
  app.post('/rest/videos', async (c) => {
    const body = await c.req.json<VideoRequest>();
    if (c.req.query('action') === 'finalizeUpload') {
      const parts = body.finalizeUploadRequest?.uploadedPartIds ?? [];
      const isWhole = parts.length > 0 && parts.every((part) => part.startsWith('part-'));
      return isWhole ? c.json({}) : c.json(refusal(400, 'A part of the video is missing'), 400);
    }
    const video = `urn:li:video:C5F${files.size}`;
    files.set(video, 0);
    const size = body.initializeUploadRequest?.fileSizeBytes ?? 0;
    const uploadInstructions = Array.from({ length: Math.ceil(size / PART_BYTES) }, (_, part) => ({
      uploadUrl: `${address}/upload/${video}/${part}`,
      firstByte: part * PART_BYTES,
      lastByte: Math.min((part + 1) * PART_BYTES, size) - 1,
    }));
    return c.json({ value: { video, uploadInstructions, uploadToken: '' } });
  });
  app.get('/rest/videos/:id', (c) => c.json({ id: c.req.param('id'), status: 'AVAILABLE' }));
  app.put('/upload/:file/:part', async (c) => {
    const { file, part } = c.req.param();
    files.set(file, (files.get(file) ?? 0) + (await c.req.arrayBuffer()).byteLength);
    return c.body(null, 201, { etag: `part-${part}` });
  });
  app.post('/rest/posts', async (c) => {
    const { author, commentary, content } = await c.req.json<PostRequest>();
    const attached = content?.multiImage?.images ?? [content?.media ?? []].flat();
    const media = attached.map((file) => file.id);
    if (author !== `urn:li:person:${id}` || media.some((file) => !files.get(file))) {
      return c.json(refusal(422, 'Field Value validation failed in REQUEST_BODY'), 422);
    }
    const post = { id: `urn:li:share:72044170${posts.length}`, text: readText(commentary), media };
    posts.push(post);
    return c.body(null, 201, { 'x-restli-id': post.id });
  });

  const service = await startService(app, (status) => refusal(status, `status ${status}`));
  address = service.address;
  return { ...service, variables: addressVariables({ linkedin: address }), accessToken, posts };
}

/** Each month has a version, out by the next one, that lasts a year. */
function isActive(version: string, now = new Date()): boolean {
  const [, year, month] = /^(20\d\d)(\d\d)$/.exec(version) ?? [];
  const age = (now.getUTCFullYear() - Number(year)) * 12 + now.getUTCMonth() + 1 - Number(month);
  return age >= 1 && age <= 12;
}

/** Up to the first character of mark-up that isn't marked as text. */
function readText(commentary: string): string {
  const [readable = ''] =
    /^(?:\\[\s\S]|#(?=[\p{L}\p{N}])|[^\\|{}@[\]()<>#*_~])*/u.exec(commentary) ?? [];
  return readable.replace(/\\([\s\S])/g, '$1');
}
