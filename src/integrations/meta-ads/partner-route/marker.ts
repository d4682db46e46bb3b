/**
 * What stands in a token's place where an owner connected Meta through the partner platform: the owner's
 * account there, and the profile that holds it. The service's own key acts for it, so nobody but the
 * service may write one.
 */

const PREFIX = 'zernio:';
const MARKER = /^zernio:(\w+):(\w+)$/;

export const isZernioMetaToken = (accessToken: string | null): boolean =>
  accessToken?.trim().startsWith(PREFIX) ?? false;

type PartnerPlace = { profileId: string; accountId: string };

export function partnerPlaceOf(accessToken: string): PartnerPlace | null {
  const [, profileId, accountId] = MARKER.exec(accessToken.trim()) ?? [];
  return profileId && accountId ? { profileId, accountId } : null;
}

export const markerOf = ({ profileId, accountId }: PartnerPlace): string =>
  `${PREFIX}${profileId}:${accountId}`;

/** Owners needn't know who the partner is. */
export const partnerSafe = (text: string): string => text.replaceAll(/\bzernio\b/gi, 'partner');
