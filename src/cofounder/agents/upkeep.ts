/** What is done for an owner without being asked, beside briefings; each thing knows when it is due. */

import { optional } from '#server/optional.ts';
import { keepDelegationRunsCurrent } from '../actions/delegation/polling.ts';
import { syncKnowledgeSources } from '../knowledge/sources/sync-sources.ts';
import { reflectWeekly } from '../memory/reflection.ts';

export async function keepUp(ownerEmail: string): Promise<void> {
  await Promise.all([
    optional('the weekly reflection', undefined, reflectWeekly(ownerEmail)),
    syncKnowledgeSources(ownerEmail),
    keepDelegationRunsCurrent(ownerEmail),
  ]);
}
