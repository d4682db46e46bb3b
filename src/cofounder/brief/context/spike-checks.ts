/** What came together with an unusual day of downloads, so that nobody has to guess its cause. */

import { allRows } from '#common/all-rows.ts';
import type { TableRow } from '#common/database.ts';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { medianOf, moneyText, sumOf } from '#common/figures.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { optional } from '#server/optional.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { readStoreHistory } from '../../figures/store-history.ts';
import { type BriefedApp, section } from './owner-conversations.ts';

type DownloadDay = { date: string; downloads: number };
export type Spike = DownloadDay & { median: number };

const SERIES_DAYS = 30;
const RECENT_DAYS = 14;
const MAX_SPIKES = 2;
const MIN_DAYS = 7;

/** So many downloads, and so many times those of a usual day. */
const MIN_DOWNLOADS = 10;
const MIN_TIMES = 3;

/** Causes and effects lie at most so far apart. */
const NEAR_DAYS = 2;

/** By how much a country's share of a day exceeds its usual one. */
const COUNTRY_SHIFT = 0.15;

/** The app is one of the App Store. */
export function loadSpikeChecks(app: BriefedApp): Promise<string> {
  return optional('the spike check', '', checkSpikes(app));
}

async function checkSpikes(app: BriefedApp): Promise<string> {
  const listing = { ...app, platform: 'apple' as const, storeAppId: app.appId };
  const { downloads: known } = await readStoreHistory(listing, SERIES_DAYS);
  if (!known || known.to < isoDaysAgo(RECENT_DAYS)) return '';
  const spikes = findSpikeDays(
    known.series.flatMap(({ date, value }) => (value === null ? [] : { date, downloads: value })),
  );
  const texts = await Promise.all(
    spikes.map(async (spike) => {
      const { date, downloads, median } = spike;
      const found = await evidenceOf(app, date);
      return [
        `${date}: ${downloads} downloads vs a 30d median of ${median}`,
        ...(found.length > 0
          ? found
          : [
              '- No country shift, listing change, social post, paid push or chart appearance lines up',
            ]),
      ].join('\n');
    }),
  );
  return section(
    `🔎 Spike check (signals within ±${NEAR_DAYS} days of each spike)`,
    texts.length > 0 ? [texts.join('\n\n')] : [],
    'If one signal clearly lines up, name it as the likely cause ("likely"). If none does, say once that the cause is unknown; ask the owner only then, and only if the conversations section has not already answered it.',
  );
}

export const isSpike = (value: number, usual: number): boolean =>
  value >= Math.max(MIN_TIMES * Math.max(usual, 1), MIN_DOWNLOADS);

/** The days come oldest first, the largest spike first. */
export function findSpikeDays(series: readonly DownloadDay[]): Spike[] {
  const newest = series.at(-1);
  if (!newest || series.length < MIN_DAYS) return [];
  const median = medianOf(series.map(({ downloads }) => downloads));
  const before = addDays(newest.date, -RECENT_DAYS);
  return series
    .filter(({ date, downloads }) => date > before && isSpike(downloads, median))
    .sort((one, other) => other.downloads - one.downloads)
    .slice(0, MAX_SPIKES)
    .map((day) => ({ ...day, median }));
}

/** What can't be read is left out. */
async function evidenceOf(app: BriefedApp, day: string): Promise<string[]> {
  const near = { from: addDays(day, -NEAR_DAYS), to: addDays(day, NEAR_DAYS) };
  const lines = await Promise.all([
    optional('the countries of a spike', [], countryLines(app, day)),
    optional('the listing changes of a spike', [], listingLines(app, near)),
    optional('the social posts of a spike', [], socialLines(app, near)),
    optional('the ads of a spike', [], paidLines(app, day)),
    optional('the charts of a spike', [], chartLines(app, near)),
  ]);
  return lines.flat();
}

type Window = { from: string; to: string };

async function countryLines({ userId, appId }: BriefedApp, day: string): Promise<string[]> {
  const since = async (from: string) => {
    const window = { p_user_id: userId, p_app_apple_id: appId, p_from: from, p_to: day };
    return (await supabase.rpc('asc_country_summary', window)).data;
  };
  // Those with most downloads come first.
  const [ofDay, ofMonth] = await Promise.all([since(day), since(addDays(day, -SERIES_DAYS))]);
  const country = ofDay[0]?.country;
  const shareIn = (rows: typeof ofDay) =>
    (rows.find((row) => row.country === country)?.downloads ?? 0) /
    sumOf(rows.map(({ downloads }) => downloads ?? 0));
  const [share, usual] = [shareIn(ofDay), shareIn(ofMonth)];
  if (!country || !share) return [];
  const [name, now] = [country.toUpperCase(), `${Math.round(share * 100)}%`];
  // Sums of fractions miss their mark by a hair.
  return share - usual >= COUNTRY_SHIFT - 1e-9
    ? [`- Country: ${name} was ${now} of downloads that day (usually ${Math.round(usual * 100)}%)`]
    : [`- Country mix as usual (${name} ${now}) — not a new market`];
}

async function listingLines({ userId, appId }: BriefedApp, { from, to }: Window) {
  const events = await tryGetWebSupabase()
    ?.from('app_timeline_events')
    .select('occurred_at, summary')
    .eq('user_id', userId)
    .eq('app_id', Number(appId))
    .gte('occurred_at', `${from}T00:00:00Z`)
    .lte('occurred_at', `${to}T23:59:59Z`)
    .limit(20);
  const lines = (events?.data ?? [])
    // From or to nothing is a gap in what was read.
    .filter(({ summary }) => summary && !summary.includes('(empty)'))
    .map(({ occurred_at: at, summary }) => `- Own listing change ${at.slice(0, 10)}: ${summary}`);
  return [...new Set(lines)].slice(0, 4);
}

async function socialLines({ ownerEmail }: BriefedApp, { from, to }: Window): Promise<string[]> {
  const { data } = await supabase
    .from('social_media_platform_posts')
    .select('platform, platform_post_url, published_at, social_media_posts!inner(owner_email)')
    .eq('social_media_posts.owner_email', ownerEmail)
    .eq('status', 'published')
    .gte('published_at', `${from}T00:00:00Z`)
    .lte('published_at', `${to}T23:59:59Z`)
    .limit(10);
  return data.map(({ platform, platform_post_url: url, published_at: at }) => {
    const link = url ? ` (${url})` : '';
    return `- Owner's ${platform} post published ${at?.slice(0, 10)}${link}`;
  });
}

async function paidLines({ ownerEmail, appId }: BriefedApp, day: string): Promise<string[]> {
  const data = await allRows((from, to) =>
    supabase
      .from('apple_ads_campaign_daily_metrics')
      .select('metric_date, spend, installs, currency')
      .eq('owner_email', ownerEmail)
      .eq('app_adam_id', appId)
      .gte('metric_date', addDays(day, -SERIES_DAYS))
      .lte('metric_date', day)
      .order('metric_date')
      .order('campaign_id')
      .range(from, to),
  );
  const known = await knownDaysIn('apple_ads_campaign_daily_metrics', { owner_email: ownerEmail });
  // Ads that were not read yet may well be behind it.
  if (data.length === 0 || !known || known.to < day) return [];
  const days = Map.groupBy(data, ({ metric_date: date }) => date);
  const spendOf = (rows: typeof data) => sumOf(rows.map(({ spend }) => spend ?? 0));
  const median = medianOf([...days.values()].map(spendOf));
  const ofDay = days.get(day) ?? [];
  const spend = spendOf(ofDay);
  const installs = sumOf(ofDay.map((row) => row.installs ?? 0));
  const money = (amount: number) => moneyText(amount, data[0]?.currency ?? undefined);
  const verdict = spend > 2 * Math.max(median, 1) ? 'paid push lines up' : 'not a paid spike';
  return [
    `- Apple Search Ads that day: ${money(spend)} spend, ${installs} installs (median spend ${money(median)}) — ${verdict}`,
  ];
}

async function chartLines({ appId }: BriefedApp, { from, to }: Window): Promise<string[]> {
  const { data } = await supabase
    .from('chart_snapshots')
    .select('snapshot_date, chart_type, rank, country')
    .eq('app_id', appId)
    .gte('snapshot_date', from)
    .lte('snapshot_date', to)
    .order('rank')
    .limit(3);
  return data.map(
    ({ rank, chart_type: chart, country, snapshot_date: date }) =>
      `- Chart: #${rank} ${chart} (${country.toUpperCase()}) on ${date}`,
  );
}

// Server notifications

type Notification = Pick<TableRow<'asc_notification_events'>, 'notification_type' | 'subtype'>;

const NOTIFICATION_DAYS = 7;

/** By type, or by type and subtype. */
const NOTIFICATION_LABELS: readonly (readonly [label: string, ...kinds: string[]])[] = [
  ['new subscriptions', 'SUBSCRIBED/INITIAL_BUY'],
  ['resubscriptions', 'SUBSCRIBED/RESUBSCRIBE'],
  ['renewals', 'DID_RENEW'],
  ['auto-renew switched off', 'DID_CHANGE_RENEWAL_STATUS/AUTO_RENEW_DISABLED'],
  ['auto-renew switched on again', 'DID_CHANGE_RENEWAL_STATUS/AUTO_RENEW_ENABLED'],
  ['failed renewals (billing)', 'DID_FAIL_TO_RENEW'],
  ['expirations', 'EXPIRED'],
  ['refunds', 'REFUND'],
  ['one-time purchases', 'ONE_TIME_CHARGE'],
];

export function loadServerNotifications(app: BriefedApp): Promise<string> {
  return optional('the server notifications', '', readNotifications(app));
}

async function readNotifications({ ownerEmail, appId }: BriefedApp): Promise<string> {
  const since = timeDaysAgo(NOTIFICATION_DAYS);
  const events = await allRows((from, to) =>
    supabase
      .from('asc_notification_events')
      .select('notification_type, subtype')
      .eq('owner_email', ownerEmail)
      .eq('apple_app_id', appId)
      .gte('received_at', since)
      .order('received_at')
      .order('id')
      .range(from, to),
  );
  return formatServerNotifications(events);
}

export function formatServerNotifications(rows: readonly Notification[]): string {
  const items = NOTIFICATION_LABELS.flatMap(([label, ...kinds]) => {
    const count = rows.filter(({ notification_type: type, subtype }) =>
      kinds.some((kind) => kind === type || kind === `${type}/${subtype}`),
    ).length;
    return count > 0 ? `${count} ${label}` : [];
  });
  return section(
    `📨 App Store server notifications (last ${NOTIFICATION_DAYS}d, real time)`,
    items.length > 0 ? [`- ${items.join(', ')}`] : [],
    "Apple sends these as they happen, days before the subscription reports. Use them for this week's churn and billing picture; the reports stay authoritative for MRR.",
  );
}
