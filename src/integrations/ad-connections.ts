/** What accounts that are connected by signing in there have in common. */

import { randomBytes } from 'node:crypto';
import { normalizeEmail } from '#common/email.ts';
import { supabase } from '#server/database/client.ts';

const STATE_MS = 10 * 60_000;

/** Names a sign-in in the browser, so that only its own answer counts. */
export const newOAuthState = () => ({
  state: randomBytes(24).toString('base64url'),
  expires_at: new Date(Date.now() + STATE_MS).toISOString(),
});

type PlainStateTable = 'revenuecat_oauth_states' | 'tiktok_ads_oauth_states';
export type StateTable = PlainStateTable | 'meta_ads_oauth_states';

export type OAuthStateRequest = {
  ownerEmail: string;
  redirectUri: string;
  returnTo?: string | null;
};

export async function createOAuthState(table: PlainStateTable, asked: OAuthStateRequest) {
  const { data } = await supabase
    .from(table)
    .insert({
      ...newOAuthState(),
      owner_email: normalizeEmail(asked.ownerEmail),
      redirect_uri: asked.redirectUri,
      return_to: asked.returnTo ?? null,
    })
    .select()
    .single();
  return data;
}

/** Whose sign-in it names, without using it up; null as below. */
export async function ownerOfOAuthState(table: StateTable, state: string): Promise<string | null> {
  const { data } = await supabase.from(table).select().eq('state', state).maybeSingle();
  return data && !isPast(data.expires_at) ? data.owner_email : null;
}

/** A state serves once; null for one that is unknown or too old. */
export async function consumeOAuthState(table: StateTable, state: string) {
  const { data } = await supabase.from(table).delete().eq('state', state).select().maybeSingle();
  return data && !isPast(data.expires_at) ? data : null;
}

export async function purgeExpiredOAuthStates(table: StateTable): Promise<void> {
  await supabase.from(table).delete().lt('expires_at', new Date().toISOString());
}

/** False for no time, and for what is none. */
export function isPast(time: string | null): boolean {
  const ms = Date.parse(time ?? '');
  return ms > 0 && ms <= Date.now();
}

export const maskedId = (id: string | null): string | null =>
  id && id.length > 8 ? `${id.slice(0, 4)}…${id.slice(-4)}` : id || null;
