/** Turning what a user pastes into a key that is known to work. */

import type { LooseRecord } from '#common/loose-values.ts';
import { normalizePemPrivateKey } from '#server/config/private-key.ts';
import { AppleSearchAdsError } from './error.ts';
import { extractAdAccounts, fetchPlatformAcls } from './platform.ts';
import { type AppleAdsCredentials, parseAppleSearchAdsPrivateKey } from './token.ts';

/** Apple shows new users one id for client and team, and needs no account id of them. */
export type AppleAdsKeyInput = Omit<AppleAdsCredentials, 'teamId' | 'orgId'> & {
  teamId?: string;
  orgId?: string;
};

type VerifiedAdAccount = {
  orgId: number;
  orgName: string | undefined;
  parentOrgId?: number;
  roleNames: string[];
  adAccountId: number;
};

export async function resolveAppleSearchAdsCredentials(
  input: AppleAdsKeyInput,
): Promise<AppleAdsCredentials> {
  parseAppleSearchAdsPrivateKey(input.privateKey);
  const clientId = input.clientId.trim();
  const key = {
    clientId,
    teamId: input.teamId?.trim() || clientId,
    keyId: input.keyId.trim(),
    orgId: input.orgId?.trim() ?? '',
    privateKey: normalizePemPrivateKey(input.privateKey),
  };
  return key.orgId ? key : { ...key, orgId: await discoverOrgId(key) };
}

async function discoverOrgId(key: AppleAdsCredentials): Promise<string> {
  const accounts = extractAdAccounts(await fetchPlatformAcls(key));
  const [id, ...others] = new Set(accounts.map((account) => account.id));
  if (id === undefined) {
    throw new AppleSearchAdsError(
      400,
      'ASA_ORG_REQUIRED',
      'Could not determine your Apple Ads account ID. Add it from Account Settings → API.',
    );
  }
  if (others.length > 0) {
    throw new AppleSearchAdsError(
      400,
      'ASA_MULTIPLE_ORGS',
      `This API key can access multiple ad accounts (${[id, ...others].join(', ')}). Enter the account ID as your Org ID.`,
    );
  }
  return id;
}

export async function verifyAppleSearchAdsCredentials(
  input: AppleAdsKeyInput,
): Promise<{ data: VerifiedAdAccount[]; result: LooseRecord }> {
  const key = await resolveAppleSearchAdsCredentials(input);
  const result = await fetchPlatformAcls(key);
  const accounts = extractAdAccounts(result);
  // What is kept for an account is found by its id, so nobody may claim another's.
  if (!accounts.some((account) => account.id === key.orgId || account.orgId === key.orgId)) {
    throw new AppleSearchAdsError(
      403,
      'ASA_ORG_NOT_ACCESSIBLE',
      `This API key cannot access the ad account ${key.orgId}. Check the Org ID in Account Settings → API.`,
    );
  }
  const data = accounts.map((account) => ({
    orgId: Number(account.id),
    orgName: account.name,
    ...(account.orgId && { parentOrgId: Number(account.orgId) }),
    roleNames: account.roles ?? [],
    adAccountId: Number(account.id),
  }));
  return { data, result };
}
