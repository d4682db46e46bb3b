/** Links that a page hands to the system's browser. */

import { isReplacedAddress } from '#node/service-addresses.ts';

export function checkedLink(url: unknown): string {
  if (typeof url !== 'string' || !url.trim()) {
    throw new Error('Cannot open external link: URL is missing');
  }
  const address = URL.parse(url);
  if (!address) throw new Error('Cannot open external link: invalid URL');
  if (address.protocol !== 'https:' && !isReplacedAddress(address)) {
    throw new Error('Only HTTPS URLs can be opened from this action');
  }
  return url;
}
