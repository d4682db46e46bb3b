/** The two ways to an app's analytics: the hosted service, and the owner's server through the main process. */

import type { AnalyticsFilter, AnalyticsRange } from '#common/analytics.ts';
import { filterText } from '#common/analytics.ts';
import { asRecord, trimmedText } from '#common/loose-values.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { callOrvantaApi } from '#renderer/data/hosted-api/calls.ts';
import { isSelfHostKey, serverAppId } from './keys.ts';

export const cloud = <Reply>(method: string, path: string, body?: object): Promise<Reply> =>
  callOrvantaApi<Reply>(method, path, body, 'api');

export async function selfHost<Reply>(method: string, path: string, body?: object): Promise<Reply> {
  const { ok, status, data } = await desktop().analyticsSelfHostCall({ method, path, body });
  // A read that brings nothing has failed, whatever the server calls it.
  if (ok && (data || method !== 'GET')) return data as Reply;
  const error = asRecord(asRecord(data)?.error);
  throw new ApiError(
    trimmedText(error?.message) ?? `The server answered ${status}.`,
    status,
    trimmedText(error?.code) ?? undefined,
  );
}

/** `path` is the one below the app's own. */
export const callApp = <Reply>(
  key: string,
  method: string,
  path: string,
  body?: object,
): Promise<Reply> =>
  isSelfHostKey(key)
    ? selfHost(method, `/v1/apps/${encodeURIComponent(serverAppId(key))}${path}`, body)
    : cloud(method, `/apps/${encodeURIComponent(key)}${path}`, body);

type ViewQuery = {
  range?: AnalyticsRange;
  dim?: string;
  status?: string;
  level?: string;
  platform?: string;
  filters?: readonly AnalyticsFilter[];
};

/** Begins with a question mark; empty without a value. */
export function queryText({ filters = [], ...values }: ViewQuery): string {
  const given = Object.entries(values).filter(([, value]) => value);
  const query = new URLSearchParams(given);
  for (const filter of filters) query.append('filter', filterText(filter));
  return query.size > 0 ? `?${query}` : '';
}

/** Whether another try may help: what was refused stays refused, and nobody waits twice for a slow server. */
export const worthRetrying = (failures: number, error: Error): boolean =>
  failures < 2 &&
  !(error instanceof ApiError && (error.status < 500 || error.code === 'UNREACHABLE'));

export const usersQuery = (
  range: AnalyticsRange,
  status: string,
  filters: readonly AnalyticsFilter[],
): string => queryText({ range, status: status === 'all' ? undefined : status, filters });
