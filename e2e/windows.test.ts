import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { createBridgeServer } from '#shell/bridge-server.ts';
import { findBrowser } from '#shell/browser-program.ts';
import { type PageServer, startPageServer } from '#shell/page-server.ts';
import { browserWindows, type ShellWindow, type Windows } from '#shell/windows.ts';
import { act, canShowWindows, openScreen, type Screen, windowsTitled } from './screen.ts';

const OPTIONS = {
  path: '/',
  width: 1000,
  height: 700,
  minWidth: 800,
  minHeight: 600,
  background: '#030304',
};

describe.skipIf(!canShowWindows)('windows of the shell', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-windows-'));
  let screen: Screen;
  let server: PageServer;
  let windows: Windows;

  beforeAll(async () => {
    screen = await openScreen();
    vi.stubEnv('DISPLAY', screen.display);
    const bridge = createBridgeServer();
    server = await startPageServer(bridge, async () => ({
      html: async (place) => `<html><head><title>Page ${place}</title></head><body></body></html>`,
      files: async (c) => c.notFound(),
    }));
    const settings = { requests: {}, messages: {}, subscriptions: {}, values: {} };
    server.open({ settings, services: [] });
    windows = browserWindows(server, bridge, {
      program: findBrowser() ?? '',
      profileFolder: path.join(folder, 'profile'),
    });
  });
  afterAll(async () => {
    await windows.close();
    await server.close();
    screen.end();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const shown = (place: string) => windowsTitled(`Page ${place}`, screen);
  const isShown = (place: string) =>
    expect.poll(() => shown(place), { interval: 250 }).toHaveLength(1);
  const geometry = () => act(screen, 'getwindowgeometry', '--shell', shown('/')[0] ?? '');

  async function open(options: Partial<typeof OPTIONS> = {}): Promise<ShellWindow> {
    const window = windows.open({ ...OPTIONS, ...options });
    await isShown(options.path ?? '/');
    return window;
  }

  test('they keep their size, their place and their order', async () => {
    const main = await open();
    await expect.poll(geometry).toMatch(/WIDTH=1000\nHEIGHT=7\d\d/);
    await main.setBounds({ left: 300, top: 200, width: 900, height: 650 });
    await expect.poll(geometry).toMatch(/X=30\d\nY=2\d\d\nWIDTH=900/);

    act(screen, 'windowsize', shown('/')[0] ?? '', '500', '400');
    await expect.poll(geometry).toMatch(/WIDTH=800\nHEIGHT=6\d\d/);

    const other = await open({ path: '/other' });
    await main.show();
    await expect.poll(() => act(screen, 'getactivewindow')).toBe(shown('/')[0]);

    await other.close();
    await expect.poll(other.isOpen).toBe(false);
    expect(main.isOpen()).toBe(true);
    await main.close();
    await expect.poll(() => shown('/')).toEqual([]);
  });

  test('file dialogs give paths, and nothing when they are cancelled', async () => {
    const clip = path.join(folder, 'clip.mp4');
    const copy = path.join(folder, 'copy.mp4');
    writeFileSync(clip, 'film');
    const { dialogs } = await open();
    const dialog = async (title: string, ...keys: string[][]) => {
      await expect.poll(() => windowsTitled(title, screen)).toHaveLength(1);
      act(screen, 'windowactivate', '--sync', windowsTitled(title, screen)[0] ?? '');
      for (const key of keys) {
        await wait(500);
        act(screen, ...key);
      }
    };

    const chosen = dialogs?.openFiles(['mp4', 'png']);
    await dialog('Open Files', ['type', clip], ['key', 'alt+o']);
    expect(await chosen).toEqual([clip]);
    const cancelled = dialogs?.openFiles(['mp4']);
    await dialog('Open Files', ['key', 'Escape']);
    expect(await cancelled).toEqual([]);

    const target = dialogs?.saveFile('final cut.mp4');
    await dialog('Save File', ['key', 'ctrl+a'], ['type', copy], ['key', 'alt+s']);
    expect(await target).toBe(copy);
    expect(existsSync(copy)).toBe(false);
    const refused = dialogs?.saveFile('final cut.mp4');
    await dialog('Save File', ['key', 'Escape']);
    expect(await refused).toBeNull();
  });
});
