import { expect, test } from 'vitest';
import type { ListedAction } from '#common/api/actions.ts';
import { canBeDoneNow, resolveActionError } from './board-cards.ts';
import { moveCard } from './move-card.ts';

const columns = ['todo', 'doing', 'done'].map((id) => ({ id, name: id }));
const cards = ['a todo', 'b todo', 'c doing', 'd doing'].map((text) => {
  const [id = '', column = ''] = text.split(' ');
  return { id, name: id, column };
});

test.each([
  ['a', 'b', 'b todo, a todo, c doing, d doing'],
  ['a', 'd', 'b todo, c doing, d doing, a doing'],
  ['d', 'a', 'd todo, a todo, b todo, c doing'],
  ['a', 'done', 'b todo, c doing, d doing, a done'],
  ['a', 'a', null],
  ['a', 'elsewhere', null],
])('%s held over %s', (card, over, expected) => {
  const moved = moveCard(cards, card, over, columns);
  if (expected === null) expect(moved).toBe(cards);
  else expect(moved.map(({ id, column }) => `${id} ${column}`).join(', ')).toBe(expected);
  expect(cards[0]?.column).toBe('todo');
});

const slack = (enabled: boolean, last_error: string | null) =>
  new Map([['slack', { enabled, last_error }]]);

test.each([
  ['proposed', slack(true, null), null],
  ['proposed', slack(true, 'revoked'), 'No channel'],
  ['proposed', slack(false, null), 'No channel'],
  ['proposed', new Map(), 'No channel'],
  ['approved', slack(true, null), 'No channel'],
] as const)('the error of a %s action with Slack as %o', (status, integrations, shown) => {
  const payload = { type: 'slack_summary' } as ListedAction['payload'];
  expect(resolveActionError({ status, payload, lastError: 'No channel' }, integrations)).toBe(
    shown,
  );
});

test.each([
  ['Slack: not connected, so nothing was changed.', slack(true, null), true],
  ['Slack: not connected, so nothing was changed.', slack(false, null), false],
  ['Slack API error: msg_too_long', slack(true, null), false],
])('after "%s" it can be done now with Slack as %o: %s', (lastError, integrations, expected) => {
  const action = { status: 'approved', lastError, payload: { type: 'slack_summary' } };
  expect(canBeDoneNow(action as ListedAction, integrations)).toBe(expected);
});
