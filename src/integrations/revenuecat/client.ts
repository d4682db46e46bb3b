/**
 * RevenueCat's interface, called with a secret key or an OAuth token. Nothing is retried: every refusal
 * reaches the caller with RevenueCat's own words.
 */

import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { serviceAddress } from '#node/service-addresses.ts';

const REQUEST_TIMEOUT_MS = 20_000;
const PROBE_TIMEOUT_MS = 10_000;

const V1_KEY_HINT =
  'This looks like a RevenueCat V1 secret key. Create a V2 secret key in Dashboard → API Keys → + New → select V2 (enable “Projects: read”). V1 keys don’t work with Orvanta’s RevenueCat integration.';
const INVALID_KEY_HINT =
  'Invalid RevenueCat secret key. Use a V2 secret key (sk_…) from Dashboard → API Keys, not the public SDK key.';

export class RevenueCatApiError extends Error {
  readonly statusCode: number;
  readonly status: number;
  /** RevenueCat's own error type, or one of ours in capitals. */
  readonly rcType: string;

  constructor(statusCode: number, rcType: string, message: string) {
    super(message);
    this.name = 'RevenueCatApiError';
    this.statusCode = statusCode;
    this.status = statusCode;
    this.rcType = rcType;
  }
}

type QueryValue = string | number | boolean | null | undefined;
export type RevenueCatQuery = Record<string, QueryValue | readonly QueryValue[]>;

export async function rcFetch<Answer = LooseRecord>(
  credential: string,
  path: string,
  params: RevenueCatQuery = {},
): Promise<Answer> {
  const address = new URL(`${serviceAddress('revenuecat')}/v2${path}`);
  for (const [name, value] of Object.entries(params)) {
    if (Array.isArray(value)) {
      for (const item of value.filter(isGiven)) address.searchParams.append(name, String(item));
    } else if (isGiven(value)) {
      address.searchParams.set(name, String(value));
    }
  }
  const response = await fetch(address, {
    headers: headersFor(credential),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  const body: unknown = await response.json();
  if (!response.ok) throw apiError(response.status, body);
  return body as Answer;
}

export async function rcMutate<Answer = LooseRecord>(
  credential: string,
  path: string,
  method: 'POST' | 'PATCH' | 'PUT' | 'DELETE',
  body?: unknown,
): Promise<Answer> {
  const response = await fetch(`${serviceAddress('revenuecat')}/v2${path}`, {
    method,
    headers: { ...headersFor(credential), 'Content-Type': 'application/json' },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  const text = await response.text();
  const answer = parseOrEmpty(text);
  if (!response.ok) throw apiError(response.status, answer);
  return answer as Answer;
}

const isGiven = (value: unknown) => value !== null && value !== undefined && value !== '';

const headersFor = (credential: string) => ({
  Authorization: `Bearer ${credential}`,
  Accept: 'application/json',
});

function parseOrEmpty(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // An empty answer is how some changes are confirmed.
    return {};
  }
}

function apiError(status: number, body: unknown): RevenueCatApiError {
  const error = asRecord(body);
  return new RevenueCatApiError(
    status,
    String(error?.type || 'unknown_error'),
    String(error?.message || `RevenueCat API error (${status})`),
  );
}

/** All items of a list, page after page. `limit` is the page size. */
async function listAll(
  credential: string,
  path: string,
  params: RevenueCatQuery,
  maxPages = 10,
): Promise<LooseRecord[]> {
  const items: LooseRecord[] = [];
  let startingAfter: string | undefined;
  for (let page = 0; page < maxPages; page += 1) {
    const body = await rcFetch(credential, path, { ...params, starting_after: startingAfter });
    const found = asArray(body.items) as LooseRecord[];
    items.push(...found);
    const last = found.at(-1)?.id;
    if (!body.next_page || !last) break;
    startingAfter = String(last);
  }
  return items;
}

// Projects and apps

export type RcProject = LooseRecord & { id: string; name: string };

export type RcApp = {
  id: string;
  name: string;
  type: string;
  bundleId: string | null;
  packageName: string | null;
  storeAppId: string | null;
};

const projectPath = (projectId: string) => `/projects/${encodeURIComponent(projectId)}`;

export async function listProjects(credential: string): Promise<RcProject[]> {
  return (await listAll(credential, '/projects', { limit: 100 })) as RcProject[];
}

export async function listProjectApps(credential: string, projectId: string): Promise<RcApp[]> {
  const items = await listAll(credential, `${projectPath(projectId)}/apps`, { limit: 100 });
  return items.flatMap((item) => parseRcApp(item) ?? []);
}

export function parseRcApp(item: LooseRecord): RcApp | null {
  const { id, name, type } = item;
  if (typeof id !== 'string' || !id) return null;
  const appStore = asRecord(item.app_store ?? item.appStore);
  const playStore = asRecord(item.play_store ?? item.playStore);
  const macAppStore = asRecord(item.mac_app_store ?? item.macAppStore);
  const packageName = firstText(playStore, ['package_name', 'packageName']);
  const bundleKeys = ['bundle_id', 'bundleId'];
  const idKeys = ['app_store_id', 'appStoreId', 'store_identifier', 'apple_app_id'];
  return {
    id,
    name: typeof name === 'string' ? name : '',
    type: typeof type === 'string' ? type : '',
    bundleId: firstText(appStore, bundleKeys) ?? firstText(macAppStore, bundleKeys),
    packageName,
    storeAppId: firstText(appStore, idKeys) ?? packageName,
  };
}

function firstText(block: LooseRecord | null, keys: readonly string[]): string | null {
  for (const key of keys) {
    const value = block?.[key];
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return null;
}

export type AccessibleRcApp = RcApp & { projectId: string; projectName: string };

export async function listAccessibleApps(
  credential: string,
): Promise<{ projectId: string; apps: AccessibleRcApp[] }> {
  const projects = await listProjects(credential);
  const apps = await Promise.all(
    projects.map(async ({ id, name }) =>
      (await listProjectApps(credential, id)).map((app) => ({
        ...app,
        projectId: id,
        projectName: name,
      })),
    ),
  );
  return { projectId: projects[0]?.id ?? '', apps: apps.flat() };
}

export async function resolveProjectId(
  credential: string,
  explicitProjectId?: string | null,
): Promise<string> {
  if (explicitProjectId) return explicitProjectId;
  const projects = await listProjects(credential);
  const [only] = projects;
  if (!only) {
    throw new RevenueCatApiError(
      404,
      'NO_PROJECTS',
      'No projects found for this RevenueCat API key',
    );
  }
  if (projects.length === 1) return only.id;
  const names = projects.map((project) => `${project.name} (${project.id})`).join(', ');
  throw new RevenueCatApiError(
    400,
    'MULTIPLE_PROJECTS',
    `Multiple projects found: ${names}. Please specify X-RC-Project header.`,
  );
}

/** Checks a pasted key before anything is stored, and tells an old key from a wrong one. */
export async function verifySecretKey(
  credential: string,
): Promise<{ projects: RcProject[]; apiVersion: 'v2' }> {
  try {
    return { projects: await listProjects(credential), apiVersion: 'v2' };
  } catch (error) {
    if (!(error instanceof RevenueCatApiError) || error.statusCode !== 401) throw error;
  }
  throw (await isWorkingV1Key(credential))
    ? new RevenueCatApiError(401, 'V1_SECRET_KEY', V1_KEY_HINT)
    : new RevenueCatApiError(401, 'authentication_error', INVALID_KEY_HINT);
}

async function isWorkingV1Key(credential: string): Promise<boolean> {
  const probe = encodeURIComponent('__orvanta_key_probe__');
  try {
    const response = await fetch(`${serviceAddress('revenuecat')}/v1/subscribers/${probe}`, {
      headers: headersFor(credential),
      signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
    });
    await response.body?.cancel();
    return response.ok || response.status === 404;
  } catch {
    // Unreachable proves nothing about the key, so the general hint is the right one.
    return false;
  }
}

// Figures

export async function getOverviewMetrics(
  credential: string,
  projectId: string,
  currency?: string,
): Promise<{ metrics: LooseRecord[] }> {
  const path = `${projectPath(projectId)}/metrics/overview`;
  const body = await rcFetch(credential, path, { currency });
  return { metrics: asArray(body.metrics) as LooseRecord[] };
}

export type ChartOptions = {
  /** Days as `YYYY-MM-DD`. */
  start_date?: string;
  end_date?: string;
  resolution?: string;
  segment?: string;
  limit_num_segments?: string;
  filters?: string;
  selectors?: string;
  currency?: string;
  aggregate?: string;
  realtime?: boolean;
};

const chartPath = (projectId: string, chartName: string) =>
  `${projectPath(projectId)}/charts/${encodeURIComponent(chartName)}`;

export function getChartData(
  credential: string,
  projectId: string,
  chartName: string,
  options: ChartOptions = {},
): Promise<LooseRecord> {
  return rcFetch(credential, chartPath(projectId, chartName), options);
}

export function getChartOptions(
  credential: string,
  projectId: string,
  chartName: string,
): Promise<LooseRecord> {
  return rcFetch(credential, `${chartPath(projectId, chartName)}/options`);
}

export async function setCurrentOffering(
  credential: string,
  projectId: string,
  offeringId: string,
): Promise<{ id: string; isCurrent: boolean }> {
  const path = `${projectPath(projectId)}/offerings/${encodeURIComponent(offeringId)}`;
  const body = await rcMutate(credential, path, 'PATCH', { is_current: true });
  return { id: String(body.id || offeringId), isCurrent: Boolean(body.is_current) };
}
