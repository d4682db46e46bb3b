/**
 * Where the owner's accounts at the stores come from. On the user's machine their keys lie in the
 * keychain, which the main process reads for the other processes; the hosted service has no such source
 * and keeps them in its own tables and vault. Only the stores' own credential functions ask here.
 */

import { isAdNetwork } from '#common/ad-connections.ts';
import { normalizeEmail } from '#common/email.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import type { StoreAccount, StoreConnection, StoreProvider } from '#common/store-accounts.ts';
import { askMainProcess } from '#node/parent-process.ts';

type StoreAccountSource = Pick<MainProcessQuestions, 'storeConnections'> & {
  /** Null for what the process keeps itself. */
  storeAccounts: (
    of: Parameters<MainProcessQuestions['storeAccounts']>[0],
  ) => Promise<StoreAccount[] | null>;
};

export const accountsOfMainProcess: StoreAccountSource = {
  storeAccounts: (of) => askMainProcess('storeAccounts', of),
  storeConnections: (of) => askMainProcess('storeConnections', of),
};

/** The local service has the connections to ad networks in its own database. */
export const accountsOfLocalService: StoreAccountSource = {
  ...accountsOfMainProcess,
  storeAccounts: async (of) =>
    isAdNetwork(of.provider) ? null : accountsOfMainProcess.storeAccounts(of),
};

let source: StoreAccountSource | null = null;

export function setStoreAccountSource(next: StoreAccountSource | null): void {
  source = next;
}

/** Whether this is the owner's machine, where accounts are saved and removed in the settings alone. */
export const hasStoreAccountSource = (): boolean => source !== null;

/** For what saves accounts and syncs them in the hosted service. */
export function refuseOnOwnersMachine(): void {
  if (source) throw new Error('On this machine accounts are connected and synced in the settings.');
}

/**
 * An empty list when the owner hasn't connected the provider, null where the process itself has it. A
 * keychain that doesn't answer raises: nobody may take it for "not connected". The answer serves one
 * call and is kept nowhere.
 */
export async function storeAccounts<Provider extends StoreProvider>(
  provider: Provider,
  ownerEmail: string,
): Promise<StoreAccount<Provider>[] | null> {
  if (!source) return null;
  const of = { provider, ownerEmail: normalizeEmail(ownerEmail) };
  const accounts: unknown[] | null = await source.storeAccounts(of);
  return accounts as StoreAccount<Provider>[] | null;
}

/** Which providers are connected, for whoever needs no key; null where the process has no source. */
export async function storeConnections(ownerEmail: string): Promise<StoreConnection[] | null> {
  return source?.storeConnections({ ownerEmail: normalizeEmail(ownerEmail) }) ?? null;
}
