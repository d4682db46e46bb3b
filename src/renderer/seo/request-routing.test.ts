import { beforeEach, expect, test, vi } from 'vitest';

const getOwnerIdentity = vi.fn();
const fetchSeo = vi.fn();
vi.mock('#renderer/data/session.ts', () => ({ getOwnerIdentity, getAccessToken: vi.fn() }));
vi.mock('#renderer/data/hosted-api/calls.ts', () => ({ fetchSeo, sendSeo: vi.fn() }));

const getRoutingMode = vi.fn();
const seoLocalRequest = vi.fn();

/** Anew, since the choice is remembered for a while. */
async function freshCall() {
  vi.resetModules();
  return (await import('./request-routing.ts')).call;
}

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal('window', { orvantaDesktop: { getRoutingMode, seoLocalRequest } });
  getOwnerIdentity.mockReturnValue({ ownerEmail: 'maya@lanternrow.example' });
});

test.each([
  ['local', 'this machine'],
  ['cloud', 'the cloud'],
  [null, 'the cloud'],
  [new Error('The bridge is gone'), 'the cloud'],
])('where the choice is %s, %s answers', async (mode, side) => {
  if (mode instanceof Error) getRoutingMode.mockRejectedValue(mode);
  else getRoutingMode.mockResolvedValue(mode);
  vi.spyOn(console, 'warn').mockReturnValue();
  seoLocalRequest.mockResolvedValue({ ok: true, data: 'this machine' });
  fetchSeo.mockResolvedValue('the cloud');
  const call = await freshCall();
  expect(await call('GET', '/projects')).toBe(side);
  await call('GET', '/projects');
  expect(getRoutingMode).toHaveBeenCalledOnce();
});

test('a refusal keeps its words, its code and its status on both sides', async () => {
  getRoutingMode.mockResolvedValue('local');
  const refusal = { code: 'SCAN_COOLDOWN', status: 429, message: 'Try again in a few seconds.' };
  seoLocalRequest.mockResolvedValue({ ok: false, ...refusal });
  const local = await freshCall();
  await expect(local('POST', '/projects/1/scan')).rejects.toMatchObject(refusal);

  getOwnerIdentity.mockReturnValue({ ownerEmail: null });
  seoLocalRequest.mockClear();
  const signedOut = { code: 'UNAUTHENTICATED', status: 401 };
  await expect(local('GET', '/projects')).rejects.toMatchObject(signedOut);
  expect(seoLocalRequest).not.toHaveBeenCalled();

  getRoutingMode.mockResolvedValue('cloud');
  const cloud = await freshCall();
  fetchSeo.mockRejectedValueOnce(
    Object.assign(new Error('No plan'), { code: 'PLAN', status: 402 }),
  );
  await expect(cloud('GET', '/x')).rejects.toMatchObject({ code: 'PLAN', status: 402 });
  fetchSeo.mockRejectedValueOnce('odd');
  const unknown = { code: 'UPSTREAM_ERROR', status: 500, message: 'Request failed' };
  await expect(cloud('GET', '/x')).rejects.toMatchObject(unknown);
});
