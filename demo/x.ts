/** X with one account of the company: takes posts, pictures and videos, and refuses as the real one does. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { createMiddleware } from 'hono/factory';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { signedHeader } from '#integrations/social/signature.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { consentPage } from './consent-page.ts';
import { type DemoService, startService } from './service.ts';

type MadeUpMedia = { type: string; category: string; size: number; parts: Uint8Array[] };

type MadeUpPost = { id: string; text: string; media: MadeUpMedia[] };

export type XService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
  keys: SocialCredentials['twitter'];
  /** In the order in which they came. */
  posts: MadeUpPost[];
  /** The owner has made new keys: the old ones are refused. */
  revokeKeys: () => void;
};

type UploadRequest = { media_type: string; total_bytes: number; media_category: string };
type PostRequest = { text?: string; media?: { media_ids: string[] } };

/** The hosted service's own app at the platforms. */
export const SOCIAL_CLIENT = 'orvanta';

const MAX_PART_BYTES = 5 * 2 ** 20;
const MAX_TEXT = 280;
const MAX_CLOCK_ERROR_SECONDS = 300;

const problem = (title: string, detail: string, status: number) => ({
  title,
  detail,
  type: 'about:blank',
  status,
});

export async function startX(username = 'lanternrow'): Promise<XService> {
  const keys = {
    apiKey: 'x0123456789lanternrow',
    apiSecret: 'x-secret-0123456789',
    accessToken: '7204417-x0123456789',
    accessTokenSecret: 'x-token-secret-0123456789',
  };
  let isRevoked = false;
  const media = new Map<string, MadeUpMedia>();
  /** How often somebody must still ask for a video that is being converted. */
  const converting = new Map<string, number>();
  const posts: MadeUpPost[] = [];
  const newId = () => `18${String(posts.length + media.size + 1).padStart(17, '0')}`;

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/consent', (c) => {
    const [platform = ''] = (c.req.query('state') ?? '').split(' ');
    const service = socialPlatformName(platform);
    return consentPage(c, { service, clientId: SOCIAL_CLIENT, code: 'made-up' });
  });
  app.use(
    createMiddleware(async (c, next) => {
      const given = c.req.header('authorization') ?? '';
      const field = (name: string) => new RegExp(`${name}="([^"]*)"`).exec(given)?.[1] ?? '';
      const { origin, pathname, searchParams } = new URL(c.req.url);
      const request = {
        method: c.req.method,
        address: origin + pathname,
        query: Object.fromEntries(searchParams),
      };
      const seconds = Number(field('oauth_timestamp'));
      const isRight =
        given === signedHeader(request, keys, { nonce: field('oauth_nonce'), seconds });
      const isNow = Math.abs(Date.now() / 1000 - seconds) < MAX_CLOCK_ERROR_SECONDS;
      if (isRight && isNow && !isRevoked) return next();
      return c.json(problem('Unauthorized', 'Unauthorized', 401), 401);
    }),
  );
  app.get('/2/users/me', (c) => c.json({ data: { id: '7204417', name: 'Lantern Row', username } }));
  app.post('/2/media/upload/initialize', async (c) => {
    const body = await c.req.json<UploadRequest>();
    const id = newId();
    media.set(id, {
      type: body.media_type,
      category: body.media_category,
      size: body.total_bytes,
      parts: [],
    });
    return c.json({ data: { id, media_key: `3_${id}`, expires_after_secs: 86_400 } });
  });
  app.post('/2/media/upload/:id/append', async (c) => {
    const form = await c.req.formData();
    const part = form.get('media');
    const upload = media.get(c.req.param('id'));
    if (!upload || !(part instanceof File) || part.size > MAX_PART_BYTES) {
      return c.json(problem('Invalid Request', 'The segment could not be read.', 400), 400);
    }
    upload.parts[Number(form.get('segment_index'))] = new Uint8Array(await part.arrayBuffer());
    return c.json({ data: { expires_at: Math.floor(Date.now() / 1000) + 86_400 } });
  });
  app.post('/2/media/upload/:id/finalize', (c) => {
    const id = c.req.param('id');
    const upload = media.get(id);
    const received = upload?.parts.reduce((sum, part) => sum + part.length, 0);
    if (!upload || received !== upload.size) {
      return c.json(problem('Invalid Request', 'Segments do not add up to total_bytes.', 400), 400);
    }
    if (upload.category !== 'tweet_video') return c.json({ data: { id, size: upload.size } });
    converting.set(id, 2);
    return c.json({ data: { id, processing_info: { state: 'pending', check_after_secs: 0.02 } } });
  });
  app.get('/2/media/upload', (c) => {
    const id = c.req.query('media_id') ?? '';
    const left = (converting.get(id) ?? 0) - 1;
    converting.set(id, left);
    const state =
      left > 0 ? { state: 'in_progress', check_after_secs: 0.02 } : { state: 'succeeded' };
    return c.json({ data: { id, processing_info: state } });
  });
  app.post('/2/tweets', async (c) => {
    const { text = '', media: attached } = await c.req.json<PostRequest>();
    const ids = attached?.media_ids ?? [];
    const refused = refusalOf(text, ids);
    if (refused) return c.json(problem('Forbidden', refused, 403), 403);
    const post = { id: newId(), text, media: ids.flatMap((id) => media.get(id) ?? []) };
    posts.push(post);
    return c.json({ data: { id: post.id, text, edit_history_tweet_ids: [post.id] } }, 201);
  });

  function refusalOf(text: string, ids: readonly string[]): string | null {
    if (posts.some((post) => post.text === text)) {
      return 'You are not allowed to create a Tweet with duplicate content.';
    }
    if (text.length > MAX_TEXT) return 'Your Tweet text is too long.';
    const kinds = new Set(ids.map((id) => media.get(id)?.category));
    if (kinds.has(undefined) || (ids.length > 1 && kinds.has('tweet_video')) || ids.length > 4) {
      return 'Your media IDs are invalid.';
    }
    return null;
  }

  const service = await startService(app, (status) => problem('Error', `status ${status}`, status));
  return {
    ...service,
    variables: addressVariables({ x: service.address }),
    keys,
    posts,
    revokeKeys: () => {
      isRevoked = true;
    },
  };
}
