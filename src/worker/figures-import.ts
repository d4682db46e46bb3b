/** Keeps the figures of local syncs coming: the newest first, the older ones while others go on. */

import { errorMessage } from '#common/error-message.ts';
import { forgetRevenueCatSummaries } from '#integrations/revenuecat/summary.ts';
import { createLogger } from '#node/logger.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { beginImport, type ConnectorImportResult } from './connector-import.ts';
import { sharedRuns } from './shared-runs.ts';
import type { ImportOwner } from './table-import.ts';

const log = createLogger('cofounder:import');

type FiguresImport = {
  /** Answers once the newest days are there. */
  newest: () => Promise<ConnectorImportResult>;
  /** Answers once all are. */
  whole: () => Promise<void>;
  stop: () => Promise<void>;
};

export function createFiguresImport(
  db: LocalDb,
  connectorDbPaths: readonly string[],
  owner: ImportOwner,
): FiguresImport {
  let older: Promise<void> = Promise.resolve();
  let cancellation = new AbortController();

  async function stop(): Promise<void> {
    cancellation.abort();
    await older.catch(() => undefined);
  }

  const newest = sharedRuns(async () => {
    // What it hasn't brought yet, the new import does.
    await stop();
    cancellation = new AbortController();
    const { finish, ...result } = await beginImport(db, connectorDbPaths, owner);
    forgetRevenueCatSummaries();
    older = finish(cancellation.signal).then(forgetRevenueCatSummaries);
    older.catch((error) => log.warn(`older figures did not arrive: ${errorMessage(error)}`));
    return result;
  });

  return {
    newest,
    whole: async () => {
      await newest();
      let awaited: Promise<void>;
      do {
        awaited = older;
        await awaited;
      } while (awaited !== older);
    },
    stop,
  };
}
