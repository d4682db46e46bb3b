/** What the pages may load and whom they may call. */

import { isReplacedAddress, serviceAddress } from '#node/service-addresses.ts';

type ContentPolicyOptions = {
  /** Addresses of the services that pages call themselves. */
  services: readonly string[];
  /** Lets the development server's own inline scripts run. */
  nonce?: string;
};

export function contentPolicy({ services, nonce }: ContentPolicyOptions): string {
  const servers = services.filter((address) => address).map((address) => new URL(address).origin);
  const files = [...new Set([...servers, ...madeUpStore()])].join(' ');
  return [
    `default-src 'self'`,
    `script-src 'self'${nonce ? ` 'nonce-${nonce}'` : ''}`,
    `style-src 'self' 'unsafe-inline'`,
    `connect-src 'self' ${[...new Set(servers.flatMap(withSocket))].join(' ')}`.trim(),
    `img-src 'self' data: blob: https: ${files}`.trim(),
    `media-src 'self' blob: https: ${files}`.trim(),
    `worker-src 'self' blob:`,
    `frame-src 'none'`,
    `frame-ancestors 'none'`,
    `object-src 'none'`,
    `base-uri 'none'`,
    `form-action 'none'`,
  ].join('; ');
}

/** The made-up App Store has no certificate. */
function madeUpStore(): string[] {
  const address = new URL(serviceAddress('app-store-images'));
  return isReplacedAddress(address) ? [address.origin] : [];
}

/** The database's live updates come over a socket on the same host. */
const withSocket = (origin: string) => [origin, origin.replace(/^http/, 'ws')];
