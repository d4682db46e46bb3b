import { expect, test } from 'vitest';
import { spanInWords } from '#common/day-span.ts';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { getFinance, upsertFinance } from '../../ledger/finance.ts';
import type { CostsAndCash } from '../../ledger/runway.ts';
import {
  computeEconomics,
  evaluateMoneySignals,
  formatEconomicsForContext,
  type MoneyFigures,
  moneyWarnings,
} from './unit-economics.ts';

const { client } = await testDatabase();
const ownerEmail = 'ida@example.com';
const appId = '1';

const to = isoDaysAgo(1);
const month = { from: isoDaysAgo(30), to };
const figures: MoneyFigures = {
  month,
  appleAds: { currency: 'USD', totalSpend: 300, totalInstalls: 150, to },
  adNetworks: [
    { network: 'meta_ads', currency: 'USD', spend30d: 100, installs30d: 50, exclusion: null },
    { network: 'meta_ads', currency: 'EUR', spend30d: 900, installs30d: 9, exclusion: null },
    { network: 'tiktok_ads', currency: 'USD', spend30d: 900, installs30d: 9, exclusion: 'x' },
  ],
  metaSpend30d: null,
  unreadNetworks: [],
  // A tenth leaves within 30 days.
  subscriptions: { arpuUsd: 3, avgChurnPct30d: 1 - 0.9 ** (1 / 30) },
  revenueCat: { revenue30d: 1200, proceeds30d: 1000 },
  superwall: null,
  stores: [{ platform: 'apple', proceeds: { ...month, value: 800, days: 30, asked: 30 } }],
  newPayers: { count: 20, to, missing: [] },
  adsReturn: null,
  pricing: { catalog: { model: 'free_subscription' } },
};
const finance: CostsAndCash = {
  cashOnHand: 6000,
  costs: [
    { appId, monthlyAmount: 300 },
    { appId: null, monthlyAmount: 1500 },
  ],
  unrated: [],
};
const nothing: CostsAndCash = {
  cashOnHand: null,
  costs: [],
  unrated: [],
};
const alone = { appId, companyRunway: true };

test('a month’s spend, revenue and costs make the figures', () => {
  const economics = computeEconomics(figures, finance, alone);
  expect(economics).toMatchObject({
    cacUsd: 20,
    costPerInstallUsd: 2,
    ltvUsd: 30,
    ltvCacRatio: 1.5,
    paybackMonths: 6.7,
    monthlyAdSpendUsd: 400,
    contributionMarginUsd: 300,
    monthlyBurnUsd: 1200,
    runwayMonths: 5,
    scope: 'company',
  });
  const text = formatEconomicsForContext(economics);
  expect(text).toContain('subscribers — Apple Search Ads + Meta Ads): $20\n');
  expect(text).toContain('- Runway (company): 5 months at current burn (cash $6,000)');
  expect(text).not.toContain('Missing inputs');
});

test.each<[string, Partial<MoneyFigures>, CostsAndCash, object, string]>([
  [
    'ads that lead to both stores',
    { stores: [...figures.stores, { platform: 'google', proceeds: null }] },
    nothing,
    { cacUsd: null, paybackMonths: null, monthlyAdSpendUsd: 400, contributionMarginUsd: 600 },
    'new paying customers of every store',
  ],
  [
    'days whose new payers could not be read',
    {
      newPayers: {
        ...{ count: 12, to },
        missing: [{ table: 'asc_subscription_metrics_daily', days: ['2026-03-05', '2026-03-06'] }],
      },
    },
    finance,
    { cacUsd: null, ltvCacRatio: null, paybackMonths: null, monthlyAdSpendUsd: 400, ltvUsd: 30 },
    `Subscriptions of ${spanInWords({ from: '2026-03-05', to: '2026-03-06' })} could not be read, so what a customer costs is unknown.`,
  ],
  [
    'new payers of an earlier month',
    { newPayers: { count: 20, to: isoDaysAgo(9), missing: [] } },
    finance,
    { cacUsd: null },
    `App Store subscriptions are known until ${isoDaysAgo(9)}, so what a customer costs is unknown.`,
  ],
  [
    'an app that also sells what people pay for once',
    {
      pricing: { catalog: { model: 'mixed' } },
      adsReturn: { roas: 1.39, isProfitable: true },
    },
    finance,
    { cacUsd: null, ltvCacRatio: null, paybackMonths: null, costPerInstallUsd: 2 },
    'ROAS 1.39×, a profit after the stores',
  ],
  [
    'a store whose share nobody knows',
    { revenueCat: { revenue30d: 9000, proceeds30d: null } },
    finance,
    { contributionMarginUsd: null, monthlyBurnUsd: null, cacUsd: 20 },
    'Payback',
  ],
  [
    'a store that tells only what customers paid',
    { revenueCat: null, stores: [...figures.stores, { platform: 'google', proceeds: null }] },
    finance,
    { monthlyProceedsUsd: null, contributionMarginUsd: null, runwayMonths: null, scope: null },
    'Nobody tells what is left of Google Play’s revenue, so profit, burn and runway are unknown.',
  ],
  [
    'the App Store alone, with days that could not be read',
    {
      revenueCat: null,
      stores: [{ platform: 'apple', proceeds: { ...month, value: 800, days: 28, asked: 30 } }],
    },
    finance,
    { monthlyProceedsUsd: 800, monthlyBurnUsd: 1400 },
    'App Store proceeds are those of 28 of 30 days.',
  ],
  [
    'the App Store alone, of which nearly half of the month could not be read',
    {
      revenueCat: null,
      stores: [{ platform: 'apple', proceeds: { ...month, value: 480, days: 18, asked: 30 } }],
    },
    finance,
    { monthlyProceedsUsd: null, monthlyBurnUsd: null, runwayMonths: null, cacUsd: 20 },
    'App Store proceeds are those of 18 of 30 days, so profit, burn and runway are unknown.',
  ],
  [
    'an app that began to sell last week',
    {
      revenueCat: null,
      stores: [
        {
          platform: 'apple',
          proceeds: { from: isoDaysAgo(7), to, value: 800, days: 7, asked: 30 },
        },
      ],
    },
    finance,
    { monthlyProceedsUsd: 800, monthlyBurnUsd: 1400 },
    'App Store proceeds are those of 7 of 30 days.',
  ],
  [
    'a profit',
    { revenueCat: { revenue30d: 10_000, proceeds30d: 9000 } },
    finance,
    { monthlyBurnUsd: -6800, runwayMonths: null },
    'Monthly net (company): +$6,800 — profitable',
  ],
  [
    'no churn yet',
    { subscriptions: { arpuUsd: 3, avgChurnPct30d: 0 } },
    finance,
    { ltvUsd: null, ltvCacRatio: null, paybackMonths: 6.7 },
    'Payback',
  ],
  [
    'campaigns that promote no app',
    { metaSpend30d: 150 },
    finance,
    { contributionMarginUsd: 300, monthlyBurnUsd: 1250 },
    'Without TikTok Ads: x.',
  ],
  [
    'ads whose figures have stopped',
    { appleAds: figures.appleAds && { ...figures.appleAds, to: isoDaysAgo(5) } },
    finance,
    { monthlyAdSpendUsd: 100, monthlyBurnUsd: 900 },
    `Without Apple Ads, whose figures end on ${isoDaysAgo(5)}.`,
  ],
  [
    'an ad network that does not answer',
    { adNetworks: [], unreadNetworks: ['meta_ads'] },
    finance,
    { monthlyAdSpendUsd: null, contributionMarginUsd: null, monthlyBurnUsd: null, cacUsd: null },
    'Meta Ads could not be read, so what ads cost, profit, burn and runway are unknown.',
  ],
  [
    'proceeds that have stopped',
    {
      month: { from: isoDaysAgo(38), to: isoDaysAgo(9) },
      appleAds: figures.appleAds && { ...figures.appleAds, to: isoDaysAgo(9) },
    },
    finance,
    { from: isoDaysAgo(38), to: isoDaysAgo(9), runwayMonths: 5 },
    `No newer proceeds are known than of ${isoDaysAgo(9)}.`,
  ],
  [
    'a cost that nobody can convert',
    {},
    { ...finance, costs: [{ appId: null, monthlyAmount: null }], unrated: ['XYZ'] },
    { monthlyBurnUsd: null, runwayMonths: null, contributionMarginUsd: 600 },
    'amounts in XYZ (no exchange rate known)',
  ],
])('%s', (_, changes, told, expected, line) => {
  const economics = computeEconomics({ ...figures, ...changes }, told, alone);
  expect(economics).toMatchObject(expected);
  expect(formatEconomicsForContext(economics)).toContain(line);
});

test('a long payback is told where nobody knows that the ads earn', async () => {
  const told = async (adsReturn: MoneyFigures['adsReturn']) => {
    const economics = computeEconomics({ ...figures, adsReturn }, nothing, alone);
    const prefs = { paybackCeilingMonths: 6, runwayFloorMonths: null };
    await evaluateMoneySignals({ ownerEmail: 'leo@example.com', appId, economics }, prefs);
    const signals = client.from('cofounder_signals').select('kind');
    return (await signals.eq('owner_email', 'leo@example.com')).data;
  };
  expect(await told({ roas: 1.4, isProfitable: true })).toEqual([]);
  expect(await told(null)).toEqual([{ kind: 'payback_degrading' }]);
  const economics = computeEconomics(figures, nothing, alone);
  const warnings = (paybackCeilingMonths: number | null) =>
    moneyWarnings(
      { ownerEmail: 'leo@example.com', appId, economics },
      { paybackCeilingMonths, runwayFloorMonths: null },
    );
  expect([...(await warnings(6))]).toEqual(['payback_degrading']);
  // The signal stands for a week, and the ads may earn sooner.
  for (const ceiling of [99, null]) expect([...(await warnings(ceiling))]).toEqual([]);
});

test('a short runway is told once, and again after it had recovered', async () => {
  await upsertFinance(ownerEmail, { cashOnHand: 1 });
  const economics = computeEconomics(figures, finance, alone);
  const check = (runwayMonths: number) =>
    evaluateMoneySignals(
      { ownerEmail, appId, economics: { ...economics, runwayMonths } },
      { paybackCeilingMonths: 6.7, runwayFloorMonths: null },
    );
  for (const months of [3, 3, 6, 5]) await check(months);
  const { data } = await client
    .from('cofounder_signals')
    .select('kind, severity, status')
    .eq('owner_email', ownerEmail)
    .order('created_at');
  expect(data).toEqual([
    { kind: 'runway_low', severity: 'critical', status: 'resolved' },
    { kind: 'runway_low', severity: 'high', status: 'open' },
  ]);
  expect((await getFinance(ownerEmail))?.runwayLowActive).toBe(true);
});
