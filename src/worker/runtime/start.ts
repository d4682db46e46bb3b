/**
 * Turns the services that the hosted co-founder consists of into an installation for one owner: over a
 * database of its own, behind a loopback port, and with a token that is new at every start.
 */

import { randomBytes } from 'node:crypto';
import type { AddressInfo } from 'node:net';
import { createAdaptorServer, type ServerType } from '@hono/node-server';
import { queueDueTracks } from '#cofounder/agents/competitor-tracking/due-tracks.ts';
import { endInterruptedMissions } from '#cofounder/agents/missions.ts';
import { resumeScans } from '#cofounder/ai-visibility/scan-task.ts';
import { endInterruptedRuns } from '#cofounder/automation/interrupted-runs.ts';
import { queueMissedDrafts } from '#cofounder/knowledge/company-context-queue.ts';
import { startTelegramPolling } from '#cofounder/telegram/telegram-polling.ts';
import type {
  CofounderSchedulerStatus,
  CofounderSeed,
  CofounderStorage,
  ConnectorSyncRequest,
  ConnectorSyncResponse,
} from '#common/cofounder-messages.ts';
import { normalizeEmail } from '#common/email.ts';
import { queueMissedAudits } from '#integrations/growth/onboarding-audit/audit-queue.ts';
import { createLogger } from '#node/logger.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { LOCAL_TOKEN_HEADER, setLocalIdentity } from '#server/auth/local.ts';
import type { AccountDatabase } from '#server/database/account-database.ts';
import { createLocalSupabaseClient, setSupabaseClient } from '#server/database/client.ts';
import { LOCAL_CLOUD_ONLY_RPCS, LOCAL_CLOUD_ONLY_TABLES } from '#server/database/cloud-only.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { openLocalDatabase } from '#server/database/local-database.ts';
import type { LocalMigration, MigrationReport } from '#server/database/migrations.ts';
import { setCofounderJobRunner, setPreRunDataRefresher } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { runningWorkDone } from '#server/running-work.ts';
import { endInterruptedActions } from '#server/stale-action-errors.ts';
import { type OrvantaApiTransport, setOrvantaApiTransport } from '#server/web-api.ts';
import { setWebSupabaseClient } from '#server/web-database.ts';
import type { ConnectorImportResult } from '../connector-import.ts';
import { createConnectorRefresher } from '../connector-refresher.ts';
import { createFiguresImport } from '../figures-import.ts';
import { createLocalJobRunner, type LocalJob, type LocalJobRunner } from '../job-runner.ts';
import { startMemoryIndex } from '../memory-index.ts';
import { seedLocalOwner } from '../owner-seed.ts';
import { createLocalScheduler } from '../scheduler.ts';
import { createSyncRecords } from '../sync-records.ts';
import { createApp } from './app.ts';

const log = createLogger('cofounder:start');

/** For an action that was approved a moment before the application is quit. */
const FINISHING_MS = 3000;

export type LocalCofounderOptions = {
  storage: CofounderStorage;
  migrations: readonly LocalMigration[];
  user: { id: string; email: string };
  /** Holds what pages and co-founder share. */
  account: AccountDatabase;
  /** How the owner's calls reach the product's web API. */
  orvanta: OrvantaApiTransport;
  onJob: (job: LocalJob) => void;
  onScheduler: (status: CofounderSchedulerStatus) => void;
  /** The files that local syncs fill. */
  connectorDbPaths: readonly string[];
  syncConnectors: (request: ConnectorSyncRequest) => Promise<ConnectorSyncResponse>;
};

export type LocalCofounderHandle = {
  /** Ends in `/v1`. */
  url: string;
  port: number;
  token: string;
  tokenHeader: string;
  db: LocalDb;
  jobs: LocalJobRunner;
  migrations: MigrationReport;
  seedOwner: (seed: CofounderSeed) => Promise<{ apps: number }>;
  importConnector: () => Promise<ConnectorImportResult>;
  close: () => Promise<void>;
};

export async function startLocalCofounder(
  options: LocalCofounderOptions,
): Promise<LocalCofounderHandle> {
  const start = performance.now();
  const { storage, user, connectorDbPaths, syncConnectors } = options;
  const { db, migrations } = await openLocalDatabase(storage, options.migrations);
  await takeOwnTimeZone(db);

  const cloudOnly = { tables: LOCAL_CLOUD_ONLY_TABLES, rpcs: LOCAL_CLOUD_ONLY_RPCS };
  const client = createLocalSupabaseClient({ db, cloudOnly }, options.account);
  const token = randomBytes(32).toString('hex');
  const jobs = createLocalJobRunner(options.onJob);
  const owner = { userId: user.id, email: user.email };
  const figures = createFiguresImport(db, connectorDbPaths, owner);
  setSupabaseClient(client);
  setWebSupabaseClient(client);
  setLocalIdentity({ user, token });
  setOrvantaApiTransport({ ...options.orvanta, isLocal: options.account.isLocal });
  setCofounderJobRunner(jobs);
  setPreRunDataRefresher(
    createConnectorRefresher({
      syncConnectors,
      importConnector: figures.whole,
      recordSyncs: createSyncRecords(user.email),
      countApps: async () => (await getTrackedAppsForUser(user.email, { liveOnly: true })).length,
    }),
  );

  const stopTelegram = startTelegramPolling(normalizeEmail(user.email));
  await optional('the end of interrupted runs', undefined, endInterruptedRuns(user.email));
  const missions = endInterruptedMissions(normalizeEmail(user.email));
  await optional('the end of interrupted missions', undefined, missions);
  const actions = endInterruptedActions(normalizeEmail(user.email));
  await optional('the end of interrupted actions', undefined, actions);
  void optional('the rest of interrupted scans', undefined, resumeScans(user.email));
  const scheduler = createLocalScheduler({
    ownerEmail: user.email,
    jobs,
    onStatus: options.onScheduler,
  });
  const { fetch } = createApp(() =>
    optional('the time of the next briefing', undefined, scheduler.tellNextBrief()),
  );
  const server = createAdaptorServer({ fetch });
  const stopMemoryIndex = startMemoryIndex(db);
  const close = async () => {
    scheduler.stop();
    jobs.close();
    await stopTelegram();
    await stopMemoryIndex();
    await stopListening(server);
    await figures.stop();
    await runningWorkDone(FINISHING_MS);
    setCofounderJobRunner(null);
    setPreRunDataRefresher(null);
    setOrvantaApiTransport(null);
    setLocalIdentity(null);
    setWebSupabaseClient(null);
    setSupabaseClient(null);
    await db.close();
  };
  let isSeeded = false;
  let port: number;
  try {
    port = await listen(server);
  } catch (error) {
    await close();
    throw error;
  }
  scheduler.start();
  log.info('local co-founder ready', {
    port,
    storage: storage.kind,
    migrationsApplied: migrations.applied.length,
    migrationsFailed: migrations.failed.length,
    ms: Math.round(performance.now() - start),
  });
  return {
    url: `http://127.0.0.1:${port}/v1`,
    port,
    token,
    tokenHeader: LOCAL_TOKEN_HEADER,
    db,
    jobs,
    migrations,
    seedOwner: async (seed) => {
      const seeded = await seedLocalOwner(db, user, seed);
      // What the first seed brings was added before this start; later ones queue their own.
      if (!isSeeded) {
        await optional('missed audits', undefined, queueMissedAudits(user.email));
        await optional('looks at competitors', undefined, queueDueTracks(user.email));
        await optional('missed drafts', undefined, queueMissedDrafts(normalizeEmail(user.email)));
      }
      isSeeded = true;
      return seeded;
    },
    importConnector: figures.newest,
    close,
  };
}

/** Settings that the owner never opened name no time zone, and a brief at 8 is meant at home. */
async function takeOwnTimeZone(db: LocalDb): Promise<void> {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const { rows } = await db.query(
    `select from pg_attrdef join pg_attribute on (attrelid, attnum) = (adrelid, adnum)
     where adrelid = to_regclass('public.cofounder_preferences') and attname = 'timezone'
       and pg_get_expr(adbin, adrelid) = quote_literal($1) || '::text'`,
    [timeZone],
  );
  if (rows.length > 0) return;
  await db.exec(
    `alter table if exists cofounder_preferences alter column timezone set default '${timeZone}'`,
  );
}

function listen(server: ServerType): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
  });
}

/** Open connections would keep it from closing, also those that nobody uses any more. */
async function stopListening(server: ServerType): Promise<void> {
  if (!server.listening) return;
  const closed = new Promise((resolve) => server.close(resolve));
  if ('closeAllConnections' in server) server.closeAllConnections();
  await closed;
}
