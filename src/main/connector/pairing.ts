/**
 * Pairing: the user reads a short code in the application and types it into the program that wants
 * to read local data, which gets a token for it. The code lives in memory, the tokens in a file.
 */

import { randomBytes, randomInt } from 'node:crypto';
import { asArray } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { CONFIG_PATH } from '#main/databases/connector-store.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { isSameText } from '#node/same-text.ts';

const PAIRING_CODE_TTL_MS = 10 * 60_000;
const MAX_FAILED_ATTEMPTS_PER_CODE = 5;
const PAIR_ATTEMPT_WINDOW_MS = 60_000;
const PAIR_ATTEMPTS_PER_WINDOW = 10;

/** Without letters and digits that look alike. */
const CODE_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

type PairingCode = { text: string; expiresAt: number };

let currentCode: PairingCode | null = null;
let failedAttempts = 0;
let recentAttempts: number[] = [];

export function generatePairingCode(): string {
  const letters = Array.from({ length: 8 }, () => CODE_ALPHABET[randomInt(CODE_ALPHABET.length)]);
  const text = `${letters.slice(0, 4).join('')}-${letters.slice(4).join('')}`;
  currentCode = { text, expiresAt: Date.now() + PAIRING_CODE_TTL_MS };
  failedAttempts = 0;
  return text;
}

export { generatePairingCode as refreshPairingCode };

export function getCurrentPairingCode(): string | null {
  return currentCode && Date.now() < currentCode.expiresAt ? currentCode.text : null;
}

type PairingResult =
  { ok: true; token: string } | { ok: false; reason: 'rate_limited' | 'invalid' };

export function consumePairingCode(submitted: string): PairingResult {
  const now = Date.now();
  recentAttempts = recentAttempts.filter((time) => now - time < PAIR_ATTEMPT_WINDOW_MS);
  if (recentAttempts.length >= PAIR_ATTEMPTS_PER_WINDOW) {
    return { ok: false, reason: 'rate_limited' };
  }
  recentAttempts.push(now);

  const code = getCurrentPairingCode();
  if (!code || !isSameText(submitted.trim().toUpperCase(), code)) {
    failedAttempts += 1;
    if (failedAttempts >= MAX_FAILED_ATTEMPTS_PER_CODE) {
      currentCode = null;
      failedAttempts = 0;
    }
    return { ok: false, reason: 'invalid' };
  }
  const token = `orv_local_${randomBytes(24).toString('base64url')}`;
  writePrivateFile(CONFIG_PATH, JSON.stringify({ tokens: [...readTokens(), token] }, null, 2));
  // Every code pairs one program only.
  generatePairingCode();
  return { ok: true, token };
}

/** The paired programs' tokens, oldest first; read afresh, since other processes pair too. */
export function readTokens(): string[] {
  let text = '{}';
  try {
    text = readPrivateFile(CONFIG_PATH) ?? text;
  } catch {
    // Another user's file pairs nobody; the next pairing puts one of this user's in its place.
  }
  const config = parseRecord(text);
  if (!config) {
    keepDamagedFile(
      CONFIG_PATH,
      (copy) =>
        `The list of programs that may read your data was damaged and is kept as ${copy}: please pair them again.`,
    );
  }
  return asArray(config?.tokens).filter((token) => typeof token === 'string');
}

export function isValidToken(token: string | null | undefined): boolean {
  return Boolean(token) && readTokens().some((known) => isSameText(token ?? '', known));
}

export function hasAnyToken(): boolean {
  return readTokens().length > 0;
}
