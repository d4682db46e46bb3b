import { useEffect, useState } from 'react';
import { PORT_TABLE } from '#common/studio-graph.ts';
import type { RunQuote } from '#common/ugc.ts';
import { createPause } from '#renderer/ui/pause.ts';
import { studioKeys } from '../data/keys.ts';
import { useAnswer } from '../data/queries.ts';
import { quoteStudioRun } from '../data/studio-files.ts';
import type { StudioNode } from './editor-store/canvas-graph.ts';
import { useStudioStore } from './editor-store/store.ts';

const QUOTE_DEBOUNCE_MS = 500;

/** The selected nodes that do work in a run. */
export const runnableIdsOf = (nodes: readonly StudioNode[]): string[] =>
  nodes.filter(({ type, selected }) => selected && PORT_TABLE[type].executable).map(({ id }) => id);

/** All that the price of a run depends on: not where nodes lie. */
const pricedNow = () => {
  const { nodes, edges, results } = useStudioStore.getState();
  return {
    nodeIds: runnableIdsOf(nodes),
    nodes: nodes.map(({ id, data }) => [id, data, results[id]?.status]),
    edges: edges.map(({ id }) => id),
  };
};

type Priced = ReturnType<typeof pricedNow>;

type QuoteState = { quote: RunQuote | null; quoting: boolean; error: string | null };

/** What running these nodes costs, asked for once the user pauses. */
export function useRunQuote(
  fileId: string,
  runnableIds: readonly string[],
  enabled: boolean,
): QuoteState {
  const priced = useSettled();
  const isWanted = enabled && runnableIds.length > 0;
  const isSettled = priced?.nodeIds.join() === runnableIds.join();
  const { data, isFetching, error } = useAnswer({
    queryKey: [...studioKeys.quote(fileId), priced],
    queryFn: async () => {
      await useStudioStore.getState().flush();
      return quoteStudioRun({ fileId, nodeIds: priced?.nodeIds ?? [] });
    },
    enabled: isWanted && isSettled,
    gcTime: 0,
  });
  if (!isWanted) return { quote: null, quoting: false, error: null };
  if (!isSettled) return { quote: null, quoting: true, error: null };
  return {
    quote: data ?? null,
    quoting: isFetching,
    error: error && (error.message || 'Could not price this run'),
  };
}

/** The graph as it was when nothing had changed for a moment. */
function useSettled(): Priced | null {
  const [priced, setPriced] = useState<Priced | null>(null);
  useEffect(() => {
    const { after, cancel } = createPause(QUOTE_DEBOUNCE_MS);
    const settle = () => after(() => setPriced(pricedNow()));
    settle();
    const stop = useStudioStore.subscribe((now, before) => {
      const isSame =
        now.nodes === before.nodes && now.edges === before.edges && now.results === before.results;
      if (!isSame) settle();
    });
    return () => {
      stop();
      cancel();
    };
  }, []);
  return priced;
}
