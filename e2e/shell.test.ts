import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import WebSocket from 'ws';
import { type Instance, runApplication, startInstance } from './harness.ts';
import {
  act,
  canShowWindows,
  closeWindow,
  openScreen,
  type Screen,
  windowsTitled,
} from './screen.ts';

const root = path.resolve(import.meta.dirname, '..');
const START = path.join(root, 'src', 'main', 'app', 'start.ts');

describe('without a display', () => {
  let instance: Instance;
  beforeAll(async () => {
    instance = await startInstance();
  });
  afterAll(() => instance?.stop());

  /** Asks as another program on the machine can. */
  function ask(place: string, headers: Record<string, string> = {}): Promise<number> {
    const { port, host } = new URL(instance.address);
    return new Promise((resolve, reject) => {
      const call = request(
        { host: '127.0.0.1', port, path: place, headers: { host, ...headers } },
        (response) => {
          response.resume();
          resolve(response.statusCode ?? 0);
        },
      );
      call.on('upgrade', (_, socket) => {
        socket.destroy();
        resolve(101);
      });
      call.on('error', reject);
      call.end();
    });
  }

  async function cookie(): Promise<string> {
    const [saved] = await instance.page.context().cookies();
    return `${saved?.name}=${saved?.value}`;
  }

  test('the page shows at the printed address, in a profile that follows the settings', async () => {
    expect(await instance.page.title()).toBe('Orvanta Desktop');
    expect(new URL(instance.page.url()).search).toBe('');
    expect(instance.problems).toEqual([]);
    expect(existsSync(path.join(instance.folder, 'user-data', 'instance.json'))).toBe(true);
  });

  test('only the own pages of a browser with the key reach the bridge', async () => {
    const { host, port } = new URL(instance.address);
    const own = { cookie: await cookie(), origin: `http://${host}` };
    const socket = {
      connection: 'Upgrade',
      upgrade: 'websocket',
      'sec-websocket-version': '13',
      'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
    };
    expect(await ask('/bridge/', { ...socket, ...own })).toBe(101);
    const refused: [string, Record<string, string>][] = [
      ['/bridge/', { ...socket, ...own, origin: 'http://evil.example' }],
      ['/bridge/', { ...socket, cookie: own.cookie }],
      ['/bridge/', { ...socket, origin: own.origin }],
      ['/bridge/', { ...socket, ...own, host: `127.0.0.1:${port}` }],
      // A name that others know: their servers would get its cookies.
      ['/', { ...own, host: `orvanta.localhost:${port}` }],
      ['/bridge.js', {}],
      ['/', { cookie: own.cookie, host: 'evil.example' }],
      ['/', {}],
      [`/${new URL(instance.address).search}`, {}],
      ['/?key=guess', {}],
    ];
    for (const [place, headers] of refused) {
      expect(await ask(place, headers), JSON.stringify([place, headers])).toBe(403);
    }
  });

  test('a failed call carries its sentence, and an unknown channel is refused', async () => {
    const failures = await instance.page.evaluate(async () => {
      const bridge = window.orvantaDesktop;
      const addresses = ['', 'no address', 'http://example.com', 'file:///etc/passwd'];
      return Promise.all(
        addresses.map((url) => bridge?.openExternal(url).catch((error) => error.message)),
      );
    });
    expect(failures).toEqual([
      'Cannot open external link: URL is missing',
      'Cannot open external link: invalid URL',
      'Only HTTPS URLs can be opened from this action',
      'Only HTTPS URLs can be opened from this action',
    ]);
  });

  test('nothing that a page sends ends the main process', async () => {
    const { host, port } = new URL(instance.address);
    const socket = new WebSocket(`ws://127.0.0.1:${port}/bridge/?page=odd`, {
      headers: { host, origin: `http://${host}`, cookie: await cookie() },
    });
    await new Promise((resolve) => socket.once('open', resolve));
    const odd = [
      '',
      'null',
      '[]',
      '{"kind":"request"}',
      '{"kind":"message","channel":"shell:resized","args":[{},null]}',
      '{"kind":"resume","waiting":[{}]}',
      '{"kind":"request","id":1,"channel":"desktop:open-external","args":[{"a":1}]}',
      '{"kind":"request","id":2,"channel":"constructor","args":[]}',
    ];
    const answers: string[] = [];
    socket.on('message', (text) => answers.push(String(text)));
    for (const text of odd) socket.send(text);
    socket.send(Buffer.from([0xff, 0xfe]));
    await expect.poll(() => answers.length).toBe(3);
    expect(answers.at(-1)).toContain("No handler registered for 'constructor'");
    // Against the protocol: the server hangs up.
    const hungUp = new Promise((resolve) => socket.once('close', resolve));
    socket.send('unmasked', { mask: false });
    await hungUp;

    const version = await instance.page.evaluate(async () => {
      const bridge = window.orvantaDesktop;
      const oddArguments = [[], [null], [{}], [[]], [{ toString: 1 }], [-1, '../..'], [{}, {}]];
      for (const [name, method] of Object.entries(bridge ?? {})) {
        if (typeof method !== 'function' || name.startsWith('on')) continue;
        const call = method as (...args: unknown[]) => unknown;
        for (const args of oddArguments) Promise.resolve(call(...args)).catch(() => undefined);
      }
      return bridge?.getAppVersion();
    });
    expect(version).toBeTruthy();
    expect(instance.output()).not.toContain('[app] unexpected');
    expect(instance.process.exitCode).toBeNull();
  });

  test('a link to elsewhere opens as a tab, and the page stays', async () => {
    const { page } = instance;
    const context = page.context();
    await context.route('https://example.com/**', (route) => route.fulfill({ body: 'elsewhere' }));
    await page.evaluate(() => {
      const link = document.createElement('a');
      link.href = 'https://example.com/there';
      link.textContent = 'There';
      document.body.append(link);
    });
    const opened = context.waitForEvent('page');
    await page.getByText('There').click();
    const tab = await opened;
    await tab.waitForURL('https://example.com/there');
    expect(await tab.evaluate(() => window.opener)).toBeNull();
    expect(new URL(page.url()).host).toBe(new URL(instance.address).host);
    await tab.close();
  });

  test('a second start prints a fresh address of the running application', async () => {
    const second = spawnSync(process.execPath, [START], {
      env: instance.environment,
      encoding: 'utf8',
    });
    expect(second.status).toBe(0);
    const address = /^Orvanta Desktop: (http:\S+)$/m.exec(second.stdout)?.[1] ?? '';
    expect(new URL(address).host).toBe(new URL(instance.address).host);
    expect(address).not.toBe(instance.address);
    await instance.page.goto(address);
    expect(await instance.page.title()).toBe('Orvanta Desktop');
  });

  test('the page says when the main process is gone', async () => {
    const other = await startInstance();
    other.process.kill('SIGTERM');
    await other.page.getByRole('alert').getByText('Orvanta Desktop has quit').waitFor();
    const failure = await other.page.evaluate(() =>
      window.orvantaDesktop?.openExternal('').catch((error) => error.message),
    );
    expect(failure).toContain('has quit');
    expect(await other.stop()).toBe(0);
  });
});

describe('a start that cannot succeed says why in one sentence', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-start-'));
  const file = path.join(folder, 'a-file');
  writeFileSync(file, '');
  afterAll(() => rmSync(folder, { recursive: true }));

  test.each([
    [
      'a user-data folder that cannot be written',
      { ORVANTA_USER_DATA: path.join(file, 'data') },
      /^The folder .+ can't be written: .+ORVANTA_USER_DATA.+$/,
    ],
    [
      'a hosted service that is half configured',
      { SUPABASE_URL: 'http://127.0.0.1:9' },
      /^The hosted service is configured only in part: set .+ too\.$/,
    ],
  ])('%s', (_, environment, sentence) => {
    const start = spawnSync(process.execPath, [START], {
      env: {
        ...process.env,
        ORVANTA_DISPLAY: 'none',
        ORVANTA_USER_DATA: path.join(folder, 'user-data'),
        ...environment,
      },
      encoding: 'utf8',
    });
    expect(start.status).toBe(1);
    expect(start.stderr.trim()).toMatch(sentence);
  });
});

describe.skipIf(!canShowWindows)('with a display', () => {
  let screen: Screen;
  beforeAll(async () => {
    screen = await openScreen();
  });
  afterAll(() => screen?.end());

  async function start(environment: Record<string, string> = {}, until = /the page is usable/) {
    const application = await runApplication({
      environment: {
        DISPLAY: screen.display,
        ORVANTA_DISPLAY: '',
        LOG_LEVEL: 'debug',
        ...environment,
      },
      until,
    });
    onTestFinished(async () => {
      await application.stop();
    });
    return application;
  }

  type Process = { pid: number; parent: number; command: string };

  function runningProcesses(): Process[] {
    const { stdout } = spawnSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' });
    return stdout.split('\n').flatMap((line) => {
      const [, pid, parent, command] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
      return command ? { pid: Number(pid), parent: Number(parent), command } : [];
    });
  }

  /** The process with all that it has started, and what they have started. */
  function familyOf(pid: number | undefined, all = runningProcesses()): Process[] {
    const children = all.filter(({ parent }) => parent === pid);
    return [
      ...all.filter((one) => one.pid === pid),
      ...children.flatMap((child) => familyOf(child.pid, all)),
    ];
  }

  const mainWindow = () => windowsTitled('Orvanta Desktop', screen)[0] ?? '';

  type Application = Awaited<ReturnType<typeof start>>;
  const endings: [string, number | null, (application: Application) => void][] = [
    ['Ctrl-C', 0, ({ process }) => process.kill('SIGINT')],
    ['the closed window', 0, () => closeWindow(mainWindow(), screen)],
    [
      'the end of the browser',
      0,
      (application) => {
        const family = familyOf(application.process.pid);
        const browser = family.find(({ command }) => command.includes('--app='));
        if (browser) process.kill(browser.pid, 'SIGKILL');
      },
    ],
    ['the end of the main process', null, ({ process }) => process.kill('SIGKILL')],
  ];
  test.each(endings)('%s leaves nothing behind', async (_, exitCode, end) => {
    const application = await start();
    await expect.poll(mainWindow).not.toBe('');
    const family = familyOf(application.process.pid).map(({ pid }) => pid);
    const ended = new Promise((resolve) => application.process.once('exit', resolve));
    end(application);
    expect(await ended).toBe(exitCode);
    const left = () => runningProcesses().filter(({ pid }) => family.includes(pid));
    await expect.poll(left).toEqual([]);
  });

  test('a second start brings the window to the front', async () => {
    const application = await start();
    act(screen, 'windowminimize', '--sync', mainWindow());
    expect(mainWindow()).toBe('');
    const second = spawnSync(process.execPath, [START], {
      env: application.environment,
      encoding: 'utf8',
    });
    expect(second.stdout).toContain('running already');
    await expect.poll(mainWindow).not.toBe('');
    expect(windowsTitled('Orvanta Desktop', screen)).toHaveLength(1);
  });

  test('a start that fails later shows its sentence in the window', async () => {
    const application = await start({ SUPABASE_URL: 'http://127.0.0.1:9' }, /only in part/);
    await expect.poll(mainWindow).not.toBe('');
    const ended = new Promise((resolve) => application.process.once('exit', resolve));
    closeWindow(mainWindow(), screen);
    expect(await ended).toBe(1);
  });

  test.each([
    ['/nowhere', 'ORVANTA_BROWSER names no program'],
    ['/bin/false', 'The browser /bin/false does not start'],
  ])('without a window the address is printed: %s', async (program, sentence) => {
    const application = await start({ ORVANTA_BROWSER: program }, /^Orvanta Desktop: (http:\S+)$/m);
    // The warning comes by the other stream.
    await expect.poll(application.output).toContain(sentence);
  });
});
