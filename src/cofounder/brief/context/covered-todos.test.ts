import { expect, test } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import type { PrioritizedAction } from '#common/daily-report-schemas.ts';
import { withoutCoveredTodos } from './covered-todos.ts';

const actions: ExternalAction[] = [
  {
    type: 'asc_metadata_update',
    field: 'subtitle',
    locale: 'en-US',
    proposedValue: 'Tide charts & wind',
    rationale: 'Search',
  },
  { type: 'linear_issue', title: 'Fix the frozen widget', description: 'It shows yesterday.' },
];

test.each<[string, PrioritizedAction['category'], boolean]>([
  ['Change the subtitle to "Tide charts & wind".', 'aso', false],
  ['Put search words into the subtitle', 'aso_metadata', false],
  ['Write a better description', 'aso_metadata', true],
  ['Fix the widget that is frozen since the update', 'product', false],
  ['Ask users what they miss in the widget', 'product', true],
])('"%s" (%s) stays a to-do beside these actions: %s', (action, category, stays) => {
  const todo: PrioritizedAction = { action, category, priority: 'high', rationale: 'Why' };
  expect(withoutCoveredTodos([todo], actions)).toEqual(stays ? [todo] : []);
});
