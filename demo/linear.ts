/** Linear with the company's workspace: two teams, their labels and a few issues. */

import { randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { buildSchema, execute, GraphQLError, parse, validate } from 'graphql';
import { Hono } from 'hono';
import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { consentPage } from './consent-page.ts';
import { LINEAR_SCHEMA } from './linear-schema.ts';
import { type DemoService, startService } from './service.ts';

export type LinearService = DemoService & {
  variables: Record<string, string>;
  /** A personal key, sent as it is. */
  apiKey: string;
  /** Of a signed-in app, sent as a bearer token; good until `expireAccessToken`. */
  oauth: { clientId: string; clientSecret: string; accessToken: string; refreshToken: string };
  issues: LinearIssue[];
  /** Refuses every key and token that there is; answers the key that the owner makes next. */
  revoke: () => string;
  expireAccessToken: () => void;
};

type Team = { id: string; key: string; name: string };
type Named = { id: string; name: string; team: Team; createdAt: string; updatedAt: string };

type LinearIssue = {
  id: string;
  number: number;
  identifier: string;
  title: string;
  description: string | null;
  priority: number;
  url: string;
  team: Team;
  state: Named;
  labelIds: string[];
  comments: { id: string; body: string; createdAt: string; url: string }[];
  createdAt: string;
  updatedAt: string;
};

const STATES = ['Backlog', 'Todo', 'In Progress', 'Done', 'Canceled'];
const STATE_TYPES = ['backlog', 'unstarted', 'started', 'completed', 'canceled'];
const LABELS = ['Bug', 'Feature', 'Improvement'];
const PRIORITIES = ['No priority', 'Urgent', 'High', 'Medium', 'Low'];
const UUID_V4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

const schema = buildSchema(LINEAR_SCHEMA);

export async function startLinear(company: Company): Promise<LinearService> {
  const workspace = company.name.toLowerCase().replace(/\W+/g, '-');
  const owner = { id: randomUUID(), name: company.owner, email: company.ownerEmail };
  const madeAt = `${company.firstDay}T09:00:00.000Z`;
  const team = (key: string, name: string): Team => ({ id: randomUUID(), key, name });
  const teams = [team('ENG', 'Engineering'), team('MKT', 'Marketing')];
  const ofEachTeam = (names: string[]): Named[] =>
    teams.flatMap((one) =>
      names.map((name) => ({
        id: randomUUID(),
        name,
        team: one,
        createdAt: madeAt,
        updatedAt: madeAt,
      })),
    );
  const states = ofEachTeam(STATES);
  const labels = ofEachTeam(LABELS);
  const issues: LinearIssue[] = [];

  function addIssue(input: LooseRecord): LinearIssue {
    const id = String(input.id ?? randomUUID());
    if (!UUID_V4.test(id)) throw inputError('Argument Validation Error', 'id must be a UUID.');
    if (issues.some((issue) => issue.id === id)) {
      throw inputError('conflict on insert of Issue', `Entity Issue with id ${id} already exists.`);
    }
    const home = teams.find((one) => one.id === input.teamId);
    if (!home) throw notFound('Team');
    const labelIds = (input.labelIds ?? []) as string[];
    if (labelIds.some((label) => !labels.some((one) => one.id === label))) {
      throw notFound('IssueLabel');
    }
    const state = states.find((one) => one.team === home && one.id === input.stateId);
    const first = states.find((one) => one.team === home);
    const title = String(input.title ?? '').trim();
    if (!title || !first)
      throw inputError('Argument Validation Error', 'title should not be empty.');
    const number = issues.filter((issue) => issue.team === home).length + 1;
    const identifier = `${home.key}-${number}`;
    const now = new Date().toISOString();
    const issue: LinearIssue = {
      id,
      number,
      identifier,
      title,
      description: input.description ? String(input.description) : null,
      priority: Number(input.priority ?? 0),
      url: `https://linear.app/${workspace}/issue/${identifier}`,
      team: home,
      state: state ?? first,
      labelIds,
      comments: [],
      createdAt: now,
      updatedAt: now,
    };
    issues.push(issue);
    return issue;
  }

  const eng = teams[0]?.id;
  addIssue({ teamId: eng, title: 'Widget shows yesterday since the update', priority: 2 });
  addIssue({ teamId: eng, title: 'Export as CSV', description: 'Asked for in nine reviews.' });

  const findIssue = (id: string) =>
    issues.find((issue) => issue.id === id || issue.identifier === id.toUpperCase());
  const issueOf = (id: unknown): LinearIssue => {
    const issue = findIssue(String(id));
    if (!issue) throw notFound('Issue');
    return issue;
  };
  const nodesOf = (rows: readonly object[], { filter, first, orderBy }: ListArguments) => {
    const found = rows.filter((row) => fits(row as LooseRecord, filter ?? {}));
    const key = orderBy === 'updatedAt' ? 'updatedAt' : 'createdAt';
    const timeOf = (row: object) => String((row as LooseRecord)[key] ?? '');
    const sorted = found.toSorted((one, other) => timeOf(other).localeCompare(timeOf(one)));
    const size = first ?? 50;
    return {
      nodes: sorted.slice(0, size),
      pageInfo: { hasNextPage: sorted.length > size, hasPreviousPage: false },
    };
  };
  const shownIssue = (issue: LinearIssue): object => ({
    ...issue,
    priorityLabel: PRIORITIES[issue.priority],
    creator: owner,
    assignee: null,
    labels: (list: ListArguments) =>
      nodesOf(
        labels.filter((label) => issue.labelIds.includes(label.id)),
        list,
      ),
    comments: (list: ListArguments) =>
      nodesOf(
        issue.comments.map((comment) => ({ ...comment, user: owner })),
        list,
      ),
  });
  const written = (members: object) => ({ success: true, lastSyncId: issues.length, ...members });

  const root = {
    viewer: owner,
    organization: { id: randomUUID(), name: company.name, urlKey: workspace },
    teams: (list: ListArguments) => nodesOf(teams, list),
    issues: (list: ListArguments) => nodesOf(issues.map(shownIssue), list),
    searchIssues: ({ term, ...list }: ListArguments & { term: string }) =>
      nodesOf(
        issues
          .filter(({ title, description }) =>
            `${title} ${description}`.toLowerCase().includes(term.toLowerCase()),
          )
          .map(shownIssue),
        list,
      ),
    issue: ({ id }: { id: string }) => shownIssue(issueOf(id)),
    issueLabels: (list: ListArguments) => nodesOf(labels, list),
    workflowStates: (list: ListArguments) =>
      nodesOf(
        states.map((state, place) => {
          const position = place % STATES.length;
          return { ...state, type: STATE_TYPES[position], position, color: '#8a8f98' };
        }),
        list,
      ),
    issueCreate: ({ input }: WriteArguments) => written({ issue: shownIssue(addIssue(input)) }),
    issueUpdate: ({ id, input }: WriteArguments & { id: string }) => {
      const issue = issueOf(id);
      const state = states.find((one) => one.id === input.stateId);
      if (input.stateId && !state) throw notFound('WorkflowState');
      if (state) issue.state = state;
      if (input.title) issue.title = String(input.title);
      issue.updatedAt = new Date().toISOString();
      return written({ issue: shownIssue(issue) });
    },
    commentCreate: ({ input }: WriteArguments) => {
      const issue = issueOf(input.issueId);
      const id = randomUUID();
      const url = `${issue.url}#comment-${id.slice(0, 8)}`;
      const body = String(input.body ?? '');
      const comment = { id, body, createdAt: new Date().toISOString(), url };
      issue.comments.push(comment);
      return written({ comment });
    },
  };

  const apiKey = 'lin_api_lanternrow0123456789abcdefghijklmnop';
  const oauth = {
    clientId: 'linear-client',
    clientSecret: 'linear-secret',
    accessToken: `lin_oauth_${randomUUID()}`,
    refreshToken: `lin_refresh_${randomUUID()}`,
  };
  let key = apiKey;
  let isRevoked = false;
  let isExpired = false;

  function refusalOf(authorization: string): [status: 400 | 401, error: GraphQLError] | null {
    if (/^Bearer lin_api_/.test(authorization)) {
      const message =
        "It looks like you're trying to use an API key as a Bearer token. Remove the Bearer prefix from the Authorization header.";
      return [400, inputError(message, message)];
    }
    const isSignedIn = authorization === `Bearer ${oauth.accessToken}` && !isExpired && !isRevoked;
    const isKnown = authorization === key || isSignedIn;
    return isKnown ? null : [401, new GraphQLError(...NOT_AUTHENTICATED)];
  }

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.post('/graphql', async (c) => {
    const refusal = refusalOf(c.req.header('authorization') ?? '');
    if (refusal) return c.json({ errors: [refusal[1]] }, refusal[0]);
    const asked = fieldsOf(await c.req.json());
    const variables = asRecord(asked.variables) ?? {};
    try {
      const document = parse(String(asked.query));
      const faults = validate(schema, document);
      if (faults.length > 0) return c.json({ errors: faults.map(invalidQuery) }, 400);
      const answer = await execute({
        schema,
        document,
        rootValue: root,
        variableValues: variables,
      });
      return c.json(answer);
    } catch (error) {
      return c.json({ errors: [invalidQuery(error as GraphQLError)] }, 400);
    }
  });
  app.get('/web/oauth/authorize', (c) =>
    consentPage(c, { service: 'Linear', clientId: oauth.clientId, code: 'linear-code' }),
  );
  app.post('/oauth/token', async (c) => {
    const form = await c.req.parseBody();
    const refuse = (status: 400 | 401, error: string, error_description: string) =>
      c.json({ error, error_description }, status);
    if (form.client_id !== oauth.clientId || form.client_secret !== oauth.clientSecret) {
      return refuse(401, 'invalid_client', 'Client authentication failed');
    }
    const isGranted =
      form.grant_type === 'refresh_token'
        ? form.refresh_token === oauth.refreshToken
        : form.grant_type === 'authorization_code' && form.code === 'linear-code';
    if (!isGranted || isRevoked) return refuse(400, 'invalid_grant', 'Invalid grant');
    // A refresh token is good for one use.
    oauth.accessToken = `lin_oauth_${randomUUID()}`;
    oauth.refreshToken = `lin_refresh_${randomUUID()}`;
    isExpired = false;
    return c.json({
      access_token: oauth.accessToken,
      refresh_token: oauth.refreshToken,
      token_type: 'Bearer',
      expires_in: 86_399,
      scope: 'read write issues:create',
    });
  });

  const service = await startService(app, errorBody);
  return {
    ...service,
    variables: addressVariables({
      linear: service.address,
      'linear-web': `${service.address}/web`,
    }),
    apiKey,
    oauth,
    issues,
    revoke: () => {
      isRevoked = true;
      key = `lin_api_${randomUUID()}`;
      return key;
    },
    expireAccessToken: () => {
      isExpired = true;
    },
  };
}

type ListArguments = { filter?: LooseRecord; first?: number; orderBy?: string };
type WriteArguments = { input: LooseRecord };

/** Every member of the filter must hold; comparators are the innermost records. */
function fits(row: LooseRecord, filter: LooseRecord): boolean {
  return Object.entries(filter).every(([name, wanted]) => {
    if (wanted === null || wanted === undefined) return true;
    if (name === 'or') return (wanted as LooseRecord[]).some((one) => fits(row, one));
    if (name === 'and') return (wanted as LooseRecord[]).every((one) => fits(row, one));
    const value = row[name];
    const inner = asRecord(value);
    return inner ? fits(inner, fieldsOf(wanted)) : compares(value, fieldsOf(wanted));
  });
}

function compares(value: unknown, comparator: LooseRecord): boolean {
  const text = String(value ?? '');
  const lower = text.toLowerCase();
  return Object.entries(comparator).every(([name, wanted]) => {
    if (name === 'eq') return value === wanted;
    if (name === 'in') return (wanted as unknown[]).includes(value);
    if (name === 'eqIgnoreCase') return lower === String(wanted).toLowerCase();
    if (name === 'contains') return text.includes(String(wanted));
    return lower.includes(String(wanted).toLowerCase());
  });
}

const errorOptions = (type: string, code: string, statusCode: number, shown: string) => ({
  extensions: { type, code, statusCode, userError: true, userPresentableMessage: shown },
});

const NOT_AUTHENTICATED = [
  'Authentication required, not authenticated',
  errorOptions(
    'authentication error',
    'AUTHENTICATION_ERROR',
    401,
    'You need to authenticate to access this operation.',
  ),
] as const;

function inputError(message: string, shown: string): GraphQLError {
  return new GraphQLError(message, errorOptions('invalid input', 'INPUT_ERROR', 400, shown));
}

function notFound(entity: string): GraphQLError {
  return inputError(`Entity not found: ${entity}`, `Could not find referenced ${entity}.`);
}

function invalidQuery({ message, locations }: GraphQLError): LooseRecord {
  const { extensions } = errorOptions('graphql error', 'GRAPHQL_VALIDATION_FAILED', 400, message);
  return { message, locations, extensions };
}

/** Too many requests are refused with the status 400. */
function errorBody(status: number): unknown {
  if (status === 401) return { errors: [new GraphQLError(...NOT_AUTHENTICATED)] };
  const [message, type, code] =
    status === 400 || status === 429
      ? ['Rate limit exceeded', 'ratelimited', 'RATELIMITED']
      : ['Internal server error', 'internal error', 'INTERNAL_SERVER_ERROR'];
  return { errors: [{ message, ...errorOptions(type, code, status, message) }] };
}
