/** Starts the application's services in their order, and says how to end them. */

import type { ConnectorStatus } from '#bridge/connector.ts';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { onNotice } from '#node/notices.ts';
import type { ReadyApplication } from '#shell/page-server.ts';
import type { QuitStep } from '#shell/quit.ts';
import { createAuthStorage } from '../auth-storage.ts';
import { sendLaunchHeartbeat } from '../auto-update.ts';
import { applicationRequests } from '../bridge/application-requests.ts';
import { connectionRequests } from '../bridge/connection-requests.ts';
import { hostedServiceRequests } from '../bridge/hosted-service-requests.ts';
import { pageSettings, pushesOf, registerRequests } from '../bridge/register.ts';
import { syncRequests } from '../bridge/sync-requests.ts';
import { setDamagedStoreFilesAside } from '../connector/damaged-store.ts';
import {
  ALLOWED_ORIGINS,
  closeConnectorStore,
  migrateLegacyConnectorDb,
} from '../connector/store.ts';
import { createHostedApi } from '../hosted-api.ts';
import { configuredHostedService } from '../hosted-service.ts';
import { openLocalDatabase } from '../local-database.ts';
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

export async function startServices({ bridge, desktop }: Shell): Promise<RunningServices> {
  const hostedService = configuredHostedService(process.env);
  const database = openLocalDatabase();
  setDamagedStoreFilesAside();
  migrateLegacyConnectorDb();

  const connectorStatus = () => NO_CONNECTOR;
  const overview = () => database.getOverview(connectorStatus());
  const syncs = createLocalSyncs({
    database,
    connectorStatus,
    execute: executeLocalSync,
    onStarted: pushesOf(bridge, 'onSyncStarted'),
    onFinished: pushesOf(bridge, 'onSyncFinished'),
    onRecordChanged: () => undefined,
  });
  syncs.recoverInterrupted();

  const authStorage = createAuthStorage();
  const hostedApi = hostedService && createHostedApi({ hostedService, authStorage });
  registerRequests(bridge, {
    ...syncRequests({
      database,
      syncs,
      desktop,
      connectorStatus,
      mirrorRouting: hostedApi?.syncRoutingPreferenceToCloud ?? null,
    }),
    ...connectionRequests({ database, overview }),
    ...applicationRequests({ database, desktop }),
    ...(hostedApi && hostedServiceRequests({ hostedService, hostedApi, authStorage, desktop })),
  });

  const pushNotice = pushesOf(bridge, 'onNotice');
  onNotice(() => pushNotice(null));
  // Not waited for: the keychain may ask the user to unlock it.
  repairConnectorCredentials().catch((error) =>
    log.warn(`the saved accounts could not be checked: ${errorMessage(error)}`),
  );
  if (hostedService) sendLaunchHeartbeat(hostedService);

  return {
    application: {
      settings: pageSettings(hostedService),
      services: hostedService ? [hostedService.databaseUrl, hostedService.webApi] : [],
    },
    quitSteps: [
      { name: 'ending syncs', run: syncs.stop },
      { name: 'closing the store', run: closeConnectorStore },
      { name: 'closing the database', run: database.close },
    ],
  };
}

/** Until something serves the connector. */
const NO_CONNECTOR: ConnectorStatus = {
  state: 'stopped',
  port: null,
  url: null,
  pairingCode: '----',
  allowedOrigins: [...ALLOWED_ORIGINS],
  paired: false,
  credentialsBackend: 'none',
  version: null,
  error: null,
};
