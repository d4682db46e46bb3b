/** Queues the changes that the model recommends in the chat; the owner approves them with a button. */

import { createHash } from 'node:crypto';
import { tool } from 'ai';
import { z } from 'zod';
import { asRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import type { ActionStatus } from '../actions/action-model/action-queue.ts';
import {
  AsaAddNegativeKeywordsActionSchema,
  AsaCampaignUpdateActionSchema,
  AsaKeywordBidUpdateActionSchema,
  AscMetadataUpdateActionSchema,
  AscReviewReplyActionSchema,
  AscVersionCreateActionSchema,
  type ExternalAction,
  GithubIssueActionSchema,
  GooglePlayMetadataUpdateActionSchema,
  LinearIssueActionSchema,
  MetaCampaignUpdateActionSchema,
  TikTokCampaignUpdateActionSchema,
} from '../actions/action-model/external-action.ts';
import { computeActionFingerprint } from '../actions/action-model/fingerprint.ts';
import {
  actionSubject,
  getActionTitle,
  normalizeActionSubject,
} from '../actions/action-model/titles.ts';
import type { ProposedAction } from './ask/types.ts';

/** By this name the turn finds what was queued. */
const PROPOSE_ACTION_TOOL = 'propose_action';

const ChatProposalSchema = z.discriminatedUnion('type', [
  AscMetadataUpdateActionSchema,
  AscReviewReplyActionSchema,
  AscVersionCreateActionSchema,
  GooglePlayMetadataUpdateActionSchema,
  AsaCampaignUpdateActionSchema,
  AsaKeywordBidUpdateActionSchema,
  AsaAddNegativeKeywordsActionSchema,
  MetaCampaignUpdateActionSchema,
  TikTokCampaignUpdateActionSchema,
  LinearIssueActionSchema,
  GithubIssueActionSchema,
]);

export type ChatProposal = z.infer<typeof ChatProposalSchema>;

export type ProposalAnswer =
  | { ok: true; actionId: string; title: string; type: string; alreadyQueued: boolean }
  | { ok: false; error: string };

type Proposal<Action = ExternalAction> = { ownerEmail: string; appId: string; action: Action };

export function buildProposalTools({ ownerEmail, appId }: { ownerEmail: string; appId: string }) {
  return {
    [PROPOSE_ACTION_TOOL]: tool({
      description:
        "Queues exactly one concrete change for the owner to approve: the chat shows an approve and a skip button under your reply. Use it whenever you recommend a specific change that you could make yourself (a metadata edit, a review reply, a campaign's pause or budget, a bid, negative keywords, a version, an issue), instead of describing it and asking whether to make it. Fill every field with the exact final values. The change always goes to the current app. Don't use it when the owner has already told you to do something and you have a tool that does it: then call that one. Without such a tool, queue the change. Afterwards say in one line what you queued, and don't ask for permission again.",
      inputSchema: z.object({ action: ChatProposalSchema }),
      execute: ({ action }) => queueChatProposal({ ownerEmail, appId, action }),
    }),
  };
}

export async function queueChatProposal({
  ownerEmail,
  appId,
  action: given,
}: Proposal<ChatProposal>): Promise<ProposalAnswer> {
  const action = withoutRankingRisk(given);
  const proposal = { ownerEmail, appId, action };
  const title = getActionTitle(action);
  if (await isSuppressed(ownerEmail, appId, action.type, title)) {
    return refusal("The owner asked never to recommend this again. Don't propose it.");
  }
  const fingerprint = chatProposalFingerprint(
    computeActionFingerprint(ownerEmail, appId, action),
    action,
  );
  const known = await findByFingerprint(fingerprint);
  const answered = known && answerFor(known, action);
  if (answered) return answered;

  await supersedeOlder(proposal, fingerprint);
  const written = known
    ? await revive(known.id, action)
    : await supabase
        .from('cofounder_actions')
        .insert({
          owner_email: ownerEmail,
          app_id: appId,
          fingerprint,
          action_type: action.type,
          payload: action,
          status: 'proposed',
        })
        .select('id')
        .maybeSingle<{ id: string }>();
  if (written.data) return queued(written.data.id, action, false);
  // The model may have made the same call twice in one step, and the other was quicker.
  const other = await findByFingerprint(fingerprint);
  return (
    (other && answerFor(other, action)) ||
    refusal(written.error?.message || 'could not queue the action')
  );
}

/** Found out when a change is queued, never taken from the model. */
function withoutRankingRisk(action: ChatProposal): ChatProposal {
  if (!('rankingTermsAtRisk' in action)) return action;
  const { rankingTermsAtRisk: _, ...rest } = action;
  return rest;
}

const refusal = (error: string): ProposalAnswer => ({ ok: false, error });

const queued = (actionId: string, action: ExternalAction, alreadyQueued: boolean) => ({
  ok: true as const,
  actionId,
  title: getActionTitle(action),
  type: action.type,
  alreadyQueued,
});

type KnownAction = { id: string; status: ActionStatus };

async function findByFingerprint(fingerprint: string): Promise<KnownAction | null> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, status')
    .eq('fingerprint', fingerprint)
    .maybeSingle<KnownAction>();
  return data;
}

/** What the same proposal of before means for this one; null when it may be queued again. */
function answerFor({ id, status }: KnownAction, action: ExternalAction): ProposalAnswer | null {
  switch (status) {
    case 'proposed':
    case 'approved':
      return queued(id, action, true);
    case 'applied':
      return refusal('This exact change was already applied.');
    case 'rejected':
      return refusal('The owner rejected this exact change. Only redo it if they ask directly.');
    case 'superseded':
      return null;
  }
}

/** A failure leaves the older proposals beside the new one, where the owner can skip them. */
async function supersedeOlder(
  { ownerEmail, appId, action }: Proposal,
  fingerprint: string,
): Promise<void> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('action_type', action.type)
    .eq('status', 'proposed')
    .neq('fingerprint', fingerprint)
    .overrideTypes<{ id: string; payload: ExternalAction }[], { merge: false }>();
  const subject = actionSubject(action);
  const older = (data ?? []).filter(({ payload }) => actionSubject(payload) === subject);
  if (older.length === 0) return;
  await supabase
    .from('cofounder_actions')
    .update({ status: 'superseded', last_error: 'replaced by a newer proposal from chat' })
    .in(
      'id',
      older.map(({ id }) => id),
    )
    .eq('status', 'proposed');
}

function revive(id: string, action: ExternalAction) {
  return supabase
    .from('cofounder_actions')
    .update({ status: 'proposed', payload: action, last_error: null })
    .eq('id', id)
    .eq('status', 'superseded')
    .select('id')
    .maybeSingle<{ id: string }>();
}

/** Whether the owner asked in the chat never to hear of this again. */
async function isSuppressed(
  ownerEmail: string,
  appId: string,
  actionType: string,
  title: string,
): Promise<boolean> {
  const digest = sha1(`${appId}:${actionType}:${normalizeActionSubject(title)}`).slice(0, 12);
  const { data } = await supabase
    .from('cofounder_memory_facts')
    .select('id')
    .eq('owner_email', ownerEmail)
    .eq('key', `suppressed_recommendation_${actionType}_${digest}`)
    .eq('status', 'active')
    .limit(1);
  return Boolean(data?.length);
}

/** The prefix tells proposals of the chat from those of briefings. */
function chatProposalFingerprint(baseFingerprint: string, action: ExternalAction): string {
  return `chat:${baseFingerprint}:${sha1(stableStringify(action)).slice(0, 16)}`;
}

const sha1 = (text: string) => createHash('sha1').update(text).digest('hex');

/** The same text for the same values, in whatever order the members come. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`;
  const record = asRecord(value);
  if (!record) return JSON.stringify(value ?? null);
  const members = Object.keys(record)
    .filter((key) => record[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableStringify(record[key])}`);
  return `{${members.join(',')}}`;
}

/** Those of the actions that nobody has decided on; none when the database doesn't answer. */
export async function loadOpenProposals(
  ownerEmail: string,
  actionIds: readonly unknown[],
): Promise<ProposedAction[]> {
  if (actionIds.length === 0) return [];
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .eq('owner_email', ownerEmail)
    .eq('status', 'proposed')
    .in('id', actionIds)
    .overrideTypes<{ id: string; payload: ExternalAction }[], { merge: false }>();
  return (data ?? []).map(({ id, payload }) => ({
    id,
    title: getActionTitle(payload),
    type: payload.type,
  }));
}

type StepWithResults = {
  toolResults: readonly { toolName: string; output: unknown }[];
};

/** What a turn queued, each action once; a change that was queued before gets its buttons again. */
export function collectProposedActions(steps: readonly StepWithResults[]): ProposedAction[] {
  const actions = new Map<string, ProposedAction>();
  for (const { toolName, output } of steps.flatMap(({ toolResults }) => toolResults)) {
    const answer = toolName === PROPOSE_ACTION_TOOL ? asRecord(output) : null;
    if (answer?.ok !== true || !answer.actionId) continue;
    const id = String(answer.actionId);
    actions.set(id, { id, title: String(answer.title ?? ''), type: String(answer.type ?? '') });
  }
  return [...actions.values()];
}
