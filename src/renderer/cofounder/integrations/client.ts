/** The co-founder's connections, as its pages read and change them. */

import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { actionRoutes } from '#common/api/actions.ts';
import { askRoutes } from '#common/api/ask.ts';
import {
  type IntegrationRow,
  integrationHealthRoutes,
  integrationRoutes,
} from '#common/api/integrations.ts';
import { isOAuthProvider, oauthRoutes } from '#common/api/oauth.ts';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, apiQuery, useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { useCofounderRuntime } from '../settings/runtime.ts';

const PAIRING_CHECK_MS = 3000;

/** `isPairing` asks again and again: the owner presses Start on another device. */
export function useCofounderIntegrations({ isPairing = false } = {}) {
  const query = useApiQuery(
    integrationRoutes.listIntegrations,
    {},
    { staleTime: 30_000, retries: 2, refetchInterval: isPairing && PAIRING_CHECK_MS },
  );
  const rows = query.data?.integrations ?? null;
  const byProvider = useMemo(
    () => new Map((rows ?? []).map((row): [string, IntegrationRow] => [row.provider, row])),
    [rows],
  );
  return { query, rows, byProvider };
}

/** The integrations first, then what else they have an effect on. */
const CHANGED = [
  integrationRoutes.listIntegrations,
  integrationHealthRoutes,
  preferenceRoutes.getPreferences,
  actionRoutes.listActions,
  askRoutes.listAskThreads,
] as const;

export const useSaveIntegration = () =>
  useApiChange(integrationRoutes.upsertIntegration, ...CHANGED);

export const useDisconnectIntegration = () =>
  useApiChange(integrationRoutes.deleteIntegration, ...CHANGED);

/** Opens the service's own page, where the owner agrees; what changes by that is then out of date. */
export const useStartOAuth = () =>
  useApiChange(
    async (flow: { provider: string; another?: boolean }) => {
      const { authorizeUrl } = await callApi(oauthRoutes.startOAuth, flow);
      if (!authorizeUrl) throw new Error('Failed to start OAuth');
      await desktop().openExternal(authorizeUrl);
    },
    ...CHANGED,
  );

/** In the cloud the service has apps of its own at other services; here the owner pastes a key. */
export const useSignsIn = (provider: string): boolean =>
  useCofounderRuntime().data?.mode === 'cloud' && isOAuthProvider(provider);

export const useStartTelegramLink = () =>
  useMutation({ mutationFn: () => callApi(integrationRoutes.startTelegramLink, {}) });

/** Slow to ask for, and seldom new: they load again when the connection was changed. */
const LISTING = { staleTime: 5 * 60_000, retries: 1, placeholderData: keepPreviousData };

/** What GitHub lists also tells whether the connection works. */
export const useGithubRepos = ({ updated_at }: IntegrationRow) =>
  useQuery({
    ...apiQuery(integrationRoutes.listGithubInstallationRepos, {}, LISTING),
    queryKey: [...apiKey(integrationRoutes.listGithubInstallationRepos), updated_at],
  });

export const useNotionDatabases = () =>
  useApiQuery(integrationRoutes.listNotionDatabases, {}, LISTING);
