/** What an owner has connected, with its keys, for the length of one run. */

import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { decryptCredentials } from '#server/integration-credentials.ts';

export type OwnerIntegration = {
  provider: string;
  credentials: LooseRecord;
  config: LooseRecord;
  enabled: boolean;
};

/** Those that are switched off, too; all of them when none are named. */
export async function loadIntegrations(
  ownerEmail: string,
  providers?: readonly string[],
): Promise<OwnerIntegration[]> {
  if (providers?.length === 0) return [];
  const all = supabase
    .from('cofounder_integrations')
    .select('provider, encrypted_credentials, config, enabled')
    .eq('owner_email', ownerEmail);
  const { data } = await (providers ? all.in('provider', providers) : all);
  return data.map(({ provider, encrypted_credentials: sealed, config, enabled }) => ({
    provider,
    credentials: decryptCredentials(sealed),
    config: fieldsOf(config),
    enabled,
  }));
}
