/** Copies what the owner's Meta ads cost and brought into the local store, for all chosen accounts. */

import { type AdsIntelligencePayload, mergeAccountPayloads } from '#common/ads-payloads.ts';
import { metaAdsRoutes } from '#common/api/ad-networks.ts';
import { counted } from '#common/counted.ts';
import {
  META_LEVELS,
  type MetaAccount,
  type MetaLevel,
  metaCoverage,
  readMetaAccounts,
  readMetaLevel,
} from '#common/meta-ads-reading.ts';
import { isPassingFailure } from '#common/service-error.ts';
import { SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import type { SyncResult } from '#main/datasets/syncs.ts';
import { createLogger } from '#node/logger.ts';
import { askConnectApi, SYNC_DAYS } from './connect-api.ts';
import { writeSnapshot } from './snapshots.ts';

const log = createLogger('meta-ads-sync');

const LEVEL_NAMES: Readonly<Record<MetaLevel, string>> = {
  campaign: 'Campaigns',
  adset: 'Ad sets',
  ad: 'Ads',
};

const ask = askConnectApi('Meta Ads');

export async function syncMetaAds(): Promise<SyncResult> {
  const { accounts: chosen, known } = await readMetaAccounts(ask);
  const accounts = await accountsWithCampaigns(chosen);
  const advance = countProgress('Meta Ads', META_LEVELS.length * accounts.length, 'list');
  const errors = new SyncErrors();
  let rows = 0;
  for (const level of META_LEVELS) {
    const payloads: AdsIntelligencePayload[] = [];
    let isWhole = true;
    for (const account of accounts) {
      const what = `${LEVEL_NAMES[level]} of ${account.name ?? account.id}`;
      try {
        const { payload, listError } = await readMetaLevel(ask, level, SYNC_DAYS, account);
        if (listError) errors.add(`Budgets and states: ${what}`, listError);
        payloads.push(payload);
      } catch (error) {
        errors.add(what, error);
        // One that refuses for good, such as a closed account, would keep the others' figures for ever.
        if (isPassingFailure(error)) isWhole = false;
      }
      advance();
    }
    // Some of the accounts would pass for all of them: the last whole payload stays.
    log.info('level read', { level, accounts: accounts.length, isWhole });
    if (!isWhole || payloads.length === 0) continue;
    const payload = mergeAccountPayloads(payloads);
    const warnings = [...metaCoverage(accounts, known), ...payload.warnings];
    writeSnapshot('meta_ads_level_snapshots', SYNC_DAYS, { ...payload, warnings });
    rows += payload.rows.length;
  }
  const [cause] = errors.failed.values();
  if (rows === 0 && cause) throw cause;
  return {
    rows,
    failures: errors.failures((items) => items.join(', ')),
    message: `Meta Ads synced (${SYNC_DAYS}d window, ${counted(rows, 'row')} · ${counted(accounts.length, 'account')}).`,
  };
}

/** One alone may be an empty one that Meta lists first: another with campaigns then takes its place. */
async function accountsWithCampaigns(accounts: MetaAccount[]): Promise<MetaAccount[]> {
  const [only, ...others] = accounts;
  if (!only || others.length > 0 || (await hasCampaigns(only.id))) return accounts;
  const listed = await ask(metaAdsRoutes.listAdAccounts, {}).catch(unread);
  for (const account of listed?.data ?? []) {
    const { id } = account;
    // One that the token may no longer read says nothing of the others.
    if (id === only.id || !(await hasCampaigns(id).catch(unread))) continue;
    log.info('another ad account has the campaigns', { empty: only.id, id });
    const selection = { adAccountIds: [id], preferredDefaultId: id };
    await ask(metaAdsRoutes.selectAdAccounts, selection).catch(unread);
    return [account];
  }
  return accounts;
}

const unread = (error: unknown) => log.warn('no other ad account could be looked at', { error });

async function hasCampaigns(adAccountId: string): Promise<boolean> {
  return (await ask(metaAdsRoutes.listCampaigns, { limit: 1, adAccountId })).data.length > 0;
}
