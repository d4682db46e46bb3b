/** Does what the main process asks of the co-founder's worker. */

import type {
  CofounderCall,
  CofounderStart,
  ConnectorSyncRequest,
  ConnectorSyncResponse,
  FromCofounderWorker,
  ToCofounderWorker,
} from '#common/cofounder-messages.ts';
import { errorMessage } from '#common/error-message.ts';
import { giveIdleMemoryBack } from '#node/idle-memory.ts';
import { createLogger } from '#node/logger.ts';
import { askMainProcess, listenToParent, sendToParent } from '#node/parent-process.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';
import { DatabaseUnusable } from '#server/database/unusable.ts';
import { analyticsOfMainProcess, setOwnerAnalytics } from '#server/owner-analytics.ts';
import { seoOfMainProcess, setOwnerSeo } from '#server/owner-seo.ts';
import { setOwnerStudio, studioOfMainProcess } from '#server/owner-studio.ts';
import { accountsOfMainProcess, setStoreAccountSource } from '#server/store-accounts.ts';
import { type LocalCofounderHandle, startLocalCofounder } from './runtime/start.ts';

const log = createLogger('cofounder:worker');

const send = (message: FromCofounderWorker) => sendToParent(message);

const syncs = new Map<string, PromiseWithResolvers<ConnectorSyncResponse>>();
let orvantaApiKey: string | null = null;
let starting: Promise<LocalCofounderHandle | null> = Promise.resolve(null);
/** One that is still starting has nothing to finish. */
let isRunning = false;

export function serveMainProcess(): void {
  listenToParent<ToCofounderWorker>(dispatch, () => isRunning && stop());
  // The system ends processes this way when the machine shuts down.
  process.on('SIGTERM', stop);
  // Work that nobody waits for must not take the questions of others with it.
  process.on('unhandledRejection', (error) => log.error('work in the background failed', error));
  setStoreAccountSource(accountsOfMainProcess);
  setOwnerAnalytics(analyticsOfMainProcess);
  setOwnerSeo(seoOfMainProcess);
  setOwnerStudio(studioOfMainProcess);
  send({ type: 'ready-for-start' });
  giveIdleMemoryBack();
}

function dispatch(message: ToCofounderWorker): void {
  switch (message.type) {
    case 'start':
      starting = handleStart(message);
      break;
    case 'api-key':
      orvantaApiKey = message.orvantaApiKey;
      break;
    case 'seed':
    case 'import':
      answer(message);
      break;
    case 'sync-connectors-result': {
      const sync = syncs.get(message.requestId);
      syncs.delete(message.requestId);
      if (message.ok) sync?.resolve(message.response);
      else sync?.reject(new Error(message.message || 'Connector sync failed'));
      break;
    }
    case 'stop':
      stop();
  }
}

async function handleStart(start: CofounderStart): Promise<LocalCofounderHandle | null> {
  orvantaApiKey = start.orvantaApiKey;
  // Set here, it doesn't stand in the environment that the system shows to others.
  process.env.COFOUNDER_CREDENTIALS_SECRET = start.credentialsSecret;
  const { user } = start;
  const accessToken = () => askMainProcess('accessToken', { ownerEmail: user.email });
  try {
    const handle = await startLocalCofounder({
      storage: start.storage,
      migrations: loadLocalSchema(start.schemaDir),
      user,
      account: { ...start.accountDatabase, accessToken },
      orvanta: {
        baseUrl: start.orvantaBaseUrl,
        headers: async (): Promise<Record<string, string>> =>
          orvantaApiKey
            ? { 'X-API-Key': orvantaApiKey }
            : { Authorization: `Bearer ${await accessToken()}` },
      },
      onJob: ({ id, taskId, status, error }) =>
        send({ type: 'job', job: { id, taskId, status, ...(error && { error }) } }),
      onScheduler: (status) => send({ type: 'scheduler', status }),
      connectorDbPaths: start.connectorDbPaths,
      syncConnectors: askForSync,
    });
    const { url, token, tokenHeader, migrations } = handle;
    const { applied, failed } = migrations;
    const counts = { applied: applied.length, failed: failed.length };
    isRunning = true;
    send({ type: 'started', url, token, tokenHeader, migrations: counts });
    return handle;
  } catch (error) {
    const isDamaged = error instanceof DatabaseUnusable && error.isDamaged;
    send({ type: 'start-failed', message: errorMessage(error), isDamaged });
    return null;
  }
}

function askForSync(request: ConnectorSyncRequest): Promise<ConnectorSyncResponse> {
  const requestId = crypto.randomUUID();
  const sync = Promise.withResolvers<ConnectorSyncResponse>();
  syncs.set(requestId, sync);
  send({ type: 'sync-connectors', requestId, request });
  return sync.promise;
}

async function answer(message: CofounderCall): Promise<void> {
  const { requestId } = message;
  try {
    const cofounder = await starting;
    if (!cofounder) throw new Error('Local co-founder is not running');
    const result =
      message.type === 'seed'
        ? await cofounder.seedOwner(message.seed)
        : await cofounder.importConnector();
    send({ type: 'done', requestId, ok: true, result });
  } catch (error) {
    send({ type: 'done', requestId, ok: false, message: errorMessage(error) });
  }
}

async function stop(): Promise<never> {
  try {
    await (await starting)?.close();
  } catch (error) {
    log.error('the co-founder did not close', error);
  }
  process.exit(0);
}
