import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { providerLabel } from '#common/providers.ts';
import type { KeptKeys } from '#common/store-accounts.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';

const KEYS = ['keys-in-cloud'];

/** What Launchmate reads with each in the cloud. */
const USES: Readonly<Record<keyof KeptKeys, string>> = {
  app_store_connect: 'your apps’ App Store figures',
  google_play: 'your apps’ Google Play figures',
  apple_search_ads: 'what your ads cost and bring',
  revenuecat: 'your subscriptions',
  superwall: 'what your paywalls earn',
};

type KeyInCloudProps = { provider: string; isSaved: boolean };

/** Only the owner decides whether a key leaves this machine. */
export function KeyInCloud({ provider, isSaved }: KeyInCloudProps) {
  const queryClient = useQueryClient();
  const isOffered = Object.hasOwn(USES, provider) && !hostedService().isLocal;
  const query = useQuery({
    queryKey: KEYS,
    queryFn: () => desktop().listKeysInCloud(),
    enabled: isOffered,
  });
  const change = useMutation({
    mutationFn: (isKept: boolean) => desktop().keepKeyInCloud(provider, isKept),
    onSettled: () => queryClient.invalidateQueries({ queryKey: KEYS }),
  });
  const isKept = query.data?.includes(provider) ?? false;
  // In another's workspace Launchmate reads with its owner's keys.
  const isTeammate = useWorkspaceStore(({ active }) => active?.isOwn === false);
  if (!isOffered || (!isKept && (!isSaved || isTeammate))) return null;
  const label = `Launchmate uses this key in the cloud`;
  const what = USES[provider as keyof KeptKeys];
  return (
    <div className="grid gap-2 border-t border-border pt-4">
      <SettingsRow
        label={label}
        hint={
          isKept
            ? `Its servers keep the key encrypted and read ${what} with it. Turn this off and they forget the key.`
            : `Its briefings and chat know ${what} only once you let its servers keep the ${providerLabel(provider)} key, encrypted.`
        }
      >
        <Switch
          aria-label={label}
          checked={change.isPending ? change.variables : isKept}
          disabled={!query.data || change.isPending}
          onCheckedChange={(isOn) => change.mutate(isOn)}
        />
      </SettingsRow>
      <LoadFailure query={query} what="whether the cloud has this key" />
      <Failure error={change.error} />
    </div>
  );
}
