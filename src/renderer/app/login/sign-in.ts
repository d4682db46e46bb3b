/** Signing in through the system's browser, step by step. */

import type { SupabaseClient } from '@supabase/supabase-js';
import type { AccountHint } from '#renderer/data/session.ts';

export type SignInProvider = 'google' | 'github' | 'apple';

export type SignInSteps = {
  auth: Pick<SupabaseClient['auth'], 'signInWithOAuth' | 'exchangeCodeForSession'>;
  callbackUrl: string;
  /** Who was signed in last, for a page that asks who the user is. */
  lastAccount?: AccountHint | null;
  /** Opens the address in the browser and waits for its way back. */
  login: (address: string) => Promise<{ code?: string; error?: string }>;
};

type SignInResult =
  | { outcome: 'signed-in' }
  /** Another sign-in took over. */
  | { outcome: 'cancelled' }
  | { outcome: 'failed'; message: string };

const failed = (message: string): SignInResult => ({ outcome: 'failed', message });

const NOT_NOW = "Couldn't sign you in: there was no answer. Try again in a moment.";

/** Without an answer, and from a service in trouble, the words come from the browser or a program. */
const isRefusal = ({ status = 400 }: { status?: number | undefined }): boolean =>
  status >= 400 && status < 500;

export async function signIn(
  provider: SignInProvider,
  { auth, callbackUrl, lastAccount, login }: SignInSteps,
): Promise<SignInResult> {
  try {
    const started = await auth.signInWithOAuth({
      provider,
      options: {
        redirectTo: callbackUrl,
        skipBrowserRedirect: true,
        ...(lastAccount && { queryParams: lastAccount }),
      },
    });
    if (started.error || !started.data.url) {
      return failed(started.error?.message || 'Could not start sign-in');
    }
    const { code, error } = await login(started.data.url);
    if (error === 'cancelled') return { outcome: 'cancelled' };
    if (error || !code) return failed(error || 'Sign-in was cancelled');
    const exchanged = await auth.exchangeCodeForSession(code);
    if (!exchanged.error) return { outcome: 'signed-in' };
    return failed(isRefusal(exchanged.error) ? exchanged.error.message : NOT_NOW);
  } catch (error) {
    const message = error instanceof Error && error.message;
    return failed(message || "Couldn't sign you in. Try again.");
  }
}
