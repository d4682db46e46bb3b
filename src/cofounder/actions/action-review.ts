/** The owner's decision on a proposed action, and what it sets off. */

import { resolveProviderId } from '#common/action-providers.ts';
import { errorMessage } from '#common/error-message.ts';
import { directRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { insertEpisode } from '../memory/facts-and-episodes/episodes.ts';
import type { ActionStatus } from './action-model/action-queue.ts';
import type { ExternalAction } from './action-model/external-action.ts';
import { getActionTitle } from './action-model/titles.ts';
import {
  type ActionExecutionResult,
  type ActionProvider,
  classifyProviderError,
  decryptCredentials,
  formatProviderErrorMessage,
  persistIntegrationLastError,
} from './executor-interface.ts';
import { recordRecommendationFeedback } from './recommendation-feedback.ts';

/** One executor an integration. An action whose integration has none here is approved and no more. */
export const PROVIDERS: readonly ActionProvider[] = [];

export const PROVIDER_MAP = new Map<string, ActionProvider>(
  PROVIDERS.map((provider) => [provider.id, provider]),
);

type ReviewRequest = {
  ownerEmail: string;
  actionId: string;
  decision: 'approved' | 'rejected';
  /** The apps whose actions the caller may decide on; without it all of the owner's. */
  appIds?: readonly string[] | null;
};

type ReviewOutcome =
  | {
      ok: true;
      result: { status: ActionStatus; externalId?: string; detail?: string; error?: string };
    }
  /** 404: no such action; 409: too late for a decision; 500: the database failed. */
  | { ok: false; status: 404 | 409 | 500; error: string };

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

/** An execution that was cut off leaves no trace; after this time the owner may try again. */
const EXECUTION_MS = 5 * 60_000;

const MAX_ERROR_CHARS = 2000;

/** What a text that is no id at all gets from the database. */
const NO_UUID = '22P02';

const log = createLogger('review-action');

export async function reviewAction(request: ReviewRequest): Promise<ReviewOutcome> {
  const { decision } = request;
  const read = await readAction(request);
  if (read.error && read.error.code !== NO_UUID) return failed(read.error);
  const row = read.data;
  if (!row) return { ok: false, status: 404, error: 'Action not found' };
  if (row.status !== 'proposed' && row.status !== 'approved') {
    return { ok: false, status: 409, error: `Action already ${row.status}` };
  }
  if (isBeingExecuted(row)) {
    return { ok: false, status: 409, error: 'Action is being carried out right now' };
  }

  // Of two decisions at once the first counts, and only that one is carried out.
  const claim = await claimAction(row, decision);
  if (claim.error) return failed(claim.error);
  if (claim.data.length === 0) {
    return { ok: false, status: 409, error: 'Action was just decided elsewhere' };
  }
  if (decision === 'rejected' || row.status === 'proposed') {
    await afterwards('recommendation feedback', giveFeedback(row, decision));
  }
  if (decision === 'rejected') return { ok: true, result: { status: 'rejected' } };
  return { ok: true, result: await carryOut(row) };
}

const failed = (error: { message: string }): ReviewOutcome => ({
  ok: false,
  status: 500,
  error: error.message,
});

function readAction({ ownerEmail, actionId, appIds }: ReviewRequest) {
  const rows = supabase
    .from('cofounder_actions')
    .select(COLUMNS)
    .eq('id', actionId)
    .eq('owner_email', ownerEmail);
  return (appIds ? rows.in('app_id', appIds) : rows).maybeSingle<ActionRow>();
}

const isBeingExecuted = ({ status, last_error, reviewed_at }: ActionRow) =>
  status === 'approved' &&
  last_error === null &&
  Date.now() - Date.parse(reviewed_at ?? '') < EXECUTION_MS;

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

async function carryOut(row: ActionRow) {
  const { id, owner_email: ownerEmail, payload } = row;
  const providerId = resolveProviderId(payload) ?? payload.type;
  const integration = await readIntegration(ownerEmail, providerId);
  const result = await execute(row, providerId, integration);
  if (!result.success) {
    const message = formatProviderErrorMessage(providerId, result.error);
    await markApprovedWithError(id, message);
    const kind = classifyProviderError(result.error, result.errorKind);
    // An integration that isn't there, or is switched off, did nothing wrong.
    if (integration?.enabled && (kind === 'auth' || kind === 'config')) {
      await persistIntegrationLastError(ownerEmail, providerId, message);
    }
    return { status: 'approved', error: message } as const;
  }

  const { externalId, detail } = result;
  const now = new Date().toISOString();
  const { error } = await supabase
    .from('cofounder_actions')
    .update({
      status: 'applied',
      applied_at: now,
      reviewed_at: now,
      external_id: externalId ?? null,
      ...(payload.type === 'engineering_delegate' &&
        externalId && { run_status: firstRunStatus(payload.provider), run_status_checked_at: now }),
    })
    .eq('id', id);
  if (error) log.error(`action ${id} was carried out, but not recorded: ${error.message}`);
  if (integration?.last_error) await persistIntegrationLastError(ownerEmail, providerId, null);
  if (!isDraft(externalId)) await followUp(row);
  return { status: 'applied', externalId, detail } as const;
}

/** That gateway starts at once and can't be asked later; the other agents queue their runs. */
const firstRunStatus = (agent: string) => (agent === 'openclaw' ? 'running' : 'queued');

type Integration = {
  enabled: boolean;
  encrypted_credentials: unknown;
  config: unknown;
  last_error: string | null;
};

async function readIntegration(ownerEmail: string, providerId: string) {
  const { data, error } = await supabase
    .from('cofounder_integrations')
    .select('enabled, encrypted_credentials, config, last_error')
    .eq('owner_email', ownerEmail)
    .eq('provider', providerId)
    .maybeSingle<Integration>();
  if (error) log.warn(`integration ${providerId}: ${error.message}`);
  return data;
}

async function execute(
  { owner_email: ownerEmail, app_id: appId, payload }: ActionRow,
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
    return await executor.execute(payload, credentials, { ...fieldsOf(integration.config), appId });
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

/** The action stays approved: approving it again tries again. */
async function markApprovedWithError(actionId: string, message: string): Promise<void> {
  const now = new Date().toISOString();
  log.warn(`action ${actionId} approved with error: ${message}`);
  const { error } = await supabase
    .from('cofounder_actions')
    .update({
      status: 'approved',
      reviewed_at: now,
      last_error: cutText(message, MAX_ERROR_CHARS),
      last_error_at: now,
    })
    .eq('id', actionId);
  if (error) log.error(`action ${actionId}: ${error.message}`);
}

/** Kept here instead of written to the store, so there is nothing whose effect could be measured. */
const isDraft = (externalId = '') => /^(?:version-)?draft:/.test(externalId);

async function followUp(row: ActionRow): Promise<void> {
  await afterwards('memory episode', rememberEpisode(row));
  await afterwards('recommendation feedback', giveFeedback(row, 'applied'));
}

/** The decision stands whatever comes of the rest. */
async function afterwards(what: string, work: Promise<unknown>): Promise<void> {
  await work.catch((error) => log.warn(`${what} failed`, error));
}

const giveFeedback = (row: ActionRow, feedback: 'approved' | 'applied' | 'rejected') =>
  recordRecommendationFeedback({
    ownerEmail: row.owner_email,
    appId: row.app_id,
    action: row.payload,
    feedback,
  });

async function rememberEpisode({ id, owner_email, app_id, report_id, payload }: ActionRow) {
  await insertEpisode({
    ownerEmail: owner_email,
    appId: app_id,
    actionId: id,
    summary: `Applied: ${getActionTitle(payload)}`,
    metricBefore: await loadMetricSnapshotForReport(report_id),
  });
}

/** The app's figures when the action was proposed; later ones are compared with them. */
async function loadMetricSnapshotForReport(reportId: string | null): Promise<LooseRecord | null> {
  if (!reportId) return null;
  const { data } = await supabase
    .from('cofounder_reports')
    .select('report')
    .eq('id', reportId)
    .maybeSingle<{ report: LooseRecord }>();
  if (!data) return null;
  const health = directRecord(data.report, 'health');
  return {
    asoScore: health?.asoScore,
    downloads7d: health?.downloadsLast7d,
    revenue7d: health?.revenueLast7d,
  };
}
