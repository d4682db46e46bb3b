/** Apple counts what a key asks for within an hour, and says with every answer what is left of it. */

import type { AscCredentials } from './token.ts';

/** What syncs leave to reviews, releases and whatever else the owner asks for. */
const RESERVED_SHARE = 0.25;

/** By key. */
const shares = new Map<string, number>();

export function noteHourlyLimit({ keyId }: AscCredentials, headers: Headers): void {
  const told = /user-hour-lim:(\d+);\s*user-hour-rem:(\d+)/.exec(headers.get('x-rate-limit') ?? '');
  if (told) shares.set(keyId, Number(told[2]) / Number(told[1]));
}

const shareLeft = ({ keyId }: AscCredentials): number => shares.get(keyId) ?? 1;

export const isHourSpent = (credentials: AscCredentials): boolean => shareLeft(credentials) === 0;

/** What can wait for another hour does. */
export const isHourNearlySpent = (credentials: AscCredentials): boolean =>
  shareLeft(credentials) < RESERVED_SHARE;
