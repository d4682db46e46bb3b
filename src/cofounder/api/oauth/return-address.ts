/** Where the last page of a sign-in at another service may lead. */

type AllowedPlace = { protocol: string; hostname: string; port: string; folder: string };

const LOOPBACK = new Set(['localhost', '127.0.0.1']);
const WEB = new Set(['http:', 'https:']);

const parsed = new WeakMap<readonly string[], AllowedPlace[]>();

export function isReturnToAllowed(
  address: string | null | undefined,
  allowlist: readonly string[],
): boolean {
  if (!address) return true;
  if (/[\r\n\t\\]/.test(address)) return false;
  const url = URL.parse(address);
  if (!url || !WEB.has(url.protocol) || url.username || url.password) return false;
  return placesOf(allowlist).some(
    ({ protocol, hostname, port, folder }) =>
      url.protocol === protocol &&
      url.hostname === hostname &&
      (url.port === port || (port === '' && LOOPBACK.has(hostname))) &&
      (url.pathname === folder || url.pathname.startsWith(`${folder}/`)),
  );
}

function placesOf(allowlist: readonly string[]): AllowedPlace[] {
  const known = parsed.get(allowlist);
  if (known) return known;
  const places = allowlist.flatMap((entry) => {
    const url = URL.parse(entry);
    if (!url || !WEB.has(url.protocol)) return [];
    const { protocol, hostname, port, pathname } = url;
    const isForDevelopment = protocol === 'http:' && LOOPBACK.has(hostname);
    if (isForDevelopment && process.env.NODE_ENV === 'production') return [];
    return { protocol, hostname, port, folder: pathname.replace(/\/$/, '') };
  });
  parsed.set(allowlist, places);
  return places;
}
