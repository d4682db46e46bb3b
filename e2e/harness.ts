/**
 * A running application for end-to-end tests: in folders and on ports of its own, without a display,
 * with its page open in a browser. Several can run side by side.
 */

import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import type { BridgeRequests } from '#bridge/contract.ts';
import { addressVariables, type ServiceName } from '#node/service-addresses.ts';
import { findBrowser } from '#shell/browser-program.ts';
import { freePort } from '../demo/free-port.ts';
import type { OutsideServices } from '../demo/outside-services.ts';
import { copyOwnerAccount } from './owner-account.ts';

const root = path.resolve(import.meta.dirname, '..');
/** Every processor may be busy with other tests. */
const START_MS = 120_000;
const STEP_MS = 90_000;
const ADDRESS_LINE = /^Orvanta Desktop: (http:\S+)$/m;

type InstanceOptions = {
  /** Addresses of made-up outside services. */
  services?: Partial<Record<ServiceName, string>>;
  environment?: Record<string, string>;
  /** Pages straight from their sources, `/kit` among them, in place of the built ones. */
  development?: boolean;
  /** What to wait for in the output, in place of the printed address. */
  until?: RegExp;
  /** An earlier instance's folder, to start again where it ended; the caller removes it. */
  folder?: string;
  /** Starts with the company's owner signed in, its apps in the list and all keys saved. */
  outside?: OutsideServices;
};

export type RunningApplication = {
  process: ChildProcess;
  folder: string;
  environment: NodeJS.ProcessEnv;
  /** The printed address of the main page, good for one visit. */
  address: string;
  /** All that the application has printed. */
  output: () => string;
  stop: () => Promise<number | null>;
};

export type Instance = RunningApplication & {
  page: Page;
  /** Calls the bridge as a page does. */
  call: <Method extends keyof BridgeRequests>(
    method: Method,
    ...args: Parameters<BridgeRequests[Method]>
  ) => ReturnType<BridgeRequests[Method]>;
  /** Errors of the page's scripts and console. */
  problems: string[];
  /** Saves what the page shows as `pictures/NAME.png` and returns the file's path. */
  picture: (name: string) => Promise<string>;
};

/** Starts the application and opens its main page. */
export async function startInstance(options: InstanceOptions = {}): Promise<Instance> {
  const application = await runApplication(options);
  let context: BrowserContext | undefined;
  // Tests that follow in this process go on with the browser.
  const close = () => (process.env.VITEST ? context?.close() : context?.browser()?.close());
  try {
    const browser = await sharedBrowser();
    context = await browser.newContext({
      viewport: { width: 1180, height: 760 },
      // Whatever moves takes a fifth of a processor while a page waits.
      reducedMotion: 'reduce',
    });
    context.setDefaultTimeout(STEP_MS);
    const page = await context.newPage();
    const problems: string[] = [];
    page.on('pageerror', (error) => problems.push(String(error)));
    page.on('console', (message) => {
      if (message.type() === 'error') problems.push(message.text());
    });
    await page.goto(application.address);
    return {
      ...application,
      page,
      call: (method, ...args) =>
        page.evaluate(([name, given]) => Object(window.orvantaDesktop)[name](...given), [
          method,
          args,
        ] as const) as ReturnType<BridgeRequests[typeof method]>,
      problems,
      picture: async (name) => {
        const file = path.join(root, 'pictures', `${name}.png`);
        await page.screenshot({ path: file });
        return file;
      },
      stop: async () => {
        await close();
        return application.stop();
      },
    };
  } catch (error) {
    await close();
    await application.stop();
    throw error;
  }
}

let shared: Browser | undefined;

/** The tests of a process take one after the other: a browser starts as slowly as the application. */
async function sharedBrowser(): Promise<Browser> {
  if (!shared?.isConnected()) shared = await openBrowser();
  return shared;
}

/**
 * Suggestions below an address bar that nobody sees, and a process for the next site: they take more than two
 * seconds of processor time for each page.
 */
const UNWANTED_FEATURES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  // Those that Playwright switches off: this list takes the place of its own.
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'TcpPortRandomizationWin',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
];

/** The first spares a process; Playwright's own list has the others. */
const WANTED_FEATURES = [
  'NetworkServiceInProcess2',
  'CDPScreenshotNewSurface',
  'SkipListAccountsWithoutGaiaCookies',
];

export function openBrowser(): Promise<Browser> {
  const program = findBrowser();
  if (!program) throw new Error('The end-to-end tests need Chromium, Chrome or Edge.');
  const args = [
    '--force-dark-mode',
    '--disable-smooth-scrolling',
    `--disable-features=${UNWANTED_FEATURES}`,
    `--enable-features=${WANTED_FEATURES}`,
  ];
  return chromium.launch({ executablePath: program, args });
}

/** Starts the application alone, and waits for the address that it prints. */
export async function runApplication(options: InstanceOptions = {}): Promise<RunningApplication> {
  const folder = options.folder ?? mkdtempSync(path.join(tmpdir(), 'orvanta-e2e-'));
  const environment = await instanceEnvironment(folder, options);
  if (options.outside) await copyOwnerAccount(options.outside, environment);
  const program = options.development ? 'scripts/dev.ts' : 'src/main/app/start.ts';
  const child = spawn(process.execPath, [path.join(root, program)], {
    cwd: folder,
    env: environment,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve));
  let output = '';
  const stop = async () => {
    child.kill('SIGTERM');
    const exitCode = await ended;
    if (!options.folder) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    return exitCode;
  };
  const address = await new Promise<string>((resolve, reject) => {
    const fail = (reason: string) => reject(new Error(`${reason}:\n${output}`));
    const timer = setTimeout(() => fail('The application does not start'), START_MS);
    const read = (text: Buffer) => {
      output += text;
      const printed = (options.until ?? ADDRESS_LINE).exec(output);
      if (!printed) return;
      clearTimeout(timer);
      resolve(printed[1] ?? '');
    };
    child.stdout.on('data', read);
    child.stderr.on('data', read);
    child.once('exit', (code) => {
      clearTimeout(timer);
      fail(`The application ended with ${code}`);
    });
  }).catch(async (error) => {
    await stop();
    throw error;
  });
  return { process: child, folder, environment, address, output: () => output, stop };
}

/** The files of an instance that hold one of the texts in clear. */
export function filesWith(folder: string, texts: readonly string[]): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .filter((file) => {
      const content = readFileSync(file);
      return texts.some((text) => content.includes(text));
    });
}

/** The ids of the application's workers with this name, of which the system keeps 15 letters. */
export function workersOf({ process: { pid } }: RunningApplication, name: string): number[] {
  const processes = execFileSync('ps', ['-eo', 'pid=,ppid=,comm='], { encoding: 'utf8' });
  return processes
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, parent, command]) => Number(parent) === pid && command === name.slice(0, 15))
    .map(([id]) => Number(id));
}

/** Folders and ports of an instance's own, so that it meets no other one. */
export async function instanceEnvironment(
  folder: string,
  { services, environment, outside }: InstanceOptions,
): Promise<NodeJS.ProcessEnv> {
  const home = path.join(folder, 'home');
  mkdirSync(home, { recursive: true });
  const [connectorPort, authPort] = [await freePort(), await freePort()];
  const own: NodeJS.ProcessEnv = {
    ...process.env,
    HOME: home,
    USERPROFILE: home,
    ORVANTA_USER_DATA: path.join(folder, 'user-data'),
    ORVANTA_CONNECTOR_PORT: String(connectorPort),
    ORVANTA_AUTH_PORT: String(authPort),
    ORVANTA_KEYCHAIN: 'file',
    ORVANTA_DISPLAY: 'none',
    ...outside?.variables,
    ...addressVariables(services ?? {}),
    ...environment,
  };
  // Test runners set these for themselves; the session bus is that of whoever runs the tests.
  for (const name of ['NODE_ENV', 'VITEST', 'DBUS_SESSION_BUS_ADDRESS', 'XDG_CONFIG_HOME']) {
    if (!environment || !(name in environment)) delete own[name];
  }
  return own;
}
