/** Links that pair an owner's Telegram chat with their account: good once, for some minutes. */

import { randomBytes } from 'node:crypto';
import { serviceAddress } from '#node/service-addresses.ts';
import { supabase } from '#server/database/client.ts';
import { botOf } from './telegram-bot.ts';

const LINK_TTL_MIN = 15;

type TelegramLink = { code: string; url: string; expiresAt: string; botUsername: string };

export async function createLinkCode(ownerEmail: string): Promise<TelegramLink> {
  const bot = await botOf(ownerEmail);
  if (!bot?.username) throw new Error('TELEGRAM_BOT_USERNAME not configured');
  const code = randomBytes(24).toString('base64url');
  const expiresAt = new Date(Date.now() + LINK_TTL_MIN * 60_000).toISOString();
  const row = { state: code, owner_email: ownerEmail, provider: 'telegram', expires_at: expiresAt };
  await supabase.from('cofounder_oauth_states').insert(row);
  const url = `${serviceAddress('telegram-web')}/${bot.username}?start=${code}`;
  return { code, url, expiresAt, botUsername: bot.username };
}

/** Whom the code pairs; read and deleted at once, so that it pairs one chat alone. */
export async function redeemLinkCode(
  code: string,
): Promise<{ ownerEmail: string; isExpired: boolean } | null> {
  const { data } = await supabase
    .from('cofounder_oauth_states')
    .delete()
    .eq('state', code)
    .eq('provider', 'telegram')
    .select('owner_email, expires_at');
  const [row] = data;
  return row
    ? { ownerEmail: row.owner_email, isExpired: Date.parse(row.expires_at) < Date.now() }
    : null;
}
