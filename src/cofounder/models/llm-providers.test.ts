import { expect, test, vi } from 'vitest';
import { decryptApiKey, encryptApiKey } from '#server/secret-vault.ts';

// The configuration reads the platform keys when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'platform-openai';
  process.env.ANTHROPIC_API_KEY = 'platform-anthropic';
  process.env.GOOGLE_GENERATIVE_AI_API_KEY = '';
  process.env.MOONSHOT_API_KEY = '';
  process.env.DEEPSEEK_API_KEY = '';
  process.env.COFOUNDER_CREDENTIALS_SECRET = 'secret';
});

import {
  buildProviderChain,
  resolveApiKey,
  resolveLlm,
  resolveLlmChain,
  resolveLlmForRun,
  resolveProviderModels,
} from './llm-providers.ts';
import {
  classifyProviderError,
  LlmProviderError,
  type ProviderAttempt,
} from './provider-failures.ts';

const chainOf = (...arguments_: Parameters<typeof resolveLlmChain>) =>
  resolveLlmChain(...arguments_).map(({ provider, researchModelId, usingByok }) => [
    provider,
    researchModelId,
    usingByok,
  ]);

test('platform keys cover for each other, the preferred provider first and those down last', () => {
  const prefs = { llmProvider: 'openai', researchModel: 'gpt-5', synthesisModel: 'gpt-5' };
  const [openai, anthropic] = [
    ['openai', 'gpt-5', false],
    ['anthropic', 'claude-haiku-5-5', false],
  ];
  expect(chainOf(prefs)).toEqual([openai, anthropic]);
  expect(chainOf(prefs, { downProviders: new Set(['openai']) })).toEqual([anthropic, openai]);
  expect(chainOf({ llmProvider: 'google' })).toEqual([anthropic, ['openai', 'gpt-5-mini', false]]);
  const keys = { openai: '1', google: '1', deepseek: '1' };
  expect(buildProviderChain('deepseek', keys, new Set(Object.keys(keys)))).toEqual([
    'deepseek',
    'openai',
    'google',
  ]);
});

test('an owner’s key pays for its own provider alone and ties the call to it', () => {
  const llmApiKeyEncrypted = encryptApiKey('mine');
  const prefs = { llmProvider: 'google', llmApiKeyEncrypted };
  expect(chainOf(prefs)).toEqual([['google', 'gemini-2.5-flash', true]]);
  expect(resolveApiKey('google', prefs)).toEqual({ apiKey: 'mine', byok: true });
  expect(resolveApiKey('openai', prefs)).toEqual({ apiKey: 'platform-openai', byok: false });
  expect(() => resolveLlm({})).toThrow('The co-founder needs a key for DeepSeek to think with.');
});

test('a sealed key opens with its secret only', () => {
  const sealed = encryptApiKey('schlüssel') ?? '';
  expect(decryptApiKey(sealed)).toBe('schlüssel');
  expect(encryptApiKey('schlüssel')).not.toBe(sealed);
  const bytes = Buffer.from(sealed, 'base64');
  bytes[20] = (bytes[20] ?? 0) ^ 1;
  for (const broken of ['', 'AAAA', bytes.toString('base64')]) {
    expect(decryptApiKey(broken)).toBeNull();
  }
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'other');
  expect(decryptApiKey(sealed)).toBeNull();
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', '');
  expect([encryptApiKey('x'), decryptApiKey(sealed)]).toEqual([null, null]);
  vi.unstubAllEnvs();
});

test.each([
  ['openai', 'claude-sonnet-5-5', 'gpt-5-mini'],
  ['openai', ' O3 ', 'O3'],
  ['deepseek', 'deepseek-chat', 'deepseek-v4-pro'],
  ['deepseek', 'deepseek-reasoner', 'deepseek-v4-pro'],
  ['moonshot', null, 'kimi-k2.6'],
] as const)('%s with %j uses %s', (provider, wanted, used) => {
  expect(resolveProviderModels(provider, wanted, null).research).toBe(used);
});

test('a background run thinks as deeply as asked', () => {
  const prefs = {
    llmProvider: 'anthropic',
    researchModel: 'claude-haiku-5-5',
    synthesisModel: 'claude-opus-5-5',
  };
  const models = (depth: string) => {
    const { researchModelId, synthesisModelId } = resolveLlmForRun(prefs, depth);
    return [researchModelId, synthesisModelId];
  };
  expect(models('quick')).toEqual(['claude-haiku-5-5', 'claude-haiku-5-5']);
  expect(models('standard')).toEqual(['claude-haiku-5-5', 'claude-opus-5-5']);
  expect(models('deep')).toEqual(['claude-opus-5-5', 'claude-opus-5-5']);
});

const failure = (message: string, members: object = {}) =>
  Object.assign(new Error(message), members);

test.each([
  [failure('Your credit balance is too low', { statusCode: 429 }), 'rate_limit', 429],
  [failure('Bad request', { statusCode: 400, responseBody: '{"billing":"off"}' }), 'billing', 400],
  [failure('x', { statusCode: 400, responseBody: `${' '.repeat(500)}billing` }), null, null],
  [failure('invalid x-api-key', { statusCode: 500 }), 'auth', 500],
  [failure('Forbidden', { status: 403 }), 'auth', 403],
  [failure('Last try', { lastError: failure('Oops', { statusCode: 503 }) }), 'unavailable', 503],
  [new TypeError('fetch failed', { cause: failure('ECONNREFUSED') }), 'unavailable', null],
  ['The model is currently overloaded', 'unavailable', null],
  [failure('model not found', { statusCode: 404 }), null, null],
  [failure('late', { cause: new DOMException('gone', 'AbortError'), statusCode: 500 }), null, null],
  [
    failure('Invalid JSON response', {
      statusCode: 200,
      cause: failure('<html>', { name: 'AI_JSONParseError' }),
    }),
    'unavailable',
    null,
  ],
  [failure('no object', { name: 'AI_NoObjectGeneratedError', statusCode: 500 }), null, null],
  ['nonsense', null, null],
  [{ status: 500 }, null, null],
])('%o is classified as %s', (error, kind, status) => {
  const classified = classifyProviderError(error);
  expect([classified?.kind ?? null, classified?.status ?? null]).toEqual([kind, status]);
});

test('what the owner reads names the key or every provider that was tried', () => {
  const attempt = (more: Partial<ProviderAttempt>): ProviderAttempt => ({
    provider: 'openai',
    byok: false,
    kind: 'unavailable',
    status: 503,
    message: 'down',
    ...more,
  });
  const cause = new Error('down');
  const error = new LlmProviderError([attempt({}), attempt({ provider: 'google' })], cause);
  expect(error).toMatchObject({ provider: 'google', nonRetryable: false, cause });
  expect(error.message).toBe(
    'All co-founder LLM providers failed: openai (unavailable: down); google (unavailable: down)',
  );
  const own = new LlmProviderError([attempt({ byok: true, kind: 'auth', message: 'no' })]);
  expect(own.nonRetryable).toBe(true);
  expect(own.message).toBe(
    'Your OpenAI API key was rejected (no). Update it in Co-founder settings.',
  );
  const unpaid = attempt({ byok: true, kind: 'billing', message: 'no credit' });
  expect(new LlmProviderError([unpaid]).message).toBe(
    'Your account with OpenAI has no credit left (no credit). Top it up, then try again.',
  );
  expect(new LlmProviderError([attempt({ byok: true })]).message).toBe(
    "Your OpenAI API key is temporarily unavailable (down). We'll retry shortly.",
  );
});
