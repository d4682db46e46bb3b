/**
 * Messages of the chat that aren't questions for the model: they decide on what waits in the queue, file
 * an issue, or ask why a figure moved.
 */

import type { ActionType, ExternalAction } from '#common/action-schemas.ts';
import {
  type ActionStatus,
  actionTypesMeantBy,
  getActionTitle,
  proposedTextLines,
  proposedTextOf,
} from '#common/action-types.ts';
import { errorMessage } from '#common/error-message.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { reviewAction } from '../actions/action-review.ts';
import { recordRecommendationFeedback } from '../actions/recommendation-feedback.ts';
import { runWhyAgent } from '../agents/why-agent.ts';
import { upsertFact } from '../memory/facts-and-episodes/facts.ts';
import { runsUnasked } from '../preferences/policy-rules.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';
import { queueChatProposal, suppressionKey } from './ask-tools-proposals.ts';
import {
  actionIdsIn,
  decides,
  extractExplicitActionRef,
  hasApprovingVerb,
  isExecuteIntent,
  isIgnoreForeverIntent,
  isRejectIntent,
  meansAll,
  meansLatest,
  metricAskedWhy,
  wantsLinearIssue,
} from './chat-intents.ts';

/** The commands reach the actions of this app alone. */
export type ChatRoute = { ownerEmail: string; appId: string };

export type PendingActionRow = {
  id: string;
  action_type: string;
  payload: ExternalAction;
  status: ActionStatus;
  created_at: string;
  last_error: string | null;
};

type ChatCommand = {
  route: ChatRoute;
  question: string;
  sourceChannel: string;
  /** The last turns, from which it follows what "this" is. */
  recentContext: string;
};

/** A later "yes" answers something else. */
const GO_AHEAD_WINDOW_MS = 30 * 60_000;

const RCA_WINDOW_MS = 30 * DAY_MS;
const MAX_EVIDENCE = 3;

const MAX_CANDIDATES = 5;
const MAX_LISTED_CHARS = 1000;
const MAX_OPEN = 100;
const OPEN = ['proposed', 'approved'] as const;
const UNDECIDED = ['proposed'] as const;

type Statuses = readonly ActionStatus[];

/** The reply; null for a message that is none of these commands. */
export async function maybeHandleChatActionCommand(command: ChatCommand): Promise<string | null> {
  const { route, question } = command;
  const text = normalizeIntentText(question);
  const metricPath = metricAskedWhy(text);
  if (metricPath) return runRcaFromChat(route, metricPath, question);
  if (wantsLinearIssue(text)) return createLinearIssueFromChat(route, question);
  if (question.includes('?') || !decides(question)) return null;
  const turn = await loadLatestChatTurn(command);
  const isConfirmed = isExecuteIntent(question) && turn?.asksForWord && isRecent(turn);
  return decide(isConfirmed ? { ...command, question: turn.question } : command, turn);
}

function decide(command: ChatCommand, turn: ChatTurn | null): Promise<string | null> {
  const text = normalizeIntentText(command.question);
  if (isIgnoreForeverIntent(text)) return decideOnOne(command, turn, ignorePendingActionForever);
  if (isRejectIntent(text)) return decideOnOne(command, turn, rejectPendingAction);
  return approveFromGoAhead(command, turn);
}

async function runRcaFromChat(
  route: ChatRoute,
  metricPath: 'asc.revenue' | 'asc.downloads',
  userQuestion: string,
): Promise<string> {
  const label = metricPath === 'asc.revenue' ? 'revenue' : 'downloads';
  const now = Date.now();
  const timeRange = {
    from: new Date(now - RCA_WINDOW_MS).toISOString(),
    to: new Date(now).toISOString(),
  };
  try {
    const asked = { ...route, metricPath, timeRange, userQuestion };
    const { report, fromCache } = await runWhyAgent(asked);
    const { observation, topPick, candidateCauses } = report;
    const evidence = candidateCauses[0]?.evidenceFor.slice(0, MAX_EVIDENCE) ?? [];
    return [
      `*RCA: ${label}*${fromCache ? ' (cached)' : ''}`,
      observation,
      `*Most likely:* ${topPick.summary} (${Math.round(topPick.confidence * 100)}% confidence)`,
      ...(evidence.length > 0 ? ['', '*Evidence:*', ...evidence.map((line) => `- ${line}`)] : []),
      `*Next:* ${topPick.nextStep}`,
      ...(topPick.openHypothesisId
        ? ['', `Opened hypothesis: \`${topPick.openHypothesisId}\``]
        : []),
    ].join('\n');
  } catch (error) {
    const reason = errorMessage(error).replace(/\.$/, '');
    return `⚠️ Couldn't run the root-cause analysis (${label}): ${reason}.`;
  }
}

async function decideOnOne(
  command: ChatCommand,
  turn: ChatTurn | null,
  decideOn: (route: ChatRoute, action: PendingActionRow) => Promise<string>,
): Promise<string | null> {
  const { action, reply } = await resolvePendingActionCandidate(command, turn, OPEN);
  return action ? decideOn(command.route, action) : (reply ?? null);
}

export async function approvePendingAction(
  { ownerEmail }: ChatRoute,
  { id, action_type, payload }: PendingActionRow,
): Promise<string> {
  const title = getActionTitle(payload);
  const review = await reviewAction({ ownerEmail, actionId: id, decision: 'approved' });
  if (!review.ok) return `⚠️ *Blocked:* ${title} — ${review.error}`;
  const { status, externalId, detail, error } = review.result;
  if (status === 'applied') {
    const name = action_type.startsWith('asc_') ? 'ASC id' : 'Id';
    const notes = [externalId && `${name}: \`${externalId}\`.`, detail, error].filter(Boolean);
    return [`✅ *Done:* ${title}.`, ...notes].join(' ');
  }
  return error ? `⚠️ *Approved but failed:* ${title} — ${error}` : `✅ *Approved:* ${title}.`;
}

export async function rejectPendingAction(
  { ownerEmail }: ChatRoute,
  { id, payload }: PendingActionRow,
): Promise<string> {
  const title = getActionTitle(payload);
  const review = await reviewAction({ ownerEmail, actionId: id, decision: 'rejected' });
  return review.ok ? `🚫 *Rejected:* ${title}.` : `⚠️ *Not rejected:* ${title} — ${review.error}`;
}

export async function ignorePendingActionForever(
  route: ChatRoute,
  action: PendingActionRow,
): Promise<string> {
  const { ownerEmail, appId } = route;
  const { payload, action_type } = action;
  const title = getActionTitle(payload);
  const answer = await rejectPendingAction(route, action);
  const feedback = { ownerEmail, appId, action: payload, feedback: 'suppressed' } as const;
  await optional('recommendation feedback', undefined, recordRecommendationFeedback(feedback));
  await upsertFact({
    ownerEmail,
    appId,
    key: suppressionKey(appId, action_type, title),
    value: `Do not recommend this again unless the impact materially changes: [${action_type}] ${title}. User suppressed it from chat.`,
    source: 'user',
    kind: 'anti_pattern',
    confidence: 1,
    importance: 0.95,
    status: 'active',
  });
  return `${answer}\nSaved as an anti-pattern — I won't propose it again.`;
}

/** The action that a message means, or what to answer where it isn't clear. */
type CandidateResolution = {
  action?: PendingActionRow;
  reply?: string;
  /** There is none at all. */
  empty?: boolean;
};

/** What the last turn didn't show is named first: nobody decides on what they haven't seen. */
async function resolvePendingActionCandidate(
  { route, question, recentContext }: ChatCommand,
  turn: ChatTurn | null,
  statuses: Statuses,
): Promise<CandidateResolution> {
  const text = normalizeIntentText(question);
  const ref = extractExplicitActionRef(question);
  if (ref) return resolveRef(route, ref, statuses);

  const wanted = actionTypesMeantBy(text);
  const shown = turn ? await loadActionsById(route, turn.actionIds, statuses) : [];
  const [action, ...others] = shown.filter(
    ({ action_type }) => wanted.length === 0 || wanted.some((type) => type === action_type),
  );
  if (action) return others.length === 0 ? { action } : { reply: askWhich([action, ...others]) };

  const said = actionTypesMeantBy(normalizeIntentText(recentContext));
  const types = [...new Set([...wanted, ...said])];
  const candidates = await listCandidateActions(route, types, statuses);
  if (candidates.length === 0) {
    const hint = types.length > 0 ? ` (${types.join(', ')})` : '';
    return { reply: `No pending actions for this app${hint}.`, empty: true };
  }
  return { reply: askWhich(meansLatest(text) ? candidates.slice(0, 1) : candidates) };
}

async function resolveRef(
  route: ChatRoute,
  ref: string,
  statuses: Statuses,
): Promise<CandidateResolution> {
  const action = await loadActionByRef(route, ref, statuses);
  return action ? { action } : { reply: `No pending action matches \`${ref}\`.` };
}

const shortActionId = (id: string) => id.slice(0, 8);

/** A "yes" to it carries out what the owner said before. */
const IS_IT_THIS = 'Do you mean this one? Reply `yes` if so:';

const askWhich = (actions: readonly PendingActionRow[]) =>
  [
    ...(actions.length === 1
      ? [IS_IT_THIS]
      : [
          'There are several pending actions — which one do you mean?',
          'Reply with `approve <short-id>` or `reject <short-id>`:',
        ]),
    ...actions
      .slice(0, MAX_CANDIDATES)
      .map(({ id, action_type, payload }) =>
        [
          `- \`${shortActionId(id)}\` [${action_type}] ${getActionTitle(payload)}`,
          proposedTextLines(proposedTextOf(payload), MAX_LISTED_CHARS),
        ].join('\n'),
      ),
  ].join('\n');

async function approveFromGoAhead(
  command: ChatCommand,
  turn: ChatTurn | null,
): Promise<string | null> {
  const { route, question } = command;
  const text = normalizeIntentText(question);
  const ref = extractExplicitActionRef(question);
  if (ref) {
    const { action, reply } = await resolveRef(route, ref, UNDECIDED);
    return action ? approvePendingAction(route, action) : (reply ?? null);
  }
  if (turn && isRecent(turn)) {
    // It answers something that the model asked.
    if (turn.actionIds.length === 0) return null;
    const waiting = await loadActionsById(route, turn.actionIds, UNDECIDED);
    if (waiting.length === 0) {
      return 'Already handled — nothing from my last message is still waiting.';
    }
    if (waiting.length > 1 && !meansAll(text)) return askWhich(waiting);
    const replies: string[] = [];
    for (const action of waiting) replies.push(await approvePendingAction(route, action));
    return replies.join('\n');
  }
  // Out of the blue a mere "ok" approves nothing.
  if (!hasApprovingVerb(text)) return null;
  const { action, reply, empty } = await resolvePendingActionCandidate(command, turn, UNDECIDED);
  if (empty) return null;
  return action ? approvePendingAction(route, action) : (reply ?? null);
}

function selectActions({ ownerEmail, appId }: ChatRoute, statuses: Statuses) {
  return supabase
    .from('cofounder_actions')
    .select('id, action_type, payload, status, created_at, last_error')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .in('status', statuses)
    .order('created_at', { ascending: false })
    .overrideTypes<{ payload: ExternalAction; status: ActionStatus }>();
}

async function listCandidateActions(
  route: ChatRoute,
  types: readonly ActionType[],
  statuses: Statuses,
): Promise<PendingActionRow[]> {
  const selected = selectActions(route, statuses);
  const { data } = await (types.length > 0 ? selected.in('action_type', types) : selected).limit(
    MAX_CANDIDATES,
  );
  return data;
}

/** By its id or the beginning of it, which no other may share. */
async function loadActionByRef(
  route: ChatRoute,
  ref: string,
  statuses: Statuses,
): Promise<PendingActionRow | null> {
  const { data } = await selectActions(route, statuses).limit(MAX_OPEN);
  const [action, ...others] = data.filter(({ id }) => id.startsWith(ref.toLowerCase()));
  return action && others.length === 0 ? action : null;
}

/** An answer may have named them by the beginning of their ids alone. */
async function loadActionsById(
  route: ChatRoute,
  ids: readonly string[],
  statuses: Statuses,
): Promise<PendingActionRow[]> {
  if (ids.length === 0) return [];
  const { data } = await selectActions(route, statuses).limit(MAX_OPEN);
  return data.filter(({ id }) => ids.some((start) => id.startsWith(start)));
}

type ChatTurn = {
  question: string;
  createdAt: string;
  /** What it queued or named. */
  actionIds: string[];
  /** The owner was asked whether that is what they mean. */
  asksForWord: boolean;
};

const isRecent = ({ createdAt }: ChatTurn) =>
  Date.now() - Date.parse(createdAt) < GO_AHEAD_WINDOW_MS;

/** The last one on the channel. */
async function loadLatestChatTurn({
  route: { ownerEmail },
  sourceChannel,
}: ChatCommand): Promise<ChatTurn | null> {
  const { data } = await supabase
    .from('cofounder_ask_threads')
    .select('question, answer, context_used, created_at')
    .eq('owner_email', ownerEmail)
    .eq('source_channel', sourceChannel)
    .order('created_at', { ascending: false })
    .limit(1);
  const [turn] = data;
  if (!turn) return null;
  const queued = asArray(fieldsOf(turn.context_used).proposed_action_ids).filter(
    (id) => typeof id === 'string',
  );
  const { created_at: createdAt } = turn;
  const [question, answer] = [turn.question ?? '', turn.answer ?? ''];
  const actionIds = [...new Set([...queued, ...actionIdsIn(answer)])];
  return { question, createdAt, actionIds, asksForWord: answer.startsWith(IS_IT_THIS) };
}

/** The text without the command that it begins with. */
export function buildLinearIssueActionFromChat(
  question: string,
): Extract<ExternalAction, { type: 'linear_issue' }> {
  const cleaned = question
    .replace(/<@[A-Z0-9]+>/g, '')
    .replace(/\b(?:create|open|file)\s+(?:an?\s+)?linear\s+(?:issue|task|ticket)\b/gi, '')
    .replace(/\blinear\s+(?:issue|task|ticket)\s+(?:aç|ac|oluştur|olustur)(?!\p{L})/giu, '')
    .trim();
  const firstLine = cleaned
    .split('\n')
    .map((line) => line.replace(/^[\s:–—-]+/, '').trim())
    .find(Boolean);
  return {
    type: 'linear_issue',
    title: cutText(firstLine ?? '', 180) || 'Follow up from chat',
    description: `Created from a chat co-founder command.\n\n${cleaned || question.trim()}`,
    priority: 'medium',
    labelNames: ['cofounder', 'chat'],
  };
}

export async function createLinearIssueFromChat(
  { ownerEmail, appId }: ChatRoute,
  question: string,
): Promise<string> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('enabled')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'linear')
    .maybeSingle();
  if (!data?.enabled) {
    return "⚠️ Linear isn't connected. Connect it from Co-founder → Integrations first.";
  }
  const action = buildLinearIssueActionFromChat(question);
  const queued = await queueChatProposal({ ownerEmail, appId, action });
  if (!queued.ok) return `⚠️ Couldn't draft the Linear issue: ${queued.error}`;
  const { actionId, title } = queued;
  const preferences = await loadCofounderPreferences(ownerEmail);
  if (preferences && runsUnasked(action, preferences)) {
    const review = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
    if (!review.ok) return `⚠️ Drafted the Linear issue but couldn't open it: ${review.error}`;
    const { status, externalId, error } = review.result;
    if (status !== 'applied') return `⚠️ Linear issue approved but not created: ${error}`;
    return `✅ *Done:* opened Linear issue${externalId ? ` (\`${externalId}\`)` : ''}: *${title}*`;
  }
  return [
    `📝 Drafted Linear issue: *${title}*`,
    `ID: \`${shortActionId(actionId)}\``,
    'Reply `approve this` to open it, or set Autopilot to level 2+ to open these automatically.',
  ].join('\n');
}
