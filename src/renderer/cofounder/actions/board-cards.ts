/** How actions become the cards of the board, and what each says went wrong. */

import { type ActionStatus, getActionTitle, resolveProviderId } from '#common/action-types.ts';
import type { ListedAction } from '#common/api/actions.ts';
import type { IntegrationRow } from '#common/api/integrations.ts';
import { isAuthError } from '../error-and-action-text.ts';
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

type Integrations = ReadonlyMap<string, Pick<IntegrationRow, 'enabled' | 'last_error'>>;

function isConnected({ payload }: Pick<ListedAction, 'payload'>, integrations: Integrations) {
  const integration = integrations.get(resolveProviderId(payload) ?? '');
  return integration?.enabled === true && !integration.last_error;
}

/** An error of a connection that has been mended since says nothing any more. */
export function resolveActionError(
  action: Pick<ListedAction, 'lastError' | 'status' | 'payload'>,
  integrations: Integrations,
): string | null {
  const { lastError, status } = action;
  return status !== 'approved' && isConnected(action, integrations) ? null : lastError;
}

/** Nothing was done for want of a connection, and now there is one. */
export const canBeDoneNow = (action: ListedAction, integrations: Integrations): boolean =>
  action.status === 'approved' &&
  isAuthError(action.lastError ?? '') &&
  isConnected(action, integrations);
