/** Where the analytics come from, and which apps are measured there. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { AnalyticsSourceConfig } from '#bridge/application.ts';
import type { AnalyticsSettings, AppLink, CloudApps, ServerApp } from '#common/analytics.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { callApp, cloud, selfHost, worthRetrying } from './calls.ts';
import { appAnalyticsKeys, isSelfHostKey, serverAppId } from './keys.ts';

export const useAnalyticsSource = () =>
  useQuery({
    queryKey: appAnalyticsKeys.source(),
    queryFn: () => desktop().getAnalyticsSource(),
  });

type SourceUpdate = { mode: 'cloud' | 'self-host'; baseUrl?: string; adminToken?: string };

function useSourceMutation<Input>(run: (input: Input) => Promise<AnalyticsSourceConfig>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: (source) => {
      // At once, so that the tab changes over without waiting for a read.
      queryClient.setQueryData(appAnalyticsKeys.source(), source);
      void queryClient.invalidateQueries({ queryKey: appAnalyticsKeys.all });
    },
  });
}

export const useUpdateAnalyticsSource = () =>
  useSourceMutation((update: SourceUpdate) => desktop().analyticsSourceUpdate(update));

export const useClearAnalyticsSource = () =>
  useSourceMutation<void>(() => desktop().analyticsSourceClear());

export const useCloudAnalyticsApps = () =>
  useQuery({
    queryKey: appAnalyticsKeys.cloudApps(),
    queryFn: () => cloud<CloudApps>('GET', '/apps'),
    retry: worthRetrying,
  });

async function listSelfHostApps(): Promise<{ apps: ServerApp[] }> {
  const { apps } = await selfHost<{ apps?: ServerApp[] }>('GET', '/v1/apps');
  if (apps) return { apps };
  throw new ApiError('This is no Orvanta Analytics server: it lists no apps.', 200);
}

export const useSelfHostApps = () =>
  useQuery({
    queryKey: appAnalyticsKeys.serverApps(),
    queryFn: listSelfHostApps,
    retry: worthRetrying,
  });

function useAppsMutation<Input>(
  queryKey: readonly string[],
  run: (input: Input) => Promise<unknown>,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: () => queryClient.invalidateQueries({ queryKey }),
  });
}

export const useEnableAnalytics = (storeAppId: string) =>
  useAppsMutation<void>(appAnalyticsKeys.cloudApps(), () => callApp(storeAppId, 'POST', '/enable'));

type NewServerApp = { name: string; platform: StorePlatform; storeAppId: string };

export const useCreateSelfHostApp = () =>
  useAppsMutation(appAnalyticsKeys.serverApps(), (app: NewServerApp) =>
    selfHost('POST', '/v1/apps', app),
  );

export const useLinkSelfHostApp = () =>
  useAppsMutation(
    appAnalyticsKeys.serverApps(),
    ({ serverAppId: id, storeAppId }: { serverAppId: string; storeAppId: string }) =>
      selfHost('PATCH', `/v1/apps/${encodeURIComponent(id)}`, { storeAppId }),
  );

export const selfHostLink = (app: ServerApp, baseUrl: string): AppLink => ({
  appId: app.storeAppId ?? '',
  publishableKey: app.publishableKey,
  linkOrigin: baseUrl,
});

const settingsOf = ({ notifySales, timeZone, funnel }: AnalyticsSettings): AnalyticsSettings => ({
  notifySales,
  timeZone,
  funnel,
});

/** The owner's server keeps them with the app. */
async function getSettings(key: string): Promise<AnalyticsSettings> {
  if (!isSelfHostKey(key)) return callApp(key, 'GET', '/settings');
  const { apps } = await listSelfHostApps();
  const app = apps.find(({ id }) => id === serverAppId(key));
  if (!app) throw new ApiError('App not found on your server.', 404, 'NOT_FOUND');
  return settingsOf(app);
}

async function updateSettings(
  key: string,
  patch: Partial<AnalyticsSettings>,
): Promise<AnalyticsSettings> {
  const path = isSelfHostKey(key) ? '' : '/settings';
  return settingsOf(await callApp<AnalyticsSettings>(key, 'PATCH', path, patch));
}

export const useAnalyticsSettings = (key: string) =>
  useQuery({
    queryKey: appAnalyticsKeys.view(key, 'settings'),
    queryFn: () => getSettings(key),
    retry: worthRetrying,
  });

/** Figures are cut by them, so all of the app's load again. */
export function useUpdateAnalyticsSettings(key: string) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (patch: Partial<AnalyticsSettings>) => updateSettings(key, patch),
    onSuccess: (settings) => {
      queryClient.setQueryData(appAnalyticsKeys.view(key, 'settings'), settings);
      void queryClient.invalidateQueries({ queryKey: appAnalyticsKeys.app(key) });
    },
  });
}
