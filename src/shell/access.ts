/**
 * Who may talk to the page server. Anything on the machine can reach a loopback port, so the server
 * answers only to its own host name and to browsers that hold its cookie. The shell's own window gets
 * the cookie over the control channel; any other browser gets it for a key that works once.
 */

import { randomBytes } from 'node:crypto';
import { isSameText } from '#node/same-text.ts';
import { PAGE_HOST } from './browser-launch.ts';

export type PageAccess = {
  /**
   * Name and port for any other browser, which sends a cookie to every port of a name: so nobody else
   * may know this one.
   */
  host: string;
  isOwnHost: (host: string | undefined) => boolean;
  /** Cookies ignore the port, so instances that run side by side need names of their own. */
  cookieName: string;
  cookieValue: string;
  newKey: () => string;
  redeem: (key: string) => boolean;
  admits: (cookie: string | undefined) => boolean;
};

export function createAccess(port: number): PageAccess {
  const host = `${randomBytes(16).toString('hex')}.${PAGE_HOST}:${port}`;
  const cookieValue = randomBytes(32).toString('base64url');
  const keys = new Set<string>();
  return {
    host,
    isOwnHost: (given) => given === PAGE_HOST || given === host,
    cookieName: `orvanta-${port}`,
    cookieValue,
    newKey: () => {
      const key = randomBytes(24).toString('base64url');
      keys.add(key);
      return key;
    },
    redeem: (key) => keys.delete(key),
    admits: (cookie) => cookie !== undefined && isSameText(cookie, cookieValue),
  };
}
