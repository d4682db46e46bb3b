/**
 * Keeps a connector running for the web app and coding agents: one that answers already, such as one
 * started from a command line, or else one inside this process on the first free port.
 */

import { once } from 'node:events';
import type { Server } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { ConnectorStatus } from '#bridge/connector.ts';
import { errorMessage } from '#common/error-message.ts';
import { inTurn } from '#common/in-turn.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { within } from '#common/within.ts';
import {
  ALLOWED_ORIGINS,
  CONNECTOR_SERVICE,
  connectorPort,
  HOST,
} from '#main/databases/connector-store.ts';
import { isOwnPort, listeningProcesses } from '#node/listening-processes.ts';
import type { AnswerData } from './http-server.ts';
import { getCurrentPairingCode, refreshPairingCode } from './pairing.ts';

const PORTS_TRIED = 20;
const PORTS_SEARCHED_FOR_STUBS = 5;
const PROBE_MS = 2000;
const START_MS = 10_000;
/** Whoever looks at the status waits no longer than this. */
const REFRESH_MS = 1500;
const RETRY_MS = 250;
/** How often a connector of another process is looked after. */
const WATCH_MS = 5000;
const END_MS = 500;

/** Shown until the connector runs. */
const NO_CODE = '----';
/** Shown for a connector of another process, which tells its code itself. */
const CODE_ELSEWHERE = '••••-••••';

export type LocalConnectorServer = {
  getStatus: () => ConnectorStatus;
  /** Does nothing when the connector runs. */
  start: () => Promise<ConnectorStatus>;
  /** `endPortHolder` also ends a connector of another process that is in the way. */
  restart: (endPortHolder?: boolean) => Promise<ConnectorStatus>;
  refreshPairingCode: () => ConnectorStatus;
  /** Asks a running connector how it is. */
  syncFromServer: () => Promise<void>;
  stop: () => Promise<void>;
};

export function createLocalConnectorServer(
  answer: AnswerData,
  onStateChanged: () => void = () => undefined,
): LocalConnectorServer {
  // Starting the server changes the setting, and every start begins with the port that was set.
  const firstPort = connectorPort();
  let server: Server | null = null;
  let pairingCode = NO_CODE;
  let status: Omit<ConnectorStatus, 'pairingCode'> = {
    state: 'stopped',
    port: null,
    url: null,
    allowedOrigins: [...ALLOWED_ORIGINS],
    paired: false,
    credentialsBackend: 'none',
    version: null,
    error: null,
  };
  const change = (changed: Partial<typeof status>) => {
    const { state } = status;
    status = { ...status, ...changed };
    if (status.state !== state) onStateChanged();
  };
  const getStatus = () => ({ ...status, pairingCode });
  const fail = (error: string, port: number | null = null) => {
    change({ state: 'error', port, url: port ? addressOf(port) : null, error });
    return getStatus();
  };

  async function startInternal(endPortHolder: boolean): Promise<ConnectorStatus> {
    change({ state: 'starting', error: null });
    const stub = await findStub(firstPort);
    if (stub !== null && !endPortHolder) return fail(stubFound(stub), stub);
    if (stub !== null) {
      const ended = await endConnectorOn(stub);
      if ((await probePort(stub)).holder === 'stub') return fail(stubStays(stub, ended), stub);
    }
    for (let port = firstPort; port < firstPort + PORTS_TRIED; port += 1) {
      const { holder } = await probePort(port);
      if (holder === 'stub' || holder === 'unknown') continue;
      try {
        if (holder === 'free') server = await startInProcess(port, answer);
        applyHealth(await waitForHealth(port));
        ensurePairingCode();
        change({ state: 'running', port, url: addressOf(port), error: null });
        return getStatus();
      } catch (error) {
        await closeServer();
        if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') continue;
        return fail(errorMessage(error) || 'Connector failed to start');
      }
    }
    return fail('No available local connector port found');
  }

  function applyHealth({ paired, credentials, version }: LooseRecord): void {
    const backend = (['keychain', 'file', 'none'] as const).find((known) => known === credentials);
    change({
      paired: Boolean(paired),
      ...(backend && { credentialsBackend: backend }),
      ...(typeof version === 'string' && { version }),
    });
  }

  /** Never asked over HTTP: a code that can be read there would let every program pair. */
  function ensurePairingCode(): void {
    pairingCode = server ? (getCurrentPairingCode() ?? refreshPairingCode()) : CODE_ELSEWHERE;
  }

  /** One of another process may end at any time, and clients go on asking: then one here takes over. */
  async function replaceEnded(): Promise<void> {
    if (status.state !== 'running' || server || !status.port) return;
    if ((await probePort(status.port)).holder !== 'connector') await startInternal(false);
  }

  async function closeServer(): Promise<void> {
    const open = server;
    server = null;
    if (!open?.listening) return;
    const closed = once(open, 'close');
    open.close();
    open.closeAllConnections();
    await closed;
  }

  async function stop(): Promise<void> {
    await closeServer();
    change({ state: 'stopped', port: null, url: null, paired: false, error: null });
  }

  // A second click on restart waits for the first to end.
  const inOrder = inTurn();
  setInterval(() => void inOrder(replaceEnded), WATCH_MS).unref();
  return {
    getStatus,
    start: () =>
      inOrder(async () => (status.state === 'running' ? getStatus() : startInternal(false))),
    restart: (endPortHolder = false) =>
      inOrder(async () => {
        await stop();
        if (endPortHolder) await endConnectorOn(firstPort);
        return startInternal(endPortHolder);
      }),
    refreshPairingCode: () => {
      const isHere = status.state === 'running' && server !== null;
      pairingCode = isHere ? refreshPairingCode() : CODE_ELSEWHERE;
      return getStatus();
    },
    syncFromServer: async () => {
      // The first page asks while the connector is starting.
      const hasStarted = inOrder(async () => undefined);
      await within(REFRESH_MS, hasStarted);
      if (status.state !== 'running' || !status.port) return;
      const { holder, health } = await probePort(status.port, REFRESH_MS, server !== null);
      if (holder === 'connector') applyHealth(health);
      else await inOrder(replaceEnded);
      // A code ends by itself, and any program's wrong tries end it too.
      if (server) ensurePairingCode();
    },
    stop: () => inOrder(stop),
  };
}

const addressOf = (port: number) => `http://${HOST}:${port}`;

async function startInProcess(port: number, answer: AnswerData): Promise<Server> {
  process.env.ORVANTA_CONNECTOR_PORT = String(port);
  const { startServer } = await import('./http-server.ts');
  const server = startServer(answer);
  // Rejects when the server reports an error instead.
  await once(server, 'listening');
  return server;
}

async function waitForHealth(port: number): Promise<LooseRecord> {
  for (const start = Date.now(); Date.now() - start < START_MS; await wait(RETRY_MS)) {
    const { holder, health } = await probePort(port);
    if (holder === 'connector') return health;
    if (holder === 'stub') {
      throw new Error(
        'Detected outdated Orvanta Desktop connector stub on this port. Quit all Desktop instances and restart.',
      );
    }
  }
  throw new Error('Connector health check timed out');
}

// What holds a port

/** Earlier versions had a connector that nothing could pair with: the stub. */
type Probe = { holder: 'connector' | 'stub' | 'unknown' | 'free'; health: LooseRecord };

async function probePort(port: number, patienceMs = PROBE_MS, isHere = false): Promise<Probe> {
  try {
    const signal = AbortSignal.timeout(patienceMs);
    const response = await fetch(`${addressOf(port)}/health`, { signal, redirect: 'manual' });
    if (!response.ok) return { holder: 'unknown', health: {} };
    const health = fieldsOf(await response.json());
    if (health.service !== CONNECTOR_SERVICE) return { holder: 'unknown', health };
    // Agents give it the user's token, so another user's counts as any other server.
    if (!isHere && !(await isOwnPort(port))) return { holder: 'unknown', health };
    const canPair = typeof health.paired === 'boolean' && Boolean(health.contractVersion);
    return { holder: canPair ? 'connector' : 'stub', health };
  } catch {
    // Nobody answers, or not in JSON. Whether the port is taken shows when a server starts there.
    return { holder: 'free', health: {} };
  }
}

async function findStub(firstPort: number): Promise<number | null> {
  for (let port = firstPort; port < firstPort + PORTS_SEARCHED_FOR_STUBS; port += 1) {
    if ((await probePort(port)).holder === 'stub') return port;
  }
  return null;
}

/**
 * Asks what answers as a connector there to end, and nothing else: it may be another copy of the whole
 * application, which has its data to close. Returns the ids of the asked processes.
 */
async function endConnectorOn(port: number): Promise<number[]> {
  const { holder } = await probePort(port);
  if (holder !== 'connector' && holder !== 'stub') return [];
  const ids = (await listeningProcesses(port)).filter((id) => id !== process.pid);
  for (const id of ids) {
    try {
      process.kill(id, 'SIGTERM');
    } catch {
      // It ended by itself, or belongs to another user: the next probe shows which.
    }
  }
  await wait(END_MS);
  return ids;
}

const stubFound = (port: number) =>
  `Port ${port} is running an outdated Orvanta Desktop connector stub (no /v1/pair). Use Settings → Pairing → "Restart connector" or quit all Desktop instances with Cmd+Q.`;

const stubStays = (port: number, ended: readonly number[]) =>
  `Port ${port} is still running the outdated connector stub after restart (PIDs: ${ended.join(', ') || 'unknown'}). Quit every Orvanta Desktop instance and every other instance of the desktop application shell with Cmd+Q, including an old app in /Applications.`;
