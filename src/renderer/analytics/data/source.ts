/** Where the analytics come from, and which apps are measured there. */

import { type QueryKey, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { AnalyticsSourceConfig } from '#bridge/application.ts';
import type { AnalyticsSettings, AppLink, ServerApp } from '#common/analytics.ts';
import {
  analyticsRoutes,
  hostedAnalyticsRoutes as hosted,
  isServerAppKey,
  analyticsServerRoutes as server,
  serverAppId,
} from '#common/api/analytics.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { apiKey, reload, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';

const SOURCE: QueryKey = ['analytics-source'];

export const useAnalyticsSource = () =>
  useQuery({ queryKey: SOURCE, queryFn: () => desktop().getAnalyticsSource() });

type SourceUpdate = { mode: 'cloud' | 'self-host'; baseUrl?: string; adminToken?: string };

function useSourceMutation<Input>(run: (input: Input) => Promise<AnalyticsSourceConfig>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: (source) => {
      // At once, so that the tab changes over without waiting for a read.
      queryClient.setQueryData(SOURCE, source);
      void reload(queryClient, SOURCE, analyticsRoutes, server);
    },
  });
}

export const useUpdateAnalyticsSource = () =>
  useSourceMutation((update: SourceUpdate) => desktop().analyticsSourceUpdate(update));

export const useClearAnalyticsSource = () =>
  useSourceMutation<void>(() => desktop().analyticsSourceClear());

export const useCloudAnalyticsApps = () => useApiQuery(hosted.listApps, {}, { retries: 2 });
export const useEnableAnalytics = () => useApiChange(hosted.enableApp, hosted.listApps);

async function listServerApps(): Promise<ServerApp[]> {
  const { apps }: { apps?: ServerApp[] } = await callApi(server.listServerApps, {});
  if (apps) return apps;
  throw new ApiError('This is no Orvanta Analytics server: it lists no apps.', 200);
}

export const useServerApps = () =>
  useQuery({ queryKey: apiKey(server.listServerApps), queryFn: listServerApps });

export const useCreateServerApp = () => useApiChange(server.createServerApp, server);
export const useUpdateServerApp = () => useApiChange(server.updateServerApp, server);

export const serverAppLink = (app: ServerApp, baseUrl: string): AppLink => ({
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
async function getSettings(appId: string): Promise<AnalyticsSettings> {
  if (!isServerAppKey(appId)) return callApi(hosted.getSettings, { appId });
  const app = (await listServerApps()).find(({ id }) => id === serverAppId(appId));
  if (!app) throw new ApiError('App not found on your server.', 404, 'NOT_FOUND');
  return settingsOf(app);
}

const settingsKey = (appId: string) => [...apiKey(hosted.getSettings), { appId }];

export const useAnalyticsSettings = (appId: string) =>
  useQuery({ queryKey: settingsKey(appId), queryFn: () => getSettings(appId) });

/** Figures are cut by them, so all of the app's load again. */
export function useUpdateAnalyticsSettings(appId: string) {
  const queryClient = useQueryClient();
  return useApiChange(async (patch: Partial<AnalyticsSettings>) => {
    const saved = isServerAppKey(appId)
      ? await callApi(server.updateServerApp, { id: serverAppId(appId), ...patch })
      : await callApi(hosted.updateSettings, { appId, ...patch });
    queryClient.setQueryData(settingsKey(appId), settingsOf(saved));
  }, analyticsRoutes);
}
