/** Carries out what the owner picked in a review of an app's store texts. */

import type { ActionOf } from '#common/action-schemas.ts';
import type { ActionStatus } from '#common/action-types.ts';
import type { AppliedChange, AsoSelection, LiveListing } from '#common/api/aso-review.ts';
import { cutText } from '#common/short-text.ts';
import { composeKeywordField, diffKeywordFields } from '#integrations/keywords/keyword-field.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { getProductGroupSiblingAppIds } from '#server/app-lookup.ts';
import { reviewAction } from '../actions/action-review.ts';
import { loadPublishedLocales, localeIn, resolveUserApp } from '../actions/live-listings.ts';
import { queueChatProposal } from '../chat/ask-tools-proposals.ts';
import { loadPendingChanges, mayWriteListing } from './review.ts';

const MAX_RATIONALE_CHARS = 400;

/** A refusal in words for the owner. */
export class AsoReviewError extends Error {
  override readonly name = 'AsoReviewError';
  readonly code = 'ASO_REVIEW_APPLY_FAILED';
  readonly status: number;

  constructor(message: string, status = 400) {
    super(message);
    this.status = status;
  }
}

export async function applyAsoReview(
  ownerEmail: string,
  { appId, locale = '', add = [], remove = [], fieldActionIds = [] }: AsoSelection,
): Promise<{ results: AppliedChange[]; skipped: string[] }> {
  const results: AppliedChange[] = [];
  let skipped: string[] = [];
  if (add.length + remove.length > 0) {
    const live = await liveListing(ownerEmail, appId, locale);
    const field = (await loadOwnPicks(ownerEmail, appId, live.locale)) ?? live.keywordField;
    const composed = composeKeywordField(field, add, remove);
    if (!composed.value) throw new AsoReviewError('Keep at least one keyword in the field.');
    skipped = composed.skipped;
    if (composed.value !== (field ?? '')) {
      results.push(await applyKeywordField(ownerEmail, appId, live, composed.value));
    }
  }
  const appIds = await getProductGroupSiblingAppIds(ownerEmail, appId);
  for (const actionId of fieldActionIds) {
    results.push({ kind: 'field', ...(await approve(ownerEmail, appIds, actionId)) });
  }
  return { results, skipped };
}

const OWN_PICKS = "Owner's picks in the ASO review";

/** A new selection takes the place of one that still waits for approval, and so goes on from there. */
async function loadOwnPicks(
  ownerEmail: string,
  appId: string,
  locale: string,
): Promise<string | null> {
  const pending = await loadPendingChanges(ownerEmail, appId, 'apple');
  const picks = pending.find(
    ({ change }) =>
      change.type === 'asc_metadata_update' &&
      change.field === 'keywords' &&
      change.locale === locale &&
      change.rationale?.startsWith(OWN_PICKS),
  );
  return picks?.change.proposedValue ?? null;
}

async function liveListing(
  ownerEmail: string,
  appId: string,
  locale: string,
): Promise<LiveListing> {
  const { platform } = await resolveAppListing(ownerEmail, appId);
  if (platform === 'google') {
    throw new AsoReviewError('Google Play listings have no keyword field.');
  }
  const app = await resolveUserApp(ownerEmail, appId);
  if (!app) throw new AsoReviewError('App not found in My Apps.', 404);
  const live = localeIn(await loadPublishedLocales(ownerEmail, app), locale);
  if (live) return live;
  throw new AsoReviewError(`No live listing for ${locale} — pull localizations first.`, 404);
}

async function applyKeywordField(
  ownerEmail: string,
  appId: string,
  { locale, keywordField }: LiveListing,
  proposedValue: string,
): Promise<AppliedChange> {
  const picked = diffKeywordFields(keywordField, proposedValue);
  const summary = [
    picked.add.map((term) => `+${term}`).join(', '),
    picked.remove.map((term) => `−${term}`).join(', '),
  ];
  const action: ActionOf<'asc_metadata_update'> = {
    type: 'asc_metadata_update',
    field: 'keywords',
    locale,
    currentValue: keywordField,
    proposedValue,
    rationale: cutText(
      `${OWN_PICKS} (${locale}): ${summary.filter(Boolean).join('; ')}`,
      MAX_RATIONALE_CHARS,
    ),
  };
  // This also puts earlier proposals for the field out of the queue.
  const queued = await queueChatProposal({ ownerEmail, appId, action });
  const change = { kind: 'keywords', locale } as const;
  if (!queued.ok) return { ...change, actionId: '', status: 'failed', error: queued.error };
  const { actionId } = queued;
  if (!(await mayWriteListing(ownerEmail, 'apple'))) {
    return { ...change, actionId, status: 'queued' };
  }
  return { ...change, ...(await approve(ownerEmail, [appId], actionId)) };
}

async function approve(
  ownerEmail: string,
  appIds: readonly string[],
  actionId: string,
): Promise<Omit<AppliedChange, 'kind'>> {
  const decision = await reviewAction({ ownerEmail, actionId, appIds, decision: 'approved' });
  if (!decision.ok) return { actionId, status: 'failed', error: decision.error };
  const { status, detail, error } = decision.result;
  return {
    actionId,
    status: toApplyStatus(status, error),
    ...(detail && { detail }),
    ...(error && { error }),
  };
}

function toApplyStatus(status: ActionStatus, error: string | undefined): AppliedChange['status'] {
  if (error) return 'failed';
  if (status === 'proposed') return 'queued';
  return status === 'applied' || status === 'approved' ? status : 'failed';
}
