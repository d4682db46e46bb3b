/** Routines that an owner can take as they are. */

import type { RoutineTemplate } from '#common/api/routines.ts';

export const ROUTINE_TEMPLATES: readonly RoutineTemplate[] = [
  {
    key: 'weekly_numbers',
    title: 'The week in numbers',
    instruction:
      'Compare the last seven days with the seven before: downloads, revenue and subscriptions. Say what changed most and what most likely caused it.',
    cron: '0 9 * * 1',
    notify: 'always',
  },
  {
    key: 'low_ratings',
    title: 'New one- and two-star reviews',
    instruction:
      'Look for reviews with one or two stars since yesterday. Name the problem behind them, and propose a reply to each that has none.',
    cron: '30 8 * * *',
    notify: 'notable',
  },
  {
    key: 'competitor_watch',
    title: 'What competitors changed',
    instruction:
      'Check the tracked competitors for new versions, texts, screenshots and prices since last week. Report only what should make us act.',
    cron: '0 10 * * 3',
    notify: 'notable',
  },
  {
    key: 'keyword_watch',
    title: 'Keywords that slip',
    instruction:
      'Look for tracked keywords that left the top ten since last week. For each say who took the place, and whether our texts should change.',
    cron: '0 9 * * 5',
    notify: 'notable',
  },
];
