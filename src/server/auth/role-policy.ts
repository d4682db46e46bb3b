/** Which role a request needs, and which paths belong to the whole account or to the caller alone. */

import type { WorkspaceRole } from '#common/workspace-roles.ts';

/** A request as the rules see it; the path may begin with `/v1`. */
type RequestLine = { method: string; path: string };

/** For changes only; the first rule whose path fits gives the least role. */
const POLICY: readonly (readonly [path: RegExp, minimum: WorkspaceRole])[] = [
  [/^\/auth\/(create-key|regenerate-key|update-scopes)/, 'owner'],
  [/^\/connect\/credentials/, 'admin'],
  [/^\/connect\/[a-z-]+\/credentials/, 'admin'],
  [/^\/connect\/revenuecat\/webhook\//, 'admin'],
  [
    /^\/connect\/(meta-ads|tiktok-ads|apple-ads)\/(oauth|accounts|ad-accounts|advertisers\/([^/]+\/default|selection))/,
    'admin',
  ],
  [/^\/connect\/social\/accounts/, 'admin'],
  [/^\/cofounder\/(integrations|integration-health|preferences|llm|webhooks)/, 'admin'],
  [/^\/growth\/connect\//, 'admin'],
  [/^\/seo\/settings\/(provider|mailboxes)/, 'admin'],
  [/^\/routing\/preferences/, 'admin'],
  // A viewer may leave; for all else a team's own routes ask.
  [/^\/workspaces\//, 'viewer'],
];

const CHANGES = new Set(['POST', 'PUT', 'PATCH', 'DELETE']);
const READS = new Set(['GET', 'HEAD', 'OPTIONS']);

/** The caller's own devices and notifications, whatever workspace is active. */
const PERSONAL_PATHS =
  /^\/(devices\/|notifications\/|cofounder\/integrations\/telegram\/|auth\/me$|workspaces$)/;

const ACCOUNT_LEVEL_PATHS = [
  /^\/auth\/(create-key|regenerate-key|update-scopes|keys)/,
  /^\/connect\/(credentials|[a-z-]+\/credentials|social\/accounts)/,
  // An ad account advertises all apps.
  /^\/connect\/(meta-ads|tiktok-ads|apple-ads|revenuecat)\//,
  /^\/(cofounder|growth\/connect|seo\/settings|routing)\//,
];

function routerPath(path: string): string {
  return path.startsWith('/v1/') ? path.slice('/v1'.length) : path;
}

export function minRoleForRequest({ method, path }: RequestLine): WorkspaceRole {
  const verb = method.toUpperCase();
  const target = routerPath(path);
  const rule = CHANGES.has(verb) ? POLICY.find(([pattern]) => pattern.test(target)) : undefined;
  return rule?.[1] ?? (READS.has(verb) ? 'viewer' : 'editor');
}

export function isPersonalPath({ path }: Pick<RequestLine, 'path'>): boolean {
  return PERSONAL_PATHS.test(routerPath(path));
}

/** The co-founder answers about the apps of a seat alone; keys and ad accounts are those of all apps. */
export const isAnsweredBySeat = ({ path }: Pick<RequestLine, 'path'>): boolean =>
  routerPath(path).startsWith('/cofounder/');

export function isAccountLevelPath({ path }: Pick<RequestLine, 'path'>): boolean {
  const target = routerPath(path);
  return ACCOUNT_LEVEL_PATHS.some((pattern) => pattern.test(target));
}
