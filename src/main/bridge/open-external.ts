/** Links that a page hands to the system's browser. */

export function checkedLink(url: unknown): string {
  if (typeof url !== 'string' || !url.trim()) {
    throw new Error('Cannot open external link: URL is missing');
  }
  const address = URL.parse(url);
  if (!address) throw new Error('Cannot open external link: invalid URL');
  if (address.protocol !== 'https:') {
    throw new Error('Only HTTPS URLs can be opened from this action');
  }
  return url;
}
