/** The rules of the rooms: which folder under `src/` may import from which, types too. */

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const MAY_IMPORT: Record<string, readonly string[]> = {
  // The tables of the Postgres databases.
  schema: [],
  // What pages and processes share: records, contracts, and rules that need nothing else.
  common: [],
  // What pages may ask of the main process.
  bridge: ['common'],
  // Files, logs, requests, other processes.
  node: ['common'],
  // The system's windows, tray, dialogs and keychain.
  shell: ['common', 'bridge', 'node'],
  // What every service needs, here or hosted: database, sign-in, e-mail, background work.
  server: ['common', 'node'],
  // Clients of outside services, and what their figures mean.
  integrations: ['common', 'node', 'server'],
  // What the video studio shares with the co-founder.
  ugc: ['common', 'node', 'bridge', 'server'],
  // All that the co-founder knows and does.
  cofounder: ['common', 'node', 'server', 'integrations', 'ugc'],
  // Runs the co-founder on this machine.
  worker: ['common', 'node', 'server', 'integrations', 'cofounder'],
  // Stands in for the hosted service where none is set.
  'local-service': [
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
  // The application, but for its pages.
  main: ['common', 'bridge', 'node', 'shell', 'server', 'integrations', 'ugc'],
  // The pages.
  renderer: ['common', 'bridge'],
};

/** These rooms also run in pages, where Node.js modules don't exist. */
const PAGE_ROOMS = new Set(['common', 'bridge', 'renderer']);

/** What these rooms hold, from the ground up: each folder may import from those before it. */
const FLOORS: Record<string, readonly string[]> = {
  cofounder: [
    'models', // language models: catalogue, prices, keys, what happens when one fails
    'preferences', // what the owner has set
    'figures', // what is known of an app in its stores
    'prompts', // what a model is told, and how it is asked for a record
    'automation', // signals, routines, workflows, and when briefings run
    'messaging', // what the co-founder sends: e-mail, push notices, messages of its bot
    'ledger', // goals, commitments, decisions, costs
    'memory', // facts, episodes, hypotheses
    'knowledge', // the owner's documents, profiles and sources
    'actions', // from a proposal to what came of it
    'ai-visibility', // scans of what AI assistants say about an app
    'agents', // missions, a watch on competitors, why a figure moved
    'chat', // questions of the owner, and the tools that answer them
    'aso-review', // store texts looked over before they change
    'telegram', // what the owner writes to the bot
    'brief', // the briefing: what it knows, thinks and sends
    'api', // what pages and other programs may ask
    'hosted', // what only a hosted service runs
  ],
  main: [
    'databases', // the SQLite files: synced figures, and the desktop's own
    'secrets', // keys in the system's keychain
    'datasets', // each provider's tables, reads and sync
    'connections', // the user's accounts at providers
    'syncs', // runs syncs, each in a process of its own
    'connector', // serves the synced figures to paired programs
    'mcp-server', // and to coding agents
    'account', // sign-in, and the way to the hosted service
    'lookups', // reviews, search places, ads: asked of the stores at every look
    'local-chat', // chats with a model on this machine
    'analytics', // where the in-app analytics come from
    'seo', // checks websites and their places on Google
    'ugc', // makes videos
    'heavy-reads', // what takes longer than others may wait, in processes of its own
    'cofounder-worker', // the co-founder's process, and which accounts it may use
    'bridge', // what pages may ask
    'app', // puts it all together
  ],
  renderer: [
    'ui', // the kit
    'data', // session, bridge, the owner's apps
    'app-stores', // apps in the App Store and on Google Play
    'ads',
    'analytics',
    'social',
    'ai-visibility',
    'seo',
    'cofounder', // Launchmate
    'ugc',
    'terminal',
    'local-chat',
    'settings',
    'app-page', // one app, with tabs from every area
    'app', // window, sidebar, palette
    'kit', // shows the parts of the kit
    'main.tsx',
  ],
};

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
      (isTest ? null : floorBreachOf(file, target));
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

function floorBreachOf(file: string, target: string): string | null {
  const resolved = target.startsWith('#')
    ? target.slice(1)
    : path.posix.join(path.posix.dirname(file), target);
  if (resolved.includes('/hosted/') && !file.includes('/hosted/')) {
    return `imports '${target}', which only a hosted service runs`;
  }
  const [room = '', folder = ''] = file.split('/');
  const floors = FLOORS[room];
  if (!floors) return null;
  const place = floors.indexOf(folder);
  if (place < 0) return `src/${room}/${folder} has no place among FLOORS`;
  const [otherRoom, other = ''] = resolved.split('/');
  if (otherRoom !== room || floors.indexOf(other) <= place) return null;
  const lower = floors.slice(0, place).join(', ') || 'no other folder of its room';
  return `imports '${target}': src/${room}/${folder}/ may import only from ${lower}`;
}

export function checkRooms(sourceFolder: string): RoomBreach[] {
  return readdirSync(sourceFolder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file))
    .map((file) => file.replaceAll('\\', '/'))
    .flatMap((file) => roomBreaches(file, readFileSync(path.join(sourceFolder, file), 'utf8')));
}
