/** A few characters of a key by which its owner knows it again. */

const SHOWN = 4;

export function secretPreview(secret: string): string {
  const key = distinctivePart(secret);
  // Of a short key a few characters would be a good part.
  return key.length < SHOWN * 5 ? '••••' : `…${key.slice(-SHOWN)}`;
}

/** Key files all begin alike, and a service account's file names its key by an id. */
function distinctivePart(secret: string): string {
  if (secret.startsWith('{')) return /"private_key_id"\s*:\s*"([^"]+)"/.exec(secret)?.[1] ?? '';
  return secret.replace(/-----[^-]+-----/g, '').replace(/[\s=]/g, '');
}
