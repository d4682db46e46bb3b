import { useMutation, useQueryClient } from '@tanstack/react-query';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';
import { seoKeys } from './keys.ts';

type Key = readonly unknown[];

/** A request that changes something; what it outdates is read again, everything unless said otherwise. */
export function useSeoChange<Input = void, Result = unknown>(
  run: (input: Input) => Promise<Result>,
  outdated: (result: Result, input: Input) => readonly Key[] = () => [seoKeys.all],
  /** For those who follow the request from elsewhere. */
  mutationKey?: Key,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationKey,
    mutationFn: run,
    onSuccess: (result, input) => {
      for (const queryKey of outdated(result, input)) {
        void queryClient.invalidateQueries({ queryKey });
      }
      // The sidebar counts what lies here.
      void queryClient.invalidateQueries({ queryKey: localDataKeys.overview });
    },
  });
}
