import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { PUSH_CHANNELS } from '#bridge/contract.ts';
import type { ToPage } from '#bridge/wire.ts';
import { createBridgeServer } from '#shell/bridge-server.ts';
import { shellEnvironment } from '#shell/user-shell.ts';
import { registerTerminalIpc } from './terminals.ts';

const environment = { SHELL: '/bin/sh', PATH: process.env.PATH, PS1: '> ' };

/** A page with its terminals, as the bridge connects it. */
function openPage(bridge: ReturnType<typeof createBridgeServer>, pageId: string) {
  const pushes: { channel: string; payload: Record<string, unknown> }[] = [];
  const connection = bridge.connect('/', pageId);
  const send = (text: string) => {
    const message = JSON.parse(text) as ToPage;
    if (message.kind === 'push') pushes.push(message as (typeof pushes)[number]);
  };
  connection.onOpen?.(new Event('open'), { send } as never);
  const call = (kind: 'request' | 'message', channel: string, ...args: unknown[]) =>
    connection.onMessage?.(
      { data: JSON.stringify({ kind, id: 1, channel, args }) } as never,
      {} as never,
    );
  const of = (method: keyof typeof PUSH_CHANNELS) =>
    pushes.filter(({ channel }) => channel === PUSH_CHANNELS[method]).map((one) => one.payload);
  return {
    create: (id: string, more = {}) => call('request', 'terminal:create', { id, ...more }),
    type: (id: string, text: string) => call('message', 'terminal:write', id, text),
    tell: (name: string, ...args: unknown[]) => call('message', `terminal:${name}`, ...args),
    printed: () =>
      of('onTerminalData')
        .map(({ data }) => data)
        .join(''),
    of,
    pushes,
    leave: () => connection.onClose?.({ code: 1001 } as never, {} as never),
  };
}

function openTerminals() {
  const bridge = createBridgeServer();
  const { disposeAllTerminals } = registerTerminalIpc(bridge, environment);
  onTestFinished(disposeAllTerminals);
  return { page: openPage(bridge, 'one'), other: openPage(bridge, 'other') };
}

const soon = { timeout: 20_000, interval: 20 };

test('a shell tells what runs in it, ends with its page, and talks to that page alone', async () => {
  const { page, other } = openTerminals();
  page.create('a', { cols: 0, rows: -1 });
  other.create('b', { cwd: '/no/such/folder' });
  page.type('a', 'stty size; sleep 1.5; exit 3\r');
  other.type('b', 'echo $((40+2)) [$$]; sleep 300\r');
  await vi.waitFor(() => expect(page.of('onTerminalExit')).toHaveLength(1), soon);
  expect(page.printed()).toContain('24 80');
  expect(page.printed()).not.toContain('42');
  // Its end is told once more where the shell was seen to wait before.
  expect(page.of('onTerminalBusy').slice(0, 2)).toEqual([
    { id: 'a', busy: true, processName: 'sleep' },
    { id: 'a', busy: false, processName: null },
  ]);
  expect(page.pushes.at(-1)?.payload).toEqual({ id: 'a', exitCode: 3, signal: 0 });

  await vi.waitFor(() => expect(other.of('onTerminalBusy')).toHaveLength(1), soon);
  const shell = Number(/\[(\d+)\]/.exec(other.printed())?.[1]);
  other.leave();
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow('ESRCH'), soon);
});

test('a program that prints without end waits for the page to draw', async () => {
  const { page } = openTerminals();
  page.create('a');
  page.type('a', 'yes\r');
  await vi.waitFor(() => expect(page.printed().length).toBeGreaterThan(500_000), soon);
  await new Promise((resolve) => setTimeout(resolve, 300));
  const waiting = page.printed().length;
  expect(waiting).toBeLessThan(700_000);

  page.tell('drawn', 'a', waiting);
  await vi.waitFor(() => expect(page.printed().length).toBeGreaterThan(waiting), soon);
  page.type('a', '\x03');
  page.type('a', 'echo $((40+2))\r');
  // A new widget for the terminal begins with nothing to draw.
  page.create('a');
  await vi.waitFor(() => expect(page.printed()).toContain('42'), soon);
});

test('the shell gets the user’s own environment', () => {
  const root = path.resolve(import.meta.dirname, '..', '..', '..');
  const above = path.dirname(root);
  const own = { HOME: '/home/jo', NODE_ENV: 'x', COLOR: 'blue' };
  const folders = ['/home/jo/site/node_modules/.bin', '/usr/bin'];
  const npms = [root, above].map((folder) => path.join(folder, 'node_modules', '.bin'));
  const started = {
    ...own,
    TERM: 'dumb',
    NODE_COMPILE_CACHE: '/x',
    NODE_OPTIONS: '--x',
    ORVANTA_URL_EXA: 'http://x',
    PATH: [...npms, '/npm/node-gyp-bin', ...folders].join(path.delimiter),
  };
  const expected = {
    ...own,
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    PATH: folders.join(path.delimiter),
  };
  expect(shellEnvironment(started)).toEqual(expected);
  const { COLOR: _, ...withoutColor } = expected;
  const byNpm = { ...started, npm_execpath: '/npm', npm_config_x: '', INIT_CWD: '/', NODE: '/n' };
  expect(shellEnvironment(byNpm)).toEqual(withoutColor);
});
