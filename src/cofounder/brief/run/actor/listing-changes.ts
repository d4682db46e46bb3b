/** Proposed texts of a store page, held against those that they would replace. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { PageTexts } from '#integrations/app-store-connect/listing/pages.ts';
import { validateAscMetadataValue } from '#integrations/app-store-connect/listing/text-limits.ts';
import { replacing, textIn } from '../../../actions/live-texts.ts';

/** With the text that it replaces; null for one that changes nothing, or that the store won't take. */
export function checkedListingChange(
  action: ExternalAction,
  listing: readonly PageTexts[],
): ExternalAction | null {
  if (action.type !== 'asc_metadata_update') return action;
  const { field, proposedValue } = action;
  if (validateAscMetadataValue(field, proposedValue)) return null;
  const current = textIn(listing, action);
  return current === proposedValue ? null : replacing(current, action);
}
