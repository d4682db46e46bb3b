/** Linear's GraphQL interface. It tells most refusals with the status 200, in `errors`. */

import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ServiceError, type ServiceFailureKind } from '#common/service-error.ts';
import { type RequestFailure, requestJson } from '#node/request.ts';

/** The message is Linear's own. */
export class LinearError extends ServiceError {}

/** What was written may arrive after this time all the same. */
const TIMEOUT_MS = 30_000;

const KINDS: Readonly<Record<string, ServiceFailureKind>> = {
  AUTHENTICATION_ERROR: 'auth',
  FORBIDDEN: 'forbidden',
  RATELIMITED: 'rate_limit',
  INTERNAL_SERVER_ERROR: 'unavailable',
};

/** `token` is a personal key or that of a sign-in. */
export async function askLinear<Data>(
  token: string,
  document: string,
  variables: LooseRecord = {},
): Promise<Data> {
  const answer = await requestJson('linear', '/graphql', {
    method: 'POST',
    // Personal keys go without a scheme.
    headers: { Authorization: token.startsWith('lin_api_') ? token : `Bearer ${token}` },
    body: { query: document, variables },
    isRead: !document.trimStart().startsWith('mutation'),
    timeoutMs: TIMEOUT_MS,
    toError: (failure) => refusalIn(failure.body, failure) ?? silenceOf(failure),
  });
  const refusal = refusalIn(answer);
  if (refusal) throw refusal;
  return fieldsOf(answer.data) as Data;
}

function refusalIn(answer: LooseRecord | null, failure?: RequestFailure): LinearError | null {
  const errors = asArray(answer?.errors).map(fieldsOf);
  const [first] = errors;
  if (!first) return null;
  const message = errors.map((error) => String(error.message ?? '')).join('; ');
  const code = String(asRecord(first.extensions)?.code ?? '');
  const kind = message.startsWith('Entity not found') ? 'not_found' : (KINDS[code] ?? 'rejected');
  return new LinearError('Linear', failure?.status ?? 200, code, message, { kind });
}

function silenceOf(failure: RequestFailure): LinearError {
  const { status, kind, message } = failure;
  return new LinearError('Linear', status, kind.toUpperCase(), message, failure);
}

type Named = { id: string; name: string };
type LinearTeam = Named & { key: string };

export async function listLinearTeams(token: string): Promise<LinearTeam[]> {
  const document = 'query Teams { teams(first: 250) { nodes { id key name } } }';
  return (await askLinear<{ teams: { nodes: LinearTeam[] } }>(token, document)).teams.nodes;
}

/** Those of the names that the team has as labels. */
export async function findLinearLabelIds(
  token: string,
  teamId: string,
  names: readonly string[],
): Promise<string[]> {
  if (names.length === 0) return [];
  const document = `query Labels($teamId: ID!) {
    issueLabels(filter: { team: { id: { eq: $teamId } } }, first: 250) { nodes { id name } }
  }`;
  const { issueLabels } = await askLinear<{ issueLabels: { nodes: Named[] } }>(token, document, {
    teamId,
  });
  return names.flatMap((name) => {
    const label = issueLabels.nodes.find((one) => one.name.toLowerCase() === name.toLowerCase());
    return label ? [label.id] : [];
  });
}

type LinearIssue = { id: string; identifier: string; url: string; title: string };

const ISSUE_MEMBERS = 'id identifier url title';

/** The input's `id` makes it one issue, however often it is sent. Null when Linear doesn't confirm it. */
export async function createLinearIssue(
  token: string,
  input: LooseRecord & { id: string },
): Promise<LinearIssue | null> {
  type Created = { issueCreate?: { success: boolean; issue: LinearIssue | null } };
  const document = `mutation CreateIssue($input: IssueCreateInput!) {
    issueCreate(input: $input) { success issue { ${ISSUE_MEMBERS} } }
  }`;
  try {
    const { issueCreate } = await askLinear<Created>(token, document, { input });
    return issueCreate?.success ? issueCreate.issue : null;
  } catch (error) {
    // What got no answer may have arrived, just now or at an earlier attempt.
    const issue = await findIssue(token, input.id).catch(() => null);
    if (!issue) throw error;
    return issue;
  }
}

async function findIssue(token: string, id: string): Promise<LinearIssue> {
  const document = `query Issue($id: String!) { issue(id: $id) { ${ISSUE_MEMBERS} } }`;
  return (await askLinear<{ issue: LinearIssue }>(token, document, { id })).issue;
}
