/** Whether the hosted service answers, as the page's own requests to it tell. */

import { create } from 'zustand';
import { hostedService } from './bridge.ts';

const PROBE_MS = 10_000;

export const useReachability = create<{ isReachable: boolean }>()(() => ({ isReachable: true }));

const { getState, setState } = useReachability;

let probing: Promise<void> | null = null;

/** Asks at once, and goes on asking while there is no answer. */
export function probeHostedService(): Promise<void> {
  probing ??= answers().then((isReachable) => {
    probing = null;
    if (isReachable !== getState().isReachable) setState({ isReachable });
    if (!isReachable) setTimeout(probeHostedService, PROBE_MS);
  });
  return probing;
}

/** Any answer counts, also one that this page may not read. */
async function answers(): Promise<boolean> {
  try {
    await fetch(hostedService().databaseUrl, { mode: 'no-cors', cache: 'no-store' });
    return true;
  } catch {
    return false;
  }
}

export async function watchedFetch(input: RequestInfo | URL, init?: RequestInit) {
  try {
    return await fetch(input, init);
  } catch (error) {
    if (!init?.signal?.aborted) void probeHostedService();
    throw error;
  }
}
