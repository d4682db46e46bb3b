/** What the clients of social platforms have in common. */

import { setTimeout as wait } from 'node:timers/promises';
import { fieldsOf } from '#common/loose-values.ts';
import { ServiceError, type ServiceFailureKind } from '#common/service-error.ts';
import type { RequestFailure } from '#node/request.ts';

type SocialProfile = { id: string; name: string };

export type OutgoingPost = {
  text: string;
  /** In the post's order; each knows its type. */
  media: readonly Blob[];
};

export type PlatformClient<Keys> = {
  readProfile: (keys: Keys) => Promise<SocialProfile>;
  /** Answers where the post can be seen. */
  publish: (keys: Keys, profile: SocialProfile, post: OutgoingPost) => Promise<string>;
};

/** Large files go up in parts, some over slow lines. */
export const UPLOAD_TIMEOUT_MS = 5 * 60_000;

/** What the platform itself can explain. */
const EXPLAINED: readonly ServiceFailureKind[] = ['rejected', 'forbidden', 'not_found'];

/** `reasonIn` finds the platform's own words. */
export const platformError =
  (reasonIn: (failure: RequestFailure) => string | null) =>
  (failure: RequestFailure): ServiceError => {
    const { service, kind, status, message } = failure;
    const reason = EXPLAINED.includes(kind) ? reasonIn(failure) : null;
    const sentence =
      kind === 'auth'
        ? `${service} doesn't accept the keys of this account. Connect it with new ones.`
        : reason
          ? `${service} refused this: ${reason}`
          : message;
    return new ServiceError(service, status, kind.toUpperCase(), sentence, failure);
  };

/** The post was on its way when the process ended, or the platform's answer was lost. */
export const unknownOutcome = (platform: string): string =>
  `It isn't known whether this went out. Look at ${platform} first.`;

const UNKNOWN_OUTCOME = 'UNKNOWN_OUTCOME';

/** After these a platform may have taken the post all the same. */
const UNCLEAR: readonly ServiceFailureKind[] = [
  'timeout',
  'unreachable',
  'unavailable',
  'unreadable',
];

/** No way to the platform was found, so nothing was sent. */
const NEVER_SENT = /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT)/;

/** For the request that publishes: whoever is told only of a failure tries again, and posts it twice. */
export async function posted<Answer>(request: Promise<Answer>): Promise<Answer> {
  try {
    return await request;
  } catch (error) {
    if (!(error instanceof ServiceError) || !UNCLEAR.includes(error.kind)) throw error;
    const { service, status, kind, cause } = error;
    const code = fieldsOf(fieldsOf(cause).cause).code;
    if (NEVER_SENT.test(String(code))) throw error;
    throw new ServiceError(service, status, UNKNOWN_OUTCOME, unknownOutcome(service), {
      kind,
      cause: error,
    });
  }
}

/** No connection to the platform, which surely has no post: trying again can't post it twice. */
export const isSurelyUnsent = (error: unknown): boolean =>
  error instanceof ServiceError && error.kind === 'unreachable' && error.code !== UNKNOWN_OUTCOME;

export const incompleteAnswer = (service: string): ServiceError =>
  new ServiceError(service, 502, 'INCOMPLETE_ANSWER', `${service} gave an incomplete answer.`, {
    kind: 'unreadable',
  });

const LONGEST_PROCESSING_MS = 10 * 60_000;

/** Platforms convert videos before they can be posted. `look` answers the seconds until it may be ready. */
export async function untilProcessed(
  service: string,
  look: () => Promise<number | null>,
): Promise<void> {
  const end = Date.now() + LONGEST_PROCESSING_MS;
  for (let seconds = await look(); seconds !== null; seconds = await look()) {
    if (Date.now() > end) {
      const message = `${service} is taking too long to prepare the video. Try again later.`;
      throw new ServiceError(service, null, 'PROCESSING', message, { kind: 'timeout' });
    }
    await wait(seconds * 1000);
  }
}
