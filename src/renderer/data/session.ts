/**
 * The page's client of the hosted database and the session that it signs its calls with. A session
 * that ends without the user's doing stays here marked as expired: the window keeps what the user was
 * working on and asks to sign in again.
 */

import { PostgrestClient } from '@supabase/postgrest-js';
import { AuthClient, type Session, type User } from '@supabase/supabase-js';
import { create } from 'zustand';
import { sessionStorageKey } from '#bridge/hosted-service.ts';
import { type Database, databaseOf } from '#common/database.ts';
import { asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { MINUTE_MS } from '#common/times.ts';
import { roleAtLeast } from '#common/workspace-roles.ts';
import { desktopAuthStorage, migrateLegacyAuthStorage } from './auth-storage.ts';
import { hostedService } from './bridge.ts';
import { useReachability, watchedFetch } from './reachability.ts';
import {
  forgetWorkspaces,
  loadWorkspaces,
  type Owner,
  resolveOwner,
  restoreWorkspaces,
  useWorkspaceStore,
} from './workspaces.ts';

type SessionState = {
  session: Session | null;
  isLoading: boolean;
  /** The hosted service ended the session: only a new sign-in helps. */
  hasExpired: boolean;
};

const SIGNED_OUT: SessionState = { session: null, isLoading: false, hasExpired: false };

export const useSessionStore = create<SessionState>()(() => ({ ...SIGNED_OUT, isLoading: true }));

const READS = new Set([undefined, 'GET', 'HEAD']);
/** What somebody has looked at is theirs, whosever workspace it was in. */
const OWN = /app_explorer_history/;

/** There once `initSupabase` has run, which comes before the first screen. */
export let supabase: Database;

/** Of the library only its two parts that the pages use: the others would double what they load. */
export function createSupabaseClient(): Database {
  const { databaseUrl, databaseKey } = hostedService();
  const auth = new AuthClient({
    url: `${databaseUrl}/auth/v1`,
    headers: { apikey: databaseKey, Authorization: `Bearer ${databaseKey}` },
    flowType: 'pkce',
    persistSession: true,
    autoRefreshToken: true,
    detectSessionInUrl: false,
    storage: desktopAuthStorage,
    storageKey: sessionStorageKey(hostedService()),
    fetch: fetchAsUser,
  });
  const tables = new PostgrestClient(`${databaseUrl}/rest/v1`, {
    schema: 'public',
    fetch: async (input, init) => {
      const { role = 'owner' } = useWorkspaceStore.getState().active ?? {};
      // A viewer's change reaches no row, and the database takes that for an answer.
      if (!READS.has(init?.method) && !OWN.test(String(input)) && !roleAtLeast(role, 'editor')) {
        return Response.json({ code: '42501', message: 'permission denied' }, { status: 403 });
      }
      const { data } = await auth.getSession();
      const headers = new Headers(init?.headers);
      headers.set('apikey', databaseKey);
      headers.set('Authorization', `Bearer ${data.session?.access_token ?? databaseKey}`);
      return fetchAsUser(input, { ...init, headers });
    },
    // The query cache tries again itself; together they would keep a failure back for half a minute.
    retry: false,
  });
  return databaseOf({ auth, from: tables.from.bind(tables), rpc: tables.rpc.bind(tables) });
}

let isChecking = false;

/** A refused call may mean that the account is gone: the client ends its session once it hears so. */
async function fetchAsUser(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const response = await watchedFetch(input, init);
  if (response.status === 401 && !isChecking) {
    isChecking = true;
    void supabase.auth.getUser().finally(() => {
      isChecking = false;
    });
  }
  return response;
}

let renewing: Promise<string | null> | null = null;

/** For who was refused with this token: null when only a new sign-in helps, which the window then asks for. */
export async function tokenAfterRefusal(refused: string): Promise<string | null> {
  const { session, hasExpired } = useSessionStore.getState();
  if (!session || hasExpired) return null;
  // Without any, because the last one had run out and couldn't be renewed, the one that is there is old.
  if (refused && session.access_token !== refused) return session.access_token;
  renewing ??= supabase.auth
    .refreshSession()
    .then(({ data }) => data.session?.access_token ?? null)
    .finally(() => {
      renewing = null;
    });
  return renewing;
}

const ASK_AGAIN_AFTER_MS = 10 * MINUTE_MS;
let askedAt = 0;

/** An API refuses the session although it was renewed just now. One that refuses the next one too keeps nobody out. */
export function askToSignIn(): void {
  if (!useSessionStore.getState().session || Date.now() - askedAt < ASK_AGAIN_AFTER_MS) return;
  askedAt = Date.now();
  useSessionStore.setState({ hasExpired: true });
}

/** Shows the saved session at once: renewing it may take long where the network is slow. */
export async function initSupabase(): Promise<void> {
  const session = (await savedSession()) ?? (await sessionOfOlderVersion());
  if (session) {
    await restoreWorkspaces(session.user.id).catch((error) => {
      console.warn('The workspaces of the last start are not known:', error);
    });
  }
  useSessionStore.setState({ session, isLoading: false });
  connect();
}

async function sessionOfOlderVersion(): Promise<Session | null> {
  await migrateLegacyAuthStorage();
  return savedSession();
}

function connect(): void {
  supabase = createSupabaseClient();
  supabase.auth.onAuthStateChange((_event, session) => {
    if (session) keepSession(session);
    else endSession().catch(console.warn);
  });
  // Otherwise a hidden window lets it run out, and the co-founder works at night.
  supabase.auth.initialize().then(() => supabase.auth.startAutoRefresh(), console.warn);
}

/** For when the hosted service is back: after a failure the client itself pauses for a minute. */
export async function renewSession(): Promise<void> {
  const { session, hasExpired } = useSessionStore.getState();
  // Whoever signs in again does so with the client that is there.
  if (!session || hasExpired) return;
  if (!session.expires_at || session.expires_at * 1000 > Date.now()) {
    return askForWorkspaces(session.user.id);
  }
  await supabase.auth.dispose();
  connect();
  await supabase.auth.getSession();
}

/** Whose workspaces were asked for since the page loaded. */
let workspacesOf: string | null = null;

function keepSession(session: Session): void {
  const before = useSessionStore.getState();
  // The client reports the same session again whenever the window comes to the front.
  if (before.hasExpired || before.session?.access_token !== session.access_token) {
    useSessionStore.setState({ session, isLoading: false, hasExpired: false });
  }
  askForWorkspaces(session.user.id);
}

const ASK_WORKSPACES_AGAIN_MS = 5000;
let nextAsking: ReturnType<typeof setTimeout> | undefined;

/** Once a page, and after a failure until there is an answer: nothing else on the screen asks for them. */
function askForWorkspaces(userId: string): void {
  if (workspacesOf === userId) return;
  workspacesOf = userId;
  loadWorkspaces(supabase, userId).catch((error) => {
    console.warn('The list of workspaces did not load:', error);
    if (workspacesOf !== userId) return;
    workspacesOf = null;
    clearTimeout(nextAsking);
    nextAsking = setTimeout(() => {
      const { session, hasExpired } = useSessionStore.getState();
      if (session?.user.id === userId && !hasExpired) askForWorkspaces(userId);
    }, ASK_WORKSPACES_AGAIN_MS);
  });
}

/** The client removes a session that was refused; one that it could not renew offline stays saved. */
async function endSession(): Promise<void> {
  const saved = await savedSession();
  if (useSessionStore.getState().session) useSessionStore.setState({ hasExpired: !saved });
}

async function savedSession(): Promise<Session | null> {
  const text = await desktopAuthStorage.getItem(sessionStorageKey(hostedService()));
  const session = parseRecord(text ?? '');
  const isWhole = typeof session?.access_token === 'string' && asRecord(session.user)?.id;
  return isWhole ? (session as unknown as Session) : null;
}

const LAST_ACCOUNT_KEY = 'orvanta-last-account';

/** How this machine's sign-in page takes who somebody is. */
export type AccountHint = { login_hint: string; name: string };

const hintOf = ({ email = '', user_metadata }: User): AccountHint => ({
  login_hint: email,
  name: String(asRecord(user_metadata)?.full_name ?? ''),
});

/** Who is or was signed in: by another address they would find an empty account. */
export async function lastAccount(): Promise<AccountHint | null> {
  const { session } = useSessionStore.getState();
  if (session) return hintOf(session.user);
  const saved = parseRecord((await desktopAuthStorage.getItem(LAST_ACCOUNT_KEY)) ?? '');
  return saved && { login_hint: String(saved.login_hint), name: String(saved.name) };
}

/** Ends the session on this machine, whether or not the hosted service answers. */
export async function signOut(): Promise<void> {
  const { session } = useSessionStore.getState();
  const { auth } = supabase;
  // Nobody can sign in before the old session is gone: what the new one begins with would go with it.
  useSessionStore.setState({ ...SIGNED_OUT, isLoading: true });
  try {
    await auth.dispose();
    await removeSession();
    await forgetWorkspaces();
    // A renewal that was being saved may have brought it back.
    await removeSession();
    if (session) {
      await desktopAuthStorage.setItem(LAST_ACCOUNT_KEY, JSON.stringify(hintOf(session.user)));
    }
  } finally {
    workspacesOf = null;
    connect();
    useSessionStore.setState(SIGNED_OUT);
  }
  const { error } = session ? await auth.admin.signOut(session.access_token, 'local') : {};
  if (error) console.warn('The hosted service was not told of the sign-out:', error);
}

const removeSession = () => desktopAuthStorage.removeItem(sessionStorageKey(hostedService()));

/** From two minutes before its end the client renews a session. */
const isFresh = ({ expires_at: endsAt = 0 }: Session): boolean =>
  endsAt * 1000 - Date.now() > 120_000;

/** Null when signed out. */
export async function getAccessToken(): Promise<string | null> {
  const { session, hasExpired } = useSessionStore.getState();
  // A page that is closing can still send what it needn't wait for.
  if (session && !hasExpired && isFresh(session)) return session.access_token;
  // The co-founder on this machine takes an old token; asking for a new one would wait in vain.
  if (session && !useReachability.getState().isReachable) return session.access_token;
  const { data } = await supabase.auth.getSession();
  return data.session?.access_token ?? null;
}

type SessionAccess = {
  session: Session | null;
  user: User | null;
  /** The owner of the workspace in use, whose rows the screens read and write. */
  userId: string | null;
  ownerEmail: string | null;
  /** The person who signed in. */
  sessionUserId: string | null;
  accessToken: string | null;
  isLoading: boolean;
};

export function useSession(): SessionAccess {
  const { session, isLoading } = useSessionStore();
  const user = session?.user ?? null;
  const owner = resolveOwner(useWorkspaceStore(), user?.id ?? null, user?.email ?? null);
  return {
    session,
    user,
    userId: owner.ownerUserId,
    ownerEmail: owner.ownerEmail,
    sessionUserId: user?.id ?? null,
    accessToken: session?.access_token ?? null,
    isLoading,
  };
}

/** The same owner for code outside the screens. */
export function getOwnerIdentity(): Owner {
  const user = useSessionStore.getState().session?.user;
  return resolveOwner(useWorkspaceStore.getState(), user?.id ?? null, user?.email ?? null);
}

/** Called before any screen learns of the new owner. */
export function onOwnerChange(listener: () => void): void {
  let known = getOwnerIdentity().ownerUserId;
  const compare = () => {
    const { ownerUserId } = getOwnerIdentity();
    if (ownerUserId === known) return;
    known = ownerUserId;
    listener();
  };
  useSessionStore.subscribe(compare);
  useWorkspaceStore.subscribe(compare);
}
