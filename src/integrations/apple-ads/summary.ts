/** What an app's Apple Ads cost and brought lately, as a block of the agent's context and for its sums. */

import { allRows } from '#common/all-rows.ts';
import { type DayWindow, daysBetween } from '#common/days.ts';
import { grouped, moneyText, sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { daysBefore, newestDays, overlapOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { inDollars } from '#integrations/exchange-rates.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';

export type AppleAdsSummary = DayWindow & {
  windowDays: number;
  /** Of all amounts: US dollars, or the ad account's own where nobody knows a rate. */
  currency: string;
  totalSpend: number;
  totalInstalls: number;
  avgCpi: number | null;
  spend7d: number;
  /** Of the seven days before. */
  spendPrior7d: number;
  installs7d: number;
  /** The eight that cost most. */
  campaigns: {
    campaignId: string;
    name: string;
    status: string | null;
    spend: number;
    installs: number;
    taps: number;
    impressions: number;
    cpi: number | null;
    /** Installs per tap, in per cent. */
    cvrPct: number | null;
  }[];
  /** They cost money and brought no install. */
  wastefulTerms: {
    campaignName: string | null;
    searchTerm: string;
    country: string;
    spend: number;
    taps: number;
  }[];
};

const SHOWN_CAMPAIGNS = 8;
const SHOWN_TERMS = 5;

const MONTH = 30;

/** `appleAppId` is the App Store's; `to` is the last day that counts. Null without any figures. */
export async function collectAppleAdsSummary(
  ownerEmail: string,
  appleAppId: string,
  to?: string,
): Promise<AppleAdsSummary | null> {
  const stored = await knownDaysIn('apple_ads_campaign_daily_metrics', { owner_email: ownerEmail });
  const known = stored && (to ? overlapOf(stored, { from: stored.from, to }) : stored);
  if (!known) return null;
  const month = overlapOf(known, newestDays(known, MONTH)) ?? known;
  const sumsBetween = async ({ from, to }: DayWindow) => {
    const { data } = await supabase.rpc('apple_ads_campaign_sums', {
      p_owner_email: ownerEmail,
      p_from: from,
      p_to: to,
      p_app_id: appleAppId,
    });
    return data.map((row) => ({
      ...row,
      spend: Number(row.spend ?? 0),
      installs: Number(row.installs ?? 0),
    }));
  };
  const week = newestDays(known, 7);
  const [campaigns, lastWeek, weekBefore] = await Promise.all([
    sumsBetween(month),
    sumsBetween(week),
    sumsBetween(daysBefore(week)),
  ]);
  if (campaigns.length === 0) return null;
  const { data: terms } = await supabase.rpc('apple_ads_wasteful_terms', {
    p_owner_email: ownerEmail,
    p_campaign_ids: campaigns.flatMap(({ campaign_id }) => campaign_id ?? []),
    p_from: month.from,
    p_limit: SHOWN_TERMS,
  });

  const told = campaigns[0]?.currency ?? 'USD';
  const ids = campaigns.flatMap(({ campaign_id }) => campaign_id ?? []);
  const spent = told === 'USD' ? [] : await readDailySpend(ownerEmail, ids, month);
  const dollarsOf = ({ from, to }: DayWindow) =>
    inDollars(told, new Map(spent.filter(([day]) => day >= from && day <= to)));
  const [{ currency, amountOf }, ofWeek, ofWeekBefore] = await Promise.all([
    dollarsOf(month),
    dollarsOf(week),
    dollarsOf(daysBefore(week)),
  ]);
  const sum = (rows: typeof campaigns, member: 'spend' | 'installs') =>
    rows.reduce((total, row) => total + row[member], 0);
  const totalSpend = amountOf(sum(campaigns, 'spend'));
  const totalInstalls = sum(campaigns, 'installs');
  return {
    ...month,
    windowDays: daysBetween(month.from, month.to).length,
    currency,
    totalSpend,
    totalInstalls,
    avgCpi: roundedRatio(totalSpend, totalInstalls),
    spend7d: ofWeek.amountOf(sum(lastWeek, 'spend')),
    spendPrior7d: ofWeekBefore.amountOf(sum(weekBefore, 'spend')),
    installs7d: sum(lastWeek, 'installs'),
    campaigns: campaigns.slice(0, SHOWN_CAMPAIGNS).map((row) => {
      const [spend, taps] = [amountOf(row.spend), Number(row.taps ?? 0)];
      return {
        campaignId: row.campaign_id ?? '',
        name: row.campaign_name || (row.campaign_id ?? ''),
        status: row.status,
        spend,
        installs: row.installs,
        taps,
        impressions: Number(row.impressions ?? 0),
        cpi: roundedRatio(spend, row.installs),
        cvrPct: roundedRatio(row.installs * 100, taps),
      };
    }),
    wastefulTerms: terms.map((term) => ({
      campaignName: term.campaign_name,
      searchTerm: term.search_term || '(unknown)',
      country: term.country_or_region ?? '',
      spend: amountOf(Number(term.spend ?? 0)),
      taps: Number(term.taps ?? 0),
    })),
  };
}

/** By day, all campaigns together. */
async function readDailySpend(
  ownerEmail: string,
  campaignIds: string[],
  { from, to }: DayWindow,
): Promise<[day: string, spend: number][]> {
  const rows = await allRows((first, last) =>
    supabase
      .from('apple_ads_campaign_daily_metrics')
      .select('metric_date, spend')
      .eq('owner_email', ownerEmail)
      .in('campaign_id', campaignIds)
      .gte('metric_date', from)
      .lte('metric_date', to)
      .order('metric_date')
      .order('campaign_id')
      .range(first, last),
  );
  return [...Map.groupBy(rows, (row) => row.metric_date)].map(([day, own]) => [
    day,
    sumOf(own.map(({ spend }) => Number(spend ?? 0))),
  ]);
}

const roundedRatio = (value: number, count: number): number | null => {
  const ratio = per(value, count);
  return ratio === null ? null : rounded(ratio, 2);
};

export function formatAppleAdsSummary(summary: AppleAdsSummary | null): string | null {
  if (!summary) return null;
  const { from, to, windowDays, currency, spend7d, spendPrior7d, campaigns, wastefulTerms } =
    summary;
  const money = (amount: number | null) => (amount === null ? 'n/a' : moneyText(amount, currency));
  const change = Math.round((per(spend7d - spendPrior7d, spendPrior7d) ?? 0) * 100);
  const pacing =
    spendPrior7d > 0
      ? ` | 7d spend ${money(spend7d)} vs prior 7d ${money(spendPrior7d)} (${change >= 0 ? '+' : ''}${change}%)`
      : '';
  return [
    `## Apple Search Ads (paid acquisition, ${windowDays}d: ${from} to ${to})`,
    `Totals (${windowDays}d): spend ${money(summary.totalSpend)} | installs ${grouped(summary.totalInstalls)} | avg CPI ${money(summary.avgCpi)}${pacing}`,
    ...(campaigns.length > 0 ? ['Campaigns (by spend):'] : []),
    // Actions take a campaign's id.
    ...campaigns.map(
      ({ name, campaignId, status, spend, installs, cpi, cvrPct }) =>
        `- ${name} (campaignId ${campaignId}) [${status ?? '?'}]: ${money(spend)} → ${grouped(installs)} installs (CPI ${money(cpi)}, CVR ${cvrPct === null ? 'n/a' : `${cvrPct}%`})`,
    ),
    ...(wastefulTerms.length > 0
      ? ['Wasteful search terms (spend, 0 installs — negative-keyword candidates):']
      : []),
    ...wastefulTerms.map(
      ({ searchTerm, country, spend, taps, campaignName }) =>
        `- "${searchTerm}"${country && ` [${country}]`} ${money(spend)} (${taps} taps)${campaignName ? ` · ${campaignName}` : ''}`,
    ),
  ].join('\n');
}
