import type { LooseRecord } from '#common/loose-values.ts';
import { mintGithubInstallationToken } from '#integrations/github.ts';
import { MemoryCache } from '#server/memory-cache.ts';
import { personalTokenOf } from './execution.ts';

/** They are good for an hour. */
const TOKEN_MS = 40 * 60_000;

const tokenCache = new MemoryCache();

const mintInstallationToken = (installationId: string): Promise<string> =>
  tokenCache.get(installationId, TOKEN_MS, () => mintGithubInstallationToken(installationId));

/** Of an execution's credentials: the installation's token, else the personal one. */
export async function githubTokenOf(credentials: LooseRecord): Promise<string> {
  const installationId = credentials.installationId || credentials.installation_id;
  const personal = personalTokenOf(credentials);
  if (!installationId) {
    if (personal) return personal;
    throw new Error('GitHub: no installation_id or PAT in credentials');
  }
  return mintInstallationToken(String(installationId)).catch((error) => {
    if (personal) return personal;
    throw error;
  });
}
