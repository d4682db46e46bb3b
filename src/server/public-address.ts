/**
 * Whether an address that somebody typed leads to the public internet. A production process must
 * never be talked into calling the machine that it runs on, or its neighbours.
 */

import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';

const BLOCKED_HOSTNAMES: ReadonlySet<string> = new Set([
  'localhost',
  'localhost.localdomain',
  'ip6-localhost',
  'ip6-loopback',
  'host.docker.internal',
  'metadata',
  'metadata.google.internal',
]);

/** Names of this machine and of its cloud, in lower case. */
export const isBlockedHostname = (host: string): boolean => BLOCKED_HOSTNAMES.has(host);

type Subnet = readonly [address: string, prefix: number];

const BLOCKED_IPV4: readonly Subnet[] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
];

/** One list a family: IPv4 addresses would match their own IPv6 form. */
const BLOCKED_ADDRESSES = {
  ipv4: blockList('ipv4', BLOCKED_IPV4),
  ipv6: blockList('ipv6', [
    ['::', 127],
    ['fe80::', 10],
    ['fc00::', 7],
    ['ff00::', 8],
    // IPv4 addresses in other clothes, which no public host needs.
    ['::ffff:0:0', 96],
    ['::ffff:0:0:0', 96],
    ['64:ff9b:1::', 48],
    ['2002::', 16],
    // Networks without IPv4 reach all of it this way, public hosts too.
    ...BLOCKED_IPV4.map(([address, prefix]): Subnet => [`64:ff9b::${address}`, 96 + prefix]),
  ]),
};

function blockList(family: 'ipv4' | 'ipv6', subnets: readonly Subnet[]): BlockList {
  const list = new BlockList();
  for (const [address, prefix] of subnets) list.addSubnet(address, prefix, family);
  return list;
}

/** Private, reserved and multicast addresses; also any text that is no address. */
export function isBlockedIp(ip: string): boolean {
  const address = ip.replace(/%.*$/, '');
  const version = isIP(address);
  const family = version === 6 ? 'ipv6' : 'ipv4';
  return version === 0 || BLOCKED_ADDRESSES[family].check(address, family);
}

/** In development, and where an operator's gateways stand in the same network. */
export function arePrivateAddressesAllowed(): boolean {
  const { NODE_ENV, COFOUNDER_ALLOW_PRIVATE_GATEWAY_URLS } = process.env;
  return NODE_ENV !== 'production' || COFOUNDER_ALLOW_PRIVATE_GATEWAY_URLS === 'true';
}

type AddressCheck = { ok: true } | { ok: false; error: string };

export async function assertPublicGatewayUrl(
  baseUrl: string,
  isPrivateAllowed = arePrivateAddressesAllowed(),
): Promise<AddressCheck> {
  const refusal = (error: string): AddressCheck => ({ ok: false, error });
  const url = URL.parse(baseUrl);
  if (!url) return refusal('invalid gateway URL');
  if (!['http:', 'https:'].includes(url.protocol)) return refusal('gateway URL must use http(s)');
  if (url.username || url.password) return refusal('gateway URL must not embed credentials');
  if (isPrivateAllowed) return { ok: true };
  if (url.protocol !== 'https:') return refusal('gateway URL must use https in production');
  const host = plainHost(url.hostname);
  if (isBlockedHostname(host)) return refusal('gateway host is not publicly routable');
  const addresses = await addressesOf(host);
  if (addresses.length === 0) return refusal('gateway host could not be resolved');
  return addresses.some(isBlockedIp)
    ? refusal('gateway host resolves to a private or reserved address')
    : { ok: true };
}

/** Known, and nowhere but in the own network; a name that can't be looked up just now is neither. */
export async function isPrivateHost(hostname: string): Promise<boolean> {
  const host = plainHost(hostname);
  const addresses = await addressesOf(host);
  return isBlockedHostname(host) || (addresses.length > 0 && addresses.every(isBlockedIp));
}

const plainHost = (hostname: string) => hostname.replace(/^\[|\]$/g, '').toLowerCase();

async function addressesOf(host: string): Promise<string[]> {
  if (isIP(host)) return [host];
  // A name that nobody knows has no addresses.
  const found = await lookup(host, { all: true }).catch(() => []);
  return found.map(({ address }) => address);
}
