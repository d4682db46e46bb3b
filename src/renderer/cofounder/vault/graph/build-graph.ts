/** The memory as a graph: facts and episodes around the app that they are about, and what came of what. */

import type { MemoryLink, StoredEpisode, StoredFact } from '#common/api/memory.ts';
import { capitalized } from '#common/capitalized.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { COLORS, classifyEpisode, colorForFact } from './colours.ts';

export type VaultNode = {
  id: string;
  kind: 'global' | 'app' | 'fact' | 'episode';
  label: string;
  /** Its size beside the others'. */
  val: number;
  color: string;
  iconUrl?: string | null;
  /** Around which node a fact or an episode lies. */
  anchorId?: string;
  fact?: StoredFact;
  episode?: StoredEpisode;
  /** From the layout first, then moved by the forces. */
  x?: number;
  y?: number;
};

export type VaultLink = { source: string; target: string; kind?: 'causal' | 'ownership' };

export type VaultGraph = { nodes: VaultNode[]; links: VaultLink[] };

type Memory = {
  apps: readonly UserApp[];
  facts: readonly StoredFact[];
  episodes: readonly StoredEpisode[];
  links: readonly Pick<MemoryLink, 'sourceType' | 'sourceId' | 'targetType' | 'targetId'>[];
};

const EPISODE_LABEL_CHARS = 40;
/** Keys of facts from a source begin with the source's id, which tells a reader nothing. */
const SOURCE_MARK = /^[0-9a-f]{8}_/;
const TARGETS: Readonly<Record<string, string>> = { episode: 'ep', fact: 'fact' };

export function buildGraph({ apps, facts, episodes, links }: Memory): VaultGraph {
  const nodes = new Map<string, VaultNode>();
  const edges: VaultLink[] = [];
  const add = (node: VaultNode) => nodes.set(node.id, node);
  const anchorOf = (appId: string | null) => {
    if (!appId) return 'global';
    const id = `app:${appId}`;
    if (!nodes.has(id)) add(appNode(id, appId, apps));
    return id;
  };

  add({ id: 'global', kind: 'global', label: 'Global', val: 8, color: COLORS.global });
  for (const fact of facts) {
    const id = `fact:${fact.id}`;
    const anchorId = anchorOf(fact.app_id);
    const val = fact.status === 'pending' ? 2.5 : 3.5;
    const label = capitalized(fact.key.replace(SOURCE_MARK, '').replaceAll('_', ' '));
    add({ id, kind: 'fact', label, val, color: colorForFact(fact), anchorId, fact });
    edges.push({ source: id, target: anchorId });
  }
  for (const episode of episodes) {
    const id = `ep:${episode.id}`;
    const anchorId = anchorOf(episode.app_id);
    const label = episode.summary.slice(0, EPISODE_LABEL_CHARS);
    const color = COLORS[classifyEpisode(episode)];
    add({ id, kind: 'episode', label, val: 4.5, color, anchorId, episode });
    edges.push({ source: id, target: anchorId, kind: 'ownership' });
  }
  for (const { sourceType, sourceId, targetType, targetId } of links) {
    const source = `fact:${sourceId}`;
    const target = `${TARGETS[targetType]}:${targetId}`;
    if (sourceType === 'fact' && nodes.has(source) && nodes.has(target)) {
      edges.push({ source, target, kind: 'causal' });
    }
  }
  const graph = { nodes: [...nodes.values()], links: edges };
  seedGraphLayout(graph.nodes, edges);
  return { ...graph, nodes: sortNodesForPaintOrder(graph.nodes) };
}

function appNode(id: string, appId: string, apps: readonly UserApp[]): VaultNode {
  const app = apps.find(({ app_id }) => String(app_id) === appId);
  return {
    id,
    kind: 'app',
    label: app ? appTitle(app) : `app ${appId}`,
    val: 14,
    color: COLORS.app,
    iconUrl: app?.app_icon_url,
  };
}

/** The small ones first, so that apps lie on top. */
const sortNodesForPaintOrder = (nodes: readonly VaultNode[]) =>
  nodes.toSorted((a, b) => a.val - b.val);

type Point = { x: number; y: number };

const GLOBAL_POSITION: Point = { x: 0, y: -80 };
const RING = { radius: 140, perApp: 42 };
const CHILDREN = { fact: 82, episode: 100, perRound: 8, roundGap: 28 };

/** One of `count` on a circle; the first lies at `from`. */
function onCircle(place: number, count: number, radius: number, from = 0): Point {
  const angle = (2 * Math.PI * place) / Math.max(count, 1) + from;
  return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
}

/** So that the forces have little left to do: apps on a ring, what belongs to them around each. */
export function seedGraphLayout(nodes: readonly VaultNode[], links: readonly VaultLink[]): void {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const apps = nodes.filter(({ kind }) => kind === 'app');
  const radius = RING.radius + RING.perApp * apps.length;
  Object.assign(byId.get('global') ?? {}, GLOBAL_POSITION);
  for (const [place, app] of apps.entries()) {
    Object.assign(app, onCircle(place, apps.length, radius, -Math.PI / 2));
  }
  const owned = links.filter(({ kind }) => kind !== 'causal');
  for (const [anchorId, children] of Map.groupBy(owned, ({ target }) => target)) {
    const { x = 0, y = 0 } = byId.get(anchorId) ?? {};
    for (const [place, { source }] of children.entries()) {
      const child = byId.get(source);
      if (child?.kind !== 'fact' && child?.kind !== 'episode') continue;
      const round = Math.floor(place / CHILDREN.perRound);
      const distance = CHILDREN[child.kind] + CHILDREN.roundGap * round;
      const offset = onCircle(place, children.length, distance);
      Object.assign(child, { x: x + offset.x, y: y + offset.y });
    }
  }
}
