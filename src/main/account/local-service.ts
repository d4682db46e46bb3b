/** Brings the hosted service along when none is configured: a process beside this one. */

import { randomBytes } from 'node:crypto';
import type { Server } from 'node:net';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostedService } from '#bridge/hosted-service.ts';
import type {
  FromLocalService,
  LocalServiceQuestions,
  StartLocalService,
  ToLocalService,
} from '#common/local-service-messages.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { installationSecret } from '#main/secrets/provider-secrets.ts';
import { userDataFolder } from '#node/folders.ts';
import { listenOnKeptPort } from '#node/kept-port.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import { answerQuestions, questionsOver } from '#node/process-questions.ts';
import { type Child, startChild } from '#shell/child-process.ts';
import { onceUnlocked } from '#shell/keychain.ts';

const log = createLogger('local-service');

const PROGRAM = path.resolve(import.meta.dirname, '../../local-service/program.ts');
const RESTART_MS = 1000;

/** Its settings, its database and the media files of posts. */
export const localServiceFolder = (): string => path.join(userDataFolder(), 'local-service');

type ServiceProcess = Child<ToLocalService, FromLocalService>;

type LocalHostedService = LocalServiceQuestions & {
  hostedService: HostedService;
  stop: () => Promise<void>;
};

type Options = Pick<StartLocalService, 'origins' | 'callbackUrl'> & {
  /** Keeps the process, which is busy when it starts, from holding up something else. */
  after?: Promise<unknown>;
};

/** Its address answers at once: calls wait there until the service has loaded. */
export async function startLocalServiceProcess(
  { after = Promise.resolve(), ...options }: Options,
  answers: MainProcessQuestions,
): Promise<LocalHostedService> {
  const start: StartLocalService = {
    folder: localServiceFolder(),
    clientKey: randomBytes(24).toString('base64url'),
    ...options,
  };
  let isStopping = false;
  let service: ReturnType<typeof launch> | null = null;

  const listen = async () => {
    const door = await listenOnKeptPort(path.join(start.folder, 'settings.json'));
    // Whoever calls before the process has taken the door over.
    door.server.on('connection', async (caller) => {
      await started;
      service?.child.send({ type: 'caller' }, caller);
      // One that ends before it has taken the caller over would leave it waiting for ever.
      await service?.child.ended;
      caller.destroy();
    });
    return door;
  };
  const { server, port } = await listen();
  const address = `http://127.0.0.1:${port}`;
  const started = after.then(() => {
    if (!isStopping) service = launch(start, server, answers);
  });

  const keepRunning = async () => {
    await started;
    while (!isStopping) {
      await service?.child.ended;
      if (isStopping) return;
      log.warn('the local service ended; starting it again');
      // At once: pages go on with the address, and another program that took it would hear them.
      const next = await listen().catch((error: unknown) => {
        log.error('the local service could not be started again', error);
        return null;
      });
      await wait(RESTART_MS);
      if (isStopping) next?.server.close();
      else if (next) service = launch(start, next.server, answers);
    }
  };
  keepRunning();

  return {
    hostedService: {
      databaseUrl: address,
      databaseKey: start.clientKey,
      webApi: `${address}/api`,
      coreApi: `${address}/v1`,
      signIn: `${address}/auth/v1`,
      callbackUrl: options.callbackUrl,
      isLocal: true,
    },
    adAccounts: async (of) => {
      await started;
      if (!service) throw new Error('The application is quitting.');
      const gone = service.child.ended.then(() => {
        throw new Error('The local service ended. Try again in a moment.');
      });
      return Promise.race([service.ask('adAccounts', of), gone]);
    },
    stop: async () => {
      isStopping = true;
      await service?.child.stop();
    },
  };
}

function launch(start: StartLocalService, door: Server, answers: MainProcessQuestions) {
  const child: ServiceProcess = startChild({ program: PROGRAM, folder: process.cwd(), log });
  child.onMessage((message) => {
    if (message.type === 'notice') addNotice(message.sentence);
  });
  answerQuestions(child, answers);
  child.send({ type: 'start', ...start }, door);
  sendSecret(child);
  return { child, ask: questionsOver<LocalServiceQuestions>(child) };
}

async function sendSecret(child: ServiceProcess): Promise<void> {
  try {
    const secret = await onceUnlocked(() => installationSecret('local_service', 'secret'));
    child.send({ type: 'secret', secret });
  } catch (error) {
    log.error('the secret of the local service cannot be read', error);
    // It starts again, and the secret is read anew.
    child.stop();
  }
}
