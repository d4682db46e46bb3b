import { expect, test } from 'vitest';
import { ApiError } from '#renderer/data/api/error.ts';
import {
  describeReviewOutcome,
  formatCofounderError,
  formatOutcomeChip,
  readActionSource,
} from './error-and-action-text.ts';

const issues = (...list: object[]) =>
  `Invalid arguments for tool note_risk: Type validation failed: Value: {}.\nError message: ${JSON.stringify(list)}`;
const long = { code: 'too_big', maximum: 200, type: 'string', path: ['risks', 0, 'shortNote'] };
const internal = 'The run failed due to an internal agent error.';

test.each<[raw: string, summary: string, detail?: string]>([
  [
    issues(long),
    'While note risk, the short note was too long (max 200 characters). The agent will retry with a shorter note on the next run.',
  ],
  [
    issues(
      { code: 'too_small', minimum: 1, path: ['title'] },
      { code: 'custom', message: 'No good', path: [] },
      { code: 'custom', message: 'string must contain at least 3 character(s)', path: ['key'] },
      { code: 'invalid_type', path: [] },
    ),
    'While note risk, the title was too short (min 1).',
    'While note risk, the key was too short (min 3 characters). While note risk, the input had an invalid value.',
  ],
  [
    'invalid arguments for tool propose_action: TYPE VALIDATION FAILED. Error message: [{',
    'The agent hit a validation error while preparing a proposal.',
    'This is usually temporary — try running again.',
  ],
  ['Type validation failed: Value: {}', internal],
  ['x'.repeat(281), internal],
  [' No such campaign ', 'No such campaign'],
  [
    'Your OpenAI API key was rejected (Incorrect API key provided). Update it in Co-founder settings.',
    'OpenAI refused your API key.',
  ],
  [
    'Your account with DeepSeek has no credit left (Insufficient Balance). Top it up, then try again.',
    'Your account with DeepSeek has no credit left.',
  ],
  [
    'All co-founder LLM providers failed: deepseek (billing: Insufficient Balance); openai (rate_limit: You exceeded your current quota)',
    'None of your model providers has credit left.',
  ],
  [
    'All co-founder LLM providers failed: deepseek (billing: No); openai (unavailable: down)',
    'None of your model providers answered.',
  ],
  [
    "Your DeepSeek API key is temporarily unavailable (No answer within 40100 ms: timeout). We'll retry shortly.",
    "The model's provider couldn't be reached.",
  ],
  ['GitHub: 401, after the rate limit', 'An integration token expired or was revoked.'],
  [
    "Couldn't reach the Co-founder API — the request never completed. Try again in a moment.",
    "Couldn't reach the co-founder service.",
  ],
])('%s', (raw, summary, detail) => {
  const formatted = formatCofounderError(raw);
  expect(formatted).toMatchObject({ summary, technical: raw.trim() });
  if (detail) expect(formatted?.detail).toBe(detail);
});

test('no text is no error', () => expect(formatCofounderError('  ')).toBeNull());

test.each([
  [{ outcome: 'won', deltaPct: 0, metric: 'downloads' }, '✅ Worked +0% downloads'],
  [{ outcome: 'lost', deltaPct: -4.5 }, '❌ Underperformed -4.5%'],
  [{ outcome: 'won' }, '✅ Worked'],
  [{ outcome: 'new' }, undefined],
])('%j reads "%s"', (outcome, label) => {
  expect(formatOutcomeChip(outcome)?.label).toBe(label);
});

test.each([
  ['approved', { status: 'applied' }, undefined, 'Done'],
  [
    'approved',
    { status: 'applied', externalId: 'draft:en-US:whats_new', detail: 'Saved as a draft: why.' },
    undefined,
    'Saved as a draft: why.',
  ],
  ['approved', { status: 'approved' }, undefined, 'Approved'],
  [
    'approved',
    { status: 'approved', error: 'Slack: not connected' },
    undefined,
    'Blocked: Slack: not connected',
  ],
  ['rejected', { status: 'rejected', error: 'x' }, undefined, 'Skipped'],
  ['rejected', null, new Error('Gone'), 'Blocked: Gone'],
  ['rejected', null, null, 'Blocked'],
  [
    'approved',
    null,
    new ApiError('Action already applied', 409),
    'Blocked: Action already applied',
  ],
  ['approved', null, new Error('Stopped'), "It isn't known whether this was done."],
] as const)('%s with %j and the failure %s: %s', (decision, executionResult, failure, text) => {
  const reply = executionResult && { executionResult };
  expect(describeReviewOutcome(decision, reply, failure)).toBe(text);
});

test('an action names the specialist that proposed it', () => {
  expect(readActionSource({ payload: { sourceAgentId: 'ads' } })).toMatchObject({
    label: 'ads',
    isSpecialist: true,
  });
  expect(readActionSource({ payload: null }).label).toBe('Launchmate');
});
