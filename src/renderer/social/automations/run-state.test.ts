import { expect, test } from 'vitest';
import { getGenerationSteps, getSocialAutomationRunState } from './run-state.ts';

const now = Date.parse('2026-03-05T12:00:00Z');
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString();

test.each([
  { status: 'idle' },
  { ran: 30, status: 'running' },
  { ran: 30, post: 40, status: 'idle' },
  { ran: 30, post: 3600, status: 'running' },
  { ran: 30, error: 'No pictures', status: 'failed' },
  { ran: 3600, status: 'stalled' },
])('a run $ran seconds ago is $status', ({ ran, post, error, status }) => {
  const automation = {
    last_run_at: ran ? ago(ran) : null,
    last_error: error ?? null,
    social_media_posts: post ? ({ created_at: ago(post) } as never) : null,
  };
  expect(getSocialAutomationRunState(automation, now)).toMatchObject({ status });
});

test.each([
  { seconds: 10, steps: ['Starting…', 'Waiting', 'Waiting'] },
  { seconds: 30, steps: ['Done', 'Generating…', 'Waiting'] },
  { seconds: 150, steps: ['Done', 'Finishing', 'Waiting'] },
])('after $seconds seconds the steps are $steps', ({ seconds, steps }) => {
  const found = getGenerationSteps({ elapsedMs: seconds * 1000 });
  expect(found.map(({ status }) => status)).toEqual(steps);
});
