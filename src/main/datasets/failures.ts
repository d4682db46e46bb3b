/** What a sync says of the days, apps and files that it could not read. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { errorMessage } from '#common/error-message.ts';
import { ServiceError } from '#common/service-error.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';

/** Why something failed, as its user reads it. */
type Explain = (error: unknown) => string;

const inPlainWords: Explain = (error) => sanitizeUserFacingError(errorMessage(error));

/** What no service says and nobody can read: a full disk, and answers of a form never seen before. */
function ownReason(error: unknown): string | null {
  if (/ENOSPC|disk is full/.test(errorMessage(error))) {
    return 'The disk is full. Make room on it, then sync again.';
  }
  const isPuzzled = [TypeError, RangeError, SyntaxError].some((kind) => error instanceof kind);
  return isPuzzled ? "An answer came that this version can't read. Try again later." : null;
}

/** The kind is that of the service's error, also where a clearer one has taken its place. */
export function failureOf(error: unknown, explain = inPlainWords): SyncFailure {
  const causes = [error, error instanceof Error ? error.cause : null];
  const failure = causes.find((cause) => cause instanceof ServiceError);
  const own = causes.map(ownReason).find((reason) => reason !== null);
  return { message: own ?? explain(error), kind: failure?.kind ?? null };
}

/** Names as long as there is room for them. */
export const namesOrCount = (names: readonly string[], noun: string) =>
  names.length <= 3 ? names.join(', ') : counted(names.length, noun);

const ERRORS_SHOWN = 3;

/** Gathers what went wrong with single days, apps or files; the sync itself goes on. */
export class SyncErrors {
  readonly failed = new Map<string, unknown>();

  add(item: string, error: unknown): void {
    this.failed.set(item, error);
  }

  get sample(): string[] {
    return [...this.failed]
      .slice(0, ERRORS_SHOWN)
      .map(([item, error]) => `${item}: ${errorMessage(error)}`);
  }

  /** One for each reason. `name` says what the items are, such as "Sales of 3 days". */
  failures(name: (items: readonly string[]) => string, explain?: Explain): SyncFailure[] {
    const found = [...this.failed].map(([item, error]) => ({ item, ...failureOf(error, explain) }));
    return [...Map.groupBy(found, ({ message }) => message).values()].map((alike) => ({
      message: `${name(alike.map(({ item }) => item))}: ${alike[0]?.message}`,
      kind: alike[0]?.kind ?? null,
    }));
  }
}
