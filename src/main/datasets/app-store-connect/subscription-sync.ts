/** Recurring revenue, subscribers and what happened to them, per App Store app and day. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { pMap } from '#common/p-map.ts';
import { rounded } from '#common/rounded.ts';
import { outcomeOfFailure } from '#integrations/app-store-connect/client/day-outcome.ts';
import { downloadDailyReport } from '#integrations/app-store-connect/client/reports.ts';
import type { ASC_SUBSCRIPTION_EVENTS } from '#integrations/app-store-connect/metrics-views.ts';
import {
  type AscFxStats,
  ascAmountToUsd,
  newFxStats,
  reportLines,
} from '#integrations/app-store-connect/sales-reports.ts';
import { getBroadLatestRates, getUsdRates, type UsdRates } from '#integrations/exchange-rates.ts';
import { SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { syncDays } from '#main/datasets/sync-days.ts';
import { createLogger } from '#node/logger.ts';
import { gunzipped } from '#node/request.ts';
import { DATE_CONCURRENCY, requireAscCreds, requireVendorNumber } from '../sync-engine.ts';
import { inAppleWords } from './failure-words.ts';
import {
  type AscSubscriptionRow,
  noteMissingAscDays,
  readAscSubscriptionMetrics,
  replaceAscSubscriptionMetricsForDates,
} from './rows.ts';

const log = createLogger('AscSubMetrics');

type AscSubscriptionSummary = {
  ok: boolean;
  days: number;
  from: string;
  to: string;
  rows: number;
  apps: number;
  errorsSample: string[];
  failures: SyncFailure[];
};

export async function syncAscSubscriptionMetrics({
  days: asked,
  download = downloadDailyReport,
}: {
  days?: number;
  download?: typeof downloadDailyReport;
} = {}): Promise<AscSubscriptionSummary> {
  const credentials = await requireAscCreds();
  const vendorNumber = await requireVendorNumber();
  const { dates, ...window } = syncDays(asked, 90);
  const errors = new SyncErrors();
  const unpriced = new SyncErrors();
  const dayRead = countProgress('Recurring revenue', dates.length, 'day');
  const textOf: ReadReport = async (date, type) =>
    gunzipped(await download(credentials, vendorNumber, date, type)).toString('utf8');
  const days = await pMap(dates, DATE_CONCURRENCY, async (date) => {
    try {
      return { date, rows: await fetchSubscriptionMetricsForDate(textOf, date, unpriced) };
    } catch (error) {
      const outcome = outcomeOfFailure(date, error);
      if (outcome.status === 'error') errors.add(date, error);
      return { date, rows: null };
    } finally {
      dayRead();
    }
  });
  const rows = days.flatMap((day) => day.rows ?? []);
  const fetched = days.flatMap((day) => (day.rows ? [day.date] : []));
  replaceAscSubscriptionMetricsForDates(fetched, rows);
  const missing = [...errors.failed.keys()].map((day) => ({ appId: '', day }));
  noteMissingAscDays('asc_subscription_metrics_daily', window.from, missing);
  return {
    ok: errors.failed.size === 0,
    ...window,
    rows: rows.length,
    apps: new Set(rows.map((row) => row.app_apple_id)).size,
    errorsSample: errors.sample,
    failures: [
      ...errors.failures((days) => `Subscriptions of ${counted(days.length, 'day')}`, inAppleWords),
      ...unpriced.failures(
        (days) => `Recurring revenue of ${counted(days.length, 'day')}`,
        inAppleWords,
      ),
    ],
  };
}

type ReadReport = (date: string, type: 'SUBSCRIPTION' | 'SUBSCRIPTION_EVENT') => Promise<string>;

/**
 * Null on a day that Apple has told of before and withholds now. Counts need no exchange rates: a day
 * without them goes to `unpriced`, and has no amounts.
 */
async function fetchSubscriptionMetricsForDate(
  read: ReadReport,
  date: string,
  unpriced: SyncErrors,
): Promise<AscSubscriptionRow[] | null> {
  const withoutRates = (error: unknown) => {
    unpriced.add(date, error);
    return null;
  };
  const nullWhenThereIsNone = (error: unknown) => {
    if (outcomeOfFailure(date, error).status !== 'empty') throw error;
    return null;
  };
  const [subscriptions, eventReport, rates] = await Promise.all([
    read(date, 'SUBSCRIPTION').catch(nullWhenThereIsNone),
    read(date, 'SUBSCRIPTION_EVENT').catch(nullWhenThereIsNone),
    getUsdRates(date).catch(withoutRates),
  ]);
  if (subscriptions === null && readAscSubscriptionMetrics(date, date).length > 0) return null;
  const amounts = newFxStats();
  const revenue =
    subscriptions === null
      ? new Map()
      : parseSubscriptionForMrr(subscriptions, rates ?? { USD: 1 }, amounts);
  // Amounts may be left out because the service that knows most currencies is away.
  const isWhole = amounts.skipped === 0 || (await getBroadLatestRates().catch(withoutRates));
  const isPriced = rates !== null && isWhole;
  const events = eventReport === null ? new Map() : parseSubscriptionEvents(eventReport);
  return [...new Set([...revenue.keys(), ...events.keys()])].map((appId) => {
    const { mrr, paying } = revenue.get(appId) ?? { mrr: 0, paying: 0 };
    return {
      ...events.get(appId),
      app_apple_id: appId,
      metric_date: date,
      mrr_usd: isPriced ? rounded(mrr, 2) : null,
      arpu_usd: isPriced ? rounded(paying > 0 ? mrr / paying : 0, 4) : null,
      paying_subscribers: paying,
    };
  });
}

/** A week is a fraction of a month, a year is twelve of them. */
const MONTHLY_FACTORS: Readonly<Record<string, number>> = {
  '1 week': 4.345,
  '7 days': 4.345,
  '2 months': 1 / 2,
  '60 days': 1 / 2,
  '3 months': 1 / 3,
  '90 days': 1 / 3,
  '6 months': 1 / 6,
  '180 days': 1 / 6,
  '1 year': 1 / 12,
  '365 days': 1 / 12,
};

export function parseSubscriptionForMrr(
  report: string,
  rates: UsdRates,
  amounts: AscFxStats,
): Map<string, { mrr: number; paying: number }> {
  const apps = new Map<string, { mrr: number; paying: number }>();
  const required = [
    'App Apple ID',
    'Standard Subscription Duration',
    'Customer Price',
    'Customer Currency',
    'Developer Proceeds',
    'Proceeds Currency',
    'Active Standard Price Subscriptions',
  ];
  for (const line of reportLines(report, required)) {
    const appId = line.text('App Apple ID');
    const active = Math.trunc(line.number('Active Standard Price Subscriptions'));
    if (!appId || active === 0 || line.number('Customer Price') === 0) continue;
    const proceeds = line.number('Developer Proceeds');
    const usd = ascAmountToUsd(proceeds, line.text('Proceeds Currency'), rates, amounts);
    const duration = line.text('Standard Subscription Duration').toLowerCase();
    const app = apps.getOrInsertComputed(appId, () => ({ mrr: 0, paying: 0 }));
    app.mrr += active * usd * (MONTHLY_FACTORS[duration] ?? 1);
    app.paying += active;
  }
  return apps;
}

type EventCounter = (typeof ASC_SUBSCRIPTION_EVENTS)[number];

export function parseSubscriptionEvents(
  report: string,
): Map<string, Partial<Record<EventCounter, number>>> {
  const apps = new Map<string, Partial<Record<EventCounter, number>>>();
  const unknown = new Set<string>();
  for (const line of reportLines(report, ['App Apple ID', 'Event', 'Quantity'])) {
    const appId = line.text('App Apple ID');
    const quantity = Math.trunc(line.number('Quantity'));
    if (!appId || quantity === 0) continue;
    const offer =
      line.text('Subscription Offer Type') ||
      line.text('Introductory Price Type') ||
      line.text('Introductory Offer Type');
    const counter = classifySubscriptionEvent(line.text('Event'), offer);
    if (counter === 'unknown') unknown.add(line.text('Event').toLowerCase());
    if (counter === 'unknown' || counter === null) continue;
    const counts = apps.getOrInsertComputed(appId, () => ({}));
    counts[counter] = (counts[counter] ?? 0) + quantity;
  }
  if (unknown.size > 0) {
    const names = [...unknown].slice(0, 5).join(', ');
    log.warn(`Ignored ${unknown.size} unknown event type(s): ${names}`);
  }
  return apps;
}

/** The first pattern that matches decides. Null marks events that change no count. */
const EVENT_RULES: readonly [RegExp, EventCounter | null][] = [
  [/^(subscribed?|opt[- ]in)$/, 'new_subscriptions'],
  [/^(start introductory offer|start offer code|start trial|free trial)$/, 'trial_starts'],
  [/^start (promotional|win-back) offer$/, 'reactivated_subscriptions'],
  [/^paid subscription from (introductory offer|offer code|opt-in)/, 'trial_conversions'],
  [/^(cross|down|up)grade from (introductory offer|opt-in)$/, 'trial_conversions'],
  [/^(free trial|introductory offer) conversion$/, 'trial_conversions'],
  [/^paid subscription from (promotional|win-back) offer/, null],
  [/^cancel|cancellation$/, 'canceled_subscriptions'],
  [/^refund/, 'refunded_subscriptions'],
  [/^reactivate/, 'reactivated_subscriptions'],
  [/^(subscription expired|expired?)$/, 'expired_subscriptions'],
  [/^billing retry/, 'billing_retries'],
  [/^renew$|renewal|from billing retry|grace period/, null],
  [/^(introductory offer|promotional offer|offer code|win-back offer|opt-in) from/, null],
  [/^(cross|down|up)grade$/, null],
  [
    /^(cross|down|up)grade from (paid subscription|promotional offer|offer code|win-back offer)/,
    null,
  ],
];

export function classifySubscriptionEvent(
  event: string,
  offerType: string,
): EventCounter | null | 'unknown' {
  const name = event.trim().toLowerCase().replace(/\s+/g, ' ');
  const rule = EVENT_RULES.find(([pattern]) => pattern.test(name));
  if (!rule) return 'unknown';
  // An introductory offer that is paid for starts no trial.
  const isPaidOffer = /up ?front|as you go/i.test(offerType) && !/free/i.test(offerType);
  return rule[1] === 'trial_starts' && isPaidOffer ? 'new_subscriptions' : rule[1];
}
