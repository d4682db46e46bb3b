import dbus from 'dbus-native';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openTray, type SystemTray } from './tray.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const MENU = 'com.canonical.dbusmenu';
const icon =
  '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><rect width="8" height="8" fill="#123456"/></svg>';

const broker = dbus.createBroker();
let desktop: dbus.MessageBus;
let tray: SystemTray | null;
const registered: string[] = [];
const chosen: string[] = [];

/** What the panel of a desktop does: it takes icons in, and reads and clicks them. */
async function startPanel() {
  const watcher = dbus.defineInterface({
    name: WATCHER,
    properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', value: true } },
    methods: {
      RegisterStatusNotifierItem: {
        in: { service: 's' },
        handler: (_, { sender }) => {
          registered.push(sender ?? '');
        },
      },
    },
  });
  await desktop.export('/StatusNotifierWatcher', watcher);
  await desktop.ownName(WATCHER);
}

const ask = (path: string, interfaceName: string) =>
  desktop.getInterface(registered[0] ?? '', path, interfaceName);

beforeAll(async () => {
  const address = await new Promise<string>((resolve) => {
    broker.listen((_, listening) => resolve(listening));
  });
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  desktop = dbus.sessionBus();
  const onActivate = () => chosen.push('icon');
  tray = await openTray({ title: 'Orvanta Desktop', icon, onActivate });
});
afterAll(async () => {
  await tray?.destroy();
  await desktop.close();
  broker.close();
  vi.unstubAllEnvs();
});

test.runIf(process.platform === 'linux')('a panel shows the icon and its menu', async () => {
  expect(await tray?.isVisible()).toBe(false);
  await startPanel();
  await expect.poll(() => registered).toHaveLength(1);
  expect(await tray?.isVisible()).toBe(true);

  const choose = (name: string) => () => chosen.push(name);
  tray?.show({ tooltip: 'Orvanta Desktop\nSales: 3 rows', items: [] });
  tray?.show({
    tooltip: 'Orvanta Desktop\nSales: 4 rows',
    items: [
      { label: 'app_store' },
      { separator: true },
      { label: 'Show', onChosen: choose('show') },
      { label: 'Quit', onChosen: choose('quit') },
    ],
  });
  const item = await ask('/StatusNotifierItem', 'org.kde.StatusNotifierItem');
  const shown = await item.$readAllProps();
  expect(shown).toMatchObject({ Title: 'Orvanta Desktop', Menu: '/MenuBar', ItemIsMenu: true });
  expect(shown.ToolTip).toEqual(['', [], 'Orvanta Desktop', 'Sales: 4 rows']);
  const [[width, , pixels]] = shown.IconPixmap as [[number, number, Buffer]];
  expect([width, ...pixels.subarray(0, 4)]).toEqual([22, 0xff, 0x12, 0x34, 0x56]);

  const menu = await ask('/MenuBar', MENU);
  const readLayout = async () => {
    const [, layout] = await menu.GetLayout(0, -1, []);
    return layout[2] as [number, { label?: string; type?: string }][];
  };
  const before = await readLayout();
  expect(before.map(([, { label, type }]) => label ?? type)).toEqual([
    'app__store',
    'separator',
    'Show',
    'Quit',
  ]);

  // The menu changes while it is open: what was clicked is what is done.
  tray?.show({ tooltip: '', items: [{ label: 'Quit', onChosen: choose('quit') }] });
  await menu.Event(before[3]?.[0], 'clicked', new dbus.Variant('s', ''), 0);
  await menu.Event(before[0]?.[0], 'clicked', new dbus.Variant('s', ''), 0);
  await item.Activate(0, 0);
  await expect.poll(() => chosen).toEqual(['quit', 'icon']);
});

test.each(['disabled:', 'unix:path=/nowhere/bus'])(
  'no tray where the bus is %s',
  async (address) => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
    expect(await openTray({ title: '', icon, onActivate: () => undefined })).toBeNull();
  },
);
