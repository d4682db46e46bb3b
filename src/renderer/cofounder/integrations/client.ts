/** The co-founder's connections, as its pages read and change them. */

import { keepPreviousData, useMutation } from '@tanstack/react-query';
import { useMemo } from 'react';
import { type IntegrationRow, integrationRoutes } from '#common/api/integrations.ts';
import { isOAuthProvider, oauthRoutes } from '#common/api/oauth.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { callCofounder } from '../data/calls.ts';
import { cofounderKeys } from '../data/keys.ts';
import { useCofounderChange, useCofounderQuery, useShownChange } from '../data/requests.ts';
import { useCofounderRuntime } from '../settings/runtime.ts';

const PAIRING_CHECK_MS = 3000;

/** `isPairing` asks again and again: the owner presses Start on another device. */
export function useCofounderIntegrations({ isPairing = false } = {}) {
  const query = useCofounderQuery(
    cofounderKeys.integrations,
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
  cofounderKeys.integrations,
  cofounderKeys.integrationHealth,
  cofounderKeys.preferences,
  cofounderKeys.actions,
  cofounderKeys.askThreads,
] as const;

export const useSaveIntegration = () =>
  useShownChange(callCofounder(integrationRoutes.upsertIntegration), ...CHANGED);

export const useDisconnectIntegration = () =>
  useShownChange(callCofounder(integrationRoutes.deleteIntegration), ...CHANGED);

/** Opens the service's own page, where the owner agrees; what changes by that is then out of date. */
export const useStartOAuth = () =>
  useCofounderChange(
    async (flow: { provider: string; another?: boolean }) => {
      const { authorizeUrl } = await callCofounder(oauthRoutes.startOAuth)(flow);
      if (!authorizeUrl) throw new Error('Failed to start OAuth');
      await desktop().openExternal(authorizeUrl);
    },
    ...CHANGED,
  );

/** In the cloud the service has apps of its own at other services; here the owner pastes a key. */
export const useSignsIn = (provider: string): boolean =>
  useCofounderRuntime().data?.mode === 'cloud' && isOAuthProvider(provider);

export const useStartTelegramLink = () =>
  useMutation({ mutationFn: () => callCofounder(integrationRoutes.startTelegramLink)({}) });

/** Slow to ask for, and seldom new: they load again when the connection was changed. */
const LISTING = { staleTime: 5 * 60_000, retries: 1, placeholderData: keepPreviousData };

/** What GitHub lists also tells whether the connection works. */
export const useGithubRepos = ({ updated_at }: IntegrationRow) =>
  useCofounderQuery(
    [...cofounderKeys.githubRepos, updated_at],
    integrationRoutes.listGithubInstallationRepos,
    {},
    LISTING,
  );

export const useNotionDatabases = () =>
  useCofounderQuery(
    cofounderKeys.notionDatabases,
    integrationRoutes.listNotionDatabases,
    {},
    LISTING,
  );
