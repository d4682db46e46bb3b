/** Where videos are made: by the hosted service, or on this machine with the owner's own keys. */

import {
  type QueryClient,
  useMutation,
  useMutationState,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { KeyRound } from 'lucide-react';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { useSession } from '#renderer/data/session.ts';
import { Button, SegmentedControl, type SegmentedOption } from '#renderer/ui/controls.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useUgcHost } from '../navigation.tsx';
import { studioKeys, ugcKeys, ugcLocalKeys, ugcModeKey } from './keys.ts';
import { useUgcLocalStatus } from './queries.ts';
import { getUgcMode, keepUgcMode, type UgcMode } from './request.ts';

const ROUTE = { provider: 'fal', capability: 'ugc' } as const;

/** What the other side answered isn't shown: only what is on screen is asked for anew. */
async function changeSide(queryClient: QueryClient, mode: UgcMode): Promise<void> {
  if (mode === getUgcMode()) return;
  keepUgcMode(mode);
  const families: readonly unknown[] = [ugcKeys.all[0], studioKeys.all[0], ugcLocalKeys.all[0]];
  await queryClient.resetQueries({
    predicate: ({ queryKey }) => families.includes(queryKey[0]) && queryKey[1] !== ugcModeKey[1],
  });
}

export function useUgcMode() {
  const queryClient = useQueryClient();
  return useQuery({
    queryKey: ugcModeKey,
    queryFn: async () => {
      const mode = await desktop().getRoutingMode(ROUTE.provider, ROUTE.capability);
      void changeSide(queryClient, mode);
      return mode;
    },
    // It can be changed among the settings too.
    staleTime: 0,
  });
}

export const useIsLocalUgc = (): boolean => useUgcMode().data === 'local';

type ModeChoice = {
  mode: UgcMode;
  accessToken: string | null;
  /** Ends what belongs to the side that is left; when it can't, nothing changes. */
  onLeave?: () => Promise<void>;
};

export function useSetUgcMode() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationKey: ugcModeKey,
    mutationFn: async ({ mode, accessToken, onLeave }: ModeChoice) => {
      await onLeave?.();
      return desktop().setRoutingPreference({
        ...ROUTE,
        mode,
        accessToken: accessToken ?? undefined,
      });
    },
    onSuccess: (_, { mode }) => {
      queryClient.setQueryData(ugcModeKey, mode);
      return changeSide(queryClient, mode);
    },
  });
}

/** Why the latest change failed, also for the screen that whoever chose it was led to. */
const useModeError = (): Error | null | undefined =>
  useMutationState({
    filters: { mutationKey: ugcModeKey },
    select: ({ state }) => state.error,
  }).at(-1);

const MODE_OPTIONS: readonly SegmentedOption<UgcMode>[] = [
  { value: 'cloud', label: 'Cloud' },
  { value: 'local', label: 'Local' },
];

type UgcModeSwitchProps = Pick<ModeChoice, 'onLeave'> & { className?: string };

/** Left out where there is no hosted service to choose. */
export function UgcModeSwitch({ className, onLeave }: UgcModeSwitchProps) {
  const { data: mode = 'cloud', isPending } = useUgcMode();
  const { accessToken } = useSession();
  const change = useSetUgcMode();
  const error = useModeError();
  if (hostedService().isLocal) return null;
  if (isPending) return <Spinner className={className} />;
  return (
    <>
      {error && (
        <p
          role="alert"
          title={error.message}
          className="max-w-72 truncate text-label text-destructive"
        >
          {error.message}
        </p>
      )}
      <SegmentedControl
        aria-label="Generation mode"
        className={className}
        value={mode}
        onValueChange={(next) => change.mutate({ mode: next, accessToken, onLeave })}
        options={MODE_OPTIONS}
      />
    </>
  );
}

/** Whose account pays, as far as the user has one of their own. */
export function UgcBalance() {
  const isLocal = useIsLocalUgc();
  const { data: status } = useUgcLocalStatus();
  const { openUgcSettings } = useUgcHost();
  if (!isLocal || !status) return null;
  if (!status.falKey) {
    return (
      <Button variant="outline" size="sm" className="text-warning" onClick={openUgcSettings}>
        <KeyRound aria-hidden />
        Add your fal key
      </Button>
    );
  }
  return (
    <Badge variant="outline" title="Generations are billed to your own fal account">
      Your fal key{status.elevenLabsKey && ' · ElevenLabs'}
    </Badge>
  );
}
