/** Keeps the Apple Ads figures of the hosted service's owners. */

import { randomUUID } from 'node:crypto';
import { allRows } from '#common/all-rows.ts';
import { daysBetween } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { pMap } from '#common/p-map.ts';
import { supabase } from '#server/database/client.ts';
import { refuseOnOwnersMachine } from '#server/store-accounts.ts';
import { getAppleAdsCredentialsFull } from '../../apple-ads/access/credential-store.ts';
import { readCampaigns } from '../../apple-ads/campaigns.ts';
import { ensureListedCampaignRows, readHistory } from '../../apple-ads/history.ts';
import { reportCurrencyFor } from '../../apple-ads/profitability-result.ts';
import { chunkAdsSyncWindows, resolveWindow } from '../../apple-ads/report-windows.ts';
import { decideSync, isParked, listSyncHealthRows } from '../../sync-health/cloud-syncs.ts';
import { recordSyncFailure, recordSyncSuccess } from '../../sync-health/sync-health.ts';

/** One report holds as many, and the co-founder looks back no further. */
const DAYS = 89;
const DAYS_AT_A_TIME = 5;

/** Answers what went wrong, or null. */
export async function syncOneAppleAdsUser(email: string): Promise<string | null> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(email);
  await noteStatus(owner, { ads_sync_status: 'syncing' });
  try {
    const to = await syncFigures(owner);
    await noteStatus(owner, {
      ads_sync_status: 'success',
      ads_sync_error: null,
      ads_last_synced_at: new Date().toISOString(),
      ads_last_synced_date: to,
    });
    await recordSyncSuccess(owner, 'apple_ads', 'ads', { caughtUpThrough: to, isResynced: true });
    return null;
  } catch (error) {
    const message = errorMessage(error);
    await noteStatus(owner, { ads_sync_status: 'error', ads_sync_error: message });
    await recordSyncFailure(owner, 'apple_ads', 'ads', error);
    return message;
  }
}

/** Answers the newest day. */
async function syncFigures(owner: string): Promise<string> {
  const credentials = await getAppleAdsCredentialsFull(owner);
  if (!credentials) throw new Error('The Apple Ads key could not be read.');
  const window = resolveWindow({ days: DAYS });
  const campaigns = await readCampaigns(credentials);
  const history = await readHistory(credentials, campaigns, chunkAdsSyncWindows(window), {
    isBrief: true,
  });
  const currency = reportCurrencyFor(history.campaignRows, 'USD');
  ensureListedCampaignRows(campaigns, history.campaignRows, window.to, currency);

  const byDay = <Row extends { metric_date: string }>(rows: readonly Row[]) =>
    Map.groupBy(
      rows.map((row) => ({ id: randomUUID(), owner_email: owner, ...row })),
      (row) => row.metric_date,
    );
  const [ofCampaigns, ofKeywords, ofTerms] = [
    byDay(history.campaignRows),
    byDay(history.keywordRows),
    byDay(history.searchTermRows),
  ];
  await pMap(daysBetween(history.from, window.to), DAYS_AT_A_TIME, async (day) =>
    supabase.rpc('replace_apple_ads_day', {
      p_owner_email: owner,
      p_day: day,
      p_campaigns: ofCampaigns.get(day) ?? [],
      p_keywords: ofKeywords.get(day) ?? [],
      p_search_terms: ofTerms.get(day) ?? [],
    }),
  );
  return window.to;
}

type Status = {
  ads_sync_status: 'syncing' | 'success' | 'error';
  ads_sync_error?: string | null;
  ads_last_synced_at?: string;
  ads_last_synced_date?: string;
};

async function noteStatus(owner: string, status: Status): Promise<void> {
  await supabase
    .from('apple_ads_credentials')
    .update({ ...status, updated_at: new Date().toISOString() })
    .eq('owner_email', owner);
}

/** Owners whose figures are old, and who weren't refused or tried just now. */
export async function planAppleAdsSyncs(now = Date.now()): Promise<string[]> {
  const health = await listSyncHealthRows('apple_ads', 'ads');
  const owners = await allRows((from, to) =>
    supabase
      .from('apple_ads_credentials')
      .select('owner_email, ads_sync_status, ads_last_synced_at, updated_at')
      .not('private_key_secret_id', 'is', null)
      .order('owner_email')
      .range(from, to),
  );
  const isDue = (row: (typeof owners)[number]) => {
    const state = health.get(normalizeEmail(row.owner_email));
    const lastSyncedAt = state?.needs_full_resync ? null : row.ads_last_synced_at;
    // With a new key nothing has been tried yet.
    const lastAttemptAt = row.ads_sync_status && row.updated_at;
    return !isParked(state, now) && decideSync({ lastSyncedAt, lastAttemptAt }, now) === 'sync';
  };
  return owners.filter(isDue).map((row) => row.owner_email);
}
