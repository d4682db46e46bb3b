/** A proposal may wait for weeks: what it would replace is looked at again before it is carried out. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { changesNothing, proposedTextOf } from '#common/action-types.ts';
import { optional } from '#server/optional.ts';
import { withPresentBudget } from './ad-budgets.ts';
import { withLiveText } from './live-texts.ts';

/** What both fit into a sentence. */
const MAX_TOLD_CHARS = 40;

/** The change as it is now, where the owner agreed to another one; null where nothing would be lost. */
export async function renewedChange(
  ownerEmail: string,
  appId: string,
  action: ExternalAction,
): Promise<{ action: ExternalAction; reason: string } | null> {
  const reading = withLiveText(ownerEmail, appId, action).then((change) =>
    withPresentBudget(ownerEmail, change),
  );
  const renewed = await optional('what a change would replace', null, reading);
  if (!renewed || changesNothing(renewed)) return null;
  const seen = proposedTextOf(action)?.before;
  const now = proposedTextOf(renewed)?.before;
  // Null is a text that nobody knew; a review without an answer has none.
  if (!now || seen === null || seen === now) return null;
  const isShort = seen && Math.max(seen.length, now.length) <= MAX_TOLD_CHARS;
  const change = isShort
    ? `It was “${seen}” when this was proposed, and is “${now}” now.`
    : 'What this would replace has changed since it was proposed.';
  const reason = `${change} Nothing was done: look at it again, and approve it if you still want it.`;
  return { action: renewed, reason };
}
