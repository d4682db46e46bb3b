/** What a failed request says about the key's access. */

export type AscAccess =
  'forbidden' | 'unauthorized' | 'not_found' | 'transient' | 'timeout' | 'unknown';

const FORBIDDEN_MESSAGE_RE =
  /\b403\b|forbidden|does not allow this request|not (?:authorized|permitted|allowed)|permission/i;
const TIMEOUT_MESSAGE_RE = /time[d -]*out/i;

export function classifyAscHttpStatus(status: unknown): AscAccess {
  if (typeof status !== 'number' || !Number.isFinite(status)) return 'unknown';
  if (status === 403) return 'forbidden';
  if (status === 401) return 'unauthorized';
  if (status === 404) return 'not_found';
  return status === 408 || status === 429 || status >= 500 ? 'transient' : 'unknown';
}

/** Reads errors of every origin: this client's, those of the network, and plain texts. */
export function classifyAscAccessError(error: unknown): AscAccess {
  const record = (typeof error === 'object' && error !== null ? error : {}) as Record<
    string,
    unknown
  >;
  const status = [record.statusCode, record.status, record.httpStatusCode].find(
    (value) => typeof value === 'number',
  );
  const byStatus = classifyAscHttpStatus(status);
  if (byStatus !== 'unknown') return byStatus;

  const code = typeof record.code === 'string' ? record.code.toUpperCase() : '';
  if (code.includes('FORBIDDEN')) return 'forbidden';
  if (code === 'ETIMEDOUT') return 'timeout';
  if (/ETIMEDOUT|ECONNRESET|ECONNREFUSED|EAI_AGAIN/.test(code)) return 'transient';

  const message = String(typeof error === 'string' ? error : (record.message ?? ''));
  if (FORBIDDEN_MESSAGE_RE.test(message)) return 'forbidden';
  return TIMEOUT_MESSAGE_RE.test(message) ? 'timeout' : 'unknown';
}
