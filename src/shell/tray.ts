/**
 * The application's icon in the system's tray. Linux desktops show it by the StatusNotifierItem
 * protocol; on other systems there is none.
 */

import type dbus from 'dbus-native';
import { createLogger } from '#node/logger.ts';
import { exportTrayMenu, MENU_PATH, type TrayItem } from './tray-menu.ts';

const log = createLogger('tray');

export type SystemTray = {
  show: (content: { tooltip: string; items: readonly TrayItem[] }) => void;
  /** Whether the user has a tray that shows the icon. */
  isVisible: () => Promise<boolean>;
  destroy: () => Promise<void>;
};

type TrayOptions = {
  title: string;
  /** An SVG text. */
  icon: string;
  /** The icon itself was chosen, on desktops that tell that from opening the menu. */
  onActivate: () => void;
};

const ITEM_PATH = '/StatusNotifierItem';
const ITEM_INTERFACE = 'org.kde.StatusNotifierItem';
const WATCHER = 'org.kde.StatusNotifierWatcher';
const WATCHER_PATH = '/StatusNotifierWatcher';

/** Null where the desktop can't have a tray. A tray that starts later shows the icon then. */
export async function openTray(options: TrayOptions): Promise<SystemTray | null> {
  if (process.platform !== 'linux' || !process.env.DBUS_SESSION_BUS_ADDRESS) return null;
  let bus: dbus.MessageBus | null = null;
  try {
    const { default: library } = await import('dbus-native');
    // Throws for an address that names no bus, such as `disabled:`.
    bus = library.sessionBus({ timeout: 3000 });
    bus.connection.on('error', (error) => log.debug('the session bus is gone', error));
    return await exportItem(library, bus, options);
  } catch (error) {
    log.warn('the tray icon could not be set up', error);
    await bus?.close();
    return null;
  }
}

async function exportItem(
  library: typeof dbus,
  bus: dbus.MessageBus,
  { title, icon, onActivate }: TrayOptions,
): Promise<SystemTray> {
  const pixmaps = await Promise.all([22, 44].map((size) => pixmapOf(icon, size)));
  const showMenu = await exportTrayMenu(library, bus);
  let tooltip = title;

  const read = (type: string, value: unknown) => ({ type, access: 'read' as const, value });
  const item = library.defineInterface({
    name: ITEM_INTERFACE,
    properties: {
      Category: read('s', 'ApplicationStatus'),
      Id: read('s', 'orvanta-desktop'),
      Title: read('s', title),
      Status: read('s', 'Active'),
      WindowId: read('i', 0),
      IconName: read('s', ''),
      IconPixmap: read('a(iiay)', pixmaps),
      ItemIsMenu: read('b', true),
      Menu: read('o', MENU_PATH),
      ToolTip: {
        type: '(sa(iiay)ss)',
        access: 'read',
        get: () => {
          const [first = '', ...others] = tooltip.split('\n');
          return ['', [], first, others.join('\n')];
        },
      },
    },
    methods: {
      Activate: { in: { x: 'i', y: 'i' }, handler: onActivate },
      SecondaryActivate: { in: { x: 'i', y: 'i' }, handler: onActivate },
      // Desktops that draw the menu themselves, which is all that know this protocol, need nothing.
      ContextMenu: { in: { x: 'i', y: 'i' }, handler: () => undefined },
      Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => undefined },
    },
    signals: { NewToolTip: {}, NewIcon: {}, NewStatus: { args: { status: 's' } } },
  });
  await bus.export(ITEM_PATH, item);

  const callWatcher = (interfaceName: string, member: string, signature: string, body: unknown[]) =>
    bus.invoke({
      destination: WATCHER,
      path: WATCHER_PATH,
      interface: interfaceName,
      member,
      signature,
      body,
    });
  const register = () =>
    callWatcher(WATCHER, 'RegisterStatusNotifierItem', 's', [bus.name]).catch((error) =>
      log.debug('no tray is running', error),
    );
  // A panel that starts later, or again, knows nothing of the icon.
  await bus.watch(`type='signal',member='NameOwnerChanged',arg0='${WATCHER}'`);
  bus.signals.on(
    bus.mangle('/org/freedesktop/DBus', 'org.freedesktop.DBus', 'NameOwnerChanged'),
    ([name, , owner]: string[]) => {
      if (name === WATCHER && owner) register();
    },
  );
  await register();

  return {
    show: (content) => {
      if (content.tooltip !== tooltip) {
        tooltip = content.tooltip;
        item.emit.NewToolTip?.();
      }
      showMenu(content.items);
    },
    isVisible: async () => {
      const property = [WATCHER, 'IsStatusNotifierHostRegistered'];
      const answer = callWatcher('org.freedesktop.DBus.Properties', 'Get', 'ss', property);
      return Boolean(await answer.catch(() => false));
    },
    destroy: () => bus.close(),
  };
}

/** Width, height and the pixels, each as alpha, red, green and blue. */
async function pixmapOf(svg: string, size: number): Promise<[number, number, Buffer]> {
  const { Resvg } = await import('@resvg/resvg-js');
  const options = { fitTo: { mode: 'width', value: size }, font: { loadSystemFonts: false } };
  const { width, height, pixels } = new Resvg(svg, options as object).render();
  const argb = Buffer.alloc(pixels.length);
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3] ?? 0;
    argb[at] = alpha;
    // The renderer's colours are darkened by their transparency already.
    for (const color of [0, 1, 2]) {
      argb[at + 1 + color] = alpha && Math.round(((pixels[at + color] ?? 0) * 255) / alpha);
    }
  }
  return [width, height, argb];
}
