/** The owner's posts: written down, planned, and sent when they are to go out. */

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { socialPostRoutes } from '#common/api/social.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  trimmedText,
} from '#common/loose-values.ts';
import { storableText } from '#common/short-text.ts';
import { type SocialPost, socialPostTime } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { unknownOutcome } from '#integrations/social/platform.ts';
import type { Handlers } from '#server/api/area.ts';
import { ownerOf, refusal } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ok, okPage, type ServerContext } from '#server/http.ts';
import { connectedAccounts } from './accounts.ts';
import { listReply, searchPattern } from './lists.ts';
import { assetsOf } from './media-library.ts';
import { sendPost, settle } from './publishing.ts';

const WITH_DESTINATIONS = '*, social_media_platform_posts(*)';

type DestinationRow = TableRow<'social_media_platform_posts'>;
type PostRow = TableRow<'social_media_posts'> & { social_media_platform_posts: DestinationRow[] };

/** Most posts are out by then; whoever asked sees the rest by looking again. */
const ANSWER_AFTER_MS = 4000;

/** A form may have been open for a while when it is sent. */
const PAST_MS = 5 * 60_000;

export const postHandlers = (mediaFolder: string): Handlers<typeof socialPostRoutes> => ({
  listPosts: async (c, { status, search, from, to, ...page }) => {
    if (from && to) {
      const posts = await shown(c, await postsBetween(c, String(from), String(to)));
      return okPage(c, {
        data: posts,
        meta: { page: 1, limit: posts.length, total: posts.length },
      });
    }
    return listReply(
      c,
      page,
      (first, last) => {
        let rows = supabase
          .from('social_media_posts')
          .select(WITH_DESTINATIONS, { count: 'exact' })
          .eq('owner_email', ownerOf(c));
        if (status) rows = rows.in('status', String(status).split(','));
        const pattern = searchPattern(search);
        if (pattern) rows = rows.ilike('content', pattern);
        return rows.order('created_at', { ascending: false }).order('id').range(first, last);
      },
      (rows) => shown(c, rows),
    );
  },
  getPost: async (c, { id }) => answer(c, String(id)),
  createPost: async (c, given) => {
    const wanted = changesOf(given);
    const destinations = await destinationsOf(c, given.account_ids);
    refuseUnready(wanted, destinations.length);
    const id = trimmedText(given.id) ?? randomUUID();
    const row = { ...wanted, id, owner_email: ownerOf(c), extra_data: fieldsOf(given.extra) };
    const isNew = await unlessRefused(
      'there already',
      supabase.from('social_media_posts').insert(row),
    );
    if (!isNew) {
      const known = await findPost(c, id);
      if (known.status !== 'draft' && known.status !== 'pending') {
        if (isSamePost(known, wanted, destinations)) return answer(c, id);
        throw refusal('PUBLISHED', 'This post went out before it was changed.', 409);
      }
      await saveChanges(known, wanted, given.extra);
    }
    await saveDestinations(id, destinations);
    if (given.intent === 'publish') await sendNow(mediaFolder, id);
    return answer(c, id, 201);
  },
  updatePost: async (c, given) => {
    const post = await editablePost(c, String(given.id));
    const wanted = changesOf(given);
    const destinations = given.account_ids ? await destinationsOf(c, given.account_ids) : null;
    const known = post.social_media_platform_posts;
    refuseUnready({ content: post.content, ...wanted }, (destinations ?? known).length);
    if (wanted.status === 'pending' || given.intent === 'publish') {
      refuseUnclear(post, destinations ?? known);
    }
    await saveChanges(post, wanted, given.extra);
    if (destinations) await saveDestinations(post.id, destinations);
    if (given.intent === 'publish') await sendNow(mediaFolder, post.id);
    return answer(c, post.id);
  },
  updatePostMedia: async (c, { id, media_ids: mediaIds, extra }) => {
    const post = await editablePost(c, String(id));
    await saveChanges(post, mediaIds ? { media_ids: asArray(mediaIds).map(String) } : {}, extra);
    return answer(c, post.id);
  },
  publishPost: async (c, { id, account_ids: named }) => {
    const post = await changeablePost(c, String(id));
    const wanted = { content: post.content, status: 'pending' };
    refuseUnready(wanted, post.social_media_platform_posts.length);
    if (named) {
      await reopen(post, asArray(named).map(String));
    } else {
      refuseUnclear(post, post.social_media_platform_posts);
      await saveChanges(post, { status: 'draft', scheduled_for: null }, undefined);
    }
    await sendNow(mediaFolder, post.id);
    return answer(c, post.id);
  },
  confirmPost: async (c, { id, account_id: accountId }) => {
    const post = await changeablePost(c, String(id));
    await supabase
      .from('social_media_platform_posts')
      .update({ status: 'published', error: null, published_at: post.updated_at })
      .eq('post_id', post.id)
      .eq('account_id', String(accountId))
      .eq('status', 'unknown');
    await settle(post.id);
    return answer(c, post.id);
  },
  deletePost: async (c, { id }) => {
    const post = await changeablePost(c, String(id));
    await supabase.from('social_media_posts').delete().eq('id', post.id);
    return ok(c, null);
  },
});

async function sendNow(mediaFolder: string, postId: string): Promise<void> {
  await Promise.race([
    sendPost(mediaFolder, postId),
    wait(ANSWER_AFTER_MS, undefined, { ref: false }),
  ]);
}

async function postsBetween(c: ServerContext, from: string, to: string): Promise<PostRow[]> {
  const { data: sent } = await supabase
    .from('social_media_platform_posts')
    .select('post_id')
    .gte('published_at', from)
    .lte('published_at', to);
  const ids = [...new Set(sent.map(({ post_id }) => post_id))];
  const between = (column: string) => `and(${column}.gte."${from}",${column}.lte."${to}")`;
  const possible = [between('scheduled_for'), between('created_at')];
  if (ids.length > 0) possible.push(`id.in.(${ids.join(',')})`);
  const { data } = await supabase
    .from('social_media_posts')
    .select(WITH_DESTINATIONS)
    .eq('owner_email', ownerOf(c))
    .or(possible.join(','))
    .order('created_at');
  const [start, end] = [Date.parse(from), Date.parse(to)];
  return data.filter((post) => {
    const time = Date.parse(socialPostTime(postOf(post, [])));
    return time >= start && time <= end;
  });
}

async function findPost(c: ServerContext, id: string): Promise<PostRow> {
  const { data } = await supabase
    .from('social_media_posts')
    .select(WITH_DESTINATIONS)
    .eq('id', id)
    .eq('owner_email', ownerOf(c))
    .maybeSingle();
  if (!data) throw refusal('NOT_FOUND', 'This post is gone.', 404);
  return data;
}

async function changeablePost(c: ServerContext, id: string): Promise<PostRow> {
  const post = await findPost(c, id);
  if (post.status !== 'publishing') return post;
  throw refusal('PUBLISHING', 'This post is being sent. Wait a moment.', 409);
}

/** Its hour may have come while somebody was still writing. */
async function editablePost(c: ServerContext, id: string): Promise<PostRow> {
  const post = await changeablePost(c, id);
  if (post.status !== 'published') return post;
  throw refusal('PUBLISHED', 'This post went out before it was changed.', 409);
}

async function answer(c: ServerContext, id: string, status: 200 | 201 = 200) {
  const [post] = await shown(c, [await findPost(c, id)]);
  return ok(c, post as SocialPost, status);
}

async function shown(c: ServerContext, rows: readonly PostRow[]): Promise<SocialPost[]> {
  const ids = rows.flatMap((row) => row.media_ids ?? []);
  const assets = await assetsOf(ownerOf(c), ids);
  return rows.map((row) =>
    postOf(
      row,
      (row.media_ids ?? []).flatMap((id) => assets.get(id) ?? []),
    ),
  );
}

const postOf = (row: PostRow, assets: SocialPost['media_assets'] & {}): SocialPost => ({
  ...row,
  content: row.content ?? '',
  extra_data: asRecord(row.extra_data),
  media_assets: assets,
  social_media_platform_posts: row.social_media_platform_posts.map((destination) => ({
    ...destination,
    account_id: destination.account_id ?? '',
  })),
});

type PostChanges = {
  content?: string | null;
  status?: string;
  scheduled_for?: string | null;
  timezone?: string | null;
  media_ids?: string[];
};

/** What the request leaves out stays as it is. */
function changesOf(body: LooseRecord): PostChanges {
  const { intent, content, scheduled_for: time, timezone, media_ids: mediaIds } = body;
  return {
    ...(typeof content === 'string' && { content: storableText(content) }),
    ...(intent !== undefined && { status: intent === 'schedule' ? 'pending' : 'draft' }),
    ...(time !== undefined && { scheduled_for: timeOf(time) }),
    ...(timezone !== undefined && { timezone: trimmedText(timezone) }),
    ...(Array.isArray(mediaIds) && { media_ids: mediaIds.map(String) }),
  };
}

function timeOf(value: unknown): string | null {
  if (value === null) return null;
  const time = new Date(String(value));
  if (Number.isNaN(time.getTime())) throw refusal('TIME_INVALID', 'Pick a date and time.', 400);
  return time.toISOString();
}

const isSamePost = (known: PostRow, { content }: PostChanges, wanted: readonly Destination[]) =>
  known.content === content &&
  wanted.every(({ account_id: id }) =>
    known.social_media_platform_posts.some((one) => one.account_id === id),
  );

/** A draft may lack anything. */
function refuseUnready({ content, status, scheduled_for: time }: PostChanges, accounts: number) {
  if (status !== 'pending') return;
  if (!content?.trim()) throw refusal('CONTENT_MISSING', 'Write post content first.', 400);
  if (accounts === 0) throw refusal('ACCOUNT_MISSING', 'Select at least one account.', 400);
  if (time && Date.parse(time) < Date.now() - PAST_MS) {
    throw refusal('TIME_PAST', 'This time has passed. Pick a later one.', 400);
  }
}

/** Where it may stand already it is sent again only on the owner's word, given for that account. */
const isOut = ({ status }: Pick<DestinationRow, 'status'>) =>
  status === 'published' || status === 'unknown';

/** Nothing would be left to send. */
function refuseUnclear(post: PostRow, wanted: readonly Pick<Destination, 'account_id'>[]): void {
  const known = wanted.flatMap(
    ({ account_id: id }) =>
      post.social_media_platform_posts.find((one) => one.account_id === id && isOut(one)) ?? [],
  );
  const unclear = known.find(({ status }) => status === 'unknown');
  if (!unclear || known.length < wanted.length) return;
  throw refusal('OUTCOME_UNKNOWN', unknownOutcome(socialPlatformName(unclear.platform)), 409);
}

async function reopen(post: PostRow, accountIds: readonly string[]): Promise<void> {
  await supabase
    .from('social_media_posts')
    .update({ status: 'draft', scheduled_for: null })
    .eq('id', post.id);
  await supabase
    .from('social_media_platform_posts')
    .update({ status: 'pending', error: null })
    .eq('post_id', post.id)
    .in('account_id', accountIds)
    .neq('status', 'published');
}

async function saveChanges(post: PostRow, changes: PostChanges, extra: unknown): Promise<void> {
  const merged = extra !== undefined && {
    extra_data: { ...fieldsOf(post.extra_data), ...fieldsOf(extra) },
  };
  await supabase
    .from('social_media_posts')
    .update({ ...changes, ...merged })
    .eq('id', post.id);
  if (!changes.status) return;
  await supabase
    .from('social_media_platform_posts')
    .update({ status: 'pending', error: null })
    .eq('post_id', post.id)
    .neq('status', 'published')
    .neq('status', 'unknown');
}

type Destination = { account_id: string | null; platform: string };

async function destinationsOf(c: ServerContext, ids: unknown): Promise<Destination[]> {
  const accounts = await connectedAccounts(ownerOf(c));
  return [...new Set(asArray(ids).map(String))].map((id) => {
    const account = accounts.find((one) => one.id === id);
    if (!account) {
      throw refusal('ACCOUNT_GONE', 'One of the accounts is not connected any more.', 400);
    }
    return { account_id: id, platform: account.platform };
  });
}

/** What went out already stays on record. */
async function saveDestinations(postId: string, wanted: readonly Destination[]): Promise<void> {
  const { data: known } = await supabase
    .from('social_media_platform_posts')
    .select()
    .eq('post_id', postId);
  const isWanted = (id: string | null) => wanted.some(({ account_id }) => account_id === id);
  const dropped = known.filter((row) => !isOut(row) && !isWanted(row.account_id));
  if (dropped.length > 0) {
    const ids = dropped.map(({ id }) => id);
    await supabase.from('social_media_platform_posts').delete().in('id', ids);
  }
  const added = wanted.filter((one) => !known.some((row) => row.account_id === one.account_id));
  if (added.length > 0) {
    const rows = added.map((one) => ({ ...one, post_id: postId }));
    await supabase.from('social_media_platform_posts').insert(rows);
  }
}
