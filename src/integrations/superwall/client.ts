/** Superwall's interface, which is only ever read, and the applications that a key reaches. */

import { asArray, asText, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError, type ServiceErrorDetails } from '#common/service-error.ts';
import {
  type RequestFailure,
  type RequestOptions,
  type RequestQuery,
  requestJson,
} from '#node/request.ts';

export class SuperwallApiError extends ServiceError {
  constructor(statusCode: number, swType: string, message: string, details?: ServiceErrorDetails) {
    super('Superwall', statusCode, swType, message, details);
  }
}

function toError(failure: RequestFailure): SuperwallApiError {
  const { status, body } = failure;
  if (status === null || status < 400) {
    return new SuperwallApiError(status ?? 503, 'NO_ANSWER', failure.message, failure);
  }
  const error = fieldsOf(body?.error);
  const type = trimmedText(error.type) ?? trimmedText(body?.type) ?? 'SUPERWALL_ERROR';
  const own = trimmedText(error.message) ?? trimmedText(body?.message);
  return new SuperwallApiError(status, type, own ?? `Superwall error (${status})`, failure);
}

export function swFetch(
  key: string,
  path: string,
  options: Pick<RequestOptions, 'query' | 'method' | 'body' | 'isRead'> = {},
): Promise<LooseRecord> {
  const headers = { Authorization: `Bearer ${key}` };
  return requestJson('superwall', `/v2${path}`, { headers, toError, ...options });
}

/** An answer without its list isn't an empty one. */
export function listIn(answer: LooseRecord, member = 'data'): LooseRecord[] {
  const list = answer[member];
  if (Array.isArray(list)) return list.map(fieldsOf);
  const message = 'Superwall gave an answer without what was asked for. Try again later.';
  throw new SuperwallApiError(502, 'INCOMPLETE_ANSWER', message, { kind: 'unreadable' });
}

const MAX_PAGES = 20;

async function listAllPages(key: string, path: string, query: RequestQuery) {
  const items: LooseRecord[] = [];
  let after: string | undefined;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const answer = await swFetch(key, path, {
      query: { ...query, limit: 100, starting_after: after },
    });
    const found = listIn(answer);
    items.push(...found);
    after = idOf(found.at(-1)?.id);
    if (answer.has_more !== true || !after) break;
  }
  return items;
}

const idOf = (id: unknown) => (id === null || id === undefined ? '' : String(id));

// Applications

export type SuperwallApp = {
  id: string;
  name: string;
  platform: string;
  bundleId: string | null;
  /** The App Store's number, or the bundle id where Superwall has none. */
  storeAppId: string | null;
  projectId: string;
  projectName: string;
  organizationId: string | null;
};

/** Empty for a key that may not see them. */
export async function listOrganizations(key: string): Promise<LooseRecord[]> {
  try {
    return listIn(await swFetch(key, '/me/organizations', { query: { limit: 50 } }));
  } catch (error) {
    const { status } = error as SuperwallApiError;
    if (status === 401 || status === 403 || status === 404) return [];
    throw error;
  }
}

export async function listAccessibleApps(key: string): Promise<{
  organizationId: string;
  organizationName: string | null;
  apps: SuperwallApp[];
}> {
  const [organizations, projects] = await Promise.all([
    listOrganizations(key),
    listAllPages(key, '/projects', { archived: 'false' }),
  ]);
  const organizationId = idOf(projects[0]?.organization_id) || idOf(organizations[0]?.id);
  const own = organizations.find(({ id }) => idOf(id) === organizationId) ?? organizations[0];
  return {
    organizationId,
    organizationName: asText(own?.name),
    apps: projects.flatMap((project) =>
      asArray(project.applications).flatMap((app) => parseApp(fieldsOf(app), project) ?? []),
    ),
  };
}

function parseApp(app: LooseRecord, project: LooseRecord): SuperwallApp | null {
  const id = idOf(app.id);
  if (!id) return null;
  const bundleId = trimmedText(app.bundle_id);
  return {
    id,
    name: asText(app.name) ?? '',
    platform: asText(app.platform) ?? '',
    bundleId,
    storeAppId: typeof app.app_id === 'string' ? trimmedText(app.app_id) : bundleId,
    projectId: idOf(app.project_id) || idOf(project.id),
    projectName: asText(project.name) ?? '',
    organizationId: idOf(project.organization_id) || null,
  };
}

/** The first one when none is named. */
export async function resolveSuperwallApp(
  key: string,
  applicationId?: string,
): Promise<SuperwallApp> {
  const { apps } = await listAccessibleApps(key);
  const [first] = apps;
  if (!first) {
    throw new SuperwallApiError(404, 'NO_APPS', 'No Superwall applications found for this key.');
  }
  const wanted = applicationId?.trim();
  const app = wanted ? apps.find(({ id }) => id === wanted) : first;
  if (app) return app;
  const message = `Superwall application ${applicationId} is not in this organization.`;
  throw new SuperwallApiError(404, 'APP_NOT_FOUND', message);
}
