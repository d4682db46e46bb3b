/** Where Meta and TikTok are connected: in the browser, or with a token where no hosted service is. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react';
import type { AdNetwork } from '#common/ad-connections.ts';
import { metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { trimmedText } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import {
  type AdsConnectStatus,
  connectInBrowser,
  disconnectAds,
  reloadAds,
  saveAdsToken,
  useAdsConnectStatus,
  useMetaAdAccounts,
  useTikTokAdvertisers,
} from '#renderer/ads/connections.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Meta, TikTok } from '#renderer/ui/brand-marks.tsx';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Checkbox } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { LoadFailure, QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, LoadingState } from '#renderer/ui/states.tsx';
import { FirstSync } from './connections/first-sync.tsx';

type PanelProps = Omit<ComponentProps<typeof FirstSync>, 'provider'> & {
  /** Reads the overview again, which lists the connections. */
  onChanged: () => Promise<void>;
};

export function CloudAdsIntegrationsPanel(panel: PanelProps) {
  return (
    <>
      <p className="max-w-prose text-muted">
        {hostedService().isLocal
          ? `Connect Meta and TikTok with a token of your own. It is kept sealed on ${THIS_MACHINE}.`
          : 'Connect Meta and TikTok via OAuth. Sync caches data locally — no API keys to copy.'}
      </p>
      <div className="grid gap-4">
        <NetworkPanel
          network="meta_ads"
          icon={<Meta className="mt-0.5 size-5 shrink-0" />}
          tokenHint="Made for a system user in Meta’s Business settings, with the permission ads_read; ads_management lets the co-founder change campaigns."
          inBrowser="Opens your browser to authorize Meta. Return to Orvanta Desktop when finished — we'll detect the connection automatically."
          {...panel}
        >
          {(status, change, buttons) => (
            <MetaAccounts status={status} change={change} buttons={buttons} />
          )}
        </NetworkPanel>
        <NetworkPanel
          network="tiktok_ads"
          icon={<TikTok className="mt-0.5 size-5 shrink-0" />}
          tokenHint="The long-term access token of your app in the TikTok API for Business portal."
          inBrowser="Opens your browser to authorize TikTok For Business. Return to Orvanta Desktop when finished — we'll detect the connection automatically."
          {...panel}
        >
          {(status, change, buttons) => (
            <TikTokAdvertiser status={status} change={change} buttons={buttons} />
          )}
        </NetworkPanel>
      </div>
    </>
  );
}

type Connected<Network extends AdNetwork> = Extract<AdsConnectStatus[Network], { connected: true }>;

type NetworkPanelProps<Network extends AdNetwork> = PanelProps & {
  network: Network;
  icon: ReactNode;
  tokenHint: string;
  /** What happens where a hosted service signs in for the owner. */
  inBrowser: string;
  /** `buttons` change the connection as a whole. */
  children: (status: Connected<Network>, change: Change, buttons: ReactNode) => ReactNode;
};

function NetworkPanel<Network extends AdNetwork>(props: NetworkPanelProps<Network>) {
  const { network, icon, tokenHint, inBrowser, onChanged, onSync, onOpenFigures, children } = props;
  const name = providerLabel(network);
  const query = useAdsConnectStatus(network);
  const change = useConnectionChange(onChanged, `Failed to change the ${name} connection`);
  const [isReplacing, setIsReplacing] = useState(false);
  const buttons = (
    <>
      {hostedService().isLocal && (
        <Button variant="outline" onClick={() => setIsReplacing(true)}>
          Replace token
        </Button>
      )}
      <ChangeButton
        change={change}
        what="Disconnect"
        busy="Disconnecting…"
        variant="outline"
        run={() => disconnectAds(network)}
      />
    </>
  );
  return (
    <Panel className="flex gap-3">
      {icon}
      <div className="grid min-w-0 flex-1 gap-4">
        <div>
          <h3 className="flex items-center gap-2 font-medium">
            {name}
            {query.data?.connected && (
              <Badge variant="success" size="sm">
                Connected
              </Badge>
            )}
          </h3>
          <p className="text-label text-muted">
            Connect {name.replace(' Ads', '')} Marketing API to see campaign spend and performance.
          </p>
        </div>
        <QueryView
          query={query}
          loading={<LoadingState size="sm" label={`Loading ${name} status…`} />}
          failure={`Could not load ${name} status.`}
          dense
        >
          {(status) =>
            status.connected && !isReplacing ? (
              <>
                {children(status as Connected<Network>, change, buttons)}
                <FirstSync provider={network} {...{ onSync, onOpenFigures }} />
              </>
            ) : (
              <ConnectForm
                network={network}
                change={change}
                tokenHint={tokenHint}
                onClose={isReplacing ? () => setIsReplacing(false) : undefined}
              >
                {inBrowser}
              </ConnectForm>
            )
          }
        </QueryView>
      </div>
    </Panel>
  );
}

/** Runs one change after the other, and has everything read again that stands on the connection. */
function useConnectionChange(onChanged: PanelProps['onChanged'], failure: string) {
  const queryClient = useQueryClient();
  const change = useMutation({
    scope: { id: failure },
    mutationFn: async ({ run }: { what: string; run: () => Promise<unknown> }) => {
      await run();
      await reloadAds(queryClient);
      await onChanged();
    },
  });
  return {
    start: (what: string, run: () => Promise<unknown>) => change.mutate({ what, run }),
    running: change.isPending ? change.variables.what : null,
    failure: <Failure error={change.error} otherwise={failure} />,
  };
}

type Change = ReturnType<typeof useConnectionChange>;

function ChangeButton({
  change,
  what,
  busy,
  variant = 'default',
  run,
}: {
  change: Change;
  /** Its label, too. */
  what: string;
  busy: string;
  variant?: 'default' | 'outline';
  run: () => Promise<unknown>;
}) {
  const isRunning = change.running === what;
  return (
    <Button
      variant={variant}
      disabled={change.running !== null}
      isBusy={isRunning}
      onClick={() => change.start(what, run)}
    >
      {isRunning ? busy : what}
    </Button>
  );
}

// Connecting

type ConnectFormProps = {
  network: AdNetwork;
  change: Change;
  tokenHint: string;
  /** Given where another token is to take the place of one. */
  onClose?: (() => void) | undefined;
  children: string;
};

/** `children` tells what happens in the browser. */
function ConnectForm({ network, change, tokenHint, onClose, children }: ConnectFormProps) {
  const name = providerLabel(network);
  const isLeft = useIsLeft();
  if (hostedService().isLocal) {
    return <TokenForm network={network} change={change} hint={tokenHint} onClose={onClose} />;
  }
  return (
    <>
      <p className="text-muted">{children}</p>
      {change.failure}
      <div>
        <ChangeButton
          change={change}
          what={`Connect ${name}`}
          busy={`Waiting for ${name.replace(' Ads', '')}…`}
          run={() => connectInBrowser(network, name, isLeft)}
        />
      </div>
    </>
  );
}

/** Nobody waits for a browser once the page is gone. */
function useIsLeft(): () => boolean {
  const isLeft = useRef(false);
  useEffect(() => {
    isLeft.current = false;
    return () => {
      isLeft.current = true;
    };
  }, []);
  return () => isLeft.current;
}

function TokenForm({
  network,
  change,
  hint,
  onClose,
}: Pick<ConnectFormProps, 'network' | 'change' | 'onClose'> & { hint: string }) {
  const isTikTok = network === 'tiktok_ads';
  const known = useAdsConnectStatus('tiktok_ads', isTikTok).data;
  const [accessToken, setAccessToken] = useState('');
  const [advertiserId, setAdvertiserId] = useState(
    (known?.connected && known.defaultAdvertiserId) || '',
  );
  const label = `Connect ${providerLabel(network)}`;
  const isComplete = accessToken.trim() !== '' && (!isTikTok || advertiserId.trim() !== '');
  const save = async () => {
    const token = { accessToken, ...(isTikTok && { advertiserId: advertiserId.trim() }) };
    await saveAdsToken(network, token);
    onClose?.();
  };
  return (
    <form
      className="grid gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete) change.start(label, save);
      }}
    >
      <TextField
        label="Access token"
        hint={hint}
        type="password"
        value={accessToken}
        onChange={setAccessToken}
        autoComplete="off"
        spellCheck={false}
        className="font-mono"
      />
      {isTikTok && (
        <TextField
          label="Advertiser ID"
          hint="The number beside your ad account in TikTok Ads Manager."
          inputMode="numeric"
          value={advertiserId}
          onChange={setAdvertiserId}
          autoComplete="off"
        />
      )}
      {change.failure}
      <div className="flex gap-2">
        <Button
          type="submit"
          disabled={!isComplete || change.running !== null}
          isBusy={change.running !== null}
        >
          {label}
        </Button>
        {onClose && (
          <Button variant="ghost" onClick={onClose}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  );
}

// Meta

type MetaAccountsProps = { status: Connected<'meta_ads'>; change: Change; buttons: ReactNode };

function MetaAccounts({ status, change, buttons }: MetaAccountsProps) {
  const query = useMetaAdAccounts();
  /** Null until something is ticked, and where that is refused. */
  const [edited, setEdited] = useState<readonly string[] | null>(null);
  const ticked = edited ?? status.selectedAdAccounts.map(({ id }) => id);
  const toggle = (id: string) => {
    const next = ticked.includes(id) ? ticked.filter((one) => one !== id) : [...ticked, id];
    setEdited(next);
    change.start('accounts', () =>
      save(next).catch((error) => {
        setEdited(null);
        throw error;
      }),
    );
  };
  const save = async (accounts: readonly string[]) => {
    const [first] = accounts;
    if (!first) throw new Error('Select at least one Meta ad account.');
    const known = status.defaultAdAccountId;
    await callApi(metaAdsRoutes.selectAdAccounts, {
      adAccountIds: accounts,
      preferredDefaultId: known && accounts.includes(known) ? known : first,
    });
  };
  return (
    <>
      <QueryView
        query={query}
        loading={<LoadingState size="sm" label="Loading ad accounts…" />}
        failure="Your ad accounts did not load"
        dense
      >
        {(accounts) => (
          <fieldset className="grid gap-2">
            <legend className="mb-1 text-label text-muted">Ad accounts to work with</legend>
            {accounts.map(({ id, name, currency }) => (
              // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is its control
              <label key={id} className="flex items-center gap-2.5">
                <Checkbox checked={ticked.includes(id)} onCheckedChange={() => toggle(id)} />
                <span title={name ?? id} className="min-w-0 truncate">
                  {name || id}
                </span>
                {name && name !== id && (
                  <span className="font-mono text-label text-muted">{id}</span>
                )}
                {currency && <span className="text-label text-muted">{currency}</span>}
              </label>
            ))}
          </fieldset>
        )}
      </QueryView>
      {change.failure}
      <div className="flex gap-2">{buttons}</div>
    </>
  );
}

// TikTok

type TikTokAdvertiserProps = {
  status: Connected<'tiktok_ads'>;
  change: Change;
  buttons: ReactNode;
};

function TikTokAdvertiser({ status, change, buttons }: TikTokAdvertiserProps) {
  const { defaultAdvertiserId, defaultAdvertiserName, advertiserCount, lastError } = status;
  const query = useTikTokAdvertisers();
  const options = (query.data ?? []).map((one) => {
    const value = String(one.advertiser_id);
    return { value, label: trimmedText(one.name) ?? value };
  });
  // The first is taken where none was chosen.
  const hasAdvertiser = defaultAdvertiserId !== null || advertiserCount + options.length > 0;
  const choose = (advertiserId: string) =>
    change.start('advertiser', () => callApi(tiktokAdsRoutes.selectAdvertiser, { advertiserId }));
  const values: [string, ReactNode][] = [
    [
      'Advertiser',
      options.length > 1 ? (
        <Choice
          key="advertiser"
          size="sm"
          aria-label="Advertiser"
          options={options}
          value={defaultAdvertiserId ?? options[0]?.value ?? ''}
          onChange={choose}
        />
      ) : (
        (defaultAdvertiserName ?? defaultAdvertiserId ?? options[0]?.label)
      ),
    ],
    ['Last error', lastError && <Failure key="error" error={lastError} />],
  ];
  return (
    <>
      <Properties values={values.filter(([, value]) => value)} />
      {!hasAdvertiser && (
        <p className="text-muted">
          Connected, but TikTok returned 0 advertiser accounts. After you create one, refresh here —
          you do not need to reconnect.
        </p>
      )}
      <LoadFailure query={query} what="your advertisers" />
      {change.failure}
      <div className="flex gap-2">
        {!hasAdvertiser && (
          <ChangeButton
            change={change}
            what="Refresh advertisers"
            busy="Refreshing…"
            variant="outline"
            run={() => callApi(tiktokAdsRoutes.listAdvertisers, {})}
          />
        )}
        {buttons}
      </div>
    </>
  );
}
