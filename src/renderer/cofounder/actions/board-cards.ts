/** How actions become the cards of the board, and what each says went wrong. */

import { type ActionStatus, getActionTitle, resolveProviderId } from '#common/action-types.ts';
import type { ListedAction } from '#common/api/actions.ts';
import type { IntegrationRow } from '#common/api/integrations.ts';
import type { KanbanItem } from './move-card.ts';

/** An action that gave way to a newer proposal lies with those that the owner declined. */
export const COLUMNS: readonly { id: ActionStatus; name: string; alsoHolds?: ActionStatus }[] = [
  { id: 'proposed', name: 'Pending' },
  { id: 'approved', name: 'Approved' },
  { id: 'applied', name: 'Applied' },
  { id: 'rejected', name: 'Declined', alsoHolds: 'superseded' },
];

export type ActionCard = KanbanItem & { action: ListedAction };

export function cardOf(action: ListedAction): ActionCard {
  const column = COLUMNS.find(({ id, alsoHolds }) => [id, alsoHolds].includes(action.status));
  const name = getActionTitle(action.payload);
  return { id: action.id, name, column: column?.id ?? action.status, action };
}

/** An error of a connection that has been mended since says nothing any more. */
export function resolveActionError(
  { lastError, status, payload }: Pick<ListedAction, 'lastError' | 'status' | 'payload'>,
  integrations: ReadonlyMap<string, Pick<IntegrationRow, 'enabled' | 'last_error'>>,
): string | null {
  if (!lastError || status === 'approved') return lastError;
  const provider = resolveProviderId(payload);
  const integration = provider ? integrations.get(provider) : undefined;
  return integration?.enabled && !integration.last_error ? null : lastError;
}
