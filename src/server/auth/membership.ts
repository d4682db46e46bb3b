/** Seats in other owners' workspaces. */

import { normalizeEmail } from '#common/email.ts';
import { cache } from '../cache.ts';
import { loadAppsOfUser } from '../owner-apps.ts';
import { tryGetWebSupabase } from '../web-database.ts';

type WorkspaceMembership = {
  workspaceId: string;
  ownerUserId: string;
  ownerEmail: string;
  /** As stored on the seat. */
  role: string;
  appScope: string[] | null;
  storeAppIds: string[] | null;
};

const MEMBERSHIP_CACHE_TTL_MS = 60_000;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export function isUuid(text: string): boolean {
  return UUID.test(text);
}

/** The user's seat in a workspace, or null; a revoked one may pass for another minute. */
export async function resolveWorkspaceMembership(
  workspaceId: string,
  userId: string,
): Promise<WorkspaceMembership | null> {
  if (!isUuid(workspaceId) || !isUuid(userId)) return null;
  return cache.get(`ws-member:${workspaceId}:${userId}`, MEMBERSHIP_CACHE_TTL_MS, () =>
    fetchMembership(workspaceId, userId),
  );
}

async function fetchMembership(
  workspaceId: string,
  userId: string,
): Promise<WorkspaceMembership | null> {
  const web = tryGetWebSupabase();
  if (!web) return null;
  const { data: seat } = await web
    .from('workspace_members')
    .select('role, app_scope, workspaces!inner(id, owner_user_id, owner_email)')
    .eq('workspace_id', workspaceId)
    .eq('user_id', userId)
    .limit(1)
    .maybeSingle();
  if (!seat) return null;
  const { workspaces: workspace } = seat;
  const isOwner = workspace.owner_user_id === userId;
  const appScope = isOwner ? null : seat.app_scope;
  return {
    workspaceId: workspace.id,
    ownerUserId: workspace.owner_user_id,
    ownerEmail: normalizeEmail(workspace.owner_email),
    role: seat.role,
    appScope,
    storeAppIds: appScope && (await resolveStoreAppIds(workspace.owner_user_id, appScope)),
  };
}

/** Every identifier of the apps in a seat's scope, whichever of them a request uses. */
async function resolveStoreAppIds(
  ownerUserId: string,
  appScope: readonly string[],
): Promise<string[]> {
  if (appScope.length === 0) return [];
  const apps = (await loadAppsOfUser(ownerUserId)).filter(({ id }) => appScope.includes(id));
  const storeIds = apps.flatMap(({ app_id, store_app_id }) => [app_id, store_app_id ?? app_id]);
  return [...new Set([...appScope, ...storeIds])];
}
