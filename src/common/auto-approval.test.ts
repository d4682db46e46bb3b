import { expect, test } from 'vitest';
import type { ExternalAction } from './action-schemas.ts';
import { canBeApprovedWithOthers } from './auto-approval.ts';

const subtitle = { type: 'asc_metadata_update', field: 'subtitle', proposedValue: 'Tides' };
const rankingTermsAtRisk = [{ keyword: 'surf', rank: 3 }];

test.each([
  [subtitle, true],
  [{ ...subtitle, rankingTermsAtRisk }, false],
  [{ type: 'asa_campaign_update', operation: 'pause' }, false],
])('%o is approved with others: %s', (action, expected) => {
  expect(canBeApprovedWithOthers(action as ExternalAction)).toBe(expected);
});
