/** Failed model calls: which of them are the provider's fault, and what the owner is told. */

import { LLM_PROVIDER_LABELS, type LlmProviderId } from '#common/llm-providers.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { clipText } from '#common/short-text.ts';

export type ProviderFailure = {
  kind: 'rate_limit' | 'billing' | 'auth' | 'unavailable';
  /** The HTTP status, when there was one. */
  status: number | null;
  message: string;
};

export type ProviderAttempt = ProviderFailure & {
  provider: LlmProviderId;
  /** The owner's own key paid for the call. */
  byok: boolean;
};

/** The model's answer was unusable, or the caller gave up: another provider is no remedy. */
const NON_PROVIDER_ERROR_NAMES = new Set([
  'AI_NoObjectGeneratedError',
  'AI_NoOutputGeneratedError',
  'AI_TypeValidationError',
  'AI_JSONParseError',
  'AI_InvalidToolInputError',
  'AI_NoSuchToolError',
  'AI_ToolCallRepairError',
  'AI_ToolChoiceViolationError',
  'AI_MissingToolResultsError',
  'AI_InvalidPromptError',
  'AI_InvalidArgumentError',
  'AI_UnsupportedFunctionalityError',
  'AbortError',
  'TimeoutError',
]);

const BILLING =
  /billing|payment required|credit balance|insufficient[ _](?:quota|balance|credits?|funds)|exceeded your current quota/i;
const AUTHENTICATION =
  /unauthori[sz]ed|authentication[ _](?:error|fail)|permission[ _]denied|(?:invalid|incorrect|expired|missing|revoked)[ _](?:x-)?api[ _-]?key|api[ _-]?key (?:is )?(?:not valid|invalid|expired|revoked|not found)/i;
const UNAVAILABILITY =
  /overloaded|(?:service|server|model|engine)(?: is)?(?: currently| temporarily)? unavailable|try again later|bad gateway|gateway time-?out|fetch failed|cannot connect|socket hang up|other side closed|terminated|E(?:CONNREFUSED|CONNRESET|NOTFOUND|AI_AGAIN|TIMEDOUT|PIPE)\b/i;

/** The library's words for a success that isn't the provider's own, such as a network's sign-in page. */
const UNREADABLE_REPLY = 'Invalid JSON response';

const MAX_BODY_LENGTH = 500;
const MAX_MESSAGE_LENGTH = 200;
const MAX_WRAPPED_ERRORS = 10;
const SEPARATOR = ' | ';

/** Null when the failure isn't the provider's; it then belongs to the caller. */
export function classifyProviderError(error: unknown): ProviderFailure | null {
  if (typeof error === 'string') return classifyFromParts(null, error);
  const errors = unwrap(error);
  const known = errors.find((one) => one instanceof ServiceError);
  if (known) return classifyServiceError(known);
  const unreadable = errors.find(({ message }) => message === UNREADABLE_REPLY);
  if (unreadable) return { kind: 'unavailable', status: null, message: 'unreadable answer' };
  if (errors.some((one) => NON_PROVIDER_ERROR_NAMES.has(one.name))) return null;
  const status = errors
    .flatMap((one) => [one.statusCode, one.status])
    .find((value) => typeof value === 'number');
  const texts = errors.flatMap(({ message, responseBody }) =>
    typeof responseBody === 'string' && responseBody
      ? [message, responseBody.slice(0, MAX_BODY_LENGTH)]
      : [message],
  );
  return errors.length > 0 ? classifyFromParts(status ?? null, texts.join(SEPARATOR)) : null;
}

function classifyServiceError(error: ServiceError): ProviderFailure | null {
  const { status, message } = error;
  if (error.kind === 'rate_limit') return { kind: 'rate_limit', status, message };
  if (isPassingFailure(error)) return { kind: 'unavailable', status, message };
  const isRefused = error.kind === 'auth' || error.kind === 'forbidden';
  return isRefused ? { kind: 'auth', status, message } : classifyFromParts(status, message);
}

/** The text comes first but for 429: a bad request may well report an unpaid bill. */
export function classifyFromParts(status: number | null, text: string): ProviderFailure | null {
  const kind = kindOf(status, text);
  return kind && { kind, status, message: shorten(text) };
}

function kindOf(status: number | null, text: string): ProviderFailure['kind'] | null {
  if (status === 429) return 'rate_limit';
  if (BILLING.test(text)) return 'billing';
  if (AUTHENTICATION.test(text)) return 'auth';
  if (UNAVAILABILITY.test(text)) return 'unavailable';
  if (status === 402) return 'billing';
  if (status === 401 || status === 403) return 'auth';
  return status !== null && status >= 500 ? 'unavailable' : null;
}

/** What went wrong in a line: the first message, without the body of the reply. */
function shorten(text: string): string {
  return clipText(text.split(SEPARATOR)[0] ?? '', MAX_MESSAGE_LENGTH);
}

/** How long the provider asks to wait; null where it doesn't say. */
export function askedPauseMs(error: unknown): number | null {
  for (const { responseHeaders = {}, responseBody } of unwrap(error)) {
    const { 'retry-after-ms': ms, 'retry-after': seconds } = responseHeaders;
    // Google says it in the answer.
    const delay = /"retryDelay":\s*"([\d.]+)s"/.exec(String(responseBody))?.[1];
    const asked = Number(ms ?? Number(seconds ?? delay) * 1000);
    if (Number.isFinite(asked)) return asked;
  }
  return null;
}

type WrappingError = Error & {
  status?: unknown;
  statusCode?: unknown;
  responseBody?: unknown;
  responseHeaders?: Record<string, string>;
  lastError?: unknown;
};

/** The error and those inside it: the last one of several tries, and the causes. */
function unwrap(error: unknown): WrappingError[] {
  const errors: WrappingError[] = [];
  const waiting = [error];
  while (waiting.length > 0 && errors.length < MAX_WRAPPED_ERRORS) {
    const next = waiting.shift();
    if (!(next instanceof Error) || errors.includes(next)) continue;
    const { lastError, cause } = next as WrappingError;
    errors.push(next);
    waiting.push(lastError, cause);
  }
  return errors;
}

function isNonRetryable({ kind }: ProviderFailure): boolean {
  return kind === 'auth' || kind === 'billing';
}

/** Every provider that could serve the call has failed. */
export class LlmProviderError extends Error {
  override readonly name = 'LlmProviderError';
  readonly provider: LlmProviderId;
  readonly byok: boolean;
  readonly classification: ProviderFailure;
  readonly attempts: readonly ProviderAttempt[];

  constructor(attempts: readonly [ProviderAttempt, ...ProviderAttempt[]], cause?: unknown) {
    super(describeProviderFailure(attempts), cause === undefined ? undefined : { cause });
    const { provider, byok, kind, status, message } = attempts.at(-1) ?? attempts[0];
    this.provider = provider;
    this.byok = byok;
    this.classification = { kind, status, message };
    this.attempts = attempts;
  }

  /** A rejected key or an unpaid bill stays one: a background task gives up. */
  get nonRetryable(): boolean {
    return isNonRetryable(this.classification);
  }
}

export function describeProviderFailure(attempts: readonly ProviderAttempt[]): string {
  const last = attempts.at(-1);
  if (!last) return 'LLM provider failed';
  if (!last.byok) {
    const tries = attempts.map(
      ({ provider, kind, message }) => `${provider} (${kind}: ${message})`,
    );
    return `All co-founder LLM providers failed: ${tries.join('; ')}`;
  }
  const provider = LLM_PROVIDER_LABELS[last.provider];
  if (last.kind === 'billing') {
    return `Your account with ${provider} has no credit left (${last.message}). Top it up, then try again.`;
  }
  const key = `Your ${provider} API key`;
  return isNonRetryable(last)
    ? `${key} was rejected (${last.message}). Update it in Co-founder settings.`
    : `${key} is temporarily unavailable (${last.message}). We'll retry shortly.`;
}
