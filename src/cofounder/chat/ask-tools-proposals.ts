/** Queues the changes that the model recommends in the chat; the owner approves them with a button. */

import { createHash } from 'node:crypto';
import { tool } from 'ai';
import { z } from 'zod';
import { chatActionSchemaOf, type ExternalAction } from '#common/action-schemas.ts';
import {
  type ActionStatus,
  CHAT_ACTION_TYPES,
  changesNothing,
  getActionTitle,
  isDraftReference,
  normalizeActionSubject,
  proposedTextOf,
  reasonOf,
  resolveProviderId,
} from '#common/action-types.ts';
import type { ProposedAction } from '#common/api/ask.ts';
import { unlessRefused } from '#common/database.ts';
import { asRecord } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { validateStoreText } from '#common/store-text-check.ts';
import { withoutHidden } from '#common/visible-text.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { fileAway, supersedeOthers } from '../actions/action-model/action-queue.ts';
import { computeActionFingerprint } from '../actions/action-model/fingerprint.ts';
import { withBudgets } from '../actions/ad-budgets.ts';
import { appOfChange } from '../actions/changed-app.ts';
import { withLiveText } from '../actions/live-texts.ts';
import { withRankingTermsAtRisk } from '../actions/ranking-risk.ts';
import { isStoreIntegration } from '../actions/store-integrations.ts';
import { withTrueNames } from '../actions/true-names.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

/** By this name the turn finds what was queued. */
const PROPOSE_ACTION_TOOL = 'propose_action';

const ChatProposalSchema = chatActionSchemaOf(CHAT_ACTION_TYPES);

type ProposalAnswer =
  | {
      ok: true;
      actionId: string;
      title: string;
      type: string;
      alreadyQueued: boolean;
      /** What the owner must hear before they approve. */
      warning?: string;
    }
  | { ok: false; error: string };

type Proposal = { ownerEmail: string; appId: string; action: ExternalAction };

export function buildProposalTools({
  ownerEmail,
  appId: currentAppId,
}: {
  ownerEmail: string;
  appId: string;
}) {
  return {
    [PROPOSE_ACTION_TOOL]: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Queues one concrete change of an app for the owner to approve: the chat shows an approve and a skip button under your reply. Use it, with the final values, for every change that you recommend and `action` takes, instead of asking whether to make it. What the owner told you to do, do with the tool for it if you have one. Afterwards say in one line what you queued.',
      inputSchema: z.object({ appId: anyAppInput, action: ChatProposalSchema }),
      execute: async ({ appId: named = currentAppId, action }) => {
        const meant =
          named === currentAppId
            ? named
            : findOwnerApp(await loadOwnerApps(ownerEmail), named)?.app_id;
        if (!meant) return refusal(`The owner has no app ${named}. Nothing was queued.`);
        const appId = await appOfChange(ownerEmail, action, meant);
        const answer = await queueChatProposal({ ownerEmail, appId, action });
        if (!answer.ok) return answer;
        const asked = missingConnection(ownerEmail, action);
        const missing = await optional('what a proposal needs', null, asked);
        if (!missing) return answer;
        return { ...answer, warning: [answer.warning, missing].filter(Boolean).join(' ') };
      },
    }),
  };
}

export async function queueChatProposal({
  ownerEmail,
  appId,
  action: given,
}: Proposal): Promise<ProposalAnswer> {
  const tooLong = validateStoreText(given);
  if (tooLong) return refusal(tooLong);
  const seen = await withTrueNames(ownerEmail, withoutFindings(withoutHidden(given)));
  const action = await withBudgets(ownerEmail, seen);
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
  const change = await withLiveText(ownerEmail, appId, action);
  const answered = known && answerFor(known, change);
  if (answered) return answered;
  if (changesNothing(change)) return refusal('It is like that already: nothing would change.');

  const payload = await withRankingTermsAtRisk(ownerEmail, appId, change);
  if (known?.status === 'applied') await fileAway(known.id, fingerprint);
  const written = await (known?.status === 'superseded'
    ? revive(known.id, payload)
    : insert(proposal, payload, fingerprint));
  if (written?.data) {
    // Otherwise the older ones stay beside it, where the owner can skip them.
    const newer = { id: written.data.id, ...proposal, status: 'proposed' } as const;
    const reason = 'replaced by a newer proposal from chat';
    await optional('replacing older proposals', null, supersedeOthers(newer, reason));
    const answer = queued(written.data.id, action, false);
    const warning = proposedTextOf(payload)?.warning;
    return warning
      ? { ...answer, warning: `${warning}. Tell the owner before they approve.` }
      : answer;
  }
  // The model may have made the same call twice in one step, and the other was quicker.
  const other = await findByFingerprint(fingerprint);
  return (other && answerFor(other, action)) ?? refusal('could not queue the action');
}

/** Null where the action can be carried out. One that waits for a connection stays in the queue until then. */
async function missingConnection(
  ownerEmail: string,
  action: ExternalAction,
): Promise<string | null> {
  const provider = resolveProviderId(action);
  if (!provider || (await loadConnectedAccount(ownerEmail, provider))) return null;
  const place = isStoreIntegration(provider)
    ? 'Settings → Connections'
    : 'Launchmate → Integrations';
  return `${providerLabel(provider)} isn't connected, so this can't be carried out until it is, under ${place}. Tell the owner before they approve.`;
}

/** Null when the same proposal is there already. */
function insert({ ownerEmail, appId }: Proposal, payload: ExternalAction, fingerprint: string) {
  const insertion = supabase
    .from('cofounder_actions')
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      fingerprint,
      action_type: payload.type,
      payload,
      status: 'proposed',
    })
    .select('id')
    .single();
  return unlessRefused('there already', insertion);
}

/** Found out when a change is queued, never taken from the model. */
function withoutFindings(action: ExternalAction): ExternalAction {
  if (!('proposedValue' in action)) return action;
  const { rankingTermsAtRisk: _risk, currentValue: _text, ...rest } = action;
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

type KnownAction = { id: string; status: ActionStatus; external_id: string | null };

async function findByFingerprint(fingerprint: string): Promise<KnownAction | null> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, status, external_id')
    .eq('fingerprint', fingerprint)
    .overrideTypes<{ status: ActionStatus }>()
    .maybeSingle();
  return data;
}

/** What the same proposal of before means for this one; null when it may be queued again. */
function answerFor(known: KnownAction, action: ExternalAction): ProposalAnswer | null {
  const { id, status } = known;
  switch (status) {
    case 'proposed':
    case 'approved':
      return queued(id, action, true);
    case 'applied':
      return isDraftReference(known.external_id) || isReplaced(action)
        ? null
        : refusal('This exact change was already applied.');
    case 'rejected':
      return refusal('The owner rejected this exact change. Only redo it if they ask directly.');
    case 'superseded':
      return null;
  }
}

/** Whether the store has another text by now. */
const isReplaced = (action: ExternalAction): boolean =>
  'currentValue' in action &&
  Boolean(action.currentValue) &&
  action.currentValue !== proposedTextOf(action)?.after;

function revive(id: string, action: ExternalAction) {
  return supabase
    .from('cofounder_actions')
    .update({ status: 'proposed', payload: action, last_error: null })
    .eq('id', id)
    .eq('status', 'superseded')
    .select('id')
    .maybeSingle();
}

/** Of the memory that the owner never wants to hear of a change again. */
export function suppressionKey(appId: string, actionType: string, title: string): string {
  const digest = sha1(`${appId}:${actionType}:${normalizeActionSubject(title)}`).slice(0, 12);
  return `suppressed_recommendation_${actionType}_${digest}`;
}

/** Whether the owner asked in the chat never to hear of this again. */
async function isSuppressed(
  ownerEmail: string,
  appId: string,
  actionType: string,
  title: string,
): Promise<boolean> {
  const { data } = await supabase
    .from('cofounder_memory_facts')
    .select('id')
    .eq('owner_email', ownerEmail)
    .eq('key', suppressionKey(appId, actionType, title))
    .eq('status', 'active')
    .limit(1);
  return data.length > 0;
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

type OpenProposal = { appId: string | null; appName: string | null; proposal: ProposedAction };

/** In a conversation about another app the title names the proposal's own. */
export const asShownTo =
  (currentAppId: string | null) =>
  ({ appId, appName, proposal }: OpenProposal): ProposedAction =>
    appId === currentAppId || !appName
      ? proposal
      : { ...proposal, title: `${appName}: ${proposal.title}` };

/** Those of the actions that nobody has decided on, in the order of their ids. */
export async function loadOpenProposals(
  ownerEmail: string,
  actionIds: readonly string[],
  /** The apps that whoever sees them is limited to. */
  appIds?: readonly string[] | null,
): Promise<OpenProposal[]> {
  if (actionIds.length === 0) return [];
  const open = supabase
    .from('cofounder_actions')
    .select('id, app_id, payload')
    .eq('owner_email', ownerEmail)
    .eq('status', 'proposed')
    .in('id', actionIds)
    .overrideTypes<{ payload: ExternalAction }>();
  const [{ data }, apps] = await Promise.all([
    appIds ? open.in('app_id', appIds) : open,
    optional('the names of the apps', [], loadOwnerApps(ownerEmail)),
  ]);
  return data
    .map(({ id, app_id: appId, payload }) => ({
      appId,
      appName: findOwnerApp(apps, appId ?? '')?.app_name ?? null,
      proposal: {
        id,
        title: getActionTitle(payload),
        type: payload.type,
        text: proposedTextOf(payload),
        reason: reasonOf(payload),
      },
    }))
    .sort((a, b) => actionIds.indexOf(a.proposal.id) - actionIds.indexOf(b.proposal.id));
}

type StepWithResults = {
  toolResults: readonly { toolName: string; output: unknown }[];
};

/** What a tool answers where only the owner's own press of a button decides. */
export const leftToOwner = (actionId: string) => ({
  ok: false,
  waitsForOwner: actionId,
  error:
    "Nothing was decided: the founder's own message has to say so, about a change that they have seen. The chat now shows them the buttons for it, under your reply. Say in one line what waits there.",
});

/**
 * The ids of what a turn queued or left to the owner, each once; a change that was queued before gets its
 * buttons again.
 */
export function queuedActionIds(steps: readonly StepWithResults[]): string[] {
  const ids = new Set<string>();
  for (const { toolName, output } of steps.flatMap(({ toolResults }) => toolResults)) {
    const answer = asRecord(output);
    if (answer?.waitsForOwner) ids.add(String(answer.waitsForOwner));
    if (toolName === PROPOSE_ACTION_TOOL && answer?.ok === true && answer.actionId) {
      ids.add(String(answer.actionId));
    }
  }
  return [...ids];
}
