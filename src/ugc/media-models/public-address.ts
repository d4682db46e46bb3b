import { isReplacedAddress } from '#node/service-addresses.ts';
import { MediaJobError } from '#ugc/errors.ts';

const PRIVATE_HOST =
  /^localhost$|\.local$|^(?:10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./;

/** What keeps the models from fetching a file there; null when nothing does. */
export function addressFault(url: string): string | null {
  const address = URL.parse(url);
  if (!address) return 'must be a valid URL';
  if (isReplacedAddress(address)) return null;
  if (address.protocol !== 'https:') return 'must be an https URL';
  return PRIVATE_HOST.test(address.hostname) ? 'must be a public URL' : null;
}

/** `field` names the input in the refusal. */
export function assertPublicHttpsUrl(url: string, field: string): void {
  const fault = addressFault(url);
  if (fault) throw new MediaJobError(`${field} ${fault}`, 'INVALID_URL');
}
