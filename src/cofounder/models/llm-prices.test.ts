import { expect, test } from 'vitest';
import { cachedInputTokensOf, cachedInputTokensOfSteps, estimateLlmCost } from './llm-prices.ts';

const deepseek = (at: string) => ({
  model: 'deepseek-v4-pro',
  inputTokens: 1e6,
  at: new Date(at),
});

test.each([
  [{ model: 'gpt-5', inputTokens: 1e6, cachedInputTokens: 2e5, outputTokens: 1e5 }, 2.025],
  [{ model: 'gpt-5-mini-2026-01-01', inputTokens: 1e6 }, 0.25],
  [{ model: ' Claude-Haiku-5-5 ', inputTokens: 1e6, cachedInputTokens: 9e6 }, 0.01],
  [{ model: 'kimi-k2.6', inputTokens: 1e6 }, 1],
  [deepseek('2026-03-02T02:30:00Z'), 1.32],
  [deepseek('2026-03-02T04:00:00Z'), 0.66],
  [deepseek('2026-03-01T02:30:00Z'), 0.66],
  [{ model: 'unheard-of', totalTokens: 3000 }, 0.006],
  [{ model: 'gpt-4.1-mini', inputTokens: 9000, outputTokens: 1000 }, 0.007],
  [{ model: 'gpt-5', totalTokens: 12_000 }, 0.04125],
  [{ model: 'gpt-5', inputTokens: -5, totalTokens: -5 }, 0],
])('%j costs %d', (usage, cost) => {
  expect(estimateLlmCost(usage)).toBe(cost);
});

test('cached tokens are found under each provider’s name', () => {
  const body = { usage: { prompt_cache_hit_tokens: 7 } };
  const anthropic = { anthropic: { cachedPromptTokens: 0, cacheReadInputTokens: 512 } };
  expect(cachedInputTokensOf({ providerMetadata: anthropic, response: { body } })).toBe(512);
  expect(cachedInputTokensOf({ providerMetadata: { deepseek: {} }, response: { body } })).toBe(7);
  expect(cachedInputTokensOf(undefined)).toBe(0);
  expect(cachedInputTokensOf({ usage: { inputTokenDetails: { cacheReadTokens: 3 } } })).toBe(3);
  const step = { response: { body } };
  expect(cachedInputTokensOfSteps([step, {}, step], null)).toBe(14);
  expect(cachedInputTokensOfSteps([], step)).toBe(7);
});
