/** The owner's decision on a proposed action, and what it sets off. */

import type { ExternalAction } from '#common/action-schemas.ts';
import {
  type ActionStatus,
  getActionTitle,
  isDraftReference,
  isReplacement,
  resolveProviderId,
} from '#common/action-types.ts';
import { unlessRefused } from '#common/database.ts';
import { asRecord, directRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { isOutcomeUnknown, OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { decryptCredentials } from '#server/integration-credentials.ts';
import { optional } from '#server/optional.ts';
import { finishing } from '#server/running-work.ts';
import { CUT_OFF_MS, cutOffError, markCutOff } from '#server/stale-action-errors.ts';
import { insertEpisode } from '../memory/facts-and-episodes/episodes.ts';
import { supersedeOthers } from './action-model/action-queue.ts';
import { handOverTask } from './delegation/hand-over.ts';
import {
  type ActionExecutionResult,
  classifyActionError,
  formatProviderErrorMessage,
  persistIntegrationLastError,
  raisedFailure,
  refusal,
} from './executor-interface.ts';
import { recordExperimentFromAppliedAction } from './experiments.ts';
import { renewLiveTexts } from './live-texts.ts';
import { onMetadataActionApplied } from './metadata-memory.ts';
import { renewedChange } from './outdated-changes.ts';
import { PROVIDER_MAP } from './providers.ts';
import { recordRecommendationFeedback } from './recommendation-feedback.ts';
import { ensureStoreIntegrations } from './store-integrations.ts';

type ReviewRequest = {
  ownerEmail: string;
  actionId: string;
  decision: 'approved' | 'rejected';
  /** The apps whose actions the caller may decide on; without it all of the owner's. */
  appIds?: readonly string[] | null;
};

type ReviewedResult = {
  status: ActionStatus;
  externalId?: string | undefined;
  detail?: string | undefined;
  error?: string | undefined;
};

type ReviewOutcome =
  | { ok: true; result: ReviewedResult }
  /** 404: no such action; 409: too late for a decision. */
  | { ok: false; status: 404 | 409; error: string };

type ActionRow = {
  id: string;
  owner_email: string;
  app_id: string;
  report_id: string | null;
  payload: ExternalAction;
  status: ActionStatus;
  reviewed_at: string | null;
  last_error: string | null;
};

const COLUMNS = 'id, owner_email, app_id, report_id, payload, status, reviewed_at, last_error';

const RENEWAL_MS = 60_000;

const MAX_ERROR_CHARS = 2000;

const log = createLogger('review-action');

/** Goes on while its process is being closed, if it doesn't take long. */
export const reviewAction = (request: ReviewRequest): Promise<ReviewOutcome> =>
  finishing(review(request));

async function review(request: ReviewRequest): Promise<ReviewOutcome> {
  const { decision } = request;
  const row = (await unlessRefused('no such value', readAction(request)))?.data;
  if (!row) return { ok: false, status: 404, error: 'Action not found' };
  if (row.status !== 'proposed' && row.status !== 'approved') {
    return { ok: false, status: 409, error: `Action already ${row.status}` };
  }
  if (isBeingExecuted(row)) {
    return { ok: false, status: 409, error: 'Action is being carried out right now' };
  }
  // Nobody knows whether it was done, so the owner looks before it is sent again.
  if (decision === 'approved' && wasCutOff(row)) {
    await markCutOff(row.id, row.payload);
    return { ok: true, result: { status: 'approved', error: cutOffError(row.payload) } };
  }
  // Before anything is decided: what can't be read now can be approved later.
  const integration = decision === 'approved' ? await readIntegration(row) : null;
  const reason = integration?.enabled ? await renew(row) : null;
  if (reason) return { ok: true, result: { status: row.status, error: reason } };

  // Of two decisions at once the first counts, and only that one is carried out.
  const { data: claimed } = await claimAction(row, decision);
  if (claimed.length === 0) {
    return { ok: false, status: 409, error: 'Action was just decided elsewhere' };
  }
  if (decision === 'rejected' || row.status === 'proposed') {
    await optional('recommendation feedback', null, giveFeedback(row, decision));
  }
  if (decision === 'rejected') return { ok: true, result: { status: 'rejected' } };
  return { ok: true, result: await carryOut(row, integration) };
}

/** The owner has looked: what nobody knew of was done. */
export async function confirmAction(
  request: Omit<ReviewRequest, 'decision'>,
): Promise<ReviewOutcome> {
  const row = (await unlessRefused('no such value', readAction(request)))?.data;
  if (!row) return { ok: false, status: 404, error: 'Action not found' };
  if (row.status !== 'approved' || !row.last_error?.startsWith(OUTCOME_UNKNOWN)) {
    return { ok: false, status: 409, error: 'What became of this action is known' };
  }
  return { ok: true, result: await settle(row, {}) };
}

/** What was changed at the owner's word, without a proposal. */
export async function recordDone(
  { ownerEmail, appId, action }: { ownerEmail: string; appId: string; action: ExternalAction },
  done: Pick<ReviewedResult, 'externalId' | 'detail'>,
): Promise<void> {
  const { data: row } = await supabase
    .from('cofounder_actions')
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      fingerprint: `said:${crypto.randomUUID()}`,
      action_type: action.type,
      payload: action,
      status: 'approved',
      reviewed_at: new Date().toISOString(),
    })
    .select(COLUMNS)
    .overrideTypes<ActionRow>()
    .single();
  await settle(row, done);
  const newer = { id: row.id, ownerEmail, appId, action, status: 'proposed' } as const;
  await supersedeOthers(newer, 'replaced by what you said in the chat');
}

function readAction({ ownerEmail, actionId, appIds }: Omit<ReviewRequest, 'decision'>) {
  const rows = supabase
    .from('cofounder_actions')
    .select(COLUMNS)
    .eq('id', actionId)
    .eq('owner_email', ownerEmail)
    .overrideTypes<ActionRow>();
  return (appIds ? rows.in('app_id', appIds) : rows).maybeSingle();
}

/** Approved, and nothing says yet what came of it. */
const isUnsettled = ({ status, last_error, reviewed_at }: ActionRow) =>
  status === 'approved' && last_error === null && reviewed_at !== null;
const isBeingExecuted = (row: ActionRow) =>
  isUnsettled(row) && Date.now() - Date.parse(row.reviewed_at ?? '') < CUT_OFF_MS;
const wasCutOff = (row: ActionRow) => isUnsettled(row) && !isBeingExecuted(row);

function claimAction(row: ActionRow, decision: 'approved' | 'rejected') {
  const { id, owner_email, status, reviewed_at } = row;
  return supabase
    .from('cofounder_actions')
    .update({
      status: decision,
      reviewed_at: new Date().toISOString(),
      ...(decision === 'approved' && { last_error: null, last_error_at: null }),
    })
    .eq('id', id)
    .eq('owner_email', owner_email)
    .eq('status', status)
    .filter('reviewed_at', reviewed_at === null ? 'is' : 'eq', reviewed_at)
    .select('id');
}

/** What the owner agreed to is no longer what would happen: they see what would, and decide again. */
async function renew(row: ActionRow): Promise<string | null> {
  const { id, owner_email: ownerEmail, app_id: appId, status, payload } = row;
  const renewed = await renewedChange(ownerEmail, appId, payload);
  if (!renewed) return null;
  // A proposal with an error would pass for one that can't be carried out.
  const told = status === 'approved' && { last_error: renewed.reason };
  await supabase
    .from('cofounder_actions')
    .update({ payload: renewed.action, ...told })
    .match({ id, status });
  return renewed.reason;
}

const providerOf = ({ payload }: ActionRow) => resolveProviderId(payload) ?? payload.type;

async function carryOut(row: ActionRow, integration: Integration | null) {
  const { id, owner_email: ownerEmail } = row;
  const providerId = providerOf(row);
  const renewal = setInterval(() => void renewClaim(id), RENEWAL_MS);
  const result = await execute(row, providerId, integration).finally(() => clearInterval(renewal));
  if (!result.success) {
    const message = formatProviderErrorMessage(providerId, result.error, result.errorKind);
    await markApprovedWithError(id, message);
    const kind = classifyActionError(result.error, result.errorKind);
    // An integration that isn't there, or is switched off, did nothing wrong.
    if (integration?.enabled && (kind === 'auth' || kind === 'config')) {
      await persistIntegrationLastError(ownerEmail, providerId, message);
    }
    return { status: 'approved', error: message } as const;
  }

  const settled = await settle(row, result);
  if (integration?.last_error) await persistIntegrationLastError(ownerEmail, providerId, null);
  return settled;
}

/** It was done: that is recorded, and what it brings can be measured from now on. */
async function settle(
  row: ActionRow,
  { externalId, detail }: Pick<ReviewedResult, 'externalId' | 'detail'>,
): Promise<ReviewedResult> {
  const { id, payload } = row;
  const now = new Date().toISOString();
  const record = supabase
    .from('cofounder_actions')
    .update({
      status: 'applied',
      applied_at: now,
      reviewed_at: now,
      external_id: externalId ?? null,
      result_detail: detail ?? null,
      // While the computer slept it may have passed for cut off.
      last_error: null,
      last_error_at: null,
      ...(payload.type === 'engineering_delegate' &&
        externalId && { run_status: firstRunStatus(payload.provider), run_status_checked_at: now }),
    })
    .eq('id', id);
  const isRecorded = await optional(`the record that ${id} was carried out`, null, record);
  if (!isDraftReference(externalId)) await followUp(row, now);
  const error = isRecorded
    ? undefined
    : "The change was made, but that couldn't be recorded here. Don't approve it again.";
  return { status: 'applied', externalId, detail, error };
}

/** Others tell by it that the execution goes on. */
async function renewClaim(id: string): Promise<void> {
  const claim = supabase
    .from('cofounder_actions')
    .update({ reviewed_at: new Date().toISOString() })
    .eq('id', id)
    .eq('status', 'approved');
  await optional(`the claim on ${id}`, null, claim);
}

/** That gateway starts at once and can't be asked later; the other agents queue their runs. */
const firstRunStatus = (agent: string) => (agent === 'openclaw' ? 'running' : 'queued');

type Integration = {
  enabled: boolean;
  encrypted_credentials: unknown;
  config: unknown;
  last_error: string | null;
};

async function readIntegration(row: ActionRow): Promise<Integration | null> {
  await ensureStoreIntegrations(row.owner_email);
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('enabled, encrypted_credentials, config, last_error')
    .eq('owner_email', row.owner_email)
    .eq('provider', providerOf(row))
    .maybeSingle();
  return data;
}

async function execute(
  { id: actionId, owner_email: ownerEmail, app_id: appId, payload }: ActionRow,
  providerId: string,
  integration: Integration | null,
): Promise<ActionExecutionResult> {
  const label = providerLabel(providerId);
  if (!integration?.enabled) {
    const error = `${label}: not connected, so nothing was changed.`;
    return { success: false, error, errorKind: 'config' };
  }
  const executor = PROVIDER_MAP.get(providerId);
  if (!executor) {
    const error = `${label}: this version can't carry out the action, so nothing was changed.`;
    return { success: false, error, errorKind: 'product' };
  }
  const credentials = { ...decryptCredentials(integration.encrypted_credentials), ownerEmail };
  try {
    const config = { ...fieldsOf(integration.config), appId, actionId };
    if (payload.type === 'engineering_delegate') {
      const approved = { ownerEmail, appId, actionId };
      return await handOverTask(executor, payload, approved, { credentials, config });
    }
    return await executor.execute(payload, credentials, config);
  } catch (error) {
    if (isOutcomeUnknown(error)) return refusal(cutOffError(payload), 'transient');
    return raisedFailure(error);
  }
}

/** The action stays approved: approving it again tries again. */
async function markApprovedWithError(actionId: string, message: string): Promise<void> {
  const now = new Date().toISOString();
  log.warn(`action ${actionId} approved with error: ${message}`);
  const record = supabase
    .from('cofounder_actions')
    .update({
      status: 'approved',
      reviewed_at: now,
      last_error: cutText(message, MAX_ERROR_CHARS),
      last_error_at: now,
    })
    .eq('id', actionId);
  await optional(`the record that ${actionId} failed`, null, record);
}

async function followUp(row: ActionRow, appliedAt: string): Promise<void> {
  const { owner_email: ownerEmail, app_id: appId, id: actionId, payload: action } = row;
  const briefing = await optional('the briefing of an action', NO_BRIEFING, readBriefing(row));
  const episode = insertEpisode({
    ownerEmail,
    appId,
    actionId,
    summary: `Applied: ${getActionTitle(action)}`,
    metricBefore: briefing.metrics,
  });
  await optional('a memory episode', null, episode);
  await optional('recommendation feedback', null, giveFeedback(row, 'applied'));
  const { country } = briefing;
  const experiment = { ownerEmail, appId, actionId, action, country, changedAt: appliedAt };
  await optional('the experiment', undefined, recordExperimentFromAppliedAction(experiment));
  const listing = { ownerEmail, appId, country: country ?? 'us', action };
  await optional('the new text of the listing', undefined, onMetadataActionApplied(listing));
  if (!isReplacement(action)) return;
  // Tried again, an earlier text or amount would take the place of this one.
  const newer = { id: actionId, ownerEmail, appId, action, status: 'approved' } as const;
  const replacing = supersedeOthers(newer, 'replaced by a newer change');
  await optional('replacing changes that failed', undefined, replacing);
  if (!('proposedValue' in action)) return;
  await optional('the texts that others replace', undefined, renewLiveTexts(ownerEmail, appId));
}

const giveFeedback = (row: ActionRow, feedback: 'approved' | 'applied' | 'rejected') =>
  recordRecommendationFeedback({
    ownerEmail: row.owner_email,
    appId: row.app_id,
    action: row.payload,
    feedback,
  });

type Briefing = {
  /** The app's figures when the action was proposed; later ones are compared with them. */
  metrics: LooseRecord | null;
  /** The storefront that it was about. */
  country: string | null;
};

const NO_BRIEFING: Briefing = { metrics: null, country: null };

async function readBriefing({ report_id }: ActionRow): Promise<Briefing> {
  if (!report_id) return NO_BRIEFING;
  const { data } = await supabase
    .from('cofounder_reports')
    .select('report, country')
    .eq('id', report_id)
    .maybeSingle();
  if (!data) return NO_BRIEFING;
  const health = directRecord(asRecord(data.report), 'health');
  return {
    metrics: {
      asoScore: health?.asoScore,
      downloads7d: health?.downloadsLast7d,
      revenue7d: health?.revenueLast7d,
    },
    country: data.country,
  };
}
