/** Conversions that the hosted service sends back to ad networks. */

import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type {
  SignalDelivery,
  SignalOutcome,
  SignalsChange,
  SignalsConfig,
} from '#common/analytics.ts';
import { callApp, queryText, worthRetrying } from './calls.ts';
import { isSelfHostKey, signalsKey } from './keys.ts';

export const useSignalsConfig = (key: string) =>
  useQuery({
    queryKey: [...signalsKey(key), 'config'],
    queryFn: () => callApp<SignalsConfig>(key, 'GET', '/signals'),
    enabled: !isSelfHostKey(key),
    retry: worthRetrying,
  });

export const useSignalDeliveries = (key: string, status?: string) =>
  useQuery({
    queryKey: [...signalsKey(key), 'deliveries', status ?? ''],
    queryFn: () =>
      callApp<{ deliveries: SignalDelivery[] }>(
        key,
        'GET',
        `/signals/deliveries${queryText({ status })}`,
      ),
    enabled: !isSelfHostKey(key),
    retry: worthRetrying,
    staleTime: 15_000,
    placeholderData: keepPreviousData,
  });

/** The log tells of every change. */
function useSignalsMutation<Input, Reply>(key: string, run: (input: Input) => Promise<Reply>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: signalsKey(key) }),
  });
}

export const useUpdateSignalsConfig = (key: string) =>
  useSignalsMutation(key, (change: SignalsChange) => callApp(key, 'PATCH', '/signals', change));

export const useSendSignalTest = (key: string) =>
  useSignalsMutation(key, (platform: string) =>
    callApp<SignalOutcome>(key, 'POST', '/signals/test', { platform }),
  );

export const useRetrySignalDelivery = (key: string) =>
  useSignalsMutation(key, (deliveryId: string) =>
    callApp(key, 'POST', `/signals/deliveries/${encodeURIComponent(deliveryId)}/retry`),
  );
