/** Goes through every page that the window's own lists lead to, and tells what each of them took. */

import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type BridgeRequests, REQUEST_CHANNELS } from '#bridge/contract.ts';
import type { FromPage, ToPage } from '#bridge/wire.ts';
import { fieldsOf } from '#common/loose-values.ts';
import type { Instance } from '../../e2e/harness.ts';
import { type Held, heldOf } from './held.ts';

export type BridgeRequest = Extract<FromPage, { kind: 'request' }>;

export type Asked = {
  name: string;
  /** Null for what the main process doesn't answer. */
  request: BridgeRequest | null;
  bytes: number;
  from: number;
  to: number;
};

export type SeenPage = {
  name: string;
  nodes: number;
  asked: Asked[];
  /** The main process, meanwhile. */
  held: Held[];
};

export async function visitPages(
  instance: Instance,
  onSeen?: (page: SeenPage) => void,
): Promise<SeenPage[]> {
  const { page } = instance;
  const requests = watchRequests(page);
  const seen: SeenPage[] = [];
  const known = new Set<string>();
  let heldBefore = heldOf(instance.output()).length;
  // No start goes without.
  if (heldBefore === 0) throw new Error('Nobody watches the main process.');

  const look = async (name: string) => {
    await requests.settled();
    const held = heldOf(instance.output());
    const nodes = await page.locator('body *').count();
    const one = { name, nodes, asked: requests.take(), held: held.slice(heldBefore) };
    heldBefore = held.length;
    seen.push(one);
    onSeen?.(one);
  };
  /** The innermost lists first, since their pages go with the one around them. */
  const openAll = async () => {
    for (;;) {
      const ways = await page.evaluate(findWays, WAYS);
      const place = ways.findLastIndex((name) => name && !known.has(name));
      const name = ways[place];
      if (!name) return;
      known.add(name);
      await page.locator(WAYS).nth(place).click({ timeout: 10_000 });
      await look(name);
      if ((await page.getByRole('dialog').count()) > 0) await page.keyboard.press('Escape');
    }
  };

  await page.setViewportSize({ width: 1600, height: 1000 });
  await page.reload();
  await page.getByText('Your apps').waitFor();
  await look('Start');
  await openAll();
  await page.getByRole('button', { name: 'Settings', exact: true }).last().click();
  await openAll();
  return seen;
}

/** The first app stands for all, and so does the first row of a table or a list. */
const WAYS = [
  '[aria-label="My apps"] button:nth-child(-n + 2):not([aria-label="Add app"])',
  'nav:not([aria-label="Breadcrumb"]) button.w-full',
  '[role="tab"]',
  '[role="radio"]',
  'main tbody tr[tabindex="0"]:first-child',
  'main :is(ul, [role="list"]) > :first-child button',
].join();

/**
 * Runs in the page. A way's name begins with those of the open pages around it. What is covered has none, and
 * neither has what would change something.
 */
function findWays(selector: string): string[] {
  const around: [Element, string][] = [];
  return [...document.querySelectorAll<HTMLElement>(selector)].map((way) => {
    if (!way.checkVisibility() || way.closest(':disabled, [inert], [aria-hidden="true"]'))
      return '';
    const title = way.querySelector('.truncate') ?? way;
    const text = (way.ariaLabel ?? title.textContent).replace(/\s*\(.*|\d+$/, '').trim();
    const list =
      way.closest('nav, [role="tablist"], [role="radiogroup"], section, tbody, ul') ?? way;
    const trail = around.filter(([of]) => of !== list).map(([, name]) => name);
    const isOpen = way.ariaCurrent === 'page' || way.ariaSelected === 'true';
    if (isOpen && list.matches('nav, section, .ui-tabs-list-line, .ui-tabs-list-second')) {
      around.push([list, text]);
    }
    const entry = way.closest('main :is(ul, [role="list"]) > *');
    if (entry && entry.textContent !== way.textContent) return '';
    if (way.role === 'radio' && trail.includes('Settings')) return '';
    return [...trail, entry || way.matches('tr') ? 'an entry' : text].join(' › ');
  });
}

const ROUNDS = 3;

/**
 * In ms, the quietest of several times: the first one may have loaded what answers, and others were asked for
 * beside it.
 */
export async function heldBy(
  instance: Instance,
  { channel, args }: BridgeRequest,
): Promise<number> {
  const [method] = Object.entries(REQUEST_CHANNELS).find(([, one]) => one === channel) ?? [];
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await wait(200);
    const before = heldOf(instance.output()).length;
    await instance.call(method as keyof BridgeRequests, ...(args as [never])).catch(() => null);
    await wait(50);
    const held = heldOf(instance.output()).slice(before);
    times.push(Math.max(0, ...held.map(({ ms }) => ms)));
  }
  return Math.min(...times);
}

/** Without what differs from app to app. */
function nameOf({ channel, args: [first] }: BridgeRequest): string {
  const path = typeof first === 'string' ? first : fieldsOf(first).path;
  const isPath = typeof path === 'string' && path.startsWith('/');
  return isPath ? path.replace(/\?.*/, '').replace(/\/[^/]*\d[^/]*/g, '/…') : channel;
}

function watchRequests(page: Page) {
  const asked: Asked[] = [];
  const open = new Set<Asked>();
  let lastChange = Date.now();
  const begin = (name: string, request: BridgeRequest | null = null) => {
    const one = { name, request, bytes: 0, from: Date.now(), to: Number.POSITIVE_INFINITY };
    open.add(one);
    asked.push(one);
    lastChange = Date.now();
    return one;
  };
  const end = (one: Asked, bytes: number) => {
    Object.assign(one, { bytes, to: Date.now() });
    open.delete(one);
    lastChange = Date.now();
  };
  page.on('websocket', (socket) => {
    const waiting = new Map<number, Asked>();
    socket.on('framesent', ({ payload }) => {
      if (typeof payload !== 'string') return;
      const message = JSON.parse(payload) as FromPage;
      if (message.kind === 'request') waiting.set(message.id, begin(nameOf(message), message));
    });
    socket.on('framereceived', ({ payload }) => {
      const message: ToPage | { kind: 'piece'; id: number } =
        typeof payload === 'string'
          ? JSON.parse(payload)
          : { kind: 'piece', id: payload.readUInt32LE() };
      const one = message.kind === 'push' ? begin(message.channel) : waiting.get(message.id);
      if (one) end(one, one.bytes + Buffer.byteLength(payload));
    });
    socket.on('close', () => {
      for (const one of waiting.values()) open.delete(one);
    });
  });
  page.on('request', async (request) => {
    const one = begin(new URL(request.url()).pathname);
    const sizes = await request
      .response()
      .then(() => request.sizes())
      .catch(() => null);
    end(one, sizes?.responseBodySize ?? 0);
    // The window's own scripts and pictures don't grow with the data.
    if (!['fetch', 'xhr'].includes(request.resourceType())) asked.splice(asked.indexOf(one), 1);
  });
  return {
    /** Pages that ask again and again never are. */
    settled: async () => {
      const latest = Date.now() + 15_000;
      await wait(200);
      while (Date.now() < latest && (open.size > 0 || Date.now() - lastChange < 400)) {
        await wait(100);
      }
    },
    take: () => asked.splice(0),
  };
}
