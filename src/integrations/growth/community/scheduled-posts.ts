/** Posts and replies that are planned for a community, from the plan until they stand there. */

import { type CamelCased, camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { asArray } from '#common/loose-values.ts';
import { MINUTE_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

type Row = TableRow<'growth_scheduled_posts'>;

export type GrowthScheduledPost = Omit<CamelCased<Row>, 'mediaUrls' | 'postType'> & {
  postType: string;
  mediaUrls: string[];
};

const MAX_ERROR = 500;

const rowToPost = (row: Row): GrowthScheduledPost => ({
  ...camelCased(row),
  postType: row.post_type || 'text',
  mediaUrls: asArray(row.media_urls).filter((url) => typeof url === 'string'),
});

type NewScheduledPost = Pick<GrowthScheduledPost, 'ownerEmail' | 'kind' | 'subreddit' | 'body'> & {
  scheduledFor: Date;
} & Partial<
    Pick<
      GrowthScheduledPost,
      | 'projectId'
      | 'opportunityId'
      | 'postType'
      | 'title'
      | 'linkUrl'
      | 'mediaUrls'
      | 'parentThingId'
    >
  >;

export async function createScheduledPost(input: NewScheduledPost): Promise<GrowthScheduledPost> {
  const { data } = await supabase
    .from('growth_scheduled_posts')
    .insert({
      owner_email: normalizeEmail(input.ownerEmail),
      project_id: input.projectId ?? null,
      opportunity_id: input.opportunityId ?? null,
      kind: input.kind,
      post_type: input.postType ?? 'text',
      subreddit: input.subreddit,
      title: input.title ?? null,
      body: input.body,
      link_url: input.linkUrl ?? null,
      media_urls: input.mediaUrls ?? [],
      parent_thing_id: input.parentThingId ?? null,
      scheduled_for: input.scheduledFor.toISOString(),
      status: 'pending',
    })
    .select()
    .single();
  return rowToPost(data);
}

const ofOwner = (ownerEmail: string) =>
  supabase.from('growth_scheduled_posts').select().eq('owner_email', normalizeEmail(ownerEmail));

/** The next one first. */
export async function listScheduledPosts(
  ownerEmail: string,
  status?: string,
): Promise<GrowthScheduledPost[]> {
  const query = status ? ofOwner(ownerEmail).eq('status', status) : ofOwner(ownerEmail);
  const { data } = await query.order('scheduled_for');
  return data.map(rowToPost);
}

/** Both ends included. */
export async function listScheduledPostsInRange(
  ownerEmail: string,
  from: Date,
  to: Date,
): Promise<GrowthScheduledPost[]> {
  const { data } = await ofOwner(ownerEmail)
    .gte('scheduled_for', from.toISOString())
    .lte('scheduled_for', to.toISOString())
    .neq('status', 'cancelled')
    .order('scheduled_for');
  return data.map(rowToPost);
}

export async function getScheduledPost(
  ownerEmail: string,
  id: string,
): Promise<GrowthScheduledPost | null> {
  const { data } = await ofOwner(ownerEmail).eq('id', id).maybeSingle();
  return data && rowToPost(data);
}

/** Of every owner. */
export async function listDueScheduledPosts(limit = 50): Promise<GrowthScheduledPost[]> {
  const { data } = await supabase
    .from('growth_scheduled_posts')
    .select()
    .eq('status', 'pending')
    .lte('scheduled_for', new Date().toISOString())
    .order('scheduled_for')
    .limit(limit);
  return data.map(rowToPost);
}

/** Of two who want the same at once, one finds the post in that state. */
async function changeWhile(
  status: string,
  id: string,
  changes: Partial<Row>,
  ownerEmail?: string,
): Promise<GrowthScheduledPost | null> {
  let query = supabase
    .from('growth_scheduled_posts')
    .update(changes)
    .eq('id', id)
    .eq('status', status);
  if (ownerEmail !== undefined) query = query.eq('owner_email', normalizeEmail(ownerEmail));
  const { data } = await query.select().maybeSingle();
  return data && rowToPost(data);
}

export const cancelScheduledPost = async (ownerEmail: string, id: string): Promise<boolean> =>
  (await changeWhile('pending', id, { status: 'cancelled' }, ownerEmail)) !== null;

/** Whether the post is now the caller's to publish. */
export const markScheduledPostProcessing = async (id: string): Promise<boolean> =>
  (await changeWhile('pending', id, { status: 'processing' })) !== null;

type PostedPost = { id: string; postedUrl: string; externalId?: string };

export async function markScheduledPostPosted(post: PostedPost): Promise<void> {
  const { id, postedUrl, externalId = null } = post;
  await supabase
    .from('growth_scheduled_posts')
    .update({ status: 'posted', posted_url: postedUrl, external_id: externalId, last_error: null })
    .eq('id', id);
}

export async function markScheduledPostFailed(id: string, message: string): Promise<void> {
  await supabase
    .from('growth_scheduled_posts')
    .update({ status: 'failed', last_error: message.slice(0, MAX_ERROR) })
    .eq('id', id);
}

/** Whoever was publishing them has died. Returns how many wait again. */
export async function reclaimStuckScheduledPosts(staleMinutes = 15): Promise<number> {
  const { data } = await supabase
    .from('growth_scheduled_posts')
    .update({ status: 'pending', last_error: null })
    .eq('status', 'processing')
    .lt('updated_at', new Date(Date.now() - staleMinutes * MINUTE_MS).toISOString())
    .select('id');
  return data.length;
}

export const retryScheduledPost = (
  ownerEmail: string,
  id: string,
  scheduledFor = new Date(Date.now() + MINUTE_MS),
) =>
  changeWhile(
    'failed',
    id,
    {
      status: 'pending',
      scheduled_for: scheduledFor.toISOString(),
      last_error: null,
      posted_url: null,
      external_id: null,
    },
    ownerEmail,
  );

/** Keeps its time. */
export const resetFailedScheduledPostForDispatch = (ownerEmail: string, id: string) =>
  changeWhile('failed', id, { status: 'pending', last_error: null }, ownerEmail);
