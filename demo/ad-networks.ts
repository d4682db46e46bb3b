/** Connects Meta and TikTok, and syncs what the company's ads there cost. */

import { type HostedService, sessionStorageKey } from '#bridge/hosted-service.ts';
import { metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { requestOf } from '#common/api/request.ts';
import type { CoreApiRequest, MainProcessQuestions } from '#common/main-process-questions.ts';

export type AdTokens = {
  meta: { accessToken: string };
  tiktok: { accessToken: string; advertiserId: string };
};

/** `answers` are those of a main process, for the syncs. */
export async function connectAdNetworks(
  hostedService: HostedService,
  { meta, tiktok }: AdTokens,
  answers: MainProcessQuestions,
): Promise<void> {
  const { createAuthStorage } = await import('#main/account/auth-storage.ts');
  const session = await createAuthStorage().authStorageGet(sessionStorageKey(hostedService));
  const headers = {
    Authorization: `Bearer ${JSON.parse(session ?? '{}').access_token}`,
    'Content-Type': 'application/json',
  };
  const coreApi = async ({ method, path, body }: CoreApiRequest) => {
    const sent = { method, headers, body: body ? JSON.stringify(body) : null };
    const reply = await fetch(hostedService.coreApi + path, sent);
    return { ok: reply.ok, status: reply.status, data: await reply.json() };
  };
  for (const request of [
    requestOf(metaAdsRoutes.saveToken, meta),
    requestOf(tiktokAdsRoutes.saveToken, tiktok),
  ]) {
    const { ok, data } = await coreApi(request);
    if (!ok) throw new Error(`${request.path} answered ${JSON.stringify(data)}`);
  }
  const { runSyncInWorker } = await import('#main/syncs/worker/run-in-worker.ts');
  const { signal } = new AbortController();
  for (const provider of ['meta_ads', 'tiktok_ads']) {
    const sync = { provider, capability: 'ads' };
    const { status, message } = await runSyncInWorker(sync, signal, undefined, {
      ...answers,
      coreApi,
    });
    if (status !== 'success') throw new Error(message);
  }
}
