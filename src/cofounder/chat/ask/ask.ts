/** One turn of the chat: a question of the owner, or something that made the agent speak on its own. */

import type { AskResult } from '#common/api/ask.ts';
import { cutText } from '#common/short-text.ts';
import { optional } from '#server/optional.ts';
import { storeBuildsOf } from '#server/store-builds.ts';
import { ensureStoreIntegrations } from '../../actions/store-integrations.ts';
import { buildAskTheme } from '../../knowledge/library-context.ts';
import { resolveLlmChain } from '../../models/llm-providers.ts';
import { mapPreferences } from '../../preferences/preference-fields.ts';
import { loadCofounderPreferences } from '../../preferences/preferences.ts';
import { formatSpecialistTurn } from '../../preferences/specialist-agents.ts';
import { asShownTo, loadOpenProposals, queuedActionIds } from '../ask-tools-proposals.ts';
import { maybeHandleChatActionCommand } from '../chat-commands.ts';
import { isDecidedBy, loadSeenTurn, type SeenTurn } from '../decided-changes.ts';
import { knownSources } from '../known-sources.ts';
import { buildAskTools } from '../tool-routing/ask-tools.ts';
import { agreedCalls, agreedNote, heldCalls, showCalls } from './held-calls.ts';
import { writeAnswer } from './model-answer.ts';
import { acceptsOffer, EXECUTE_NOTE, offersChange } from './offers.ts';
import { detectReplyStyleFeedback, STYLE_SAVED_NOTE, saveReplyStyle } from './reply-style.ts';
import { storeThread } from './threads.ts';
import { buildTurnPrompt } from './turn-prompt.ts';
import type { AskMessage, AskParams } from './types.ts';

/** Model steps, the answer among them. */
const MAX_TOOL_STEPS = 5;
const AUTONOMOUS_TOOL_STEPS = 8;

/** Of each earlier message: one pasted document must not fill the model for the turns after it. */
const MAX_HISTORY_CHARS = 8000;

/** Of the owner's earlier questions: a later one may be about their subject without naming it. */
const ROUTED_QUESTIONS = 2;

/** Raises when there is no answer, with the sentence for the owner. */
export async function askCofounder(params: AskParams): Promise<AskResult> {
  const { ownerEmail, appId, appIds, role, question, autonomous, dryRun } = params;
  const { conversationHistory = [], specialistId } = params;
  const seen = autonomous ? null : await loadSeenTurn(params);
  const command = autonomous || dryRun ? null : await answerCommand(params, seen);
  if (command) return command;
  const newStyle = autonomous ? null : detectReplyStyleFeedback(question);
  if (newStyle && !dryRun) await saveReplyStyle(ownerEmail, newStyle);
  const agreed = agreedCalls(question, seen);
  const isGoAhead = agreed.length > 0 || acceptsOffer(question, seen?.answer ?? '');
  const earlier = conversationHistory
    .filter(({ role }) => role === 'user')
    .map(({ content }) => content);
  const theme = buildAskTheme(question, earlier);

  await optional('the integrations of stores', undefined, ensureStoreIntegrations(ownerEmail));
  const saved =
    (await loadCofounderPreferences(ownerEmail)) ?? mapPreferences({ owner_email: ownerEmail });
  // What no owner started may come from a review or a web page: it changes nothing by itself.
  const prefs = autonomous ? { ...saved, agentMode: 'read' as const } : saved;
  const asSpecialist = specialistId && formatSpecialistTurn(specialistId, prefs.specialistAgents);
  const subject = [question, asSpecialist, ...earlier.slice(-ROUTED_QUESTIONS)].join(' ');
  const [prompt, builds, sources] = await Promise.all([
    buildTurnPrompt(params, { prefs, theme, newStyle }),
    optional('the stores of the app', null, storeBuildsOf(ownerEmail, appId)),
    knownSources(ownerEmail),
  ]);
  const context = {
    ownerEmail,
    appId,
    appIds,
    role,
    isOnGooglePlay: builds?.packageName !== null,
    ...sources,
    country: prompt.country,
    prefs,
    autonomous,
    dryRun,
    agreed,
    isDecided: (actionId: string, decision: 'approved' | 'rejected') =>
      isDecidedBy(params, seen, actionId, decision),
  };
  // What a "Do it" is about stands in the answer before it.
  const routingText = isGoAhead ? `${subject} ${seen?.answer}` : subject;
  const notes = [
    asSpecialist,
    params.note,
    newStyle && STYLE_SAVED_NOTE,
    isGoAhead && (agreed.length > 0 ? agreedNote(agreed) : EXECUTE_NOTE),
  ];
  const tools = buildAskTools(context, question, routingText);
  const { steps, ...reply } = await writeAnswer({
    chain: resolveLlmChain(prefs),
    instructions: prompt.instructions,
    messages: [
      ...conversationHistory.map(shortened),
      { role: 'user', content: [question, ...notes].filter(Boolean).join('\n\n') },
    ],
    tools,
    maxSteps: autonomous ? AUTONOMOUS_TOOL_STEPS : MAX_TOOL_STEPS,
  });

  const queued = queuedActionIds(steps);
  // What was queued instead has buttons of its own.
  const held = queued.length > 0 ? [] : heldCalls(steps);
  const answer = held.length > 0 ? `${reply.answer}\n\n${showCalls(held, appId)}` : reply.answer;
  const turn = {
    ...reply,
    answer,
    shown: queued,
    heldCalls: held,
    reportId: prompt.reportId,
  };
  const threadId = dryRun ? null : await storeThread(params, turn);
  return {
    answer,
    // Read back: one that waited already may say more than the model wrote this time.
    proposedActions: (
      await optional('the proposals', [], loadOpenProposals(ownerEmail, queued, appIds))
    ).map(asShownTo(appId)),
    threadId,
    offersAction: queued.length === 0 && (held.length > 0 || offersChange(answer)),
  };
}

/** Null for what the model answers. */
async function answerCommand(params: AskParams, seen: SeenTurn | null): Promise<AskResult | null> {
  const { ownerEmail, appId, appIds, reportId = null } = params;
  const reply = await maybeHandleChatActionCommand({ route: params, seen, ...params });
  if (!reply) return null;
  const turn = { ...reply, tokens: 0, costUsd: 0, reportId };
  const shown = await loadOpenProposals(ownerEmail, reply.shown, appIds);
  return {
    answer: reply.answer,
    proposedActions: shown.map(asShownTo(appId)),
    threadId: await storeThread(params, turn),
    offersAction: reply.toEnd.length === 1,
  };
}

function shortened({ role, content }: AskMessage): AskMessage {
  const text = cutText(content, MAX_HISTORY_CHARS);
  return { role, content: text === content ? text : `${text}…` };
}
