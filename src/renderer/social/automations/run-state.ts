/** Whether an automation is writing a post just now, told from when it last began and what came of it. */

import type { SocialAutomation } from '#common/social.ts';

/** The clocks of those who note a run's start and its post differ a little. */
const TIMESTAMP_TOLERANCE_MS = 15_000;
const RUNNING_WINDOW_MS = 10 * 60_000;

export type SocialAutomationRunState = {
  status: 'idle' | 'running' | 'stalled' | 'failed';
  startedAt: string | null;
  elapsedMs: number;
};

type Runs = Pick<SocialAutomation, 'last_run_at' | 'last_error' | 'social_media_posts'>;

export function getSocialAutomationRunState(
  { last_run_at: lastRunAt, last_error: lastError, social_media_posts: latest }: Runs,
  now = Date.now(),
): SocialAutomationRunState {
  const start = Date.parse(lastRunAt ?? '');
  if (Number.isNaN(start)) return { status: 'idle', startedAt: null, elapsedMs: 0 };
  const elapsedMs = Math.max(0, now - start);
  const hasDelivered = Date.parse(latest?.created_at ?? '') >= start - TIMESTAMP_TOLERANCE_MS;
  const status = hasDelivered
    ? 'idle'
    : lastError
      ? 'failed'
      : elapsedMs > RUNNING_WINDOW_MS
        ? 'stalled'
        : 'running';
  return { status, startedAt: lastRunAt, elapsedMs };
}

type GenerationStep = { label: string; status: string; active: boolean };

const COPY_MS = 20_000;
const IMAGES_MS = 140_000;

export function getGenerationSteps({
  elapsedMs,
}: Pick<SocialAutomationRunState, 'elapsedMs'>): GenerationStep[] {
  const isCopying = elapsedMs < COPY_MS;
  const images = isCopying ? 'Waiting' : elapsedMs < IMAGES_MS ? 'Generating…' : 'Finishing';
  return [
    { label: 'Slideshow copy', status: isCopying ? 'Starting…' : 'Done', active: isCopying },
    { label: 'Lifestyle images', status: images, active: !isCopying },
    { label: 'Draft preview', status: 'Waiting', active: false },
  ];
}
