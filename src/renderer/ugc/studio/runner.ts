/** Starts runs of the open file, for every control of the editor that does. */

import { useMutation } from '@tanstack/react-query';
import { createContext, use, useEffect, useMemo } from 'react';
import { useStudioMutations } from '../data/studio-files.ts';
import { useStudioStore } from './editor-store/store.ts';

type StudioRunner = {
  runNodes: (nodeIds: string[]) => void;
  /** The file has a run under way. */
  isRunning: boolean;
  isStarting: boolean;
  /** Why the last run did not start. */
  error: Error | null;
};

const StudioRunnerContext = createContext<StudioRunner | null>(null);

export const StudioRunnerProvider = StudioRunnerContext;

export function useStudioRunner(): StudioRunner {
  const runner = use(StudioRunnerContext);
  if (!runner) throw new Error('Nodes run only in the studio’s editor.');
  return runner;
}

export function useFileRunner(fileId: string, isRunning: boolean): StudioRunner {
  const { startRun } = useStudioMutations();
  const start = useMutation({
    mutationFn: async (nodeIds: string[]) => {
      // What runs is what is on screen.
      await useStudioStore.getState().flush();
      return startRun.mutateAsync({ fileId, nodeIds });
    },
  });
  const { mutate, isPending, error, reset } = start;
  useEffect(() => {
    if (!error) return undefined;
    // What was refused may be right after a change.
    return useStudioStore.subscribe((now, before) => {
      if (now.nodes !== before.nodes || now.edges !== before.edges) reset();
    });
  }, [error, reset]);
  return useMemo(
    () => ({ runNodes: mutate, isRunning, isStarting: isPending, error }),
    [mutate, isRunning, isPending, error],
  );
}
