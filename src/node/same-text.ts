import { timingSafeEqual } from 'node:crypto';

/** Whether a secret was given; takes the same time wherever the two differ. */
export function isSameText(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}
