/** Starts the application's services in their order, and says how to end them. */

import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { onNotice } from '#node/notices.ts';
import { PAGE_HOST } from '#shell/access.ts';
import type { ReadyApplication } from '#shell/page-server.ts';
import type { QuitStep } from '#shell/quit.ts';
import { createAuthStorage } from '../auth-storage.ts';
import { sendLaunchHeartbeat } from '../auto-update.ts';
import { applicationRequests } from '../bridge/application-requests.ts';
import { connectionRequests } from '../bridge/connection-requests.ts';
import { connectorRequests } from '../bridge/connector-requests.ts';
import { hostedServiceRequests } from '../bridge/hosted-service-requests.ts';
import { localDataRequests } from '../bridge/local-data-requests.ts';
import { pageSettings, pushesOf, registerRequests } from '../bridge/register.ts';
import { syncRequests } from '../bridge/sync-requests.ts';
import { setDamagedStoreFilesAside } from '../connector/damaged-store.ts';
import { closeConnectorStore, migrateLegacyConnectorDb } from '../connector/store.ts';
import { createLocalConnectorServer } from '../connector-lifecycle.ts';
import { createHostedApi } from '../hosted-api.ts';
import { configuredHostedService, signInCallbackUrl } from '../hosted-service.ts';
import { openLocalDatabase } from '../local-database.ts';
import { startLocalService } from '../local-service.ts';
import { createLocalSyncs } from '../local-syncs.ts';
import { repairConnectorCredentials } from '../secrets/connector-credentials.ts';
import { executeLocalSync } from '../sync-execution.ts';
import type { Shell } from './application.ts';

const log = createLogger('app');

export type RunningServices = {
  application: ReadyApplication;
  /** In the order in which they run. */
  quitSteps: QuitStep[];
};

export async function startServices({ bridge, desktop, pages }: Shell): Promise<RunningServices> {
  const configured = configuredHostedService(process.env);
  // Comes up while the databases open.
  const localService = configured
    ? null
    : startLocalService({
        origins: [`http://${PAGE_HOST}`, `http://${PAGE_HOST}:${pages.port}`],
        callbackUrl: signInCallbackUrl(process.env),
      });
  const database = openLocalDatabase();
  setDamagedStoreFilesAside();
  migrateLegacyConnectorDb();

  const connector = createLocalConnectorServer();
  // Not waited for: whatever holds its port may be slow to answer.
  connector.start();
  const overview = () => database.getOverview(connector.getStatus());
  const syncs = createLocalSyncs({
    database,
    connectorStatus: connector.getStatus,
    execute: executeLocalSync,
    onStarted: pushesOf(bridge, 'onSyncStarted'),
    onFinished: pushesOf(bridge, 'onSyncFinished'),
    onRecordChanged: () => undefined,
  });
  syncs.recoverInterrupted();

  const authStorage = createAuthStorage();
  const local = await localService;
  const hostedService = configured ?? local?.hostedService;
  if (!hostedService) throw new Error('There is no service to sign in to.');
  const hostedApi = createHostedApi({ hostedService, authStorage });
  registerRequests(bridge, {
    ...syncRequests({
      database,
      syncs,
      desktop,
      connector,
      mirrorRouting: configured && hostedApi.syncRoutingPreferenceToCloud,
    }),
    ...connectionRequests({ database, overview }),
    ...connectorRequests({ connector, desktop }),
    ...localDataRequests,
    ...applicationRequests({ database, desktop }),
    ...hostedServiceRequests({ hostedService, hostedApi, authStorage, desktop }),
  });

  const pushNotice = pushesOf(bridge, 'onNotice');
  onNotice(() => pushNotice(null));
  // Not waited for: the keychain may ask the user to unlock it.
  repairConnectorCredentials().catch((error) =>
    log.warn(`the saved accounts could not be checked: ${errorMessage(error)}`),
  );
  if (configured) sendLaunchHeartbeat(configured);

  return {
    application: {
      settings: pageSettings(hostedService),
      services: [hostedService.databaseUrl, hostedService.webApi],
    },
    quitSteps: [
      { name: 'ending syncs', run: syncs.stop },
      { name: 'closing the connector', run: connector.stop },
      { name: 'ending the local service', run: async () => local?.stop() },
      { name: 'closing the store', run: closeConnectorStore },
      { name: 'closing the database', run: database.close },
    ],
  };
}
