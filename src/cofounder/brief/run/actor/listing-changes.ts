/** Proposed texts of a store page, held against those that they would replace. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { validateStoreText } from '#common/store-text-check.ts';
import type { PageTexts } from '#integrations/app-store-connect/listing/pages.ts';
import { replacing, textIn } from '../../../actions/live-texts.ts';

/** With the text that it replaces; null for one that changes nothing, or that the store won't take. */
export function checkedListingChange(
  action: ExternalAction,
  listing: readonly PageTexts[],
): ExternalAction | null {
  if (validateStoreText(action)) return null;
  if (action.type !== 'asc_metadata_update') return action;
  const current = textIn(listing, action);
  return current === action.proposedValue ? null : replacing(current, action);
}
