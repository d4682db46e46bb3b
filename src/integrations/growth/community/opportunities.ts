/**
 * Posts in online communities that ask for what a product offers. Each has its scores and a drafted reply,
 * which the owner reviews and posts.
 */

import { type CamelCased, camelCased } from '#common/camel-cased.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';

type Row = TableRow<'growth_opportunities'>;

export type Opportunity = Omit<
  CamelCased<Row>,
  'channelData' | 'offTopicFlags' | 'replyLintIssues'
> & {
  channelData: Record<string, unknown>;
  offTopicFlags: string[];
  replyLintIssues: unknown[];
};

const MAX_TITLE = 500;

const rowToOpportunity = (row: Row): Opportunity => ({
  ...camelCased(row),
  channelData: fieldsOf(row.channel_data),
  offTopicFlags: row.off_topic_flags ?? [],
  replyLintIssues: asArray(row.reply_lint_issues),
});

const opportunityOr = (row: Row | null | undefined): Opportunity | null =>
  row ? rowToOpportunity(row) : null;

type ReplyDraft = {
  replyDraft: string | null;
  lintIssues: unknown[];
  hasWarnings: boolean;
  productMentioned: boolean;
  disclosureIncluded: boolean;
};

type NewOpportunity = {
  projectId: string;
  ownerEmail: string;
  channel: string;
  post: {
    externalId: string;
    url: string;
    title: string;
    body: string;
    author: string;
    createdAt: string;
    score: number;
    commentsCount: number;
    grouping: string | null;
    channelData: Record<string, unknown>;
  };
  scoring: {
    intentScore: number;
    problemFitScore: number;
    buyingSignalScore: number;
    replyAppropriatenessScore: number;
    buyerStage: string;
    urgency: string;
    offTopicFlags: string[];
    reasoning: string;
  };
  draft?: Partial<Omit<ReplyDraft, 'replyDraft'>> & { replyMarkdown?: string };
  totalCostMicros: number;
};

const draftColumns = (draft: ReplyDraft) => ({
  reply_draft: draft.replyDraft,
  reply_lint_issues: draft.lintIssues,
  reply_has_warnings: draft.hasWarnings,
  product_mentioned: draft.productMentioned,
  disclosure_included: draft.disclosureIncluded,
});

/** Null for a post that is there already. */
export async function insertOpportunity(input: NewOpportunity): Promise<Opportunity | null> {
  const { post, scoring, draft = {} } = input;
  const { replyMarkdown = null, lintIssues = [], hasWarnings = false } = draft;
  const { productMentioned = false, disclosureIncluded = false } = draft;
  const flags = { hasWarnings, productMentioned, disclosureIncluded };
  const answer = await unlessRefused(
    'there already',
    supabase
      .from('growth_opportunities')
      .insert({
        project_id: input.projectId,
        owner_email: input.ownerEmail,
        channel: input.channel,
        post_external_id: post.externalId,
        post_url: post.url,
        post_title: post.title.slice(0, MAX_TITLE),
        post_body: post.body,
        post_author: post.author,
        post_created_at: post.createdAt,
        post_score: post.score,
        post_comments_count: post.commentsCount,
        channel_grouping: post.grouping,
        channel_data: post.channelData,
        intent_score: scoring.intentScore,
        problem_fit_score: scoring.problemFitScore,
        buying_signal_score: scoring.buyingSignalScore,
        reply_appropriateness_score: scoring.replyAppropriatenessScore,
        buyer_stage: scoring.buyerStage,
        urgency: scoring.urgency,
        off_topic_flags: scoring.offTopicFlags,
        reasoning: scoring.reasoning,
        ...draftColumns({ replyDraft: replyMarkdown, lintIssues, ...flags }),
        llm_cost_micros: input.totalCostMicros,
      })
      .select()
      .single(),
  );
  return opportunityOr(answer?.data);
}

type OpportunityFilter = {
  ownerEmail: string;
  channel?: string;
  projectId?: string;
  status?: string;
  minIntentScore?: number;
  urgency?: string;
  offset?: number;
  limit?: number;
};

/** Those that promise most first; `total` counts all that match. */
export async function listOpportunities({
  ownerEmail,
  channel,
  projectId,
  status,
  minIntentScore,
  urgency,
  offset = 0,
  limit = 50,
}: OpportunityFilter): Promise<{ rows: Opportunity[]; total: number }> {
  let query = supabase
    .from('growth_opportunities')
    .select('*', { count: 'exact' })
    .eq('owner_email', ownerEmail);
  if (channel) query = query.eq('channel', channel);
  if (projectId) query = query.eq('project_id', projectId);
  if (status) query = query.eq('status', status);
  if (urgency) query = query.eq('urgency', urgency);
  if (minIntentScore !== undefined) query = query.gte('intent_score', minIntentScore);
  const { data, count } = await query
    .order('intent_score', { ascending: false })
    .order('id')
    .range(offset, offset + limit - 1);
  return { rows: data.map(rowToOpportunity), total: count ?? 0 };
}

type Own = { ownerEmail: string; id: string };

export async function getOpportunity(ownerEmail: string, id: string): Promise<Opportunity | null> {
  const answer = await unlessRefused(
    'no such value',
    supabase
      .from('growth_opportunities')
      .select()
      .eq('owner_email', ownerEmail)
      .eq('id', id)
      .maybeSingle(),
  );
  return opportunityOr(answer?.data);
}

/** Changes the owner's opportunity only while it is in one of these states; null otherwise. */
async function changeWhile(
  states: readonly string[],
  { ownerEmail, id }: Own,
  changes: Partial<Row>,
): Promise<Opportunity | null> {
  const { data } = await supabase
    .from('growth_opportunities')
    .update(changes)
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .in('status', [...states])
    .select()
    .maybeSingle();
  return opportunityOr(data);
}

export const reviewOpportunity = ({
  decision,
  editedDraft,
  ...own
}: Own & { decision: 'approved' | 'dismissed'; editedDraft?: string }) =>
  changeWhile(['pending'], own, {
    status: decision,
    reviewed_at: new Date().toISOString(),
    reviewed_by: own.ownerEmail,
    ...(editedDraft !== undefined && { reply_draft: editedDraft }),
  });

export async function updateOpportunityDraft({
  extraCostMicros = 0,
  ...input
}: Own & ReplyDraft & { extraCostMicros?: number }): Promise<Opportunity | null> {
  const known = await getOpportunity(input.ownerEmail, input.id);
  return changeWhile(['pending', 'approved'], input, {
    ...draftColumns(input),
    llm_cost_micros: (known?.llmCostMicros ?? 0) + extraCostMicros,
  });
}

type PostedReply = Own & { replyUrl: string; externalCommentId?: string; postedVia?: string };

/** From then on assistants' citations of the reply are counted. */
export async function markReplied(reply: PostedReply): Promise<Opportunity | null> {
  const { id, ownerEmail, replyUrl, externalCommentId = null, postedVia = 'manual' } = reply;
  const replied = { status: 'replied', reply_posted_url: replyUrl };
  const opportunity = await changeWhile(['approved', 'pending'], reply, replied);
  if (!opportunity) return null;
  const ofReply = { opportunity_id: id, owner_email: ownerEmail, reply_url: replyUrl };
  await supabase.from('growth_reply_log').insert({
    ...ofReply,
    channel: opportunity.channel,
    reply_text: opportunity.replyDraft ?? '',
    external_comment_id: externalCommentId,
    posted_via: postedVia,
  });
  await supabase
    .from('growth_tracked_citations')
    .upsert({ ...ofReply, app_id: null }, { onConflict: 'reply_url' });
  return opportunity;
}

/** An assistant has named the reply as a source. */
export async function recordCitation(opportunityId: string): Promise<void> {
  const { data } = await supabase
    .from('growth_opportunities')
    .select('ai_citations_count')
    .eq('id', opportunityId)
    .maybeSingle();
  await supabase
    .from('growth_opportunities')
    .update({
      ai_citations_count: (data?.ai_citations_count ?? 0) + 1,
      last_cited_at: new Date().toISOString(),
    })
    .eq('id', opportunityId);
}
