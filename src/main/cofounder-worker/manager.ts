/**
 * The co-founder on this machine: starts its worker when somebody needs it, hands pages' calls on to
 * it, and never lets two workers run at once, since both would write the same database.
 */

import { existsSync } from 'node:fs';
import path from 'node:path';
import type { CofounderRuntimeStatus, CofounderRuntimeUpdate } from '#bridge/cofounder.ts';
import type {
  ApiProxyResult,
  AuthenticatedRequest,
  HostedService,
} from '#bridge/hosted-service.ts';
import { aiVisibilityScanRoutes } from '#common/api/ai-visibility.ts';
import { askRoutes } from '#common/api/ask.ts';
import { isFor } from '#common/api/request.ts';
import { workflowStepRoutes } from '#common/api/workflow-steps.ts';
import type {
  CofounderJobNotice,
  CofounderSchedulerStatus,
  CofounderSeed,
  CofounderStorage,
  ConnectorSyncRequest,
  ConnectorSyncResponse,
} from '#common/cofounder-messages.ts';
import { errorMessage } from '#common/error-message.ts';
import { LLM_PLATFORM_KEY_VARIABLES } from '#common/llm-providers.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { HOUR_MS } from '#common/times.ts';
import { identityFromToken } from '#main/account/hosted-api.ts';
import { ALL_DB_DOMAINS, DB_PATHS } from '#main/databases/connector-store.ts';
import { forgetKept, rememberKept, wasKept } from '#main/databases/kept-databases.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { userDataFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import {
  deleteSecret,
  installationSecret,
  readSecret,
  saveSecret,
} from '../secrets/provider-secrets.ts';
import { forwardRequest } from './forward-request.ts';
import { loadCofounderSettings, saveCofounderSettings } from './settings.ts';
import { DamagedDatabase, startWorkerProcess, type WorkerProcess } from './worker-process.ts';

const log = createLogger('cofounder');

const SCHEMA_FOLDER = path.resolve(import.meta.dirname, '../../schema/local');

/** After a death the next start waits three times as long as the one before it, up to an hour. */
const FIRST_RESTART_MS = 2000;
const LAST_RESTART_MS = HOUR_MS;

/** A worker that has held out so long is well again. */
const HEALTHY_AFTER_MS = 600_000;

type ManagerOptions = {
  hostedService: Pick<HostedService, 'webApi' | 'databaseUrl' | 'databaseKey' | 'isLocal'>;
  /** Where the co-founder runs before the user has chosen. */
  defaultMode: CofounderRuntimeStatus['mode'];
  onJob: (job: CofounderJobNotice) => void;
  syncConnectors: (request: ConnectorSyncRequest) => Promise<ConnectorSyncResponse>;
  /** To what the worker asks. */
  answers: MainProcessQuestions;
};

type ImportResult = { rows: number; tables: number };

export type CofounderLocalManager = ReturnType<typeof createCofounderLocalManager>;

export function createCofounderLocalManager(options: ManagerOptions) {
  const { webApi, databaseUrl, databaseKey, isLocal: isOwnService } = options.hostedService;
  const dataDir = path.join(userDataFolder(), 'cofounder', 'database');
  let settings = loadCofounderSettings(options.defaultMode);
  let worker: WorkerProcess | null = null;
  /** Settles when the last process is gone. */
  let lastEnd: Promise<void> = Promise.resolve();
  let accessToken = '';
  let error: string | null = null;
  /** Until the user begins a new one, or chooses another. */
  let damage: DamagedDatabase | null = null;
  let migrations: CofounderRuntimeStatus['migrations'] = null;
  let lastImport: CofounderRuntimeStatus['lastImport'] = null;
  let lastSeedAt: string | null = null;
  /** The latest import, while it runs. */
  let incoming: Promise<ImportResult> | null = null;
  let scheduler: CofounderSchedulerStatus | null = null;
  let restart: NodeJS.Timeout | undefined;
  let restartMs = FIRST_RESTART_MS;
  let isQuitting = false;

  const isLocal = () => settings.mode === 'local';

  /** Every caller that finds no worker waits for the same start. */
  async function ensureRunning(token: string): Promise<WorkerProcess> {
    if (!isLocal()) throw new Error('The co-founder is set to run in the cloud.');
    if (isQuitting) throw new Error('Orvanta Desktop is quitting.');
    if (damage) throw damage;
    const user = identityFromToken(token);
    if (worker && worker.userId !== user.id) stop();
    accessToken = token;
    worker ??= start(user);
    const current = worker;
    await current.started;
    return current;
  }

  function start(user: { id: string; email: string }): WorkerProcess {
    error = null;
    scheduler = null;
    clearTimeout(restart);
    const startedAt = Date.now();
    const { storage } = settings;
    const isEmbedded = storage === 'embedded';
    if (isEmbedded && wasKept(dataDir) && !existsSync(path.join(dataDir, 'PG_VERSION'))) {
      addNotice(
        `The co-founder's database is missing, so it begins anew without its chats, decisions and documents. If you have a backup of ${dataDir}, quit and put it back.`,
      );
    }
    const next = startWorkerProcess({
      userId: user.id,
      after: lastEnd,
      folder: userDataFolder(),
      environment: workerEnvironment,
      start: async () => ({
        storage: await storageOf(storage),
        schemaDir: SCHEMA_FOLDER,
        connectorDbPaths: ALL_DB_DOMAINS.map((domain) => DB_PATHS[domain]),
        user,
        orvantaBaseUrl: webApi,
        orvantaApiKey: await savedSecret('orvanta_api_key'),
        accountDatabase: { databaseUrl, databaseKey, isLocal: isOwnService },
        credentialsSecret: await installationSecret('cofounder', 'credentials_secret'),
      }),
      onJob: options.onJob,
      onScheduler: (status) => {
        if (worker === next) scheduler = status;
      },
      syncConnectors: options.syncConnectors,
      answers: options.answers,
    });
    const noted = next.started.then(
      (running) => {
        migrations = running.migrations;
        if (isEmbedded) rememberKept(dataDir);
        // Syncs may have gone on without it.
        if (worker === next) importAgain();
      },
      (failure) => {
        if (worker !== next) return;
        error = errorMessage(failure);
        if (!(failure instanceof DamagedDatabase)) return;
        damage = failure;
        addNotice(`${error} Open Launchmate to begin anew.`);
      },
    );
    lastEnd = Promise.all([next.ended, noted]).then(() => {
      if (worker !== next) return;
      worker = null;
      if (Date.now() - startedAt > HEALTHY_AFTER_MS) restartMs = FIRST_RESTART_MS;
      if (!damage) startAgain();
    });
    return next;
  }

  /** Nobody stopped it, and tomorrow's brief needs it: pages may not call before noon. */
  function startAgain(): void {
    restart = setTimeout(() => {
      ensureRunning(accessToken).catch((failure) => log.warn('no new start', failure));
    }, restartMs);
    restart.unref();
    restartMs = Math.min(restartMs * 3, LAST_RESTART_MS);
  }

  async function storageOf(kind: typeof settings.storage): Promise<CofounderStorage> {
    if (kind === 'embedded') return { kind, dataDir };
    return { kind, connectionString: (await readSecret('cofounder', 'postgres_url')) ?? '' };
  }

  function stop(): Promise<void> {
    clearTimeout(restart);
    const stopping = worker?.stop();
    worker = null;
    incoming = null;
    return stopping ?? lastEnd;
  }

  function runImport(running: WorkerProcess): Promise<ImportResult> {
    const run = running
      .call({ type: 'import' })
      .then((result) => {
        const { rows, tables } = result as ImportResult;
        lastImport = { at: new Date().toISOString(), rows, tables };
        return { rows, tables };
      })
      .finally(() => {
        if (incoming === run) incoming = null;
      });
    incoming = run;
    return run;
  }

  /** After a sync. Without a running worker the next one begins with it. */
  async function importAgain(): Promise<void> {
    if (!worker?.isRunning()) return;
    await runImport(worker).catch((failure) => log.warn('the new figures did not arrive', failure));
  }

  async function status(): Promise<CofounderRuntimeStatus> {
    const [postgresUrl, orvantaApiKey] = await Promise.all([
      savedSecret('postgres_url'),
      savedSecret('orvanta_api_key'),
    ]);
    const running = worker?.isRunning() ?? false;
    return {
      ...settings,
      running,
      starting: worker !== null && !running,
      error,
      isDamaged: damage !== null,
      postgresConfigured: postgresUrl !== null,
      orvantaApiKeyConfigured: orvantaApiKey !== null,
      dataDir,
      migrations,
      lastImport,
      lastSeedAt,
      scheduler: running ? scheduler : null,
    };
  }

  return {
    status,
    stop,
    importAgain,

    /** Ends the worker for good: pages still ask while the application quits. */
    quit: (): Promise<void> => {
      isQuitting = true;
      return stop();
    },

    /**
     * Whether a page's call is the co-founder's, and answered here. The one on this machine knows its own
     * user alone: what is meant for another owner would change that user's settings.
     */
    handles: (request: AuthenticatedRequest): boolean => {
      const { apiBase, path: wanted, isOthersWorkspace } = request;
      if (!isLocal() || isOthersWorkspace) return false;
      if (apiBase === 'api') return /^\/?cofounder(?:[/?]|$)/.test(wanted);
      // Without a hosted service nobody else runs the blocks of a workflow, or asks the assistants.
      if (!isOwnService) return false;
      return isFor(request, workflowStepRoutes) || isFor(request, aiVisibilityScanRoutes);
    },

    async request(request: AuthenticatedRequest): Promise<ApiProxyResult> {
      const { started } = await ensureRunning(request.accessToken);
      // Figures of which only a part is new would make a wrong answer.
      if (isQuestion(request)) await incoming?.catch(() => undefined);
      return forwardRequest(await started, request);
    },

    async update(update: CofounderRuntimeUpdate): Promise<CofounderRuntimeStatus> {
      const { postgresUrl, orvantaApiKey } = update;
      if (postgresUrl !== undefined) {
        const url = postgresUrl.trim();
        if (url && !/^postgres(?:ql)?:\/\//i.test(url)) {
          throw new Error('Enter a postgres:// connection URL.');
        }
        await storeSecret('postgres_url', url);
      }
      if (orvantaApiKey !== undefined) await storeSecret('orvanta_api_key', orvantaApiKey.trim());

      const next = {
        mode: update.mode ?? settings.mode,
        storage: update.storage ?? settings.storage,
      };
      const needsServer = next.mode === 'local' && next.storage === 'postgres';
      if (needsServer && !(await readSecret('cofounder', 'postgres_url'))) {
        throw new Error('Add a Postgres connection URL first.');
      }
      const { mode, storage } = settings;
      settings = saveCofounderSettings(next);
      if (settings.mode !== mode || settings.storage !== storage || postgresUrl !== undefined) {
        stop();
        // They told of settings that no longer hold.
        error = null;
        damage = null;
      } else if (orvantaApiKey !== undefined) {
        worker?.setApiKey(orvantaApiKey.trim() || null);
      }
      return status();
    },

    async replaceDamagedDatabase(): Promise<CofounderRuntimeStatus> {
      if (damage) {
        await lastEnd;
        forgetKept(dataDir);
        keepDamagedFile(
          dataDir,
          (copy) => `The co-founder begins anew. Its old database is kept as ${copy}.`,
        );
        damage = null;
        error = null;
        lastSeedAt = null;
      }
      return status();
    },

    async seed(token: string, seed: CofounderSeed): Promise<void> {
      const running = await ensureRunning(token);
      await running.call({ type: 'seed', seed });
      lastSeedAt = new Date().toISOString();
    },

    async importConnector(token: string): Promise<ImportResult> {
      const running = await ensureRunning(token);
      return incoming ?? runImport(running);
    },
  };
}

const isQuestion = (request: AuthenticatedRequest) =>
  isFor(request, { askQuestion: askRoutes.askQuestion });

/** Keys of the whole installation, for models and for searching the web. */
const PLATFORM_KEYS = new Set([...Object.values(LLM_PLATFORM_KEY_VARIABLES), 'EXA_API_KEY']);

/** Every outside service's address, and how competitors' ads are looked up. */
const HANDED_ON = /^(?:ORVANTA_URL|META_AD_LIBRARY)_/;

/** All that the worker learns of this process's environment. */
async function workerEnvironment(): Promise<NodeJS.ProcessEnv> {
  if (!existsSync(SCHEMA_FOLDER)) {
    throw new Error(`The co-founder's database schema is missing (${SCHEMA_FOLDER}).`);
  }
  const handedOn = Object.entries(process.env).filter(
    ([name]) => HANDED_ON.test(name) || PLATFORM_KEYS.has(name),
  );
  const { HOME = '', PATH = '', TMPDIR = '', LOG_LEVEL = 'info', TZ } = process.env;
  return {
    ...Object.fromEntries(handedOn),
    HOME,
    PATH,
    TMPDIR,
    LOG_LEVEL,
    // The owner's mornings.
    ...(TZ && { TZ }),
    NODE_ENV: 'production',
  };
}

/** A keychain that doesn't answer counts as one without the secret. */
const savedSecret = (kind: string) => readSecret('cofounder', kind).catch(() => null);

async function storeSecret(kind: string, value: string): Promise<void> {
  if (value) await saveSecret('cofounder', kind, value);
  else await deleteSecret('cofounder', kind);
}
