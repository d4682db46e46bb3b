/** Starts the application's services in their order, and says how to end them. */

import { setTimeout as wait } from 'node:timers/promises';
import { errorMessage } from '#common/error-message.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { createAuthStorage } from '#main/account/auth-storage.ts';
import { createCloud } from '#main/account/cloud.ts';
import { createHostedApi, identityFromToken } from '#main/account/hosted-api.ts';
import { configuredHostedService, signInCallbackUrl } from '#main/account/hosted-service.ts';
import { startLocalServiceProcess } from '#main/account/local-service.ts';
import { createTokenSource, signedInEmail } from '#main/account/saved-session.ts';
import { createAnalyticsReads } from '#main/analytics/analytics-reads.ts';
import { createAnalyticsSource } from '#main/analytics/analytics-source.ts';
import { serverAnswers } from '#main/analytics/server-answers.ts';
import { registerTerminalIpc } from '#main/bridge/terminals.ts';
import { createKeysInCloud } from '#main/cofounder-worker/keys-in-cloud.ts';
import { createStoreAccounts } from '#main/cofounder-worker/store-accounts.ts';
import { relistConnections } from '#main/connections/lost-connections.ts';
import { createLocalConnectorServer } from '#main/connector/connector-lifecycle.ts';
import { closeConnectorStore, migrateLegacyConnectorDb } from '#main/databases/connector-store.ts';
import { openDesktopDatabase } from '#main/databases/desktop-database.ts';
import {
  noticeMissingStoreFiles,
  setDamagedStoreFilesAside,
  setUnreadableStoreFilesAside,
} from '#main/databases/store-check.ts';
import { endHeavyReads, readElsewhere, workElsewhere } from '#main/heavy-reads/pool.ts';
import { readFollowedKeywords } from '#main/lookups/followed-keywords.ts';
import { createLocalSyncs } from '#main/syncs/local-syncs.ts';
import { runSyncInWorker } from '#main/syncs/worker/run-in-worker.ts';
import { createStudioAnswers } from '#main/ugc/cofounder-answers.ts';
import { startStudio } from '#main/ugc/start.ts';
import { connectorFolder, userDataFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice, onNotice } from '#node/notices.ts';
import { assertOwnFiles } from '#node/own-files.ts';
import { sendLaunchHeartbeat } from '#shell/auto-update.ts';
import { PAGE_HOST } from '#shell/browser-launch.ts';
import { isKeychainClosed } from '#shell/keychain.ts';
import type { ReadyApplication } from '#shell/page-server.ts';
import type { QuitStep } from '#shell/quit.ts';
import { applicationRequests } from '../bridge/application-requests.ts';
import { cofounderRequests } from '../bridge/cofounder-requests.ts';
import { connectionRequests } from '../bridge/connection-requests.ts';
import { connectorRequests } from '../bridge/connector-requests.ts';
import { hostedServiceRequests } from '../bridge/hosted-service-requests.ts';
import { localChatRequests } from '../bridge/local-chat-requests.ts';
import { localDataRequests } from '../bridge/local-data-requests.ts';
import { pageSettings, pushesOf, registerRequests } from '../bridge/register.ts';
import { reviewRequests } from '../bridge/review-requests.ts';
import { storeLookupRequests } from '../bridge/store-lookup-requests.ts';
import { routingModeOf, syncRequests } from '../bridge/sync-requests.ts';
import { createCofounderLocalManager } from '../cofounder-worker/manager.ts';
import { repairConnectorCredentials } from '../secrets/connector-credentials.ts';
import { createSeoAnswers } from '../seo/answers.ts';
import { startSeoSchedule } from '../seo/schedule.ts';
import type { Shell } from './application.ts';
import { findMediaFile } from './media-files.ts';
import { createMenuBarTray, type MenuBarTray } from './tray.ts';

const log = createLogger('app');

const CHECK_AFTER_MS = 3000;

export type RunningServices = {
  application: ReadyApplication;
  /** Whether the application can be brought back without a window. */
  isInTray: () => Promise<boolean>;
  /** In the order in which they run. */
  quitSteps: QuitStep[];
};

export async function startServices(shell: Shell): Promise<RunningServices> {
  const { bridge, desktop, pages, mainWindow, pageLoaded, windowDrawn, quit, userEnvironment } =
    shell;
  for (const folder of [userDataFolder(), connectorFolder()]) assertOwnFiles(folder);
  const configured = configuredHostedService(process.env);
  const isHere = (provider: string, capability: string): boolean =>
    routingModeOf({ database, isHosted: configured !== null }, provider, capability) === 'local';
  const answers: MainProcessQuestions = {
    storeAccounts: (of) => accounts.storeAccounts(of),
    storeConnections: (of) => accounts.storeConnections(of),
    accessToken: (of) => accessToken(of),
    coreApi: async (request) =>
      hostedApi.callAuthenticatedWebApi({
        ...request,
        apiBase: 'api',
        accessToken: await accessToken(),
      }),
    seo: async ({ ownerEmail, path }) => {
      // Fails for anybody but the signed-in owner.
      await accessToken({ ownerEmail });
      return seo.read({ ownerEmail, path });
    },
    hasAnalytics: (of) => analyticsReads.hasAnalytics(of),
    analytics: (of) => analyticsReads.analytics(of),
    ...createStudioAnswers({
      accessToken: (of) => accessToken(of),
      isHere: () => isHere('fal', 'ugc'),
    }),
  };
  const analytics = createAnalyticsSource();
  const analyticsReads = createAnalyticsReads({
    ...answers,
    isHosted: configured !== null,
    source: analytics,
  });
  const localService = configured
    ? null
    : startLocalServiceProcess(
        {
          origins: [`http://${PAGE_HOST}`, `http://${pages.access.host}`],
          callbackUrl: signInCallbackUrl(process.env),
          after: windowDrawn,
        },
        answers,
      );
  const database = openDesktopDatabase();
  const seo = createSeoAnswers(database, () => isHere('dataforseo', 'seo'), {
    read: (...asked) => readElsewhere('seoAnswer', asked),
    change: (...asked) => workElsewhere('seoChange', asked),
  });
  noticeMissingStoreFiles(database);
  setUnreadableStoreFilesAside();
  migrateLegacyConnectorDb();

  let menuBarTray: MenuBarTray | null = null;
  const updateTray = () => menuBarTray?.updateMenuBarTray();
  const connector = createLocalConnectorServer(
    (request) => workElsewhere('connectorAnswer', [request]),
    updateTray,
  );
  // Not waited for: whatever holds its port may be slow to answer.
  connector.start();
  const overview = () => database.getOverview(connector.getStatus());
  const pushFinished = pushesOf(bridge, 'onSyncFinished');
  const syncs = createLocalSyncs({
    database,
    overview,
    execute: async (request, signal, onProgress) => {
      if (request.provider !== 'dataforseo') {
        return runSyncInWorker(request, signal, onProgress, answers);
      }
      const { ownerEmail = identityFromToken(await accessToken()).email } = request;
      signal.throwIfAborted();
      const end = () => void workElsewhere('seoSyncEnd', []).catch(() => undefined);
      signal.addEventListener('abort', end);
      return workElsewhere('seoSync', [ownerEmail]);
    },
    onStarted: pushesOf(bridge, 'onSyncStarted'),
    onProgress: pushesOf(bridge, 'onSyncProgress'),
    onFinished: (event) => {
      pushFinished(event);
      if (event.run.status === 'success') cofounder.importAgain();
    },
    onRecordChanged: updateTray,
  });
  syncs.recoverInterrupted();
  // Reading gigabytes would hold up the first picture, and the figures that follow.
  pageLoaded
    .then(async () => {
      await wait(CHECK_AFTER_MS);
      const damaged = await readElsewhere('damagedStoreFiles', []);
      if (damaged.length === 0) return readElsewhere('renewedTables', []);
      await syncs.idle();
      // They would go on writing into the file that was set aside.
      await endHeavyReads();
      setDamagedStoreFilesAside(damaged);
    })
    .catch((error) => log.warn(`the store could not be checked: ${errorMessage(error)}`));

  pages.serveMedia(findMediaFile);

  const authStorage = createAuthStorage();
  const local = await localService;
  const hostedService = configured ?? local?.hostedService;
  if (!hostedService) throw new Error('There is no service to sign in to.');
  const owner = () => signedInEmail({ authStorage, hostedService });

  // Not waited for: the window comes first.
  const trayOpened = createMenuBarTray({
    database,
    // It looks every minute, and each time the user would be asked to unlock the keychain.
    owner: async () => (isKeychainClosed() ? null : owner()),
    connectorStatus: connector.getStatus,
    showMainWindow: mainWindow.show,
    quit: () => quit(),
  }).then((opened) => {
    menuBarTray = opened;
    return opened;
  });
  const accounts = createStoreAccounts({
    database,
    authStorage,
    hostedService,
    adAccounts: local?.adAccounts ?? null,
  });
  const accessToken = createTokenSource({ authStorage, hostedService });
  const cofounder = createCofounderLocalManager({
    hostedService,
    // Without a cloud only this machine has the figures to answer from.
    defaultMode: configured ? 'cloud' : 'local',
    onJob: pushesOf(bridge, 'onCofounderLocalJob'),
    syncConnectors: syncs.syncConnectorsForCofounder,
    answers,
  });
  const hostedApi = createHostedApi({
    hostedService,
    authStorage,
    ownAnswers: [cofounder, seo.pages, serverAnswers(analytics)],
  });
  const studio = startStudio({
    ...{ hostedService, hostedApi, desktop },
    emit: pushesOf(bridge, 'onUgcLocalEvent'),
    dialogs: mainWindow.dialogs,
    listLocalApps: database.listApps,
  });
  pages.acceptMedia(studio.takeUpload);
  registerRequests(bridge, {
    ...syncRequests({
      database,
      syncs,
      desktop,
      connector,
      overview,
      mirrorRouting: configured && hostedApi.syncRoutingPreferenceToCloud,
    }),
    ...connectionRequests({
      database,
      overview,
      keysInCloud:
        configured &&
        createKeysInCloud({ ...accounts, accessToken, cloud: createCloud(hostedApi) }),
    }),
    ...connectorRequests({ connector, desktop, hostedService }),
    ...cofounderRequests(cofounder),
    ...localDataRequests(database),
    ...storeLookupRequests(hostedApi),
    ...reviewRequests({ hostedService, hostedApi }),
    ugcLocalRequest: studio.answer,
    ...localChatRequests({
      database,
      connectorStatus: connector.getStatus,
      emit: pushesOf(bridge, 'onLocalChatStream'),
      readKeywords: (app) =>
        readFollowedKeywords({ hostedService, accessToken }, app?.rowId ?? null),
    }),
    ...applicationRequests(desktop, analytics, mainWindow.show),
    ...hostedServiceRequests({ hostedService, hostedApi, authStorage, desktop }),
  });

  const seoSchedule = startSeoSchedule(
    async () => {
      const isDue = isHere('dataforseo', 'seo') && database.hasConnectedCredential('dataforseo');
      return isDue ? owner() : null;
    },
    (ownerEmail) => workElsewhere('seoDueScans', [ownerEmail]),
  );

  const { disposeAllTerminals } = registerTerminalIpc(bridge, userEnvironment);

  if (process.env.ORVANTA_AFTER_CRASH) {
    addNotice('Orvanta Desktop stopped unexpectedly and was started again.');
  }
  const pushNotice = pushesOf(bridge, 'onNotice');
  onNotice(() => pushNotice(null));
  // Not waited for: the keychain may ask the user to unlock it.
  repairConnectorCredentials()
    .then(() => relistConnections(database))
    .catch((error) => log.warn(`the saved accounts could not be checked: ${errorMessage(error)}`));
  if (configured) sendLaunchHeartbeat(configured);

  return {
    application: {
      settings: pageSettings(hostedService),
      services: [hostedService.databaseUrl, hostedService.webApi, hostedService.coreApi],
    },
    isInTray: async () => (await (await trayOpened)?.isVisible()) ?? false,
    quitSteps: [
      {
        name: 'closing the tray',
        run: async () => {
          const opened = await trayOpened;
          menuBarTray = null;
          await opened?.destroy();
        },
      },
      { name: 'ending the terminals', run: async () => disposeAllTerminals() },
      { name: 'ending scans', run: async () => seoSchedule.stop() },
      { name: 'ending syncs', run: syncs.stop },
      { name: 'ending the co-founder', run: cofounder.quit },
      { name: 'closing the connector', run: connector.stop },
      { name: 'ending the local service', run: async () => local?.stop() },
      studio.quitStep,
      // After all others that have the store open: its logs are emptied by the last.
      { name: 'ending reads', run: endHeavyReads },
      { name: 'closing the store', run: closeConnectorStore },
      { name: 'closing the database', run: database.close },
    ],
  };
}
