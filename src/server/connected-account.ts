/** An owner's account at another service, as the co-founder uses it. */

import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { supabase } from './database/client.ts';
import { decryptCredentials } from './integration-credentials.ts';

export type ConnectedAccount = { credentials: LooseRecord; config: LooseRecord };

/** Null unless the owner has it connected and switched on. */
export async function loadConnectedAccount(
  ownerEmail: string,
  provider: string,
): Promise<ConnectedAccount | null> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('encrypted_credentials, config')
    .eq('owner_email', ownerEmail)
    .eq('provider', provider)
    .eq('enabled', true)
    .maybeSingle();
  if (!data) return null;
  const credentials = decryptCredentials(data.encrypted_credentials);
  return { credentials, config: fieldsOf(data.config) };
}
