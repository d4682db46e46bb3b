import { beforeEach, expect, test, vi } from 'vitest';

const kept = new Map<string, string>();
const written: [string, string][] = [];

beforeEach(() => {
  vi.resetModules();
  vi.useFakeTimers();
  kept.clear();
  written.length = 0;
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  });
  vi.stubGlobal('window', {
    orvantaDesktop: { terminalWrite: (id: string, text: string) => written.push([id, text]) },
  });
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

const HEIGHT = 'orvanta.terminal.height';
const COMMANDS = 'orvanta.terminal.savedCommands';

async function openPage() {
  const { useTerminalStore, ...others } = await import('./store.ts');
  return { now: useTerminalStore.getState, ...others };
}

test('closing a tab shows its neighbour, and the last one closes the panel', async () => {
  const { now } = await openPage();
  const titles = () => now().tabs.map(({ title }) => title);
  now().toggle();
  const first = now().activeId ?? '';
  const second = now().addTab();
  const third = now().addTab();
  expect(titles()).toEqual(['zsh1', 'zsh2', 'zsh3']);

  now().setActive(second);
  now().closeTab(second);
  expect(now().activeId).toBe(third);
  now().closeTab(third);
  expect(now().activeId).toBe(first);
  now().addTab();
  now().closeTab(first);
  now().addTab();
  expect(titles()).toEqual(['zsh2', 'zsh2']);
  for (const { id } of now().tabs) now().closeTab(id);
  expect(now()).toMatchObject({ open: false, tabs: [], activeId: null });
});

test.each([
  { kept: undefined, height: 300 },
  { kept: 'tall', height: 300 },
  { kept: '100', height: 300 },
  { kept: '480', height: 480 },
  { kept: '900', height: 720 },
])('a kept height of $kept opens the panel at $height', async ({ kept: text, height }) => {
  if (text) kept.set(HEIGHT, text);
  const { now } = await openPage();
  expect(now().height).toBe(height);
  now().setHeight(20);
  expect([now().height, kept.get(HEIGHT)]).toEqual([140, '140']);
});

test('a command is kept once, without a blank label', async () => {
  kept.set(COMMANDS, JSON.stringify([{ id: 'a', command: 'make' }, { id: 'b' }, null]));
  const { now } = await openPage();
  for (const [command, label] of [
    [' npm test ', ' '],
    ['npm test', 'Tests'],
    ['  ', 'Nothing'],
    ['ls', ' List '],
  ] as const) {
    now().addCommand(command, label);
  }
  now().removeCommand('a');
  const id = expect.any(String);
  const left = [
    { id, command: 'ls', label: 'List' },
    { id, command: 'npm test' },
  ];
  expect(now().savedCommands).toEqual(left);
  expect(JSON.parse(kept.get(COMMANDS) ?? '')).toEqual(left);
  kept.set(COMMANDS, '{');
  vi.resetModules();
  expect((await openPage()).now().savedCommands).toEqual([]);
});

test('a command waits for the prompt of a new shell, and goes into an open one at once', async () => {
  const { now, runCommand, shellAnswered } = await openPage();
  runCommand('make');
  const id = now().activeId ?? '';
  await vi.advanceTimersByTimeAsync(2000);
  expect(written).toEqual([]);
  shellAnswered(id);
  await vi.advanceTimersByTimeAsync(0);
  runCommand('make test\n');
  expect(written).toEqual([
    [id, 'make\r'],
    [id, 'make test\n'],
  ]);
  expect(now().tabs).toHaveLength(1);

  // A program that runs there would take it for its own.
  now().setBusy(id, 'vim');
  runCommand('make');
  expect(now().tabs).toHaveLength(2);
});
