/**
 * That an app's set-up has been asked for. It runs for minutes, and until it has brought something only
 * this tells the window that nobody need offer it again.
 */

import { useEffect, useState } from 'react';
import { asText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';

type BootstrapQueued = { taskRunId: string; queuedAt: number };

/** A set-up with its first scan takes about five minutes. */
const BOOTSTRAP_PENDING_MAX_MS = 20 * 60_000;

const storageKey = (app: string, country: string) =>
  `orvanta:ai-visibility-setup:${app}:${country}`;

/** Null for an entry that is damaged or too old. */
export function readBootstrapQueued(app: string, country: string): BootstrapQueued | null {
  const key = storageKey(app, country);
  const entry = parseRecord(storedText(key));
  const [taskRunId, queuedAt] = [asText(entry?.taskRunId), Number(entry?.queuedAt)];
  if (!taskRunId || !queuedAt) return null;
  if (Date.now() - queuedAt <= BOOTSTRAP_PENDING_MAX_MS) return { taskRunId, queuedAt };
  sessionStorage.removeItem(key);
  return null;
}

function storedText(key: string): string {
  try {
    return sessionStorage.getItem(key) ?? '';
  } catch {
    // A page without storage forgets what was queued.
    return '';
  }
}

const listeners = new Set<() => void>();
const tell = () => {
  for (const listen of listeners) listen();
};

export function markBootstrapQueued(app: string, country: string, taskRunId: string): void {
  const entry: BootstrapQueued = { taskRunId, queuedAt: Date.now() };
  sessionStorage.setItem(storageKey(app, country), JSON.stringify(entry));
  tell();
}

function clearBootstrapQueued(app: string, country: string): void {
  if (!storedText(storageKey(app, country))) return;
  sessionStorage.removeItem(storageKey(app, country));
  tell();
}

/** `isDone` once the set-up has brought something, or has failed; it hears which one was asked for. */
export function useAiVisibilityBootstrapPending(
  app: string,
  country: string,
  isDone: (taskRunId: string) => boolean,
): boolean {
  const [, read] = useState(0);
  useEffect(() => {
    const listen = () => read((times) => times + 1);
    listeners.add(listen);
    return () => void listeners.delete(listen);
  }, []);
  const queued = readBootstrapQueued(app, country);
  const isOver = queued !== null && isDone(queued.taskRunId);
  useEffect(() => {
    if (isOver) clearBootstrapQueued(app, country);
  }, [app, country, isOver]);
  return queued !== null && !isOver;
}
