/**
 * Messages of the chat that aren't questions for the model: they decide on what waits in the queue, file
 * an issue, or ask why a figure moved.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import {
  actionTypeName,
  actionTypesMeantBy,
  getActionTitle,
  isDraftReference,
} from '#common/action-types.ts';
import { errorMessage } from '#common/error-message.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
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
import type { AskParams } from './ask/types.ts';
import { queueChatProposal, suppressionKey } from './ask-tools-proposals.ts';
import {
  extractExplicitActionRef,
  meansLatest,
  metricAskedWhy,
  wantsLinearIssue,
} from './chat-intents.ts';
import {
  changesDecidedOn,
  IS_IT_THIS,
  loadWaiting,
  loadWaitingOf,
  type SeenTurn,
  type Verdict,
  type WaitingChange,
} from './decided-changes.ts';

/** The commands reach the actions of this app alone. */
export type ChatRoute = Pick<AskParams, 'ownerEmail' | 'appId' | 'appIds'>;

type ChatCommand = { route: ChatRoute; seen: SeenTurn | null } & Pick<
  AskParams,
  'question' | 'sourceChannel'
>;

export type CommandReply = {
  answer: string;
  /** The changes that it speaks of: the chat shows their texts and buttons below. */
  shown: readonly string[];
  /** Those that it only names: a "yes" ends them, and nothing approves them. */
  toEnd: readonly string[];
};

const RCA_WINDOW_MS = 30 * DAY_MS;
const MAX_EVIDENCE = 3;

/** Null for a message that is none of these commands. */
export async function maybeHandleChatActionCommand(
  command: ChatCommand,
): Promise<CommandReply | null> {
  const { route, question, sourceChannel } = command;
  // The bot's help names these; elsewhere the model answers them.
  if (sourceChannel === 'telegram') {
    const metricPath = metricAskedWhy(normalizeIntentText(question));
    if (metricPath) return said(await runRcaFromChat(route, metricPath, question));
    if (wantsLinearIssue(question)) return createLinearIssueFromChat(route, question);
  }
  return decide(command);
}

const said = (answer: string, ids: Partial<Omit<CommandReply, 'answer'>> = {}): CommandReply => ({
  answer,
  shown: [],
  toEnd: [],
  ...ids,
});

const CARRY_OUT = {
  approve: approvePendingAction,
  reject: rejectPendingAction,
  'never again': ignorePendingActionForever,
};

/** Carries out what is beyond doubt, and shows the buttons of what may be meant. */
async function decide({ route, question, seen: turn }: ChatCommand): Promise<CommandReply | null> {
  const decided = await changesDecidedOn(route, question, turn);
  if (!decided) return null;
  const { verdict, changes } = decided;
  if (changes.length > 0) {
    const answers: string[] = [];
    for (const change of changes) answers.push(await CARRY_OUT[verdict](route, change));
    // What would be replaced has changed: the owner sees that, and decides again.
    const ids = changes.map(({ id }) => id);
    const waiting =
      verdict === 'approve' ? loadWaitingOf(route, verdict, ids) : Promise.resolve([]);
    const open = await optional('what still waits', [], waiting);
    return said(answers.join('\n'), { shown: open.map(({ id }) => id) });
  }
  const ref = extractExplicitActionRef(question);
  if (ref) return said(`No pending action matches \`${ref}\`.`);

  const hasShown = turn !== null && turn.shown.length > 0;
  const answersModel =
    decided.said === 'as an order'
      ? verdict === 'approve' && turn?.offersElse && !hasShown
      : !hasShown || turn.asksElse;
  if (answersModel) return null;
  const shown = await loadWaitingOf(route, verdict, turn?.shown ?? []);
  if (shown.length > 0) return askWhich(shown, verdict);
  const waiting = await loadWaiting(route, verdict);
  if (hasShown && verdict === 'approve') {
    return said('Already handled — nothing from my last message is still waiting.');
  }
  const text = normalizeIntentText(question);
  const wanted: readonly string[] = actionTypesMeantBy(text);
  const candidates = waiting.filter(
    ({ action_type }) => wanted.length === 0 || wanted.includes(action_type),
  );
  if (candidates.length > 0) {
    return askWhich(meansLatest(text) ? candidates.slice(0, 1) : candidates, verdict);
  }
  if (verdict === 'approve') return null;
  const hint = wanted.length > 0 ? ` (${wanted.map(actionTypeName).join(', ')})` : '';
  return said(`No pending actions for this app${hint}.`);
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

export async function approvePendingAction(
  { ownerEmail, appIds = null }: ChatRoute,
  { id, action_type, payload }: WaitingChange,
): Promise<string> {
  const title = getActionTitle(payload);
  const review = await reviewAction({ ownerEmail, appIds, actionId: id, decision: 'approved' });
  if (!review.ok) return `⚠️ *Blocked:* ${title} — ${review.error}`;
  const { status, externalId, detail, error } = review.result;
  if (detail && isDraftReference(externalId)) return `📝 *${title}:* ${detail}`;
  if (status === 'applied') {
    const name = action_type.startsWith('asc_') ? 'ASC id' : 'Id';
    const notes = [externalId && `${name}: \`${externalId}\`.`, detail, error].filter(Boolean);
    return [`✅ *Done:* ${title}.`, ...notes].join(' ');
  }
  if (status === 'proposed') return `⚠️ *Not done:* ${title}. ${error}`;
  return error ? `⚠️ *Approved but failed:* ${title} — ${error}` : `✅ *Approved:* ${title}.`;
}

export async function rejectPendingAction(
  { ownerEmail, appIds = null }: ChatRoute,
  { id, payload }: WaitingChange,
): Promise<string> {
  const title = getActionTitle(payload);
  const review = await reviewAction({ ownerEmail, appIds, actionId: id, decision: 'rejected' });
  return review.ok ? `🚫 *Rejected:* ${title}.` : `⚠️ *Not rejected:* ${title} — ${review.error}`;
}

export async function ignorePendingActionForever(
  route: ChatRoute,
  action: WaitingChange,
): Promise<string> {
  const { ownerEmail } = route;
  const { payload, action_type, app_id } = action;
  const appId = app_id ?? route.appId;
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

const MAX_CANDIDATES = 4;

function askWhich(changes: readonly WaitingChange[], verdict: Verdict): CommandReply {
  const candidates = changes.slice(0, MAX_CANDIDATES);
  const ids = candidates.map(({ id }) => id);
  const isOne = candidates.length === 1;
  // Buttons that approve would be an answer to something else.
  const isToEnd = verdict === 'never again';
  const lines = candidates.map(({ id, payload }) =>
    isToEnd && !isOne
      ? `- ${getActionTitle(payload)}: \`ignore ${shortActionId(id)} forever\``
      : `- ${getActionTitle(payload)}`,
  );
  const question = isOne
    ? IS_IT_THIS
    : 'There are several pending actions — which one do you mean?';
  return said([question, ...lines].join('\n'), isToEnd ? { toEnd: ids } : { shown: ids });
}

const shortActionId = (id: string) => id.slice(0, 8);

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
): Promise<CommandReply> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('enabled')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'linear')
    .maybeSingle();
  if (!data?.enabled) {
    return said("⚠️ Linear isn't connected. Connect it from Co-founder → Integrations first.");
  }
  const action = buildLinearIssueActionFromChat(question);
  const queued = await queueChatProposal({ ownerEmail, appId, action });
  if (!queued.ok) return said(`⚠️ Couldn't draft the Linear issue: ${queued.error}`);
  const { actionId, title } = queued;
  const preferences = await loadCofounderPreferences(ownerEmail);
  if (preferences && runsUnasked(action, preferences)) {
    const review = await reviewAction({ ownerEmail, actionId, decision: 'approved' });
    if (!review.ok) return said(`⚠️ Drafted the Linear issue but couldn't open it: ${review.error}`);
    const { status, externalId, error } = review.result;
    if (status !== 'applied') return said(`⚠️ Linear issue approved but not created: ${error}`);
    return said(
      `✅ *Done:* opened Linear issue${externalId ? ` (\`${externalId}\`)` : ''}: *${title}*`,
    );
  }
  const drafted = [
    `📝 Drafted Linear issue: *${title}*`,
    `ID: \`${shortActionId(actionId)}\``,
    'Reply `approve this` to open it, or set Autopilot to level 2+ to open these automatically.',
  ];
  return said(drafted.join('\n'), { shown: [actionId] });
}
