/**
 * The hosted service's video studio: the application's own engine with keys of the service, and posts
 * of finished clips besides. Its files have addresses of their own.
 */

import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { MEDIA_PATH } from '#bridge/media.ts';
import type { InputOf } from '#common/api/route.ts';
import type { clipPostRoutes } from '#common/api/ugc.ts';
import { saveSecret } from '#main/secrets/provider-secrets.ts';
import { patchClip, requireClip } from '#main/ugc/clip-records.ts';
import { createStudioAnswers } from '#main/ugc/cofounder-answers.ts';
import { registerUgcLocal } from '#main/ugc/local-api/register.ts';
import { assetFilePath, getAsset, requireAsset } from '#main/ugc/media-library/assets.ts';
import { error, type RequestUser } from '#server/http.ts';
import { setOwnerStudio } from '#server/owner-studio.ts';

type Options = {
  /** Where the application finds this service. */
  address: string;
  /** The local service behind it. */
  inner: string;
  keys: { fal: string; elevenlabs: string };
  userOf: (authorization: string) => Promise<RequestUser | null>;
};

type Scheduling = InputOf<typeof clipPostRoutes.scheduleClip>;

/** The service pays, and says nothing of it. */
const withoutPrices = (name: string, value: unknown) =>
  /Usd$|^usd[A-Z]/.test(name) ? undefined : value;

export async function hostedStudio({ address, inner, keys, userOf }: Options) {
  for (const [provider, key] of Object.entries(keys)) await saveSecret(provider, 'api_key', key);
  const engine = registerUgcLocal({
    hostedService: { coreApi: `${inner}/v1` } as never,
    hostedApi: {
      authHeaders: async (accessToken: string) => ({ authorization: `Bearer ${accessToken}` }),
      callAuthenticatedWebApi: async ({ path, accessToken }: Record<string, string>) => {
        const headers = { authorization: `Bearer ${accessToken}` };
        const reply = await fetch(`${inner}/v1${path}`, { headers });
        return { ok: reply.ok, status: reply.status, data: await reply.json() };
      },
    } as never,
    desktop: {} as never,
    emit: () => undefined,
    dialogs: () => null,
    listLocalApps: () => [],
  });
  // The co-founder's clips are made here too.
  setOwnerStudio(createStudioAnswers({ accessToken: async () => '', isHere: () => true }));

  const files = new Hono().get('/:name', (c, next) => {
    const asset = getAsset(c.req.param('name').replace(/\.\w+$/, ''));
    return asset ? serveStatic({ path: assetFilePath(asset) })(c, next) : next();
  });

  /** Puts the clip's video among the files of posts, and makes a post of it. */
  async function post(clipId: string, wanted: Scheduling, authorization: string): Promise<void> {
    const clip = requireClip(clipId);
    const video = requireAsset(clip.videoAssetId ?? '');
    const accessToken = authorization.replace('Bearer ', '');
    const path = `/v1/ugc/local/assets/${video.id}/upload`;
    const { data, error: refusal } = await engine.answer({ method: 'POST', path, accessToken });
    if (refusal) throw new Error(refusal.message);
    const { accountIds, scheduledFor, caption, timezone } = wanted;
    const reply = await fetch(`${inner}/v1/social/posts`, {
      method: 'POST',
      headers: { authorization, 'Content-Type': 'application/json' },
      body: JSON.stringify({
        id: clipId,
        ...{ content: caption, account_ids: accountIds, timezone, scheduled_for: scheduledFor },
        intent: scheduledFor ? 'schedule' : 'publish',
        media_ids: [(data as { cloudAssetId: string }).cloudAssetId],
      }),
    });
    const answer = (await reply.json()) as { data: { id: string }; error?: { message: string } };
    if (!reply.ok) throw new Error(answer.error?.message);
    patchClip(clipId, { scheduledFor, socialPostId: answer.data.id });
  }

  const api = new Hono();
  api.onError((failure, c) => error(c, 'STUDIO_ERROR', failure.message, 500));
  for (const paths of ['/ugc/*', '/media/*']) {
    api.all(paths, async (c) => {
      const authorization = c.req.header('authorization') ?? '';
      if (!(await userOf(authorization))) {
        return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
      }
      const text = await c.req.text();
      const body = text ? JSON.parse(text) : {};
      const clipId = /\/clips\/([^/]+)\/schedule$/.exec(c.req.path)?.[1];
      if (clipId) await post(clipId, body, authorization);
      const { pathname, search } = new URL(c.req.url);
      const request = clipId
        ? { method: 'PATCH', path: `/v1/ugc/clips/${clipId}`, body: {} }
        : { method: c.req.method, path: pathname + search, body };
      const accessToken = authorization.replace('Bearer ', '');
      const { status, ...reply } = await engine.answer({ ...request, accessToken });
      const said = JSON.stringify(reply, withoutPrices).replaceAll(
        `"${MEDIA_PATH}`,
        `"${address}/studio/`,
      );
      return c.body(said, status as 200, { 'content-type': 'application/json' });
    });
  }
  return { api, files };
}
