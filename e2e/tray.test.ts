import { once } from 'node:events';
import dbus from 'dbus-native';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type RunningApplication, runApplication } from './harness.ts';
import { canShowWindows, closeWindow, openScreen, type Screen, windowsTitled } from './screen.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';

describe.skipIf(!canShowWindows)('on a desktop with a tray', () => {
  const broker = dbus.createBroker();
  let screen: Screen;
  let address: string;
  let desktop: dbus.MessageBus;
  let application: RunningApplication | undefined;
  const icons: string[] = [];

  beforeAll(async () => {
    screen = await openScreen();
    address = await new Promise((resolve) => broker.listen((_, where) => resolve(where)));
    desktop = dbus.sessionBus({ busAddress: address });
    const watcher = dbus.defineInterface({
      name: WATCHER,
      properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', value: true } },
      methods: {
        RegisterStatusNotifierItem: {
          in: { service: 's' },
          handler: ({ service }) => {
            icons.push(service);
          },
        },
      },
    });
    await desktop.export('/StatusNotifierWatcher', watcher);
    await desktop.ownName(WATCHER);
  });
  afterAll(async () => {
    await application?.stop();
    await desktop.close();
    broker.close();
    screen.end();
  });

  test('the application outlives its window, and comes back and ends from there', async () => {
    application = await runApplication({
      environment: {
        DISPLAY: screen.display,
        ORVANTA_DISPLAY: '',
        DBUS_SESSION_BUS_ADDRESS: address,
        LOG_LEVEL: 'debug',
      },
      until: /the page is usable/,
    });
    await expect.poll(() => icons).toHaveLength(1);
    const menu = await desktop.getInterface(icons[0] ?? '', '/MenuBar', 'com.canonical.dbusmenu');
    const [, [, , entries]] = await menu.GetLayout(0, -1, []);
    const labels: [number, string][] = entries.map(
      ([id, { label }]: [number, { label: string }]) => [id, label],
    );
    const texts = labels.map(([, label]) => label);
    expect(texts).toContain('RevenueCat — 0 rows · not synced');
    expect(texts.find((text) => text?.startsWith('Connector: '))).toBeTruthy();
    const choose = (label: string) => {
      const id = labels.find(([, text]) => text === label)?.[0];
      return menu.Event(id, 'clicked', new dbus.Variant('s', ''), 0);
    };

    const windows = () => windowsTitled('Orvanta Desktop', screen);
    closeWindow(windows()[0] ?? '', screen);
    await expect.poll(windows).toEqual([]);
    await choose('Show Orvanta');
    await expect.poll(windows).toHaveLength(1);
    expect(application.process.exitCode).toBeNull();

    const ended = once(application.process, 'exit');
    await choose('Quit Orvanta Desktop');
    expect(await ended).toEqual([0, null]);
  });
});
