/** What the clients of social platforms have in common. */

import { setTimeout as wait } from 'node:timers/promises';
import {
  isOutcomeUnknown,
  isPassingFailure,
  ServiceError,
  type ServiceFailureKind,
} from '#common/service-error.ts';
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

/** For the request that publishes: whoever is told only of a failure tries again, and posts it twice. */
export async function posted<Answer>(request: Promise<Answer>): Promise<Answer> {
  try {
    return await request;
  } catch (error) {
    if (!(error instanceof ServiceError)) throw error;
    const { service, status, kind, code } = error;
    if (!error.isOutcomeUnknown && kind !== 'unreadable') throw error;
    throw new ServiceError(service, status, code, unknownOutcome(service), {
      kind,
      isOutcomeUnknown: true,
      cause: error,
    });
  }
}

/** The platform surely has no post, and what kept it from coming may pass by itself. */
export const mayBeSentAgain = (error: unknown): error is ServiceError =>
  isPassingFailure(error) && !isOutcomeUnknown(error);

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
