/** RevenueCat's interface, called with a secret key or an OAuth token. Refusals keep its own words. */

import { asRecord, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError, type ServiceErrorDetails } from '#common/service-error.ts';
import {
  type RequestFailure,
  type RequestOptions,
  type RequestQuery,
  requestJson,
  usualPatience,
} from '#node/request.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const PROBE_TIMEOUT_MS = 10_000;

/** What reads customer by customer needs more requests than RevenueCat allows in a minute. */
const MAX_WAITS = 5;
const LONGEST_WAIT_MS = 90_000;

const V1_KEY_HINT =
  'This looks like a RevenueCat V1 secret key. Create a V2 secret key in Dashboard → API Keys → + New → select V2 (enable “Projects: read”). V1 keys don’t work with Orvanta’s RevenueCat integration.';
const INVALID_KEY_HINT =
  'Invalid RevenueCat secret key. Use a V2 secret key (sk_…) from Dashboard → API Keys, not the public SDK key.';

export class RevenueCatApiError extends ServiceError {
  constructor(statusCode: number, rcType: string, message: string, details?: ServiceErrorDetails) {
    super('RevenueCat', statusCode, rcType, message, details);
  }

  get statusCode(): number | null {
    return this.status;
  }

  /** RevenueCat's own error type, or one of ours in capitals. */
  get rcType(): string {
    return this.code;
  }
}

/** How long a caller waits for an answer. */
export type RevenueCatCall = Pick<RequestOptions, 'signal' | 'patience'>;

/** Goes on when RevenueCat allows it again, which may take a minute. */
export function patientCall(signal?: AbortSignal): RevenueCatCall {
  return {
    signal,
    patience: (failure, attempt) => {
      const { kind, retryAfterMs } = failure;
      if (kind !== 'rate_limit' || retryAfterMs === null) return usualPatience(failure, attempt);
      return attempt <= MAX_WAITS && retryAfterMs <= LONGEST_WAIT_MS ? retryAfterMs : null;
    },
  };
}

export function rcFetch<Answer = LooseRecord>(
  credential: string,
  path: string,
  params: RequestQuery = {},
  call: RevenueCatCall = {},
): Promise<Answer> {
  return request(credential, `/v2${path}`, { query: params, ...call });
}

export function rcMutate<Answer = LooseRecord>(
  credential: string,
  path: string,
  method: 'POST' | 'PATCH' | 'PUT' | 'DELETE',
  body?: unknown,
): Promise<Answer> {
  return request(credential, `/v2${path}`, { method, body });
}

function request<Answer>(
  credential: string,
  path: string,
  options: RequestOptions,
): Promise<Answer> {
  return requestJson('revenuecat', path, {
    headers: { Authorization: `Bearer ${credential}` },
    timeoutMs: REQUEST_TIMEOUT_MS,
    toError,
    ...options,
  });
}

function toError(failure: RequestFailure): RevenueCatApiError {
  const { status, body } = failure;
  if (status === null || status < 400) {
    return new RevenueCatApiError(status ?? 503, 'NO_ANSWER', failure.message, failure);
  }
  const type = String(body?.type || 'unknown_error');
  const message = trimmedText(body?.message) ?? `RevenueCat API error (${status})`;
  return new RevenueCatApiError(status, type, message, failure);
}

/** The items of a list, each id once, with the number of pages read. */
export async function readPages(
  credential: string,
  path: string,
  { params, maxPages = 10, ...call }: RevenueCatCall & { params?: RequestQuery; maxPages?: number },
): Promise<{ items: LooseRecord[]; pages: number }> {
  const items = new Map<unknown, LooseRecord>();
  let last: unknown;
  for (let pages = 1; ; pages += 1) {
    const body = await rcFetch(credential, path, { ...params, starting_after: idText(last) }, call);
    const page = listIn(body, 'items').map(fieldsOf);
    const known = items.size;
    for (const record of page) items.set(record.id ?? record, record);
    last = page.at(-1)?.id;
    // A page that brings nothing new would be followed by itself for ever.
    const isLast = !body.next_page || !last || items.size === known || pages === maxPages;
    if (isLast) return { items: [...items.values()], pages };
  }
}

const idText = (id: unknown) => (id === undefined ? undefined : String(id));

/** An answer without its list isn't an empty one: what is stored still counts. */
function listIn(answer: LooseRecord, member: string): unknown[] {
  const list = answer[member];
  if (Array.isArray(list)) return list;
  const message = `RevenueCat answered without the ${member} that were asked for. Try again later.`;
  throw new RevenueCatApiError(502, 'INCOMPLETE_ANSWER', message, { kind: 'unreadable' });
}

// Projects and apps

type RcProject = LooseRecord & { id: string; name: string };

export type RcApp = {
  id: string;
  name: string;
  type: string;
  bundleId: string | null;
  packageName: string | null;
  storeAppId: string | null;
};

export const projectPath = (projectId: string) => `/projects/${encodeURIComponent(projectId)}`;

export async function listProjects(credential: string): Promise<RcProject[]> {
  const { items } = await readPages(credential, '/projects', { params: { limit: 100 } });
  return items as RcProject[];
}

export async function listProjectApps(credential: string, projectId: string): Promise<RcApp[]> {
  const path = `${projectPath(projectId)}/apps`;
  const { items } = await readPages(credential, path, { params: { limit: 100 } });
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

type AccessibleRcApp = RcApp & { projectId: string; projectName: string };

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
  const options = { timeoutMs: PROBE_TIMEOUT_MS, patience: () => null };
  return request(credential, `/v1/subscribers/${probe}`, options).then(
    () => true,
    // Unreachable proves nothing about the key, so the general hint is the right one.
    (error) => error instanceof RevenueCatApiError && error.kind === 'not_found',
  );
}

// Figures

export async function getOverviewMetrics(
  credential: string,
  projectId: string,
  currency = 'USD',
  call?: RevenueCatCall,
): Promise<{ metrics: LooseRecord[] }> {
  const path = `${projectPath(projectId)}/metrics/overview`;
  const body = await rcFetch(credential, path, { currency }, call);
  return { metrics: listIn(body, 'metrics').map(fieldsOf) };
}

/** RevenueCat knows the length of a chart's periods by these ids. */
const RESOLUTIONS = { day: '0', week: '1', month: '2' } as const;

type ChartOptions = {
  /** Days as `YYYY-MM-DD`. */
  start_date?: string;
  end_date?: string;
  resolution?: keyof typeof RESOLUTIONS;
  segment?: string;
  limit_num_segments?: string;
  filters?: string;
  selectors?: string | undefined;
  currency?: string;
  realtime?: boolean;
};

const chartPath = (projectId: string, chartName: string) =>
  `${projectPath(projectId)}/charts/${encodeURIComponent(chartName)}`;

/** By the day and in US dollars, unless asked otherwise. */
export async function getChartData(
  credential: string,
  projectId: string,
  chartName: string,
  { resolution = 'day', currency = 'USD', ...options }: ChartOptions = {},
  call?: RevenueCatCall,
): Promise<LooseRecord> {
  const asked = { ...options, resolution: RESOLUTIONS[resolution], currency };
  const chart = await rcFetch(credential, chartPath(projectId, chartName), asked, call);
  listIn(chart, 'values');
  return chart;
}

export function getChartOptions(
  credential: string,
  projectId: string,
  chartName: string,
  call?: RevenueCatCall,
): Promise<LooseRecord> {
  return rcFetch(credential, `${chartPath(projectId, chartName)}/options`, {}, call);
}

export async function setCurrentOffering(
  credential: string,
  projectId: string,
  offeringId: string,
): Promise<{ id: string; isCurrent: boolean }> {
  const path = `${projectPath(projectId)}/offerings/${encodeURIComponent(offeringId)}`;
  const body = await rcMutate(credential, path, 'POST', { is_current: true });
  return { id: String(body.id || offeringId), isCurrent: Boolean(body.is_current) };
}
