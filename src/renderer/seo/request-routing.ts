/**
 * Where the screens' requests go: to the hosted service, or to the engine in the main process that works
 * with the owner's own DataForSEO account. Each side keeps its own projects.
 */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { LocalSeoRequest } from '#bridge/seo.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { DataMode } from '#common/providers.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { getAccessToken, getOwnerIdentity } from '#renderer/data/session.ts';
import { seoKeys } from './data/keys.ts';

class SeoApiError extends Error {
  override readonly name = 'SeoApiError';
  readonly code: string;
  readonly status: number;

  constructor(code: string, message: string, status: number) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

const ROUTE = { provider: 'dataforseo', capability: 'seo' } as const;

/** So soon a choice made in the settings is noticed here. */
const MODE_TTL_MS = 5000;

let known: { mode: DataMode; readAt: number } | null = null;

/** The hosted service while nobody can tell. */
async function resolveMode(): Promise<DataMode> {
  if (known && Date.now() - known.readAt < MODE_TTL_MS) return known.mode;
  const answer = await desktop()
    .getRoutingMode(ROUTE.provider, ROUTE.capability)
    .catch((error) => console.warn('Where SEO data come from is unknown:', error));
  const mode = answer === 'local' ? 'local' : 'cloud';
  known = { mode, readAt: Date.now() };
  return mode;
}

type Method = LocalSeoRequest['method'];
type Body = Record<string, unknown>;

async function callCloud(method: Method, path: string, body?: Body): Promise<unknown> {
  const { fetchSeo, sendSeo } = await import('#renderer/data/hosted-api/calls.ts');
  try {
    return await (method === 'GET' ? fetchSeo(path) : sendSeo(method, path, body));
  } catch (error) {
    const { code, status } = fieldsOf(error);
    throw new SeoApiError(
      trimmedText(code) ?? 'UPSTREAM_ERROR',
      error instanceof Error ? error.message : 'Request failed',
      Number(status) || 500,
    );
  }
}

/** Asks the engine on this machine, whatever was chosen. */
export async function callLocal<Payload>(
  method: Method,
  path: string,
  body?: Body,
): Promise<Payload> {
  const { ownerEmail } = getOwnerIdentity();
  if (!ownerEmail) throw new SeoApiError('UNAUTHENTICATED', 'Sign in to use SEO.', 401);
  const reply = await desktop().seoLocalRequest({ method, path, body, ownerEmail });
  if (reply.ok) return reply.data as Payload;
  throw new SeoApiError(reply.code, reply.message || 'Local SEO request failed', reply.status);
}

/** Answers the payload of the path, whichever side has it. A refusal never goes to the other one. */
export async function call<Payload>(method: Method, path: string, body?: Body): Promise<Payload> {
  if ((await resolveMode()) === 'local') return callLocal(method, path, body);
  return (await callCloud(method, path, body)) as Payload;
}

const MODE_KEY = ['seo-mode'];

export const useSeoMode = () =>
  useQuery({
    queryKey: MODE_KEY,
    queryFn: async ({ client }) => {
      known = null;
      const mode = await resolveMode();
      const before = client.getQueryData<DataMode>(MODE_KEY);
      // It was changed among the settings: the projects on screen are those of the other side.
      if (before && before !== mode) void client.resetQueries({ queryKey: seoKeys.all });
      return mode;
    },
    staleTime: MODE_TTL_MS,
  });

/** For what differs between the sides; the hosted service's until the choice is known. */
export function useIsLocalSeo(): boolean {
  const { data } = useSeoMode();
  return hostedService().isLocal || data === 'local';
}

export function useSetSeoMode() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async (mode: DataMode) => {
      const accessToken = (await getAccessToken()) ?? undefined;
      await desktop().setRoutingPreference({ ...ROUTE, mode, accessToken });
      return mode;
    },
    onSuccess: (mode) => {
      known = null;
      queryClient.setQueryData(MODE_KEY, mode);
      // Nothing of the other side stays in sight.
      return queryClient.resetQueries({ queryKey: seoKeys.all });
    },
  });
}
