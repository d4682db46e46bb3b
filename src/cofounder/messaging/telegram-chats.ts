/** Which owner a Telegram chat belongs to, and how it comes to belong to one. */

import { fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { ensureProviderInPreferences } from '#server/provider-preferences.ts';

export type TelegramChat = {
  id: number;
  type: string;
  title?: string;
  username?: string;
  first_name?: string;
};

/** Null for a chat that nobody paired, or whose pairing was switched off. */
export async function ownerForChat(chatId: string): Promise<string | null> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('owner_email')
    .eq('provider', 'telegram')
    .eq('enabled', true)
    .eq('oauth_external_id', chatId)
    .order('updated_at', { ascending: false })
    .limit(1);
  return data[0]?.owner_email ?? null;
}

/** Null while the owner has linked none, or has switched it off. */
export async function chatOfOwner(ownerEmail: string): Promise<string | null> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('config')
    .eq('provider', 'telegram')
    .eq('enabled', true)
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  const chatId = String(fieldsOf(data?.config).chatId ?? '');
  return /^-?\d+$/.test(chatId) ? chatId : null;
}

/** What the owner says next may answer this message, and no longer what the chat said before. */
export async function noteTold(chatId: string): Promise<void> {
  await supabase
    .from('cofounder_integrations')
    .update({ last_used_at: new Date().toISOString() })
    .eq('provider', 'telegram')
    .eq('enabled', true)
    .eq('oauth_external_id', chatId);
}

export async function lastTold(ownerEmail: string): Promise<string | null> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('last_used_at')
    .eq('provider', 'telegram')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data?.last_used_at ?? null;
}

export async function pairChat(ownerEmail: string, chat: TelegramChat): Promise<void> {
  const chatId = String(chat.id);
  // A chat of two owners would be answered with the figures of either.
  await supabase
    .from('cofounder_integrations')
    .update({ enabled: false })
    .eq('provider', 'telegram')
    .eq('oauth_external_id', chatId)
    .neq('owner_email', ownerEmail);
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('config, encrypted_credentials')
    .eq('provider', 'telegram')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  await supabase.from('cofounder_integrations').upsert(
    {
      owner_email: ownerEmail,
      provider: 'telegram',
      enabled: true,
      last_error: null,
      auth_method: 'oauth',
      oauth_external_id: chatId,
      oauth_account_label: chat.username
        ? `@${chat.username}`
        : (chat.first_name ?? `chat:${chatId}`),
      config: {
        ...fieldsOf(data?.config),
        chatId,
        chatType: chat.type,
        chatTitle: chat.title ?? null,
        pairedUsername: chat.username ?? null,
        pairedAt: new Date().toISOString(),
      },
      // The token of the owner's own bot lies there.
      encrypted_credentials: data?.encrypted_credentials ?? {},
    },
    { onConflict: 'owner_email,provider' },
  );
  await ensureProviderInPreferences(ownerEmail, 'telegram');
}

/** Whether there was a pairing. */
export async function unpairChat(chatId: string): Promise<boolean> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .update({ enabled: false })
    .eq('provider', 'telegram')
    .eq('enabled', true)
    .eq('oauth_external_id', chatId)
    .select('owner_email');
  return data.length > 0;
}
