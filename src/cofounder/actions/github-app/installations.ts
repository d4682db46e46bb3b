/**
 * The accounts on which an owner has installed the App. Only what GitHub lists for the owner's own
 * sign-in comes in: an installation's number alone would open a stranger's repositories.
 */

import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  trimmedText,
} from '#common/loose-values.ts';
import { fetchGithubInstallationAccount, listUserInstallations } from '#integrations/github.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { clearStaleActionErrorsForProvider } from '#server/stale-action-errors.ts';

export type GithubInstallation = {
  installationId: string;
  accountLogin: string;
  updatedAt?: string;
};

/** The label of an account that couldn't be read when it was connected. */
const UNREAD_ACCOUNT = 'GitHub installation';

const isPlaceholderGithubAccountLogin = (login: string | null | undefined): boolean =>
  !login?.trim() || login === 'unknown' || login === UNREAD_ACCOUNT;

const byLogin = (one: GithubInstallation, other: GithubInstallation) =>
  one.accountLogin.localeCompare(other.accountLogin);

/** Older connections have one, among the credentials. */
function readGithubInstallations(
  credentials: LooseRecord,
  config: LooseRecord,
  { fallbackAccountLabel }: { fallbackAccountLabel?: string | null } = {},
): GithubInstallation[] {
  const stored = asArray(config.githubInstallations);
  if (stored.length > 0) return stored.flatMap((entry) => normalizeInstallationRecord(entry) ?? []);
  const installationId = credentials.installationId || credentials.installation_id;
  if (!installationId) return [];
  const accountLogin = trimmedText(fallbackAccountLabel) ?? trimmedText(config.owner) ?? 'unknown';
  return [{ installationId: String(installationId), accountLogin }];
}

function normalizeInstallationRecord(entry: unknown): GithubInstallation | null {
  const fields = fieldsOf(entry);
  const installationId = fields.installationId ?? fields.installation_id;
  const accountLogin = trimmedText(fields.accountLogin ?? fields.account_login);
  if (typeof installationId !== 'string' || !installationId || !accountLogin) return null;
  const { updatedAt } = fields;
  return { installationId, accountLogin, ...(typeof updatedAt === 'string' && { updatedAt }) };
}

/** One of a kind, with a real label where there is one. */
function dedupeGithubInstallationsById(
  installations: readonly GithubInstallation[],
): GithubInstallation[] {
  const groups = Map.groupBy(installations, ({ installationId }) => installationId);
  const isNamed = ({ accountLogin }: GithubInstallation) =>
    !isPlaceholderGithubAccountLogin(accountLogin);
  return [...groups.values()].flatMap((same) => same.find(isNamed) ?? same[0] ?? []).sort(byLogin);
}

/** Takes the place of what the account had. */
function mergeGithubInstallation(
  installations: readonly GithubInstallation[],
  { installationId, accountLogin }: Pick<GithubInstallation, 'installationId' | 'accountLogin'>,
): GithubInstallation[] {
  const login = accountLogin.trim();
  const others = installations.filter(
    (one) => one.accountLogin.toLowerCase() !== login.toLowerCase(),
  );
  const added = { installationId, accountLogin: login, updatedAt: new Date().toISOString() };
  return [...others, added].sort(byLogin);
}

/** After a sign-in: what the owner had, with what GitHub lists for the user. */
export function withListedInstallations(
  credentials: LooseRecord,
  config: LooseRecord,
  listed: readonly GithubInstallation[],
): GithubInstallation[] {
  return listed.reduce<GithubInstallation[]>(
    mergeGithubInstallation,
    readGithubInstallations(credentials, config),
  );
}

/** With the labels that GitHub knows by now. */
export async function repairGithubInstallations(
  credentials: LooseRecord,
  config: LooseRecord,
  options: { fallbackAccountLabel?: string | null } = {},
): Promise<{ installations: GithubInstallation[]; changed: boolean }> {
  const read = readGithubInstallations(credentials, config, options);
  const named: GithubInstallation[] = [];
  for (const one of read) {
    const account = isPlaceholderGithubAccountLogin(one.accountLogin)
      ? await fetchGithubInstallationAccount(one.installationId)
      : null;
    const updatedAt = new Date().toISOString();
    named.push(account ? { ...one, accountLogin: account.login, updatedAt } : one);
  }
  const installations = dedupeGithubInstallationsById(named);
  const changed =
    JSON.stringify(installations) !== JSON.stringify(read) &&
    installations.some(({ accountLogin }) => !isPlaceholderGithubAccountLogin(accountLogin));
  return { installations, changed };
}

/** Adds what the user has installed since, for repositories whose account isn't in the list. */
export async function syncGithubInstallationsFromBindings(
  installations: readonly GithubInstallation[],
  { accessToken }: LooseRecord,
  config: LooseRecord,
): Promise<{ installations: GithubInstallation[]; changed: boolean }> {
  const known = new Set(installations.map(({ accountLogin }) => accountLogin.toLowerCase()));
  const bound = Object.values(asRecord(config.appRepos) ?? {}).flatMap(
    (binding) => trimmedText(fieldsOf(binding).owner)?.toLowerCase() ?? [],
  );
  const missing = new Set(bound.filter((owner) => !known.has(owner)));
  if (missing.size === 0 || typeof accessToken !== 'string' || !accessToken) {
    return { installations: [...installations], changed: false };
  }
  const listed = await optional('installations', [], listUserInstallations(accessToken));
  const found = listed.filter(({ login }) => missing.has(login.toLowerCase()));
  const merged = found.reduce(
    (all, { installationId, login: accountLogin }) =>
      mergeGithubInstallation(all, { installationId, accountLogin }),
    [...installations],
  );
  return { installations: merged, changed: found.length > 0 };
}

export async function persistRepairedGithubInstallations(
  ownerEmail: string,
  githubInstallations: readonly GithubInstallation[],
): Promise<void> {
  const { data: row } = await supabase
    .from('cofounder_integrations')
    .select('config')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'github')
    .maybeSingle();
  if (!row) return;
  await supabase
    .from('cofounder_integrations')
    .update({ config: { ...fieldsOf(row.config), githubInstallations }, last_error: null })
    .eq('owner_email', ownerEmail)
    .eq('provider', 'github');
  await clearStaleActionErrorsForProvider(ownerEmail, 'github');
}
