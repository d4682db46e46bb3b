/** Reads a website in a process of its own: a page may be made to take all of a processor and its memory. */

import path from 'node:path';
import { MINUTE_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { startChild } from '#shell/child-process.ts';

export type AuditRequest = { startUrl: string; maxPages: number };

/** As its row holds it. The texts come ready: turning them into text would hold up the window. */
type FoundColumns = Record<string, string | number>;

export type FromAudit =
  { isReady: true } | { pagesCrawled: number } | { found: FoundColumns } | { failure: string };

const PROGRAM = path.join(import.meta.dirname, 'program.ts');

/** A thousand honest pages take a third of it. */
const MEMORY_LIMIT = '--max-old-space-size=512';

const BROKEN_OFF =
  'The audit broke off. The website may have pages that are too large: try it with fewer pages.';

/** A slow site of honest pages takes a third of it. */
const timeLimitMs = ({ maxPages }: AuditRequest) => 10 * MINUTE_MS + maxPages * 3000;

const TOO_SLOW = 'The audit took too long and was ended. Try it with fewer pages.';

const log = createLogger('seo-audit');

/** Raises with the reason where nothing was found out. The signal ends it. */
export async function auditInWorker(
  request: AuditRequest,
  onProgress: (pages: number) => void,
  signal: AbortSignal,
): Promise<FoundColumns> {
  const worker = startChild<AuditRequest, FromAudit>({
    program: PROGRAM,
    folder: process.cwd(),
    environment: {
      ...process.env,
      NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} ${MEMORY_LIMIT}`,
    },
    log,
  });
  const answer = Promise.withResolvers<FoundColumns>();
  worker.onMessage((message) => {
    if ('isReady' in message) worker.send(request);
    else if ('pagesCrawled' in message) onProgress(message.pagesCrawled);
    else if ('found' in message) answer.resolve(message.found);
    else answer.reject(new Error(message.failure));
  });
  void worker.ended.then(() => answer.reject(new Error(BROKEN_OFF)));
  signal.addEventListener('abort', () => answer.reject(signal.reason));
  const limit = setTimeout(() => answer.reject(new Error(TOO_SLOW)), timeLimitMs(request));
  try {
    return await answer.promise;
  } finally {
    clearTimeout(limit);
    // Not waited for: one that is reading a page listens only afterwards.
    void worker.stop();
  }
}
