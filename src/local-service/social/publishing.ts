/**
 * Sends posts to their accounts: at once, or when their hour has come. Only this machine does it, so a
 * post whose hour passed while it slept is told from one that went out.
 */

import type { TableRow } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { isOutcomeUnknown, ServiceError } from '#common/service-error.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { HOUR_MS, MINUTE_MS } from '#common/times.ts';
import {
  mayBeSentAgain,
  type OutgoingPost,
  unknownOutcome,
} from '#integrations/social/platform.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { finishing } from '#server/running-work.ts';
import { hasStoreAccountSource } from '#server/store-accounts.ts';
import { connectedAccounts, noteRefusedKeys, sendToAccount } from './accounts.ts';
import { assetsOf, openAsset } from './media-library.ts';

const log = createLogger('social-posts');

const LOOK_MS = 10_000;
const LATEST_MS = HOUR_MS;
const whyMissed = () =>
  hasStoreAccountSource()
    ? "Orvanta wasn't running at that time."
    : "Orvanta's servers were away at that time. Publish it now, or plan it anew.";

/** A platform that got too many requests counts those that come too early. */
const RATE_LIMIT_PAUSE_MS = 5 * MINUTE_MS;

type PostRow = TableRow<'social_media_posts'>;
type DestinationRow = TableRow<'social_media_platform_posts'>;

/** By this process: the owner may send one before the schedule starts. */
const begun = new Set<string>();

/** When a post may be tried again whose platform wants a pause, in this process's own time: the clock may be set back. */
const notBefore = new Map<string, number>();

/** Sends a post to those of its accounts that wait for it; done when all have answered. */
export const sendPost = (mediaFolder: string, postId: string): Promise<void> =>
  finishing(send(mediaFolder, postId));

/** Runs as long as the process. */
export async function keepSchedule(mediaFolder: string): Promise<void> {
  let hasCutOffPosts = true;
  const look = async () => {
    try {
      if (hasCutOffPosts) await failCutOffPosts();
      hasCutOffPosts = false;
      await sendDuePosts(mediaFolder);
    } catch (error) {
      log.warn('planned posts are looked at again in a moment', error);
    }
    setTimeout(look, LOOK_MS).unref();
  };
  await look();
}

export async function sendDuePosts(mediaFolder: string): Promise<void> {
  const now = Date.now();
  await planAgain(now);
  const { data: due } = await supabase
    .from('social_media_posts')
    .select()
    .eq('status', 'pending')
    .lte('scheduled_for', new Date(now).toISOString());
  for (const post of due) {
    if (now - Date.parse(post.scheduled_for ?? '') > LATEST_MS) {
      const missed = ({ error }: DestinationRow) => error ?? whyMissed();
      await closeOpenDestinations(post, 'failed', missed);
    } else if (performance.now() >= (notBefore.get(post.id) ?? 0)) {
      // Not waited for: a large video must not hold up the others.
      sendPost(mediaFolder, post.id).catch((error) => log.error('a planned post', error));
    }
  }
}

/** What has failed before its time failed by a clock that ran ahead and has been set right since. */
async function planAgain(now: number): Promise<void> {
  const { data: early } = await supabase
    .from('social_media_posts')
    .select('id')
    .in('status', ['failed', 'partial_failure'])
    .gt('scheduled_for', new Date(now).toISOString());
  for (const { id } of early) {
    await supabase
      .from('social_media_platform_posts')
      .update({ status: 'pending', error: null })
      .eq('post_id', id)
      .eq('status', 'failed');
    await settle(id);
  }
}

/** An earlier process ended while it was sending them. */
export async function failCutOffPosts(): Promise<void> {
  const { data: cutOff } = await supabase
    .from('social_media_posts')
    .select()
    .eq('status', 'publishing');
  for (const post of cutOff) {
    if (begun.has(post.id)) continue;
    const sentence = (one: DestinationRow) => unknownOutcome(socialPlatformName(one.platform));
    await closeOpenDestinations(post, 'unknown', sentence);
  }
}

async function send(mediaFolder: string, postId: string): Promise<void> {
  begun.add(postId);
  // Whoever changes the status sends it: nobody else does then.
  const { data: post } = await supabase
    .from('social_media_posts')
    .update({ status: 'publishing' })
    .eq('id', postId)
    .neq('status', 'publishing')
    .select()
    .maybeSingle();
  if (!post) return;
  const { data: open } = await supabase
    .from('social_media_platform_posts')
    .update({ status: 'publishing', error: null })
    .eq('post_id', postId)
    .eq('status', 'pending')
    .select();
  try {
    const outgoing = await outgoingPost(mediaFolder, post).catch(errorMessage);
    const sendings = open.map((destination) =>
      typeof outgoing === 'string'
        ? note(destination.id, { status: 'failed', error: outgoing })
        : sendTo(destination, post, outgoing),
    );
    // What can't be noted of one says nothing of the others.
    for (const { reason } of (await Promise.allSettled(sendings)).filter(isRejected)) {
      log.error('what became of a post could not be noted', reason);
    }
  } finally {
    await settle(postId);
  }
}

const isRejected = (result: PromiseSettledResult<void>) => result.status === 'rejected';

async function outgoingPost(mediaFolder: string, post: PostRow): Promise<OutgoingPost> {
  const ids = post.media_ids ?? [];
  const assets = await assetsOf(post.owner_email, ids);
  const media = ids.map((id) => {
    const asset = assets.get(id);
    if (!asset) throw new Error('A picture or video of this post was deleted. Attach it again.');
    return openAsset(mediaFolder, asset);
  });
  return { text: post.content ?? '', media: await Promise.all(media) };
}

async function sendTo(
  destination: DestinationRow,
  post: PostRow,
  outgoing: OutgoingPost,
): Promise<void> {
  const accounts = await connectedAccounts(post.owner_email);
  const account = accounts.find(({ id }) => id === destination.account_id);
  let hasGoneOut = false;
  try {
    if (!account) throw new Error('This account is not connected any more. Connect it again.');
    const address = await sendToAccount(account, outgoing);
    hasGoneOut = true;
    await note(destination.id, {
      status: 'published',
      platform_post_url: address,
      published_at: new Date().toISOString(),
      error: null,
    });
  } catch (error) {
    // What couldn't be recorded must not look as if it could be sent again.
    const message = hasGoneOut
      ? unknownOutcome(socialPlatformName(destination.platform))
      : errorMessage(error);
    log.warn(`a post to ${destination.platform} failed`, error);
    // A laptop wakes before its network does.
    const isTriedAgain = post.scheduled_for !== null && mayBeSentAgain(error);
    if (isTriedAgain && error.kind === 'rate_limit') {
      notBefore.set(post.id, performance.now() + (error.retryAfterMs ?? RATE_LIMIT_PAUSE_MS));
    }
    const isUnknown = hasGoneOut || isOutcomeUnknown(error);
    const status = isTriedAgain ? 'pending' : isUnknown ? 'unknown' : 'failed';
    await note(destination.id, { status, error: message });
    const isKeyRefused = error instanceof ServiceError && error.kind === 'auth';
    if (account && isKeyRefused) await noteRefusedKeys(account.id, message);
  }
}

async function note(id: string, changes: Partial<DestinationRow>): Promise<void> {
  await supabase.from('social_media_platform_posts').update(changes).eq('id', id);
}

async function closeOpenDestinations(
  post: PostRow,
  status: 'failed' | 'unknown',
  sentence: (destination: DestinationRow) => string,
): Promise<void> {
  for (const destination of await destinationsOf(post.id)) {
    if (!['pending', 'publishing'].includes(destination.status)) continue;
    await note(destination.id, { status, error: sentence(destination) });
  }
  await settle(post.id);
}

/** A post is what its accounts make of it. */
export async function settle(postId: string): Promise<void> {
  const states = new Set((await destinationsOf(postId)).map(({ status }) => status));
  // One whose end couldn't be noted: the next start tells it as cut off.
  if (states.has('publishing')) return;
  const [first = 'failed'] = states;
  const mixed = states.has('failed') ? 'partial_failure' : 'unknown';
  const status = states.has('pending') ? 'pending' : states.size > 1 ? mixed : first;
  await supabase.from('social_media_posts').update({ status }).eq('id', postId);
}

async function destinationsOf(postId: string): Promise<DestinationRow[]> {
  const { data } = await supabase
    .from('social_media_platform_posts')
    .select()
    .eq('post_id', postId);
  return data;
}
