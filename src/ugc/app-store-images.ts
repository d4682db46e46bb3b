/** The App Store's own pictures: the only outside ones that may go into a video. */

import { serviceAddress } from '#node/service-addresses.ts';

/** Whether the address lies at the App Store's image host or below it. */
export function isAppleCdnUrl(url: string): boolean {
  const address = URL.parse(url);
  const images = new URL(serviceAddress('app-store-images'));
  return (
    address?.protocol === images.protocol &&
    (address.host === images.host || address.host.endsWith(`.${images.host}`))
  );
}
