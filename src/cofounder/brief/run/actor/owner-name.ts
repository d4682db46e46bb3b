/** How a briefing greets its owner; without a sure first name it greets nobody by name. */

import { capitalized } from '#common/capitalized.ts';
import { optional } from '#server/optional.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

const BRAND_NAME_WORDS =
  /\b(?:team|apps?|studios?|labs|inc|llc|ltd|gmbh|company|co|digital|games|software|support|official|components|media|group|hq|works|tech|solutions)\b/i;

const ROLE_MAILBOXES = new Set(
  'app apps hello hi hey info contact support team admin mail office dev developer studio help business sales founders founder hq me mobile ios android store appstore noreply no-reply accounts billing press marketing'.split(
    ' ',
  ),
);

const HIDDEN_ADDRESS_DOMAIN = 'privaterelay.appleid.com';

export async function loadFirstName(ownerEmail: string, appName: string): Promise<string> {
  const fullName = await optional("the owner's name", null, loadOwnerFullName(ownerEmail));
  return firstNameFromFullName(fullName, appName) || deriveFirstName(ownerEmail);
}

/** Null where no auth service can be asked. */
export async function loadOwnerFullName(ownerEmail: string): Promise<string | null> {
  const web = tryGetWebSupabase();
  const userId = web && (await resolveWebUserIdByEmail(ownerEmail));
  if (!userId) return null;
  const { data } = await web.auth.admin.getUserById(userId);
  const { full_name: fullName, name } = data.user?.user_metadata ?? {};
  const known = fullName ?? name;
  return typeof known === 'string' ? known : null;
}

/** Empty for a company's name, and for that of the app. */
export function firstNameFromFullName(
  fullName: string | null | undefined,
  appName?: string | null,
): string {
  const name = fullName?.trim() ?? '';
  if (!name || BRAND_NAME_WORDS.test(name)) return '';
  const lettersOf = (text: string) => text.toLowerCase().replace(/[^a-z]/g, '');
  const letters = lettersOf(name);
  if (letters.length >= 4 && lettersOf(appName ?? '').includes(letters)) return '';
  const first = name.split(/\s+/, 1)[0]?.replace(/[^\p{L}'-]/gu, '') ?? '';
  return first.length >= 2 ? capitalized(first) : '';
}

/** Empty for a role's mailbox, and for an address that hides the person. */
export function deriveFirstName(email: string): string {
  const [mailbox = '', domain = ''] = email.toLowerCase().split('@');
  if (domain.endsWith(HIDDEN_ADDRESS_DOMAIN)) return '';
  const first = mailbox.split(/[._+-]/, 1)[0]?.replace(/\d+$/, '') ?? '';
  return /^[a-z]{2,}$/.test(first) && !ROLE_MAILBOXES.has(first) ? capitalized(first) : '';
}
