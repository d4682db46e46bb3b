/** Opens an issue in the repository that the owner picked for the app. */

import { fieldsOf } from '#common/loose-values.ts';
import { GithubError, openGithubIssue } from '#integrations/github.ts';
import { type ActionProvider, refusal } from '../executor-interface.ts';
import { githubTokenOf } from '../github-app/access-token.ts';
import { resolveGithubExecution } from '../github-app/execution.ts';

export const GitHubProvider: ActionProvider = {
  async execute(action, credentials, providerConfig) {
    if (action.type !== 'github_issue') {
      return refusal(`GitHubProvider does not handle action type: ${action.type}`);
    }
    const { ownerEmail, ...keys } = credentials;
    const { appId, ...config } = fieldsOf(providerConfig);
    const target = await resolveGithubExecution(keys, config, String(appId), {
      ownerEmail: String(ownerEmail),
    });
    if (!target.ok) return refusal(target.error, 'config');
    const { owner, repo } = target.execution;
    try {
      const token = await githubTokenOf(target.execution.credentials);
      const number = await openGithubIssue(token, { owner, name: repo }, action);
      return { success: true, externalId: `${owner}/${repo}#${number}` };
    } catch (error) {
      if (!(error instanceof GithubError) || error.status !== 404) throw error;
      const message = `GitHub: there is no repository ${owner}/${repo}, or the token doesn't reach it.`;
      return refusal(message, 'config');
    }
  },
};
