/** What Apple's daily reports tell of subscriptions: recurring revenue, subscribers and what happened to them. */

import { rounded } from '#common/rounded.ts';
import { createLogger } from '#node/logger.ts';
import { gunzipped } from '#node/request.ts';
import { getUsdRates, type UsdRates } from '../exchange-rates.ts';
import { outcomeOfFailure } from './client/day-outcome.ts';
import { ASC_SUBSCRIPTION_EVENTS } from './metrics-views.ts';
import { type AscFxStats, ascAmountToUsd, newFxStats, reportLines } from './sales-reports.ts';

const log = createLogger('AscSubMetrics');

export const SUBSCRIPTION_AMOUNTS = ['mrr_usd', 'arpu_usd'] as const;
export const SUBSCRIPTION_COUNTS = ['paying_subscribers', ...ASC_SUBSCRIPTION_EVENTS] as const;

export type AscSubscriptionRow = { app_apple_id: string; metric_date: string } & Partial<
  Record<(typeof SUBSCRIPTION_COUNTS)[number], number>
> &
  /** Null without exchange rates: what is stored of the day stays. */
  Partial<Record<(typeof SUBSCRIPTION_AMOUNTS)[number], number | null>>;

type ReadReport = (date: string, type: 'SUBSCRIPTION' | 'SUBSCRIPTION_EVENT') => Promise<Buffer>;

type ReadDay = {
  read: ReadReport;
  /** The day's figures are stored already. */
  isKnown: (date: string) => boolean;
  /** Counts need no exchange rates: a day without them has no amounts. */
  onUnpriced: (date: string, error: unknown) => void;
};

/** Null on a day that Apple has told of before and withholds now. */
export async function readSubscriptionDay(
  date: string,
  { read, isKnown, onUnpriced }: ReadDay,
): Promise<AscSubscriptionRow[] | null> {
  const withoutRates = (error: unknown) => {
    onUnpriced(date, error);
    return null;
  };
  const nullWhenThereIsNone = (error: unknown) => {
    if (outcomeOfFailure(date, error).status !== 'empty') throw error;
    return null;
  };
  const [subscriptions, eventReport, rates] = await Promise.all([
    textOf(read(date, 'SUBSCRIPTION')).catch(nullWhenThereIsNone),
    textOf(read(date, 'SUBSCRIPTION_EVENT')).catch(nullWhenThereIsNone),
    getUsdRates(date).catch(withoutRates),
  ]);
  if (subscriptions === null && isKnown(date)) return null;
  const amounts = newFxStats();
  const revenue =
    subscriptions === null
      ? new Map()
      : parseSubscriptionForMrr(subscriptions, rates ?? { USD: 1 }, amounts);
  const isPriced = rates !== null;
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

const textOf = async (report: Promise<Buffer>) => gunzipped(await report).toString('utf8');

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
