/** The repositories from which an owner picks one for each app. */

import type { GithubRepo } from '#common/api/integrations.ts';
import { errorMessage } from '#common/error-message.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import {
  isGithubAppConfigured,
  listInstallationRepositories,
  listUserRepositories,
  mintGithubInstallationToken,
} from '#integrations/github.ts';
import { personalTokenOf } from './execution.ts';
import {
  type GithubInstallation,
  persistRepairedGithubInstallations,
  repairGithubInstallations,
  syncGithubInstallationsFromBindings,
} from './installations.ts';

/** Those of all accounts, though some can't be read. */
export async function listGithubInstallationRepos(
  credentials: LooseRecord,
  config: LooseRecord,
  owner: { ownerEmail: string; fallbackAccountLabel: string | null },
): Promise<GithubRepo[]> {
  const installations = await latestInstallations(credentials, config, owner);
  const token = personalTokenOf(credentials);
  const repos: GithubRepo[] = [];
  const failures: string[] = [];
  if (token && (!isGithubAppConfigured() || installations.length === 0)) {
    const own = await listUserRepositories(token);
    repos.push(...own.map((repo) => ({ ...repo, installationId: '', accountLogin: repo.owner })));
  } else if (installations.length === 0) {
    throw new Error('GitHub App is not installed — connect GitHub first');
  } else {
    for (const { installationId, accountLogin } of installations) {
      try {
        const installationToken = await mintGithubInstallationToken(installationId);
        const found = await listInstallationRepositories(installationToken);
        repos.push(...found.map((repo) => ({ ...repo, installationId, accountLogin })));
      } catch (error) {
        failures.push(`${accountLogin}: ${errorMessage(error)}`);
      }
    }
  }
  if (repos.length === 0) {
    const none = 'No repositories accessible from connected GitHub accounts';
    throw new Error(failures.join('; ') || none);
  }
  return repos.sort((one, other) => one.fullName.localeCompare(other.fullName));
}

async function latestInstallations(
  credentials: LooseRecord,
  config: LooseRecord,
  { ownerEmail, ...label }: { ownerEmail: string; fallbackAccountLabel: string | null },
): Promise<GithubInstallation[]> {
  const repaired = await repairGithubInstallations(credentials, config, label);
  const { installations, changed } = await syncGithubInstallationsFromBindings(
    repaired.installations,
    credentials,
    config,
  );
  if (repaired.changed || changed) {
    await persistRepairedGithubInstallations(ownerEmail, installations);
  }
  return installations;
}
