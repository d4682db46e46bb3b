/** Files of the media library have addresses of a scheme of their own, which the page server answers. */

const MEDIA_ADDRESS = 'orvanta-media://asset/';

export const MEDIA_PATH = '/media/asset/';

/** Where a page finds what the address names; other addresses stay as they are. */
export function pageAddressOf(address: string): string {
  return address.startsWith(MEDIA_ADDRESS)
    ? MEDIA_PATH + address.slice(MEDIA_ADDRESS.length)
    : address;
}
