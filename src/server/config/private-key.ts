/** Private keys as people paste them: from a file, a variable or a JSON text. */

const PEM_BLOCK = /-----BEGIN ([A-Z0-9 ]*KEY)-----([\s\S]*?)-----END \1-----/;

/** The key as a well-formed PEM text; a text that is no key comes back cleaned up but otherwise as it is. */
export function normalizePemPrivateKey(raw: string): string {
  const text = withoutQuotes(raw.replace(/^\uFEFF/, '').trim())
    .replaceAll('\\n', '\n')
    .replace(/\r\n?/g, '\n');
  const [, label, body] = PEM_BLOCK.exec(text) ?? [];
  if (label !== undefined && body !== undefined) return pem(label, body.replace(/\s/g, ''));
  const bare = text.replace(/\s/g, '');
  return bare.length > 80 && /^[A-Za-z0-9+/=]+$/.test(bare) ? pem('PRIVATE KEY', bare) : text;
}

function withoutQuotes(text: string): string {
  const quote = text[0];
  const isQuoted = text.length > 1 && (quote === '"' || quote === "'") && text.endsWith(quote);
  return isQuoted ? text.slice(1, -1).trim() : text;
}

function pem(label: string, body: string): string {
  const lines = body.match(/.{1,64}/g) ?? [];
  return [`-----BEGIN ${label}-----`, ...lines, `-----END ${label}-----`].join('\n');
}
