/** What the owner decides on as an action needn't stand among the to-dos as well. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { getActionTitle, proposedTextOf } from '#common/action-types.ts';
import type { PrioritizedAction } from '#common/daily-report-schemas.ts';
import { tellsOf } from './briefing-validators.ts';

/** A shorter text stands in other sentences, too. */
const MIN_TEXT_CHARS = 4;

export const withoutCoveredTodos = (
  todos: readonly PrioritizedAction[],
  actions: readonly ExternalAction[],
): PrioritizedAction[] =>
  todos.filter((todo) => !actions.some((action) => isSameChange(todo, action)));

function isSameChange({ action: todo, category }: PrioritizedAction, action: ExternalAction) {
  const wanted = todo.toLowerCase();
  const text = proposedTextOf(action)?.after.trim().toLowerCase() ?? '';
  if (text.length >= MIN_TEXT_CHARS && wanted.includes(text)) return true;
  if (category === 'aso_metadata' && 'field' in action) {
    return wanted.includes(action.field.replaceAll('_', ' '));
  }
  return tellsOf(todo, getActionTitle(action));
}
