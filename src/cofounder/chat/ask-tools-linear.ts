/** The chat's tools for the owner's Linear workspace. They answer failures in words, and never raise. */

import { tool } from 'ai';
import { z } from 'zod';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import {
  askLinear,
  createLinearIssue,
  findLinearLabelIds,
  LinearError,
  listLinearTeams,
} from '#integrations/linear.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';
import { optional } from '#server/optional.ts';
import { resolveTeamId } from '../actions/executors/linear.ts';
import { linearTokenOf, refreshLinearTokenIfNeeded } from '../actions/executors/linear-token.ts';
import { rights } from './tool-rights.ts';

type Context = { ownerEmail: string };

const PRIORITIES = ['no_priority', 'urgent', 'high', 'medium', 'low'] as const;

const issueInput = z.string().describe('The identifier, such as "ENG-123", or the id.');

export function buildLinearReadTools({ ownerEmail }: Context) {
  return {
    linear_list_teams: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The teams of the Linear workspace with key, id and name, for when it is unclear to which an issue belongs, or when the owner names one.',
      inputSchema: z.object({}),
      execute: () =>
        withLinear(ownerEmail, async ({ token, defaultTeamId }) => ({
          defaultTeamId,
          teams: await listLinearTeams(token),
        })),
    }),

    linear_search_issues: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Searches the issues in Linear, latest first: to find one, or to see whether something is filed already.',
      inputSchema: z.object({
        query: z.string().optional().describe('Words from the title or the description.'),
        teamId: z.string().optional(),
        stateName: z
          .string()
          .optional()
          .describe('Such as Backlog, Todo, In Progress, Done or Canceled.'),
        limit: z.number().min(1).max(50).default(15),
      }),
      execute: ({ query, teamId, stateName, limit }) =>
        withLinear(ownerEmail, async ({ token, ask }) => {
          const filter = {
            ...(teamId && { team: { id: { eq: await teamIdOf(token, teamId) } } }),
            ...(stateName && { state: { name: { eqIgnoreCase: stateName } } }),
          };
          const term = query?.trim();
          const found = await ask(term ? SEARCH : LATEST, {
            filter,
            first: Math.trunc(limit),
            ...(term && { term }),
          });
          const issues = nodesOf(found.issues).map(summaryOf);
          const { hasNextPage: hasMore } = fieldsOf(fieldsOf(found.issues).pageInfo);
          return { ...(hasMore ? { hasMore } : { count: issues.length }), issues };
        }),
    }),

    linear_get_issue: tool({
      metadata: rights({ autonomous: true }),
      description: 'A Linear issue with its description, labels and latest comments.',
      inputSchema: z.object({ identifier: issueInput }),
      execute: ({ identifier }) =>
        withLinear(ownerEmail, async ({ ask }) => {
          const issue = await issueOf(ask, GET_ISSUE, identifier);
          const { id: _, ...summary } = summaryOf(issue);
          return {
            ...summary,
            labels: nodesOf(issue.labels).map(({ name }) => name),
            createdAt: issue.createdAt,
            description: issue.description ?? '',
            comments: nodesOf(issue.comments).map(({ body, createdAt, user }) => ({
              body,
              author: fieldsOf(user).name ?? 'unknown',
              at: createdAt,
            })),
          };
        }),
    }),
  };
}

export function buildLinearWriteTools({ ownerEmail }: Context) {
  return {
    linear_create_issue: tool({
      metadata: rights({ writes: 'account', title: 'Create an issue in Linear' }),
      description:
        'Creates an issue in Linear when the owner asks for one. Name its identifier and address in your reply.',
      inputSchema: z.object({
        title: z.string().min(1).max(255),
        description: z.string().optional().describe('Markdown.'),
        teamId: z.string().optional(),
        priority: z.enum(PRIORITIES).optional(),
        labelNames: z.array(z.string()).optional().describe("Only the team's own are attached."),
      }),
      execute: ({ title, description = '', teamId: given, priority, labelNames = [] }) =>
        withLinear(ownerEmail, async ({ token, defaultTeamId }) => {
          const team = given ?? defaultTeamId;
          if (!team) {
            const error =
              'No teamId provided and no default team configured. Call linear_list_teams first and pick one.';
            return { error };
          }
          const teamId = await teamIdOf(token, team);
          const labels = findLinearLabelIds(token, teamId, labelNames);
          const labelIds = await optional('labels in Linear', [], labels);
          const issue = await createLinearIssue(token, {
            id: crypto.randomUUID(),
            title,
            description,
            teamId,
            ...(priority && { priority: PRIORITIES.indexOf(priority) }),
            ...(labelIds.length > 0 && { labelIds }),
          });
          if (!issue) return { error: 'Linear rejected the issue creation.' };
          const { identifier, url, title: stored } = issue;
          return { ok: true, identifier, url, title: stored };
        }),
    }),

    linear_add_comment: tool({
      metadata: rights({ writes: 'account', title: 'Comment on an issue in Linear' }),
      description: 'Adds a comment to a Linear issue.',
      inputSchema: z.object({
        issueIdentifier: issueInput,
        body: z.string().min(1).describe('Markdown.'),
      }),
      execute: ({ issueIdentifier, body }) =>
        withLinear(ownerEmail, async ({ ask }) => {
          const { id: issueId } = await issueOf(ask, FIND_ISSUE, issueIdentifier);
          const answer = await ask(COMMENT, { input: { issueId, body } });
          const { success, comment } = fieldsOf(answer.commentCreate);
          if (!success) return { error: 'Linear rejected the comment.' };
          return { ok: true, url: fieldsOf(comment).url ?? null };
        }),
    }),

    linear_update_issue_state: tool({
      metadata: rights({ writes: 'account', title: 'Move an issue in Linear', order: 'change' }),
      description:
        "Moves a Linear issue to another state of its team's workflow, by the state's name.",
      inputSchema: z.object({ issueIdentifier: issueInput, stateName: z.string() }),
      execute: ({ issueIdentifier, stateName }) =>
        withLinear(ownerEmail, async ({ ask }) => {
          const { id, team } = await issueOf(ask, FIND_ISSUE, issueIdentifier);
          const { workflowStates } = await ask(STATES, { teamId: fieldsOf(team).id });
          const states = nodesOf(workflowStates);
          const isMeant = ({ name }: LooseRecord) =>
            String(name).toLowerCase() === stateName.toLowerCase();
          const state = states.find(isMeant);
          if (!state) {
            const available = states.map(({ name }) => name).join(', ') || 'none';
            return {
              error: `State "${stateName}" not found in this team. Available: ${available}`,
            };
          }
          const { issueUpdate } = await ask(UPDATE, { id, input: { stateId: state.id } });
          return fieldsOf(issueUpdate).success
            ? { ok: true, newState: state.name }
            : { error: 'Linear rejected the state update.' };
        }),
    }),
  };
}

type Ask = (document: string, variables?: LooseRecord) => Promise<LooseRecord>;
type Linear = {
  token: string;
  ask: Ask;
  /** That of the integration's settings. */
  defaultTeamId: string | null;
};

async function withLinear<Answer extends object>(
  ownerEmail: string,
  use: (linear: Linear) => Promise<Answer>,
): Promise<Answer | { error: string }> {
  const account = await loadConnectedAccount(ownerEmail, 'linear');
  const token =
    account && linearTokenOf(await refreshLinearTokenIfNeeded(ownerEmail, account.credentials));
  if (!token) return { error: 'Linear not connected for this account.' };
  const { teamId } = account.config;
  try {
    const ask: Ask = (document, variables) => askLinear(token, document, variables);
    return await use({ token, ask, defaultTeamId: teamId ? String(teamId) : null });
  } catch (error) {
    if (error instanceof ServiceError) return { error: error.message };
    throw error;
  }
}

/** Owners and models name a team by its key as well, such as "ENG". */
async function teamIdOf(token: string, wanted: string): Promise<string> {
  const id = await resolveTeamId(token, wanted);
  if (id) return id;
  const message = `Linear has no team "${wanted}". Call linear_list_teams and pick one.`;
  throw new ServiceError('Linear', 200, 'NO_TEAM', message, { kind: 'not_found' });
}

const nodesOf = (list: unknown): LooseRecord[] => asArray(fieldsOf(list).nodes).map(fieldsOf);

async function issueOf(ask: Ask, document: string, id: string): Promise<LooseRecord> {
  try {
    return fieldsOf((await ask(document, { id })).issue);
  } catch (error) {
    if (!(error instanceof LinearError) || error.kind !== 'not_found') throw error;
    throw new LinearError('Linear', error.status, error.code, `Issue ${id} not found.`, error);
  }
}

function summaryOf(issue: LooseRecord) {
  const { id, identifier, title, url, priority, updatedAt } = issue;
  const team = fieldsOf(issue.team);
  return {
    id,
    identifier,
    title,
    url,
    state: fieldsOf(issue.state).name,
    team: `${team.key} (${team.name})`,
    assignee: fieldsOf(issue.assignee).name ?? null,
    priority,
    updatedAt,
  };
}

const SUMMARY =
  'id identifier title url priority createdAt updatedAt state { name } team { key name } assignee { name }';
const LATEST = `query Latest($filter: IssueFilter, $first: Int!) {
  issues(filter: $filter, first: $first, orderBy: updatedAt) {
    nodes { ${SUMMARY} }
    pageInfo { hasNextPage }
  }
}`;
const SEARCH = `query Search($term: String!, $filter: IssueFilter, $first: Int!) {
  issues: searchIssues(term: $term, filter: $filter, first: $first, orderBy: updatedAt) {
    nodes { ${SUMMARY} }
    pageInfo { hasNextPage }
  }
}`;
const GET_ISSUE = `query GetIssue($id: String!) {
  issue(id: $id) {
    ${SUMMARY}
    description
    labels { nodes { name } }
    comments(first: 10, orderBy: createdAt) { nodes { body createdAt user { name } } }
  }
}`;
const FIND_ISSUE = 'query FindIssue($id: String!) { issue(id: $id) { id team { id } } }';
const STATES = `query States($teamId: ID!) {
  workflowStates(filter: { team: { id: { eq: $teamId } } }, first: 50) { nodes { id name } }
}`;
const COMMENT = `mutation Comment($input: CommentCreateInput!) {
  commentCreate(input: $input) { success comment { id url } }
}`;
const UPDATE = `mutation Update($id: String!, $input: IssueUpdateInput!) {
  issueUpdate(id: $id, input: $input) { success }
}`;
