/** Files an issue in the owner's Linear workspace. */

import { createLinearIssue, findLinearLabelIds, listLinearTeams } from '#integrations/linear.ts';
import { optional } from '#server/optional.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';
import { linearTokenOf, refreshLinearTokenIfNeeded } from './linear-token.ts';

const PRIORITY_MAP: Readonly<Record<string, number>> = { urgent: 1, high: 2, medium: 3, low: 4 };

const RECONNECT = 'reconnect from /dashboard/co-founder/integrations';

export const LinearProvider: ActionProvider = {
  async execute(action, { ownerEmail, ...stored }, { teamId, projectId, actionId }) {
    if (action.type !== 'linear_issue') {
      return refusal(`LinearProvider does not handle action type: ${action.type}`);
    }
    const token = linearTokenOf(await refreshLinearTokenIfNeeded(String(ownerEmail), stored));
    if (!token) return refusal(`Linear: integration has no access token — ${RECONNECT}`);
    if (!teamId) return refusal(`Linear: integration is missing teamId — ${RECONNECT}`);
    const team = await resolveTeamId(token, String(teamId));
    if (!team) {
      return refusal(`Linear: team "${teamId}" not found — ${RECONNECT}`);
    }
    const { title, description, priority = '', labelNames = [] } = action;
    // An issue without its labels is better than none.
    const labelIds = optional('labels in Linear', [], findLinearLabelIds(token, team, labelNames));
    const issue = await createLinearIssue(token, {
      id: actionId ? String(actionId) : crypto.randomUUID(),
      title,
      description,
      priority: PRIORITY_MAP[priority] ?? PRIORITY_MAP.medium,
      teamId: team,
      ...(projectId ? { projectId } : {}),
      ...(labelNames.length > 0 && { labelIds: await labelIds }),
    });
    if (!issue) return refusal('Linear: issue creation failed');
    return { success: true, externalId: issue.identifier };
  },
};

/** By its id or its key, such as "ENG". */
export async function resolveTeamId(token: string, wanted: string): Promise<string | null> {
  const teams = await listLinearTeams(token);
  const team = teams.find(
    ({ id, key }) => id === wanted || key.toLowerCase() === wanted.toLowerCase(),
  );
  return team?.id ?? null;
}
