/** The rules of the rooms: which folder under `src/` may import from which, types too. */

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const MAY_IMPORT: Record<string, readonly string[]> = {
  schema: [],
  common: [],
  bridge: ['common'],
  node: ['common'],
  shell: ['common', 'bridge', 'node'],
  server: ['common', 'node'],
  integrations: ['common', 'node', 'server'],
  ugc: ['common', 'node', 'bridge', 'server'],
  cofounder: ['common', 'node', 'server', 'integrations', 'ugc'],
  worker: ['common', 'node', 'server', 'integrations', 'cofounder'],
  service: [
    'common',
    'bridge',
    'node',
    'shell',
    'server',
    'integrations',
    'ugc',
    'cofounder',
    'worker',
  ],
  main: ['common', 'bridge', 'node', 'shell', 'server', 'integrations', 'ugc'],
  renderer: ['common', 'bridge'],
};

/** These rooms also run in pages, where Node.js modules don't exist. */
const PAGE_ROOMS = new Set(['common', 'bridge', 'renderer']);

/** The folders of the pages, from the ground up: each may import from those before it. */
const PAGE_FOLDERS = [
  'ui',
  'data',
  'dashboards',
  'ads',
  'analytics',
  'social',
  'ai-visibility',
  'seo',
  'cofounder',
  'ugc',
  'settings',
  'app-page',
  'app',
  'kit',
];

const IMPORT =
  /(?:^|[;\n])\s*(?:import|export)\s+(?:[^'"();]*?\sfrom\s*)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/g;

type RoomBreach = { file: string; line: number; message: string };

/** The breaches in one file, given by its path below `src/`. */
export function roomBreaches(file: string, text: string): RoomBreach[] {
  const room = file.split('/')[0] ?? '';
  const allowed = MAY_IMPORT[room];
  if (!allowed) return [{ file, line: 1, message: `src/${room}/ is no known room` }];
  const isTest = /\.test\.tsx?$/.test(file);
  const breaches: RoomBreach[] = [];
  for (const match of text.matchAll(IMPORT)) {
    const target = match[1] ?? match[2] ?? '';
    const message =
      breachOf(file, room, allowed, target, isTest) ??
      (room === 'renderer' && !isTest ? pageBreachOf(file, target) : null);
    if (!message) continue;
    const at = match.index + match[0].lastIndexOf(target);
    breaches.push({ file, line: text.slice(0, at).split('\n').length, message });
  }
  return breaches;
}

function breachOf(
  file: string,
  room: string,
  allowed: readonly string[],
  target: string,
  isTest: boolean,
): string | null {
  if (target.startsWith('node:')) {
    return PAGE_ROOMS.has(room) && !isTest
      ? `imports '${target}', but src/${room}/ also runs in pages`
      : null;
  }
  if (target.startsWith('.')) {
    const resolved = path.posix.join(path.posix.dirname(file), target);
    if (resolved.split('/')[0] === room) return null;
    return isTest ? null : `imports '${target}' out of its room: use the # alias`;
  }
  if (!target.startsWith('#') || isTest) return null;
  const other = target.slice(1).split('/')[0] ?? '';
  if (other === room || other === 'schema' || allowed.includes(other)) return null;
  const rule = allowed.length > 0 ? `only from ${allowed.join(', ')}` : 'from no other room';
  return `imports '${target}': src/${room}/ may import ${rule}`;
}

function pageBreachOf(file: string, target: string): string | null {
  const [, folder = '', ...inside] = file.split('/');
  if (inside.length === 0) return null;
  const place = PAGE_FOLDERS.indexOf(folder);
  if (place < 0) return `src/renderer/${folder}/ has no place among PAGE_FOLDERS`;
  const resolved = target.startsWith('#')
    ? target.slice(1)
    : path.posix.join(path.posix.dirname(file), target);
  const [room, other = ''] = resolved.split('/');
  if (room !== 'renderer' || PAGE_FOLDERS.indexOf(other) <= place) return null;
  const lower = PAGE_FOLDERS.slice(0, place).join(', ') || 'no other folder of the pages';
  return `imports '${target}': src/renderer/${folder}/ may import only from ${lower}`;
}

export function checkRooms(sourceFolder: string): RoomBreach[] {
  return readdirSync(sourceFolder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file))
    .map((file) => file.replaceAll('\\', '/'))
    .flatMap((file) => roomBreaches(file, readFileSync(path.join(sourceFolder, file), 'utf8')));
}
