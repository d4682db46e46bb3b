/** What a customer costs and brings, and how long the company's money lasts. All amounts are in US dollars. */

import type { AdNetwork } from '#common/ad-connections.ts';
import { monthlyChurn } from '#common/churn.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type { UnitEconomics } from '#common/daily-report-schemas.ts';
import { type DayWindow, daysBetween, isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { type MissingDays, missingDaysInWords } from '#common/missing-days.ts';
import { per } from '#common/per.ts';
import { coverageInWords, type Figure, keepsUp, MAX_DAYS_BEHIND } from '#common/periods.ts';
import { providerLabel } from '#common/providers.ts';
import { rounded } from '#common/rounded.ts';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import type { AdNetworkSummary } from '#integrations/ad-network-summaries.ts';
import type { AppleAdsSummary } from '#integrations/apple-ads/summary.ts';
import type { RevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { optional } from '#server/optional.ts';
import { listUnresolvedSignals, recordSignal, resolveSignal } from '../../automation/signals.ts';
import { getFinance, setFinanceSignalFlags } from '../../ledger/finance.ts';
import { type CostsAndCash, withCostsAndCash } from '../../ledger/runway.ts';
import type {
  MonetizationCatalog,
  MonetizationModel,
  SubscriptionMetricsSummary,
  SuperwallSummary,
} from './collected-records.ts';

export type MoneyFigures = {
  /** Of which days the proceeds are; whatever is set against them covers the same. */
  month: DayWindow;
  appleAds: Pick<AppleAdsSummary, 'currency' | 'totalSpend' | 'totalInstalls' | 'to'> | null;
  adNetworks: readonly Pick<
    AdNetworkSummary,
    'network' | 'currency' | 'spend30d' | 'installs30d' | 'exclusion'
  >[];
  /** Of the company's ad accounts, whatever their campaigns promote; null where nobody could tell. */
  metaSpend30d: number | null;
  /** Those that didn't answer. */
  unreadNetworks: readonly AdNetwork[];
  subscriptions: Pick<SubscriptionMetricsSummary, 'arpuUsd' | 'avgChurnPct30d'> | null;
  revenueCat: Pick<RevenueCatSummary, 'revenue30d' | 'proceeds30d'> | null;
  superwall: Pick<SuperwallSummary, 'proceeds'> | null;
  /** Those that the product is in, the briefed one first. */
  stores: readonly {
    platform: StorePlatform;
    /** Null where the store tells of none: Google Play's figures are what customers paid. */
    proceeds: Omit<Figure, 'change'> | null;
  }[];
  /** The App Store's: who subscribed, and whose trial became a subscription. */
  newPayers: { count: number; to: string; missing: readonly MissingDays[] } | null;
  adsReturn: UnitEconomics['adsReturn'] | null;
  pricing: { catalog: Pick<MonetizationCatalog, 'model'> | null } | null;
};

/** Nobody knows how people will pay in five years. */
const MAX_LIFETIME_MONTHS = 60;

const DEFAULT_RUNWAY_FLOOR = 6;
const DEFAULT_PAYBACK_CEILING = 18;
const SIGNAL_DAYS = 7;
const MANY = 100;

/** Those whose figures can be added up. */
function economicsNetworks({ appleAds, adNetworks, month }: MoneyFigures) {
  const apple = appleAds &&
    keepsUp(appleAds.to, month.to) && {
      network: 'apple_search_ads',
      label: providerLabel('apple_search_ads'),
      currency: appleAds.currency,
      spend30d: appleAds.totalSpend,
      installs30d: appleAds.totalInstalls,
    };
  const others = adNetworks
    .filter(({ exclusion }) => exclusion === null)
    .map((figures) => ({ ...figures, label: providerLabel(figures.network) }));
  return [...(apple ? [apple] : []), ...others]
    .filter(({ currency, spend30d }) => currency === 'USD' && spend30d > 0)
    .map(({ network, label, spend30d, installs30d }) => ({
      network,
      label,
      spend30d,
      installs30d,
    }));
}

/** Beside a whole month's costs, what was earned in a part of it would look like a loss. */
const hasLargeGap = ({ from, to, days }: Omit<Figure, 'change'>) =>
  daysBetween(from, to).length - days > MAX_DAYS_BEHIND;

/** What is left of a month's revenue, and who tells it; null is a share that nobody knows. */
function proceedsBySource({
  revenueCat,
  superwall,
  stores,
}: MoneyFigures): { source: string; amount: number | null; coverage?: string | null }[] {
  // It covers all stores.
  if (revenueCat && revenueCat.revenue30d !== null) {
    return [{ source: 'RevenueCat', amount: revenueCat.proceeds30d }];
  }
  const ofStores = stores.map(({ platform, proceeds }) => ({
    source: platformLabel(platform),
    amount: proceeds && !hasLargeGap(proceeds) ? proceeds.value : null,
    coverage: proceeds && coverageInWords(proceeds),
  }));
  const paywalls = superwall?.proceeds ?? null;
  const isTold = stores.length === 1 || ofStores.every(({ amount }) => amount !== null);
  if (paywalls === null || !isTold) return ofStores;
  // A store may sell past the paywalls.
  const sold = sumOf(ofStores.map(({ amount }) => amount ?? 0));
  return [{ source: 'Superwall', amount: Math.max(paywalls, sold) }];
}

/** Who pays once is a customer, too, and no subscriber. */
const SOLD_ONCE: readonly MonetizationModel[] = [
  'mixed',
  'free_iap',
  'paid_plus_iap',
  'paid_upfront',
];

const isSoldOnce = ({ pricing }: MoneyFigures) =>
  SOLD_ONCE.includes(pricing?.catalog?.model ?? 'unknown');

/** Only Apple's ads bring customers to the App Store alone. */
function newPayersOf(figures: MoneyFigures, networks: readonly { network: string }[]) {
  if (isSoldOnce(figures) || whyPayersAreUnknown(figures)) return null;
  const isOfAppStore = networks.every(({ network }) => network === 'apple_search_ads');
  const isOnGooglePlay = figures.stores.some(({ platform }) => platform === 'google');
  return isOfAppStore || !isOnGooglePlay ? (figures.newPayers?.count ?? null) : null;
}

/** They are set against what ads cost in the same days. Null where all of the month's are known. */
function whyPayersAreUnknown({ newPayers, month }: MoneyFigures): string | null {
  if (!newPayers) return null;
  const { to, missing } = newPayers;
  const cause =
    missing.length > 0
      ? missingDaysInWords(missing)
      : !keepsUp(to, month.to) && `${platformLabel('apple')} subscriptions are known until ${to}`;
  return cause ? `${cause}, so what a customer costs is unknown.` : null;
}

function notesOn(figures: MoneyFigures, companyRunway: boolean): string[] {
  const { appleAds, adNetworks, month } = figures;
  const proceeds = proceedsBySource(figures);
  const untold = proceeds.flatMap(({ source, amount, coverage }) =>
    amount === null && !coverage ? `${source}’s` : [],
  );
  const excluded = adNetworks.flatMap(({ network, exclusion }) =>
    exclusion ? [`Without ${providerLabel(network)}: ${exclusion}.`] : [],
  );
  return [
    ...(keepsUp(month.to, isoDaysAgo(1))
      ? []
      : [`No newer proceeds are known than of ${month.to}.`]),
    ...(appleAds && !keepsUp(appleAds.to, month.to)
      ? [`Without Apple Ads, whose figures end on ${appleAds.to}.`]
      : []),
    ...new Set(excluded),
    ...figures.unreadNetworks.map(
      (network) =>
        `${providerLabel(network)} could not be read, so what ads cost, profit, burn and runway are unknown.`,
    ),
    ...(untold.length > 0
      ? [
          `Nobody tells what is left of ${untold.join(' and ')} revenue, so profit, burn and runway are unknown.`,
        ]
      : []),
    ...proceeds.flatMap(({ source, amount, coverage }) =>
      coverage
        ? `${source} proceeds are those of ${coverage}${amount === null ? ', so profit, burn and runway are unknown' : ''}.`
        : [],
    ),
    ...(companyRunway ? [] : ['Burn and runway are known only for a company with one product.']),
  ];
}

const NOT_ALL_KNOWN =
  'What a customer costs needs the new payers of every store that the ads lead to.';
const NOT_ALL_SUBSCRIBE =
  'Subscribers alone don’t tell what a customer costs: the app also sells what people pay for once.';

/** `companyRunway`: the app is all that the company earns from. */
export function computeEconomics(
  figures: MoneyFigures,
  finance: CostsAndCash,
  { appId, companyRunway }: { appId: string; companyRunway: boolean },
): UnitEconomics {
  const isAdSpendKnown = figures.unreadNetworks.length === 0;
  const networks = isAdSpendKnown ? economicsNetworks(figures) : [];
  const spend = sumOf(networks.map(({ spend30d }) => spend30d));
  const installs = sumOf(networks.map(({ installs30d }) => installs30d ?? 0));
  const hasAdSpend = spend > 0;
  const sellsOnce = isSoldOnce(figures);
  const cac = hasAdSpend ? per(spend, newPayersOf(figures, networks) ?? 0) : null;
  const arpu = figures.subscriptions?.arpuUsd ?? 0;
  const ltv = figures.subscriptions && arpu > 0 ? arpu * lifetimeOf(figures.subscriptions) : 0;
  const proceeds = proceedsBySource(figures).map(({ amount }) => amount);
  const ofApps = sumOf(
    networks.filter(({ network }) => network === 'meta_ads').map(({ spend30d }) => spend30d),
  );
  const companySpend = spend - ofApps + Math.max(figures.metaSpend30d ?? 0, ofApps);
  const earned = {
    ...figures.month,
    notes: [
      ...notesOn(figures, companyRunway),
      ...(hasAdSpend && cac === null
        ? [sellsOnce ? NOT_ALL_SUBSCRIBE : (whyPayersAreUnknown(figures) ?? NOT_ALL_KNOWN)]
        : []),
    ],
    networks: [...new Set(networks.map(({ label }) => label))],
    cacUsd: cents(cac),
    costPerInstallUsd: hasAdSpend ? cents(per(spend, installs)) : null,
    ltvUsd: ltv > 0 ? cents(ltv) : null,
    ltvCacRatio: cac && ltv > 0 ? rounded(ltv / cac, 2) : null,
    paybackMonths: cac && arpu > 0 ? rounded(cac / arpu, 1) : null,
    ...(figures.adsReturn && { adsReturn: figures.adsReturn }),
    monthlyProceedsUsd: proceeds.includes(null) ? null : cents(sumOf(proceeds.map(Number))),
    monthlyAdSpendUsd: hasAdSpend ? cents(spend) : null,
    companyAdSpendUsd: companyRunway ? cents(companySpend) : null,
    inputs: { hasAdSpend, isAdSpendKnown, hasSubscriptionData: arpu > 0, sellsOnce },
  };
  return withCostsAndCash(earned, finance, appId);
}

/** In months; 0 where nobody has left yet, since nothing tells then how long people stay. */
function lifetimeOf({ avgChurnPct30d: daily }: NonNullable<MoneyFigures['subscriptions']>): number {
  const monthly = monthlyChurn(daily ?? 0);
  return monthly > 0 ? Math.min(1 / monthly, MAX_LIFETIME_MONTHS) : 0;
}

const cents = <Amount extends number | null>(amount: Amount) =>
  (amount === null ? null : rounded(amount, 2)) as Amount;

function dollars(amount: number | null): string {
  if (amount === null) return 'n/a';
  const minimumFractionDigits = Number.isInteger(amount) ? 0 : 2;
  return `$${Math.abs(amount).toLocaleString('en-US', { minimumFractionDigits })}`;
}

export function formatEconomicsForContext(economics: UnitEconomics | null): string {
  if (!economics) return '';
  const { inputs, from, to, notes = [], networks = [] } = economics;
  const lines = [...customerLines(economics, networks), ...companyLines(economics)];
  if (lines.length === 0 && !inputs.hasCash && !inputs.hasCosts) return '';
  const missing = [
    ...(inputs.hasAdSpend || inputs.isAdSpendKnown === false
      ? []
      : ['ad spend (Apple Search Ads / Meta / TikTok)']),
    ...(inputs.hasAdSpend && economics.cacUsd === null && !inputs.sellsOnce
      ? ['new paying customers of every store that the ads lead to']
      : []),
    ...(inputs.hasSubscriptionData ? [] : ['subscription ARPU/churn (ASC)']),
    ...(inputs.hasCash ? [] : ['cash on hand']),
    ...(inputs.hasCosts ? [] : ['fixed costs']),
    ...(inputs.unrated ?? []).map((currency) => `amounts in ${currency} (no exchange rate known)`),
  ];
  const hint = `Missing inputs — hedge honestly, don't guess, and (at most once) nudge the owner to add: ${missing.join(', ')}.`;
  return [
    '\n\n## 💰 Unit economics & runway (AUTHORITATIVE — use these exact numbers, do not invent)',
    ...(from && to ? [`All of it covers ${from} to ${to}.`] : []),
    ...lines.map((line) => `- ${line}`),
    ...notes,
    ...(missing.length > 0 ? ['', hint] : []),
  ].join('\n');
}

function customerLines(economics: UnitEconomics, networkLabels: readonly string[]): string[] {
  const { cacUsd, monthlyAdSpendUsd, ltvUsd, ltvCacRatio: ratio, paybackMonths } = economics;
  const { costPerInstallUsd: installCost, adsReturn } = economics;
  const networks = networkLabels.join(' + ') || 'paid networks';
  const verdict = (ratio ?? 0) >= 3 ? 'healthy' : (ratio ?? 0) >= 1 ? 'thin' : 'underwater';
  return [
    adsReturn !== undefined &&
      `Apple Ads return (judge them by this first — revenue that RevenueCat attributes to them ÷ spend): ROAS ${adsReturn.roas}×, ${adsReturn.isProfitable ? 'a profit' : 'a loss'} after the stores' share`,
    cacUsd !== null && `CAC (ad spend ÷ new paying subscribers — ${networks}): ${dollars(cacUsd)}`,
    installCost != null &&
      `Cost per install (not per customer — ${networks}): ${dollars(installCost)}`,
    monthlyAdSpendUsd !== null && `Ad spend: ${dollars(monthlyAdSpendUsd)}/mo (${networks})`,
    ltvUsd !== null && `LTV (ARPU × modelled lifetime): ${dollars(ltvUsd)}`,
    ratio !== null && `LTV:CAC: ${ratio}× (${verdict}; 3× is the rule of thumb)`,
    paybackMonths !== null && `Payback: ${paybackMonths} months to recover CAC`,
  ].filter((line) => line !== false);
}

function companyLines(economics: UnitEconomics): string[] {
  const { contributionMarginUsd: margin, monthlyBurnUsd: burn, runwayMonths } = economics;
  const { hasCosts } = economics.inputs;
  const basis = hasCosts
    ? "30d proceeds − ad spend − this app's costs"
    : '30d proceeds − ad spend; NO costs entered, so not a profit figure';
  const isMarginTold = margin !== null && (hasCosts || economics.monthlyAdSpendUsd !== null);
  return [
    isMarginTold &&
      (margin >= 0
        ? `Contribution margin: +${dollars(margin)}/mo (${basis})`
        : `Contribution margin: −${dollars(margin)}/mo (${basis}) — loses money at the unit level`),
    burn !== null &&
      hasCosts &&
      (burn > 0
        ? `Monthly burn (company): ${dollars(burn)}`
        : `Monthly net (company): +${dollars(burn)} — profitable`),
    runwayMonths !== null &&
      `Runway (company): ${runwayMonths} months at current burn (cash ${dollars(economics.cashOnHandUsd)})`,
  ].filter((line) => line !== false);
}

type Check = { ownerEmail: string; appId: string; economics: UnitEconomics };

export async function evaluateMoneySignals(check: Check, prefs: Limits): Promise<void> {
  await evaluatePaybackSignal({ ...check, paybackCeilingMonths: prefs.paybackCeilingMonths });
  if (check.economics.scope !== 'company') return;
  await evaluateRunwaySignal({ ...check, runwayFloorMonths: prefs.runwayFloorMonths });
}

type Limits = Pick<CofounderPreferences, 'paybackCeilingMonths' | 'runwayFloorMonths'>;

const isRunwayLow = ({ runwayMonths }: UnitEconomics, floor: number | null): boolean =>
  runwayMonths !== null && runwayMonths < (floor ?? DEFAULT_RUNWAY_FLOOR);

const isPaybackLong = (
  { paybackMonths, adsReturn }: UnitEconomics,
  ceiling: number | null,
): boolean =>
  paybackMonths !== null &&
  paybackMonths > (ceiling ?? DEFAULT_PAYBACK_CEILING) &&
  !adsReturn?.isProfitable;

/** What still has to be told first, and still is so: a long payback only to an owner who asked for that. */
export async function moneyWarnings(
  { ownerEmail, appId, economics }: Check,
  { paybackCeilingMonths: ceiling, runwayFloorMonths: floor }: Limits,
): Promise<Set<string>> {
  const kinds = [
    ...(isRunwayLow(economics, floor) ? ['runway_low'] : []),
    ...(ceiling !== null && isPaybackLong(economics, ceiling) ? ['payback_degrading'] : []),
  ];
  const open = await listUnresolvedSignals(ownerEmail, appId, MANY);
  return new Set(kinds.filter((kind) => open.some((signal) => signal.kind === kind)));
}

/** Once for each time that the money runs short. */
const evaluateRunwaySignal = (check: Check & { runwayFloorMonths: number | null }): Promise<void> =>
  optional('the signal of a short runway', undefined, checkRunway(check));

async function checkRunway({
  ownerEmail,
  appId,
  economics,
  runwayFloorMonths,
}: Parameters<typeof evaluateRunwaySignal>[0]): Promise<void> {
  const { runwayMonths, monthlyBurnUsd } = economics;
  if (runwayMonths === null) return;
  const floor = runwayFloorMonths ?? DEFAULT_RUNWAY_FLOOR;
  const isLow = isRunwayLow(economics, floor);
  if (isLow === ((await getFinance(ownerEmail))?.runwayLowActive ?? false)) return;
  const fingerprint = `runway_low:${ownerEmail}`;
  if (isLow) {
    await recordSignal({
      ownerEmail,
      appId,
      kind: 'runway_low',
      severity: runwayMonths <= floor / 2 ? 'critical' : 'high',
      fingerprint,
      metricPath: 'economics.runwayMonths',
      magnitude: runwayMonths,
      summary: `Runway is ${runwayMonths} months — below your ${floor}-month floor. Company burn is ${dollars(monthlyBurnUsd ?? 0)}/mo.`,
      payload: { runwayMonths, monthlyBurnUsd, floor },
      expiresInDays: SIGNAL_DAYS,
    });
  } else {
    const told = (await listUnresolvedSignals(ownerEmail, appId, MANY)).filter(
      (signal) => signal.fingerprint === fingerprint,
    );
    // Otherwise the next time would count as the same.
    for (const { id } of told) await resolveSignal(id, 'The runway is above its floor again.');
  }
  await setFinanceSignalFlags(ownerEmail, { runwayLowActive: isLow });
}

const evaluatePaybackSignal = (
  check: Check & { paybackCeilingMonths: number | null },
): Promise<void> => optional('the signal of a long payback', undefined, checkPayback(check));

/** Its fingerprint keeps an open one from coming twice. */
async function checkPayback({
  ownerEmail,
  appId,
  economics,
  paybackCeilingMonths,
}: Parameters<typeof evaluatePaybackSignal>[0]): Promise<void> {
  if (!isPaybackLong(economics, paybackCeilingMonths)) return;
  const { paybackMonths, ltvCacRatio } = economics;
  const ceiling = paybackCeilingMonths ?? DEFAULT_PAYBACK_CEILING;
  await recordSignal({
    ownerEmail,
    appId,
    kind: 'payback_degrading',
    severity: 'medium',
    fingerprint: `payback_degrading:${appId}`,
    metricPath: 'economics.paybackMonths',
    magnitude: paybackMonths,
    summary: `CAC payback is ${paybackMonths} months — past your ${ceiling}-month ceiling. Paid acquisition is getting expensive relative to LTV.`,
    payload: { paybackMonths, ltvCacRatio, ceiling },
    expiresInDays: SIGNAL_DAYS,
  });
}
