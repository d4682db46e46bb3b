import { expect, test, vi } from 'vitest';
import { type SignInSteps, signIn } from './sign-in.ts';

const ADDRESS = 'https://sign-in.test/authorize';
const failure = (message: string) => ({ data: { url: null }, error: { message } });

type Case = {
  started?: unknown;
  login?: () => Promise<{ code?: string; error?: string }>;
  exchanged?: unknown;
};

const succeeds = async () => ({ code: 'the code' });

test.each<[string, Case, unknown]>([
  ['a whole sign-in', {}, { outcome: 'signed-in' }],
  ['no address', { started: failure('Provider is off') }, 'Provider is off'],
  ['no address and no reason', { started: { data: {}, error: null } }, 'Could not start sign-in'],
  ['a newer sign-in', { login: async () => ({ error: 'cancelled' }) }, { outcome: 'cancelled' }],
  ['a time-out', { login: async () => ({ error: 'Login timed out' }) }, 'Login timed out'],
  ['no code', { login: async () => ({}) }, 'Sign-in was cancelled'],
  ['a refused code', { exchanged: { error: { message: 'Code is used up' } } }, 'Code is used up'],
  [
    'no answer',
    { exchanged: { error: { message: 'Failed to fetch', status: 0 } } },
    "Couldn't sign you in: there was no answer. Try again in a moment.",
  ],
  ['a lost main process', { login: () => Promise.reject(new Error('Gone')) }, 'Gone'],
  ['a silent failure', { login: () => Promise.reject('?') }, "Couldn't sign you in. Try again."],
])('%s', async (_name, { started, login = succeeds, exchanged }, expected) => {
  const auth = {
    signInWithOAuth: vi.fn(async () => started ?? { data: { url: ADDRESS }, error: null }),
    exchangeCodeForSession: vi.fn(async () => exchanged ?? { error: null }),
  };
  const steps = { auth, callbackUrl: 'http://127.0.0.1:1/back', login } as unknown as SignInSteps;
  const result = typeof expected === 'string' ? { outcome: 'failed', message: expected } : expected;
  expect(await signIn('github', steps)).toEqual(result);
  expect(auth.signInWithOAuth).toHaveBeenCalledWith({
    provider: 'github',
    options: { redirectTo: steps.callbackUrl, skipBrowserRedirect: true },
  });
});
