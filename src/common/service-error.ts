/** What became of a request to an outside service, in a form that processes and pages share. */

export type ServiceFailureKind =
  /** No connection, or it broke off. */
  | 'unreachable'
  /** No whole answer in time. */
  | 'timeout'
  /** The service itself is in trouble. */
  | 'unavailable'
  | 'rate_limit'
  /** Something else answered in the service's place, such as a hotel's sign-in page. */
  | 'intercepted'
  /** This machine's clock is wrong, and the service refuses what is signed with its time. */
  | 'clock'
  /** The key or the sign-in was refused. */
  | 'auth'
  /** The key is good, but may not do this. */
  | 'forbidden'
  | 'not_found'
  /** The service refuses what was asked for. */
  | 'rejected'
  /** The answer is too large, or lacks what it must have. */
  | 'unreadable';

/** Begins every sentence about a change whose answer was lost. */
export const OUTCOME_UNKNOWN = "It isn't known whether this was done.";

export type ServiceErrorDetails = {
  /** Follows from the status when left out. */
  kind?: ServiceFailureKind;
  /** A change was asked for, and the service may have made it all the same. */
  isOutcomeUnknown?: boolean;
  /** How long the service asks to wait. */
  retryAfterMs?: number | null;
  cause?: unknown;
};

/** The message is a sentence for the user; what can be decided is decided by `kind`. */
export class ServiceError extends Error {
  /** As sentences name it. */
  readonly service: string;
  readonly kind: ServiceFailureKind;
  /** That of the answer; a client's own failures have the one that fits. */
  readonly status: number | null;
  readonly code: string;
  readonly retryAfterMs: number | null;
  readonly isOutcomeUnknown: boolean;

  constructor(
    service: string,
    status: number | null,
    code: string,
    message: string,
    {
      kind = kindOfStatus(status),
      retryAfterMs = null,
      isOutcomeUnknown = false,
      cause,
    }: ServiceErrorDetails = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = new.target.name;
    this.service = service;
    this.kind = kind;
    this.status = status;
    this.code = code;
    this.retryAfterMs = retryAfterMs;
    this.isOutcomeUnknown = isOutcomeUnknown;
  }
}

/** May pass by itself, so that trying again later makes sense. */
const PASSING: ReadonlySet<ServiceFailureKind> = new Set([
  'unreachable',
  'timeout',
  'unavailable',
  'rate_limit',
  'intercepted',
  'clock',
]);

export const isPassingFailure = (error: unknown): boolean =>
  error instanceof ServiceError && PASSING.has(error.kind);

/** Whoever tries such a change again may make it twice. */
export const isOutcomeUnknown = (error: unknown): error is ServiceError =>
  error instanceof ServiceError && error.isOutcomeUnknown;

const KINDS: Readonly<Record<number, ServiceFailureKind>> = {
  401: 'auth',
  403: 'forbidden',
  404: 'not_found',
  408: 'unavailable',
  410: 'not_found',
  429: 'rate_limit',
  // It never will.
  501: 'rejected',
  // A network that wants its user to sign in.
  511: 'intercepted',
};

export function kindOfStatus(status: number | null): ServiceFailureKind {
  if (status === null) return 'unreachable';
  return KINDS[status] ?? (status >= 500 ? 'unavailable' : 'rejected');
}
