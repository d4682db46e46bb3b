/**
 * GitHub's REST interface, asked with a personal token, that of a user's sign-in, or as the App that
 * owners install on their accounts.
 */

import { createPrivateKey } from 'node:crypto';
import { SignJWT } from 'jose';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { type RequestFailure, type RequestOptions, requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';

/** The message is GitHub's own. */
export class GithubError extends ServiceError {}

type GithubRepository = { owner: string; name: string; fullName: string; private: boolean };

type GithubAccount = { login: string; type: string };

type GithubIssue = { number: number; title: string; body: string | null; pull_request?: unknown };

const ROWS_A_PAGE = 100;
const MAX_PAGES = 10;

/** What was written may arrive after this time all the same. */
const WRITE_TIMEOUT_MS = 30_000;

export const askGithub = <Answer = LooseRecord>(
  token: string,
  path: string,
  options: RequestOptions = {},
): Promise<Answer> =>
  requestJson<Answer>('github', path, {
    headers: {
      Accept: 'application/vnd.github+json',
      Authorization: `Bearer ${token}`,
      'User-Agent': 'orvanta-cofounder',
      'X-GitHub-Api-Version': '2022-11-28',
    },
    toError: failureOf,
    ...options,
  });

function failureOf(failure: RequestFailure): GithubError {
  const { status, kind, body, message } = failure;
  const told = trimmedText(body?.message);
  const [detail] = asArray(body?.errors).map((error) => trimmedText(fieldsOf(error).message));
  // GitHub refuses with the same status what comes too often and what isn't allowed.
  const isTooMuch = kind === 'forbidden' && /rate limit/i.test(told ?? '');
  return new GithubError(
    'GitHub',
    status,
    kind.toUpperCase(),
    told ? [told, detail].filter(Boolean).join(': ') : message,
    isTooMuch ? { ...failure, kind: 'rate_limit' } : failure,
  );
}

async function readPages(
  token: string,
  path: string,
  rowsIn: (answer: unknown) => unknown,
): Promise<LooseRecord[]> {
  const all: LooseRecord[] = [];
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const answer = await askGithub(token, path, { query: { per_page: ROWS_A_PAGE, page } });
    const rows = asArray(rowsIn(answer)).map(fieldsOf);
    all.push(...rows);
    if (rows.length < ROWS_A_PAGE) break;
  }
  return all;
}

const repositoryOf = (row: LooseRecord): GithubRepository[] => {
  const [owner, name] = [trimmedText(fieldsOf(row.owner).login), trimmedText(row.name)];
  if (!owner || !name) return [];
  const fullName = trimmedText(row.full_name) ?? `${owner}/${name}`;
  return [{ owner, name, fullName, private: row.private === true }];
};

/** Those that a user's token reaches. */
export const listUserRepositories = async (token: string): Promise<GithubRepository[]> =>
  (await readPages(token, '/user/repos', (answer) => answer)).flatMap(repositoryOf);

/** Those that an installation's token reaches. */
export const listInstallationRepositories = async (token: string): Promise<GithubRepository[]> =>
  (
    await readPages(token, '/installation/repositories', (answer) => fieldsOf(answer).repositories)
  ).flatMap(repositoryOf);

const accountOf = (value: unknown): GithubAccount | null => {
  const { login, type } = fieldsOf(value);
  const name = trimmedText(login);
  return name ? { login: name, type: trimmedText(type) ?? 'Unknown' } : null;
};

export const readGithubUser = async (token: string): Promise<GithubAccount | null> =>
  accountOf(await askGithub(token, '/user'));

/** Where the App is installed, of the accounts that the user may manage. */
export async function listUserInstallations(
  userToken: string,
): Promise<(GithubAccount & { installationId: string })[]> {
  const installations = await readPages(
    userToken,
    '/user/installations',
    (answer) => fieldsOf(answer).installations,
  );
  return installations.flatMap(({ id, account }) => {
    const found = accountOf(account);
    return typeof id === 'number' && found ? [{ ...found, installationId: String(id) }] : [];
  });
}

/** Only the operator of a server has the App's key. */
export const isGithubAppConfigured = (): boolean =>
  Boolean(config.oauth.github.appId && config.oauth.github.privateKey);

/** Good for ten minutes at most, by GitHub's clock. */
async function signAsApp(): Promise<string> {
  const { appId, privateKey } = config.oauth.github;
  const now = Math.floor(Date.now() / 1000);
  return new SignJWT()
    .setProtectedHeader({ alg: 'RS256' })
    .setIssuer(appId)
    .setIssuedAt(now - 60)
    .setExpirationTime(now + 8 * 60)
    .sign(createPrivateKey(privateKey));
}

/** The account on which the App is installed; null when GitHub doesn't say. */
export async function fetchGithubInstallationAccount(
  installationId: string,
): Promise<GithubAccount | null> {
  if (!isGithubAppConfigured()) return null;
  try {
    const path = `/app/installations/${encodeURIComponent(installationId)}`;
    return accountOf((await askGithub(await signAsApp(), path)).account);
  } catch {
    // It is only a label.
    return null;
  }
}

/** A token for an hour, with which the App acts on the account. */
export async function mintGithubInstallationToken(installationId: string): Promise<string> {
  if (!isGithubAppConfigured()) {
    throw new Error('GitHub App not configured (GITHUB_APP_ID / GITHUB_APP_PRIVATE_KEY)');
  }
  const path = `/app/installations/${encodeURIComponent(installationId)}/access_tokens`;
  try {
    const { token } = await askGithub(await signAsApp(), path, { method: 'POST', isRead: true });
    if (typeof token === 'string') return token;
  } catch (error) {
    const isKeyGood = error instanceof GithubError && error.kind !== 'auth';
    if (isKeyGood || isPassingFailure(error)) throw error;
    const message =
      "GitHub refuses the server's App key: whoever runs the server must renew GITHUB_APP_PRIVATE_KEY.";
    throw new Error(message, { cause: error });
  }
  throw new GithubError('GitHub', 200, 'UNREADABLE', 'GitHub gave no token.', {
    kind: 'unreadable',
  });
}

type Repository = Pick<GithubRepository, 'owner' | 'name'>;

const issuesOf = ({ owner, name }: Repository) =>
  `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(name)}/issues`;

/** One that is there already, among the newest, isn't opened again. Answers its number. */
export async function openGithubIssue(
  token: string,
  repository: Repository,
  { title, body }: { title: string; body: string },
): Promise<number> {
  const path = issuesOf(repository);
  const query = { state: 'all', per_page: ROWS_A_PAGE };
  const newest = await askGithub<GithubIssue[]>(token, path, { query });
  // Pull requests stand among the issues.
  const same = newest.find(
    (one) => one.title === title && (one.body ?? '') === body && !one.pull_request,
  );
  if (same) return same.number;
  const issue = await askGithub<GithubIssue>(token, path, {
    method: 'POST',
    body: { title, body },
    timeoutMs: WRITE_TIMEOUT_MS,
  });
  return issue.number;
}
