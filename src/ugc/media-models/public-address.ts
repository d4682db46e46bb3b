import { isReplacedAddress } from '#node/service-addresses.ts';
import { MediaJobError } from '#ugc/errors.ts';

const PRIVATE_HOST =
  /^localhost$|\.local$|^(?:10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./;

/** The models fetch these files from elsewhere. `field` names the input in the refusal. */
export function assertPublicHttpsUrl(url: string, field: string): void {
  const refuse = (what: string) => new MediaJobError(`${field} must be ${what}`, 'INVALID_URL');
  const address = URL.parse(url);
  if (!address) throw refuse('a valid URL');
  if (isReplacedAddress(address)) return;
  if (address.protocol !== 'https:') throw refuse('an https URL');
  if (PRIVATE_HOST.test(address.hostname)) throw refuse('a public URL');
}
