import { hostedService } from '#renderer/data/bridge.ts';
import { useCofounderRuntime } from '../../settings/runtime.ts';

/** Nobody else reads what a co-founder on this machine shares, and it hears of no other's templates. */
export const useSharing = (): boolean =>
  useCofounderRuntime().data?.mode === 'cloud' && !hostedService().isLocal;
