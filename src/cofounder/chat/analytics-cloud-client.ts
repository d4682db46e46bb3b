/**
 * The owner's in-app analytics, for the chat: on the owner's machine from wherever the screens have
 * them, in the hosted service from the analytics service itself.
 */

import { createHash } from 'node:crypto';
import type { AppLink, ServerApp } from '#common/analytics.ts';
import { normalizeEmail } from '#common/email.ts';
import { asArray, asRecord, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { parseStorePlatform, type StorePlatform } from '#common/store-platform.ts';
import { requestJson } from '#node/request.ts';
import { cache } from '#server/cache.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { ownerAnalytics } from '#server/owner-analytics.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';

/** The way from an owner's app to its figures. */
export type AnalyticsLink = {
  ownerEmail: string;
  /** The store's id. */
  appId: string;
  /** The id that its paths begin with. */
  analyticsAppId: string;
  platform: StorePlatform;
};

/** A refusal, with the service's own code where it gave any. */
class AnalyticsCloudError extends Error {
  override readonly name: string = 'AnalyticsCloudError';
  readonly status: number | null;
  readonly code: string | undefined;

  constructor(message: string, status: number | null, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** There is nothing to ask about the app. */
export class AnalyticsAccessError extends AnalyticsCloudError {
  override readonly name = 'AnalyticsAccessError';
}

const NOT_CONFIGURED = [
  'Analytics is not configured on this server.',
  503,
  'NOT_CONFIGURED',
] as const;

const TENANT_CACHE_MS = 10 * 60_000;
const MAX_PARAMETER_CHARS = 300;

const isAnalyticsCloudConfigured = () =>
  Boolean(config.analyticsCloud.url && config.analyticsCloud.serviceToken);

export async function hasAnalytics(ownerEmail: string): Promise<boolean> {
  return ownerAnalytics()?.hasAnalytics({ ownerEmail }) ?? isAnalyticsCloudConfigured();
}

const tenantIdForOwner = (email: string) => createHash('sha256').update(email).digest('hex');

function resolveTenantId(ownerEmail: string): Promise<string> {
  const owner = normalizeEmail(ownerEmail);
  return cache.get(`analytics-tenant:${owner}`, TENANT_CACHE_MS, async () => {
    const { data } = await supabase
      .from('analytics_cloud_tenants')
      .select('tenant_id')
      .eq('owner_email', owner)
      .maybeSingle();
    return data?.tenant_id ?? tenantIdForOwner(owner);
  });
}

const refusalOf = (status: number | null, body: unknown) => {
  const error = asRecord(asRecord(body)?.error);
  return new AnalyticsCloudError(
    trimmedText(error?.message) ?? `Analytics service returned ${status}.`,
    status,
    trimmedText(error?.code) ?? undefined,
  );
};

async function tenantRequest<Answer>(ownerEmail: string, path: string): Promise<Answer> {
  if (!isAnalyticsCloudConfigured()) throw new AnalyticsCloudError(...NOT_CONFIGURED);
  const { url, serviceToken } = config.analyticsCloud;
  const tenant = encodeURIComponent(await resolveTenantId(ownerEmail));
  const service = { name: 'The analytics service', address: url.replace(/\/+$/, '') };
  return requestJson<Answer>(service, `/v1/tenants/${tenant}${path}`, {
    headers: { Authorization: `Bearer ${serviceToken}` },
    toError: ({ status, body, message }) =>
      status === null ? new AnalyticsCloudError(message, null) : refusalOf(status, body),
  });
}

/** `path` begins with "/apps". */
export async function cloudRequest<Answer>(ownerEmail: string, path: string): Promise<Answer> {
  const own = ownerAnalytics();
  if (!own) return tenantRequest(ownerEmail, path);
  const { ok, status, data } = await own.analytics({ ownerEmail, path });
  if (!ok) throw refusalOf(status, data);
  // The hosted service wraps what it answers, a server of the owner's own doesn't.
  const body = asRecord(data);
  return (body && 'data' in body ? body.data : data) as Answer;
}

/** On the owner's machine the service's own list says which app is which. */
async function linkOnMachine(ownerEmail: string, storeIds: readonly string[]) {
  const reply = await cloudRequest<unknown>(ownerEmail, '/apps');
  const apps = asArray(fieldsOf(reply).apps) as (Partial<ServerApp> & Partial<AppLink>)[];
  for (const storeId of storeIds) {
    const app = apps.find((one) => (one.storeAppId ?? one.appId) === storeId);
    if (app) return { appId: storeId, analyticsAppId: app.id ?? storeId };
  }
  return null;
}

async function storedLink(ownerEmail: string, storeIds: readonly string[]) {
  const { data } = await supabase
    .from('analytics_cloud_apps')
    .select('app_id, analytics_app_id')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .in('app_id', storeIds);
  const row = storeIds.flatMap((id) => data.find(({ app_id }) => app_id === id) ?? [])[0];
  return row ? { appId: row.app_id, analyticsAppId: row.analytics_app_id } : null;
}

/** The named build comes first, then those of the same product in the other store. */
export async function resolveAnalyticsLink(
  ownerEmail: string,
  appId: string,
): Promise<AnalyticsLink> {
  if (!(await hasAnalytics(ownerEmail))) throw new AnalyticsAccessError(...NOT_CONFIGURED);
  const apps = await loadOwnerApps(ownerEmail);
  const app = findOwnerApp(apps, appId);
  if (!app) {
    throw new AnalyticsAccessError('App not found in your apps.', 404, 'APP_NOT_FOUND');
  }
  const builds = [app, ...buildsOf(apps, app.app_id)];
  const storeIdOf = (build: typeof app) => build.store_app_id ?? build.app_id;
  const storeIds = [...new Set(builds.map(storeIdOf))];
  const find = ownerAnalytics() ? linkOnMachine : storedLink;
  const link = await find(ownerEmail, storeIds);
  const build = builds.find((one) => storeIdOf(one) === link?.appId);
  if (!link) {
    throw new AnalyticsAccessError('Analytics is not enabled for this app.', 404, 'NOT_ENABLED');
  }
  return {
    ...link,
    ownerEmail: normalizeEmail(ownerEmail),
    platform: parseStorePlatform(build?.platform),
  };
}

type QueryValue = string | null | undefined | readonly string[];

/** With its question mark; empty without a value. */
export function queryString(params: Readonly<Record<string, QueryValue>>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(params)) {
    for (const text of [value].flat()) {
      if (text) query.append(name, cutText(text, MAX_PARAMETER_CHARS));
    }
  }
  return query.size > 0 ? `?${query}` : '';
}
