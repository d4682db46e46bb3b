import { expect, test, vi } from 'vitest';
import { mediaJobRoutes, personaRoutes, studioQuoteRoutes } from '#common/api/ugc.ts';
import { ApiError } from '#renderer/data/api/error.ts';

const cloud = vi.fn();
vi.mock('#renderer/data/api/call.ts', () => ({ callApi: cloud }));
vi.mock('#renderer/data/session.ts', () => ({ getAccessToken: async () => 'token' }));
const local = vi.fn();
vi.stubGlobal('window', { orvantaDesktop: { ugcLocalRequest: local } });
const { keepUgcMode, ugcFetch, ugcQuote } = await import('./request.ts');

test('each side is asked in its own way, and refuses in the same', async () => {
  cloud.mockResolvedValueOnce({ jobs: [] });
  const wanted = { personaId: 'p 1', limit: 60 };
  await ugcFetch(mediaJobRoutes.listJobs, wanted);
  expect(cloud).toHaveBeenLastCalledWith(mediaJobRoutes.listJobs, wanted);
  cloud.mockRejectedValueOnce(new ApiError('Busy', 409));
  await expect(ugcFetch(personaRoutes.listPersonas, {})).rejects.toMatchObject({
    code: 'UNKNOWN',
    status: 409,
  });

  keepUgcMode('local');
  const quote = { nodeIds: ['a'], costUsd: 1 };
  local.mockResolvedValueOnce({ status: 202, data: quote });
  const selection = { fileId: 'f/1', nodeIds: ['a'] };
  expect(await ugcQuote(studioQuoteRoutes.startRun, selection)).toEqual(quote);
  expect(local).toHaveBeenLastCalledWith({
    method: 'POST',
    path: '/v1/ugc/studio/files/f%2F1/runs',
    body: { nodeIds: ['a'], dryRun: true },
    accessToken: 'token',
  });
  for (const reply of [
    { status: 200, error: { code: 'GONE', message: 'Gone' } },
    { status: 404 },
  ]) {
    local.mockResolvedValueOnce(reply);
    await expect(ugcFetch(personaRoutes.listPersonas, {})).rejects.toMatchObject({
      message: reply.error?.message ?? 'Request failed (404)',
      code: reply.error?.code ?? 'UNKNOWN',
    });
  }
});
