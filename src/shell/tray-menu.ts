/** The menu behind the tray's icon, as desktops ask for it over D-Bus. */

import { readFileSync } from 'node:fs';
import type dbus from 'dbus-native';

/** A line without `onChosen` only informs. `icon` is the path of a PNG file. */
export type TrayItem =
  { label: string; icon?: string; onChosen?: () => void } | { separator: true };

type DBus = typeof dbus;
type Properties = Record<string, dbus.Variant>;
type MenuEntry = { id: number; properties: Properties; onChosen?: () => void };

export const MENU_PATH = '/MenuBar';
const INTERFACE = 'com.canonical.dbusmenu';
const ROOT = 0;

export async function exportTrayMenu(
  { defineInterface, Variant }: DBus,
  bus: dbus.MessageBus,
): Promise<(items: readonly TrayItem[]) => void> {
  const ids = new Map<string, number>();
  const icons = new Map<string, Buffer>();
  let entries: MenuEntry[] = [];
  let revision = 1;

  /** A menu that is open while it changes must not turn one action into another. */
  function idOf(name: string): number {
    const id = ids.get(name) ?? ids.size + 1;
    ids.set(name, id);
    return id;
  }

  function iconOf(file: string): Buffer {
    const icon = icons.get(file) ?? readFileSync(file);
    icons.set(file, icon);
    return icon;
  }

  function entryOf(item: TrayItem, place: number): MenuEntry {
    if ('separator' in item) {
      return { id: idOf(`line ${place}`), properties: { type: new Variant('s', 'separator') } };
    }
    const { label, icon, onChosen } = item;
    return {
      id: idOf(onChosen ? `action ${label}` : `line ${place}`),
      properties: {
        // A single underscore would mark the next letter as a shortcut.
        label: new Variant('s', label.replaceAll('_', '__')),
        ...(icon && { 'icon-data': new Variant('ay', iconOf(icon)) }),
      },
      ...(onChosen && { onChosen }),
    };
  }

  const layoutOf = ({ id, properties }: MenuEntry) => [id, properties, []];
  const rootProperties = { 'children-display': new Variant('s', 'submenu') };
  const propertiesOf = (id: number): Properties | undefined =>
    id === ROOT ? rootProperties : entries.find((entry) => entry.id === id)?.properties;

  function happened(id: number, event: string): void {
    const entry = entries.find((one) => one.id === id);
    // The panel gets its answer first: choosing to quit ends the connection.
    if (event === 'clicked' && entry?.onChosen) setImmediate(entry.onChosen);
  }

  const menu = defineInterface({
    name: INTERFACE,
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      TextDirection: { type: 's', access: 'read', value: 'ltr' },
      Status: { type: 's', access: 'read', value: 'normal' },
      IconThemePath: { type: 'as', access: 'read', value: [] },
    },
    methods: {
      GetLayout: {
        in: { parentId: 'i', recursionDepth: 'i', propertyNames: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parentId }) => {
          const children = entries.map((entry) => new Variant('(ia{sv}av)', layoutOf(entry)));
          const entry = entries.find(({ id }) => id === parentId);
          const layout = entry ? layoutOf(entry) : [ROOT, rootProperties, children];
          return { revision, layout };
        },
      },
      GetGroupProperties: {
        in: { ids: 'ai', propertyNames: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids: wanted }: { ids: number[] }) => {
          const all = wanted.length > 0 ? wanted : entries.map(({ id }) => id);
          return all.flatMap((id) => {
            const properties = propertiesOf(id);
            return properties ? [[id, properties]] : [];
          });
        },
      },
      GetProperty: {
        in: { id: 'i', name: 's' },
        out: { value: 'v' },
        handler: ({ id, name }) => propertiesOf(id)?.[name] ?? new Variant('s', ''),
      },
      Event: {
        in: { id: 'i', eventId: 's', data: 'v', timestamp: 'u' },
        handler: ({ id, eventId }) => happened(id, eventId),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { idErrors: 'ai' },
        handler: ({ events }: { events: [number, string][] }) => {
          for (const [id, event] of events) happened(id, event);
          return [];
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needUpdate: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updatesNeeded: 'ai', idErrors: 'ai' },
        handler: () => ({ updatesNeeded: [], idErrors: [] }),
      },
    },
    signals: {
      ItemsPropertiesUpdated: { args: { updated: 'a(ia{sv})', removed: 'a(ias)' } },
      LayoutUpdated: { args: { revision: 'u', parent: 'i' } },
    },
  });
  await bus.export(MENU_PATH, menu);

  return (items) => {
    entries = items.map(entryOf);
    revision += 1;
    menu.emit.LayoutUpdated?.(revision, ROOT);
  };
}
