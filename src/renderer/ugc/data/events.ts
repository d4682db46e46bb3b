import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { studioKeys, ugcKeys } from './keys.ts';
import { useIsLocalUgc } from './mode.tsx';

/** Keeps what is shown in step with what the engine on this machine does. */
export function useUgcLocalEvents(): void {
  const queryClient = useQueryClient();
  const isLocal = useIsLocalUgc();
  useEffect(() => {
    if (!isLocal) return undefined;
    return desktop().onUgcLocalEvent(({ fileId, runId }) => {
      for (const queryKey of [studioKeys.file(fileId), studioKeys.run(runId), ugcKeys.all]) {
        void queryClient.invalidateQueries({ queryKey });
      }
    });
  }, [isLocal, queryClient]);
}
