/** Keys and credentials of owners, sealed with the secret of the installation. */

import { hkdfSync } from 'node:crypto';
import { SEAL_KEY_BYTES, seal, unseal } from '#node/sealed-text.ts';

const NAME = 'cofounder credentials';

/** Null when there is no secret to seal it with. */
export function encryptApiKey(text: string): string | null {
  const key = sealKey();
  return key && seal(key, text, NAME);
}

/** Null for whatever doesn't open: the owner then counts as having no key. */
export function decryptApiKey(blob: string | null | undefined): string | null {
  const key = sealKey();
  if (!blob || !key) return null;
  try {
    return unseal(key, blob, NAME);
  } catch {
    return null;
  }
}

function sealKey(): Buffer | null {
  const secret = process.env.COFOUNDER_CREDENTIALS_SECRET;
  return secret ? Buffer.from(hkdfSync('sha256', secret, '', NAME, SEAL_KEY_BYTES)) : null;
}
