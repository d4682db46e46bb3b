import { isIP } from 'node:net';
import { isReplacedAddress } from '#node/service-addresses.ts';
import { isBlockedHostname, isBlockedIp } from '#server/public-address.ts';
import { MediaJobError } from '#ugc/errors.ts';

function isPrivate({ hostname }: URL): boolean {
  const host = hostname.replace(/^\[|\]$/g, '');
  return isIP(host) ? isBlockedIp(host) : isBlockedHostname(host) || host.endsWith('.local');
}

/** What keeps the models from fetching a file there; null when nothing does. */
export function addressFault(url: string): string | null {
  const address = URL.parse(url);
  if (!address) return 'must be a valid URL';
  if (isReplacedAddress(address)) return null;
  if (address.protocol !== 'https:') return 'must be an https URL';
  return isPrivate(address) ? 'must be a public URL' : null;
}

/** `field` names the input in the refusal. */
export function assertPublicHttpsUrl(url: string, field: string): void {
  const fault = addressFault(url);
  if (fault) throw new MediaJobError(`${field} ${fault}`, 'INVALID_URL');
}
