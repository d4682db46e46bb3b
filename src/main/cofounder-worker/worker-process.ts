/** One process of the co-founder's worker, from its start to its end. */

import path from 'node:path';
import type {
  CofounderCall,
  CofounderJobNotice,
  CofounderSchedulerStatus,
  CofounderStart,
  ConnectorSyncRequest,
  ConnectorSyncResponse,
  FromCofounderWorker,
  ToCofounderWorker,
} from '#common/cofounder-messages.ts';
import { errorMessage } from '#common/error-message.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { createLogger } from '#node/logger.ts';
import { answerQuestions } from '#node/process-questions.ts';
import { type Child, startChild } from '#shell/child-process.ts';

const log = createLogger('cofounder');

const PROGRAM = path.resolve(import.meta.dirname, '../../worker/main.ts');

/** A first start makes the database, and a server of the user's may be slow to answer. */
const START_LIMIT_MS = 120_000;

/** Within the time that the application gives each step of its end. */
const STOP_LIMIT_MS = 4000;

const STOPPED = 'Local co-founder stopped';

/** No further start would go better. */
export class DamagedDatabase extends Error {
  constructor() {
    super("The co-founder's database is damaged, so it can't start.");
  }
}

export type RunningWorker = Pick<
  Extract<FromCofounderWorker, { type: 'started' }>,
  'url' | 'token' | 'tokenHeader' | 'migrations'
>;

/** Distributes over the kinds of calls, which `Omit` alone would merge into one. */
type WithoutId<Call> = Call extends CofounderCall ? Omit<Call, 'requestId'> : never;

export type WorkerProcess = {
  userId: string;
  /** Fails when the worker can't start, or is stopped before it has. */
  started: Promise<RunningWorker>;
  isRunning: () => boolean;
  /** A call that the end of the worker cuts off fails. */
  call: (message: WithoutId<CofounderCall>) => Promise<unknown>;
  setApiKey: (orvantaApiKey: string | null) => void;
  /** Returns when the process is gone. */
  stop: () => Promise<void>;
  ended: Promise<void>;
};

type WorkerOptions = {
  userId: string;
  /** Nothing is started before this has settled. */
  after: Promise<void>;
  folder: string;
  environment: () => Promise<NodeJS.ProcessEnv>;
  /** Asked while the process loads. */
  start: () => Promise<CofounderStart>;
  onJob: (job: CofounderJobNotice) => void;
  onScheduler: (status: CofounderSchedulerStatus) => void;
  syncConnectors: (request: ConnectorSyncRequest) => Promise<ConnectorSyncResponse>;
  answers: MainProcessQuestions;
};

type WorkerChild = Child<ToCofounderWorker, FromCofounderWorker>;

export function startWorkerProcess(options: WorkerOptions): WorkerProcess {
  const calls = new Map<string, PromiseWithResolvers<unknown>>();
  const start = Promise.withResolvers<RunningWorker>();
  let child: WorkerChild | null = null;
  let isRunning = false;
  let isStopping = false;

  const fail = (error: unknown) => {
    start.reject(error);
    child?.stop();
  };

  async function run(): Promise<void> {
    await options.after;
    const environment = await options.environment();
    if (isStopping) throw new Error(STOPPED);
    child = startChild({ program: PROGRAM, folder: options.folder, environment, log });
    const limit = setTimeout(
      () => fail(new Error('The local co-founder took too long to start.')),
      START_LIMIT_MS,
    );
    start.promise.then(
      () => clearTimeout(limit),
      () => clearTimeout(limit),
    );
    child.onMessage(receive);
    answerQuestions(child, options.answers);
    const code = await child.ended;
    isRunning = false;
    const reason = isStopping
      ? STOPPED
      : `Local co-founder exited during start (code ${code ?? 'none'}).`;
    start.reject(new Error(reason));
    for (const call of calls.values()) call.reject(new Error(STOPPED));
    calls.clear();
  }

  function receive(message: FromCofounderWorker): void {
    switch (message.type) {
      case 'ready-for-start':
        options.start().then((settings) => child?.send({ type: 'start', ...settings }), fail);
        break;
      case 'started':
        isRunning = true;
        start.resolve(message);
        break;
      case 'start-failed':
        fail(message.isDamaged ? new DamagedDatabase() : new Error(message.message));
        break;
      case 'done': {
        const call = calls.get(message.requestId);
        calls.delete(message.requestId);
        if (message.ok) call?.resolve(message.result);
        else call?.reject(new Error(message.message || 'Local co-founder request failed'));
        break;
      }
      case 'job':
        options.onJob(message.job);
        break;
      case 'scheduler':
        options.onScheduler(message.status);
        break;
      case 'sync-connectors':
        answerSync(message.requestId, message.request);
    }
  }

  async function answerSync(requestId: string, request: ConnectorSyncRequest): Promise<void> {
    const answer = { type: 'sync-connectors-result', requestId } as const;
    try {
      const response = await options.syncConnectors(request);
      child?.send({ ...answer, ok: true, response });
    } catch (error) {
      child?.send({ ...answer, ok: false, message: errorMessage(error) });
    }
  }

  const ended = run().catch(start.reject);
  // Who waits for the start hears of its failure; without anybody waiting it is no failure of ours.
  start.promise.catch(() => undefined);

  return {
    userId: options.userId,
    started: start.promise,
    isRunning: () => isRunning,
    call: (message) => {
      if (!isRunning) return Promise.reject(new Error('Local co-founder is not running'));
      const requestId = crypto.randomUUID();
      const call = Promise.withResolvers<unknown>();
      calls.set(requestId, call);
      child?.send({ ...message, requestId });
      return call.promise;
    },
    setApiKey: (orvantaApiKey) => child?.send({ type: 'api-key', orvantaApiKey }),
    stop: async () => {
      isStopping = true;
      isRunning = false;
      child?.send({ type: 'stop' });
      const killer = setTimeout(() => child?.stop(0), STOP_LIMIT_MS);
      await ended;
      clearTimeout(killer);
    },
    ended,
  };
}
