/** How often an app crashes and hangs on Android, which decides how many people Google Play shows it to. */

import { capitalized } from '#common/capitalized.ts';
import type { TableRow } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { meanOf, percentChange } from '#common/figures.ts';
import { newestDays } from '#common/periods.ts';
import { getOtherPlatformSiblingListing } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';

/** Rates in per cent. */
type VitalsMetric = {
  label: string;
  latestPct: number;
  avg7dPct: number;
  /** Of the seven days before; null unless all of them are known. */
  prior7dPct: number | null;
  /** Google judges what users notice, not the raw rate. */
  thresholdPct: number | null;
};

type PlayVitalsSummary = {
  packageName: string;
  /** The product's Android build, while the brief is about the App Store's. */
  isSibling: boolean;
  latestDate: string;
  crash: VitalsMetric | null;
  anr: VitalsMetric | null;
};

type VitalsDay = Pick<
  TableRow<'google_play_vitals_daily'>,
  | 'metric_date'
  | 'crash_rate'
  | 'user_perceived_crash_rate'
  | 'anr_rate'
  | 'user_perceived_anr_rate'
>;

/** Share of a day's users, in per cent, from which on Google Play hides an app. */
const CRASH_THRESHOLD_PCT = 1.09;
const ANR_THRESHOLD_PCT = 0.47;

/** Older ones say nothing of the app as it is now. */
const MAX_AGE_DAYS = 30;
const WEEK = 7;

/** Null for a product that isn't on Google Play, and for one without vitals. */
export async function collectPlayVitalsSummary(app: {
  platform: 'apple' | 'google';
  storeAppId: string;
  ownerEmail: string;
  appId: string;
}): Promise<PlayVitalsSummary | null> {
  const { platform, storeAppId, ownerEmail, appId } = app;
  const isSibling = platform === 'apple';
  const sibling = isSibling && (await getOtherPlatformSiblingListing(ownerEmail, appId, 'apple'));
  const packageName = sibling ? sibling.storeAppId : isSibling ? null : storeAppId;
  if (!packageName) return null;
  const of = { owner_email: ownerEmail, package_name: packageName };
  const known = await knownDaysIn('google_play_vitals_daily', of);
  if (!known || known.to < isoDaysAgo(MAX_AGE_DAYS)) return null;
  const { data } = await supabase
    .from('google_play_vitals_daily')
    .select('metric_date, crash_rate, user_perceived_crash_rate, anr_rate, user_perceived_anr_rate')
    .match(of)
    .gte('metric_date', newestDays(known, 2 * WEEK).from)
    .order('metric_date');
  return summarizePlayVitals(packageName, data, isSibling);
}

/** The days come oldest first. */
export function summarizePlayVitals(
  packageName: string,
  days: readonly VitalsDay[],
  isSibling = false,
): PlayVitalsSummary | null {
  const crash = summarizeMetric(days, 'crash_rate', 'crash rate', CRASH_THRESHOLD_PCT);
  const anr = summarizeMetric(days, 'anr_rate', 'ANR rate', ANR_THRESHOLD_PCT);
  const latest = days.at(-1);
  if (!latest || (!crash && !anr)) return null;
  return { packageName, isSibling, latestDate: latest.metric_date, crash, anr };
}

function summarizeMetric(
  days: readonly VitalsDay[],
  column: 'crash_rate' | 'anr_rate',
  name: string,
  threshold: number,
): VitalsMetric | null {
  const ratesOf = (of: `user_perceived_${typeof column}` | typeof column) =>
    days.flatMap((day) => day[of] ?? []).map((rate) => rate * 100);
  const perceived = ratesOf(`user_perceived_${column}`);
  const isPerceived = perceived.length > 0;
  const rates = isPerceived ? perceived : ratesOf(column);
  const [latest, average] = [rates.at(-1), meanOf(rates.slice(-WEEK))];
  if (latest === undefined || average === null) return null;
  const before = rates.slice(-2 * WEEK, -WEEK);
  return {
    label: isPerceived ? `user-perceived ${name}` : name,
    latestPct: latest,
    avg7dPct: average,
    prior7dPct: before.length === WEEK ? meanOf(before) : null,
    thresholdPct: isPerceived ? threshold : null,
  };
}

/** The prompt's block. */
export function formatPlayVitals(summary: PlayVitalsSummary): string {
  const { packageName, isSibling, latestDate, crash, anr } = summary;
  const whose = isSibling ? 'the Android sibling' : 'this app';
  return [
    `## Google Play vitals — ${whose} (${packageName}, through ${latestDate}; AUTHORITATIVE)`,
    ...[crash, anr].flatMap((metric) => (metric ? formatMetric(metric) : [])),
  ].join('\n');
}

const percent = (value: number) => `${value.toFixed(2)}%`;

function formatMetric(metric: VitalsMetric): string {
  const { label, latestPct, avg7dPct, prior7dPct, thresholdPct } = metric;
  const change = prior7dPct ? percentChange(prior7dPct, avg7dPct) : null;
  const parts = [
    `latest ${percent(latestPct)}`,
    `7d avg ${percent(avg7dPct)}` +
      (prior7dPct === null ? '' : ` vs prior 7d ${percent(prior7dPct)}`) +
      (change === null ? '' : ` (${change >= 0 ? '+' : ''}${change}%)`),
  ];
  if (thresholdPct !== null) {
    const limit = `Google's ${percent(thresholdPct)} bad-behavior threshold`;
    parts.push(
      avg7dPct > thresholdPct ? `ABOVE ${limit} — Play may limit visibility` : `below ${limit}`,
    );
  }
  return `- ${capitalized(label)}: ${parts.join(' | ')}`;
}
