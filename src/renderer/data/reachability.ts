/** Whether the hosted service answers, as the page's own requests to it tell. */

import { create } from 'zustand';
import { hostedService } from './bridge.ts';

const PROBE_MS = 10_000;

/** A network may swallow requests without a word. */
const PATIENCE_MS = { probe: 5000, read: 15_000 };

export const useReachability = create<{ isReachable: boolean }>()(() => ({ isReachable: true }));

const { getState, setState } = useReachability;

let probing: Promise<void> | null = null;
let next: ReturnType<typeof setTimeout> | undefined;

/** Asks at once, and goes on asking while there is no answer. */
export function probeHostedService(): Promise<void> {
  probing ??= answers().then((isReachable) => {
    probing = null;
    if (isReachable !== getState().isReachable) setState({ isReachable });
    // Each failed request asks too.
    clearTimeout(next);
    if (!isReachable) next = setTimeout(probeHostedService, PROBE_MS);
  });
  return probing;
}

/** Any answer counts, also one that this page may not read. */
async function answers(): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(PATIENCE_MS.probe);
    await fetch(hostedService().databaseUrl, { mode: 'no-cors', cache: 'no-store', signal });
    return true;
  } catch {
    return false;
  }
}

export async function watchedFetch(input: RequestInfo | URL, init?: RequestInit) {
  try {
    return await fetch(input, isRead(init) ? { ...init, signal: readLimit(init?.signal) } : init);
  } catch (error) {
    if (!init?.signal?.aborted) void probeHostedService();
    throw error;
  }
}

/** Whatever else is asked for may have been done, so it waits for its answer. */
const isRead = (init?: RequestInit) => ['GET', 'HEAD'].includes(init?.method ?? 'GET');

function readLimit(signal?: AbortSignal | null): AbortSignal {
  const limit = AbortSignal.timeout(PATIENCE_MS.read);
  return signal ? AbortSignal.any([signal, limit]) : limit;
}
