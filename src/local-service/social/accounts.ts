/**
 * The owner's accounts on social platforms. The keys that the owner made there lie in the vault. An
 * account that is disconnected keeps its row, so that posts planned for it go out once it is back.
 */

import type { socialAccountRoutes } from '#common/api/social.ts';
import type { TableRow } from '#common/database.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { SocialAccount, SocialPlatformAvailability } from '#common/social.ts';
import {
  isOwnKeyPlatform,
  type OwnKeyPlatform,
  SOCIAL_KEY_FIELDS,
  type SocialCredentials,
} from '#common/social-credentials.ts';
import { SOCIAL_PLATFORM_IDS } from '#common/social-platforms.ts';
import { linkedIn } from '#integrations/social/linkedin.ts';
import type { OutgoingPost, PlatformClient } from '#integrations/social/platform.ts';
import { x } from '#integrations/social/x.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf, refusal } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ok } from '#server/http.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';

type AccountRow = TableRow<'social_media_accounts'>;

const clients: Record<string, PlatformClient<never>> = {
  twitter: x,
  linkedin: linkedIn,
} satisfies { [P in OwnKeyPlatform]: PlatformClient<SocialCredentials[P]> };

/** A hosted service reaches more platforms than an owner does with keys of their own. */
export const reachPlatforms = (others: typeof clients) => Object.assign(clients, others);

/** The others fetch files from public servers alone, or want an app that they have looked at. */
const availability: SocialPlatformAvailability[] = SOCIAL_PLATFORM_IDS.map((platform) => ({
  platform,
  comingSoon: false,
  configured: isOwnKeyPlatform(platform),
}));

export const accounts: Handlers<typeof socialAccountRoutes> = {
  listPlatforms: (c) => ok(c, { platforms: availability }),
  listAccounts: async (c) => {
    const listed = (await connectedAccounts(ownerOf(c))).map(async (row) =>
      accountOf((await savedKeys(row)) ? row : { ...row, is_active: false, last_error: NO_KEYS }),
    );
    return ok(c, await Promise.all(listed));
  },
  connectAccount: async (c, { platform, credentials }) => {
    if (typeof platform !== 'string' || !isOwnKeyPlatform(platform)) {
      throw refusal('PLATFORM_UNKNOWN', 'This platform takes no keys of your own.', 400);
    }
    const keys = keysOf(platform, fieldsOf(credentials));
    return ok(c, accountOf(await connect(ownerOf(c), platform, keys)));
  },
  disconnectAccount: async (c, { id }) => {
    const account = (await connectedAccounts(ownerOf(c))).find((one) => one.id === id);
    if (!account) throw refusal('NOT_FOUND', 'This account is not connected.', 404);
    await supabase
      .from('social_media_accounts')
      .update({ credentials_secret_id: null })
      .eq('id', account.id);
    await deleteVaultSecret(account.credentials_secret_id);
    return ok(c, null);
  },
};

/** They were sealed with a secret of the keychain: a backup may have come back without it. */
const NO_KEYS = 'The keys of this account are gone. Connect it again.';

const savedKeys = (account: AccountRow) => readVaultSecret(account.credentials_secret_id);

/** The oldest first. */
export async function connectedAccounts(ownerEmail: string): Promise<AccountRow[]> {
  const { data } = await supabase
    .from('social_media_accounts')
    .select()
    .eq('owner_email', ownerEmail)
    .not('credentials_secret_id', 'is', null)
    .order('created_at');
  return data;
}

/** Answers where the post can be seen. */
export async function sendToAccount(account: AccountRow, post: OutgoingPost): Promise<string> {
  const { platform, platform_user_id: id, display_name: name } = account;
  const saved = await savedKeys(account);
  if (!saved) throw new Error(NO_KEYS);
  return clientOf(platform).publish(JSON.parse(saved), { id: id ?? '', name: name ?? '' }, post);
}

/** Until the owner reconnects it. */
export async function noteRefusedKeys(accountId: string, message: string): Promise<void> {
  await supabase
    .from('social_media_accounts')
    .update({ is_active: false, last_error: message })
    .eq('id', accountId);
}

function clientOf(platform: string): PlatformClient<unknown> {
  const client = clients[platform] as PlatformClient<unknown> | undefined;
  if (!client) throw new Error('This platform needs the hosted Orvanta service.');
  return client;
}

export async function connect(
  owner: string,
  platform: string,
  keys: Record<string, string>,
): Promise<AccountRow> {
  const profile = await clientOf(platform).readProfile(keys);
  const accounts = supabase.from('social_media_accounts');
  const { data: known } = await accounts
    .select()
    .eq('owner_email', owner)
    .eq('platform', platform)
    .eq('platform_user_id', profile.id)
    .maybeSingle();
  const secretId = await upsertVaultSecret(
    known?.credentials_secret_id ?? null,
    `${platform} of ${owner}`,
    JSON.stringify(keys),
  );
  const row = {
    owner_email: owner,
    platform,
    platform_user_id: profile.id,
    display_name: profile.name,
    is_active: true,
    last_error: null,
    credentials_secret_id: secretId,
  };
  const saved = known
    ? supabase.from('social_media_accounts').update(row).eq('id', known.id)
    : supabase.from('social_media_accounts').insert(row);
  return (await saved.select().single()).data;
}

function keysOf(platform: OwnKeyPlatform, given: Record<string, unknown>): Record<string, string> {
  const fields: readonly { name: string; label: string }[] = SOCIAL_KEY_FIELDS[platform];
  return Object.fromEntries(
    fields.map(({ name, label }) => {
      const value = trimmedText(given[name]);
      if (!value) throw refusal('KEY_MISSING', `Paste the ${label.toLowerCase()}.`, 400);
      return [name, value];
    }),
  );
}

const accountOf = (row: AccountRow): SocialAccount => ({
  id: row.id,
  platform: row.platform,
  platformUserId: row.platform_user_id ?? '',
  isActive: row.is_active,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
  ...(row.display_name && { displayName: row.display_name }),
  ...(row.last_error && { lastError: row.last_error }),
});
