/** The workspaces that the signed-in user belongs to, and the one whose data the window shows. */

import { create } from 'zustand';
import { ACTIVE_WORKSPACE_KEY } from '#bridge/hosted-service.ts';
import type { Database } from '#common/database.ts';
import { asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { desktopAuthStorage } from './auth-storage.ts';

export type WorkspaceSummary = {
  id: string;
  name: string;
  ownerUserId: string;
  ownerEmail: string;
  role: string;
  /** None where no invitation was needed. */
  status: string | null;
  isOwn: boolean;
  /** Row ids of the apps that the member is limited to; null for all. */
  appScope: string[] | null;
};

type WorkspaceState = {
  workspaces: WorkspaceSummary[];
  active: WorkspaceSummary | null;
  isLoading: boolean;
  /** Whose list it is. */
  loadedForUserId: string | null;
};

const NONE: WorkspaceState = {
  workspaces: [],
  active: null,
  isLoading: false,
  loadedForUserId: null,
};

export const useWorkspaceStore = create<WorkspaceState>()(() => NONE);

/** For requests that a page sends itself, such as the upload of a file. */
export function activeWorkspaceHeaders(): Record<string, string> {
  const { active } = useWorkspaceStore.getState();
  return active ? { 'X-Workspace-Id': active.id } : {};
}

export type Owner = { ownerUserId: string | null; ownerEmail: string | null };

/** Whose apps and data the screens show and write. */
export function resolveOwner(
  { active, loadedForUserId }: Pick<WorkspaceState, 'active' | 'loadedForUserId'>,
  sessionUserId: string | null,
  sessionEmail: string | null,
): Owner {
  const isOwnList = sessionUserId !== null && loadedForUserId === sessionUserId;
  return active && isOwnList
    ? { ownerUserId: active.ownerUserId, ownerEmail: active.ownerEmail }
    : { ownerUserId: sessionUserId, ownerEmail: sessionEmail };
}

/** The user's own first, then by name. */
export async function listWorkspaces(
  client: Database,
  userId: string,
): Promise<WorkspaceSummary[]> {
  const { data: members } = await client
    .from('workspace_members')
    .select('role, status, app_scope, workspaces!inner(id, name, owner_user_id, owner_email)')
    .eq('user_id', userId);
  return members
    .map(({ role, status, app_scope, workspaces: workspace }) => {
      const isOwn = workspace.owner_user_id === userId;
      return {
        id: workspace.id,
        name: workspace.name,
        ownerUserId: workspace.owner_user_id,
        ownerEmail: workspace.owner_email,
        role,
        status,
        isOwn,
        appScope: isOwn ? null : app_scope,
      };
    })
    .sort((a, b) => Number(b.isOwn) - Number(a.isOwn) || a.name.localeCompare(b.name));
}

/** The last list, so that a restart shows the same owner's data at once, also without a connection. */
const REMEMBERED_KEY = 'orvanta-workspaces';

export async function restoreWorkspaces(userId: string): Promise<void> {
  const [text, activeId] = await Promise.all(
    [REMEMBERED_KEY, ACTIVE_WORKSPACE_KEY].map(desktopAuthStorage.getItem),
  );
  const remembered = parseRecord(text ?? '');
  if (remembered?.userId !== userId || !Array.isArray(remembered.workspaces)) return;
  const workspaces = remembered.workspaces.filter(asRecord) as WorkspaceSummary[];
  useWorkspaceStore.setState({
    workspaces,
    active: chooseActive(workspaces, activeId ?? null),
    loadedForUserId: userId,
  });
}

/** How often the workspaces were forgotten: an answer from before belongs to who has signed out. */
let forgotten = 0;

/** On a failure the list stays as it is. */
export async function loadWorkspaces(client: Database, userId: string): Promise<void> {
  const asked = forgotten;
  useWorkspaceStore.setState({ isLoading: true });
  try {
    const workspaces = await listWorkspaces(client, userId);
    const activeId = await desktopAuthStorage.getItem(ACTIVE_WORKSPACE_KEY);
    if (asked !== forgotten) return;
    const active = chooseActive(workspaces, activeId);
    useWorkspaceStore.setState({ workspaces, active, loadedForUserId: userId });
    const remembered = JSON.stringify({ userId, workspaces });
    await Promise.all([
      desktopAuthStorage.setItem(REMEMBERED_KEY, remembered),
      // Written again, it would undo the choice of another that was made meanwhile.
      active?.id !== activeId && rememberActive(active),
    ]);
  } finally {
    if (asked === forgotten) useWorkspaceStore.setState({ isLoading: false });
  }
}

function chooseActive(workspaces: WorkspaceSummary[], id: string | null): WorkspaceSummary | null {
  return (
    workspaces.find((workspace) => workspace.id === id) ??
    workspaces.find((workspace) => workspace.isOwn) ??
    workspaces[0] ??
    null
  );
}

/** The main process names this workspace in its calls to the hosted service. */
async function rememberActive(active: WorkspaceSummary | null): Promise<void> {
  if (active) await desktopAuthStorage.setItem(ACTIVE_WORKSPACE_KEY, active.id);
  else await desktopAuthStorage.removeItem(ACTIVE_WORKSPACE_KEY);
}

export async function switchWorkspace(id: string): Promise<void> {
  const active = useWorkspaceStore.getState().workspaces.find((workspace) => workspace.id === id);
  if (!active) return;
  await rememberActive(active);
  useWorkspaceStore.setState({ active });
}

export async function forgetWorkspaces(): Promise<void> {
  forgotten += 1;
  useWorkspaceStore.setState(NONE);
  await desktopAuthStorage.removeItem(REMEMBERED_KEY);
  await desktopAuthStorage.removeItem(ACTIVE_WORKSPACE_KEY);
}
