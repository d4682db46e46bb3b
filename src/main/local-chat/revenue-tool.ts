/** What subscriptions and purchases bring in, as an answer of the chat. */

import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import type { SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import type { RevenueCatRevenuePayload } from '#bridge/revenue.ts';
import { sumOf } from '#common/figures.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { isOfNewestDays, type PeriodQuery } from '#common/periods.ts';
import { getSubscriptionMetricsPayload } from '#main/datasets/app-store-connect/subscription-metrics.ts';
import { getRevenueCatRevenuePayload } from '#main/datasets/revenuecat/revenue.ts';
import {
  amountIn,
  churnText,
  compactNumber,
  dollars,
  markdownMetricTable,
  oldFiguresNote,
  paragraphs,
  percent,
  type Row,
} from './figures.ts';
import {
  isCountryBreakdownIntent,
  isEarningsIntent,
  isLocalOverviewIntent,
  isSubscriberCountIntent,
  prefersTurkish,
} from './intents.ts';

export type Monetization = {
  subscriptions: SubscriptionMetricsPayload | null;
  revenueCat: RevenueCatRevenuePayload | null;
};

/** Null for what is not stored; without an app, of all apps. */
export function readMonetization(
  app: LocalChatAppContext | null,
  period: PeriodQuery,
): Monetization {
  const appId = app?.appStoreId ?? app?.packageName ?? undefined;
  const query = { ...period, ...(appId && { appId }) };
  const subscriptions = getSubscriptionMetricsPayload(query);
  const revenueCat = getRevenueCatRevenuePayload(query);
  return {
    // Google Play apps have no days there, and still may have subscribers.
    subscriptions: subscriptions.series.length > 0 ? subscriptions : null,
    revenueCat: revenueCat.cacheAvailable ? levelsOf(sinceKnown(revenueCat), period) : null,
  };
}

/** This chart has every day from the first one. */
function sinceKnown(payload: RevenueCatRevenuePayload): RevenueCatRevenuePayload {
  const first = payload.chartSeries.mrr?.[0]?.metricDate ?? '';
  return first > payload.from ? { ...payload, from: first } : payload;
}

const CHARTS = new Map([
  ['mrr', 'mrr'],
  ['active_subscriptions', 'actives'],
  ['active_trials', 'trials'],
]);

/** RevenueCat's overview is of today: for a period that ended before, the charts tell how much there was. */
function levelsOf(
  payload: RevenueCatRevenuePayload,
  { to, ago }: PeriodQuery,
): RevenueCatRevenuePayload {
  if (!ago && (!to || to > payload.to)) return payload;
  const overviewMetrics = payload.overviewMetrics.flatMap((metric) => {
    const last = payload.chartSeries[CHARTS.get(metric.metricId) ?? '']?.at(-1);
    return last ? [{ ...metric, value: last.value }] : [];
  });
  return { ...payload, overviewMetrics };
}

/** Whether each source that is there told of the days that were asked for. */
export const isWhole = ({ subscriptions, revenueCat }: Monetization): boolean =>
  subscriptions !== null && revenueCat?.totals.rows !== 0;

/** Null where nobody has told of the days that are asked for, though of others. */
export function runRevenueSummaryTool(
  app: LocalChatAppContext | null,
  prompt: string,
  period: PeriodQuery,
): string | null {
  const found = readMonetization(app, period);
  const newest = period.from && !isWhole(found) ? readMonetization(app, {}) : found;
  const lacksSubscriptions = newest.subscriptions !== null && found.subscriptions === null;
  const lacksRevenue = newest.revenueCat?.totals.rows && !found.revenueCat?.totals.rows;
  if (lacksSubscriptions || lacksRevenue) return null;
  // The App Store alone tells how many began.
  const isOfStarts = /\btrials?\b.*\bstart|\bstart\w*.*\btrials?\b/.test(
    normalizeIntentText(prompt),
  );
  if (isOfStarts && !found.subscriptions) return null;
  const { to } = found.revenueCat ?? found.subscriptions ?? {};
  return paragraphs(
    formatRevenueToolAnswer(prompt, app?.appName ?? null, found),
    withoutProjects(found),
    isOfNewestDays(period) && oldFiguresNote(to, prefersTurkish(prompt)),
  );
}

/** Where the App Store doesn't count them, RevenueCat does. */
const payingSubscribers = ({ subscriptions, revenueCat }: Monetization): number =>
  subscriptions?.totals.paying_subscribers ??
  revenueCat?.overviewMetrics.find(({ metricId }) => metricId === 'active_subscriptions')?.value ??
  0;

/** RevenueCat tells what customers pay a month in all stores, the App Store what it leaves of its own part. */
export function mrrRows({ subscriptions, revenueCat }: Monetization): Row[] {
  const mrr = revenueCat?.overviewMetrics.find(({ metricId }) => metricId === 'mrr')?.value ?? null;
  const { mrr_usd: proceeds = null } = subscriptions?.totals ?? {};
  return [
    ...(revenueCat && mrr !== null
      ? [
          ['MRR', amountIn(revenueCat.currency, mrr)] as const,
          ['ARR', amountIn(revenueCat.currency, mrr * 12)] as const,
        ]
      : []),
    ['MRR, App Store proceeds', dollars(proceeds)],
  ];
}

/** What the sums of all projects lack. */
export const withoutProjects = ({ revenueCat }: Pick<Monetization, 'revenueCat'>): string | null =>
  revenueCat?.leftOut.length
    ? `RevenueCat's figures are without ${revenueCat.leftOut.join(', ')}, whose newest ones are missing.`
    : null;

/** RevenueCat alone counts those that run. */
export const activeTrials = ({ revenueCat }: Monetization): number | null =>
  revenueCat?.overviewMetrics.find(({ metricId }) => metricId === 'active_trials')?.value ?? null;

export function formatRevenueToolAnswer(
  prompt: string,
  appName: string | null,
  found: Monetization,
): string {
  const { subscriptions, revenueCat } = found;
  const isTurkish = prefersTurkish(prompt);
  const inLanguage = (english: string, turkish: string) => (isTurkish ? turkish : english);
  // Without an app the figures are those of all.
  const app = appName ?? inLanguage('your account', 'hesabın');
  const first = appName ?? inLanguage('Your account', 'Hesabın');
  const source = subscriptions ?? revenueCat;
  if (!source) {
    return inLanguage(
      `No local RevenueCat/subscription cache for ${app}. Run a RevenueCat sync from Settings → Local data.`,
      `${first} için yerel RevenueCat/abonelik önbelleği yok. Settings → Local data üzerinden RevenueCat senkronu çalıştırmayı dene.`,
    );
  }
  const text = normalizeIntentText(prompt);
  const isByCountry = isCountryBreakdownIntent(text);
  const isCount = isSubscriberCountIntent(text) && !isByCountry;
  const isOverview = isLocalOverviewIntent(text);
  const paying = payingSubscribers(found);
  const period = ` (${source.from} – ${source.to})`;
  const countries = isByCountry && revenueCat ? aggregateRevenueCatSubsByCountry(revenueCat) : [];
  // RevenueCat's sync reads the latest customers alone.
  const located = sumOf(countries.map(({ subscribers }) => subscribers));
  const projects = revenueCat ? projectNames(revenueCat) : '';

  function headline(): string {
    if (isOverview) return inLanguage('### Monetization', '### Monetizasyon');
    if (isByCountry && (countries.length > 0 || paying === 0)) {
      const total = Math.max(located, paying);
      const count = compactNumber(total);
      return total === 0
        ? inLanguage(
            `No subscribers in local cache for **${app}** yet${period}.`,
            `**${first}** için yerel önbellekte henüz abone yok${period}.`,
          )
        : inLanguage(
            `**${first}** has **${count} subscribers** in local RevenueCat cache — breakdown by country below${period}.`,
            `**${first}** için yerel RevenueCat önbelleğinde **${count} abone** var — ülkeye göre dağılım aşağıda${period}.`,
          );
    }
    if (isCount || isByCountry) {
      const count = compactNumber(paying);
      return paying === 0
        ? inLanguage(
            `Local cache${period} shows **no paying subscribers** for **${app}** yet.`,
            `Yerel önbelleğe göre${period} **${app}** için henüz **ödeme yapan abone yok**.`,
          )
        : inLanguage(
            `**${first}** has **${count} paying subscribers** in local cache${period}.`,
            `**${first}** için yerel önbellekte **${count} ödeme yapan abone** var${period}.`,
          );
    }
    return inLanguage('### Subscriptions & revenue', '### Abonelik & gelir') + period;
  }

  function subscriptionTable({ totals }: SubscriptionMetricsPayload): string {
    const rows: Row[] = [
      [inLanguage('Paying subscribers', 'Ödeme yapan abone'), compactNumber(paying)],
      ...mrrRows(found),
    ];
    const rates: Row[] = [
      [inLanguage('Trials started', 'Başlayan deneme'), compactNumber(totals.trial_starts)],
      [inLanguage('Churn a month', 'Aylık churn'), churnText(totals.monthly_churn_rate)],
      [inLanguage('Trial conversion', 'Trial dönüşümü'), percent(totals.trial_conversion_rate)],
    ];
    return markdownMetricTable(!isCount && paying > 0 ? [...rows, ...rates] : rows, isTurkish);
  }

  function countryPart(): string {
    if (!revenueCat) {
      return inLanguage(
        '> No local RevenueCat cache for country breakdown.',
        '> Ülke dağılımı için yerel RevenueCat önbelleği yok.',
      );
    }
    if (countries.length === 0) {
      return inLanguage(
        '> Country breakdown needs RevenueCat customer/transaction data. Run a RevenueCat sync from Settings → Local data.',
        '> Ülke dağılımı için RevenueCat müşteri/işlem senkronu gerekli. Settings → Local data üzerinden RevenueCat sync çalıştır.',
      );
    }
    return paragraphs(
      inLanguage('### Subscribers by country', '### Ülkeye göre aboneler'),
      markdownCountrySubTable(countries, isTurkish),
      located < paying &&
        inLanguage(
          `_The country of ${compactNumber(located)} of them is known._`,
          `_Bunlardan ${compactNumber(located)} abonenin ülkesi biliniyor._`,
        ),
      projects && inLanguage(`_Project: ${projects}_`, `_Proje: ${projects}_`),
    );
  }

  function revenueCatPart(payload: RevenueCatRevenuePayload): string {
    const { totals, currency, from, to, chartSeries } = payload;
    const trials = activeTrials(found);
    const proceeds = chartSeries?.proceeds ?? [];
    const rows: Row[] = [
      [
        inLanguage('Revenue', 'Gelir'),
        // Of days that no sync has told of, nothing is known.
        totals.rows > 0 ? amountIn(currency, totals.revenue) : 'n/a',
      ],
      ...(proceeds.length > 0
        ? [
            [
              inLanguage('What the stores leave of it', 'Mağazaların bıraktığı'),
              amountIn(currency, sumOf(proceeds.map(({ value }) => value))),
            ] as const,
          ]
        : []),
      ...(trials === null
        ? []
        : [[inLanguage('Active trials', 'Aktif deneme'), compactNumber(trials)] as const]),
      ...(projects ? [[inLanguage('Project', 'Proje'), projects] as const] : []),
    ];
    return paragraphs(`#### RevenueCat (${from} – ${to})`, markdownMetricTable(rows, isTurkish));
  }

  const revenuePart = revenueCat && !isCount && !isByCountry && revenueCatPart(revenueCat);
  const isOfEarnings = isEarningsIntent(text);
  const hasNoRevenue = revenueCat !== null && revenueCat.totals.revenue <= 0;
  return paragraphs(
    headline(),
    isOfEarnings && revenuePart,
    subscriptions && subscriptionTable(subscriptions),
    subscriptions &&
      paying === 0 &&
      !isCount &&
      !isByCountry &&
      inLanguage(
        "_Churn and trial conversion aren't meaningful yet — build a subscriber base first._",
        '_Churn ve trial dönüşümü henüz anlamlı değil — önce abone tabanı oluşmalı._',
      ),
    isByCountry && countryPart(),
    !isOfEarnings && revenuePart,
    isCount &&
      subscriptions &&
      paying > 0 &&
      hasNoRevenue &&
      inLanguage(
        `> ASC subscriptions show **${compactNumber(paying)} subscribers**, but RevenueCat revenue rows are still empty. Check sync lag or project mapping.`,
        `> ASC abonelik metrikleri **${compactNumber(paying)} abone** gösteriyor; RevenueCat gelir satırı henüz boş. Senkron gecikmesi veya proje eşlemesini kontrol et.`,
      ),
  );
}

/** All projects are listed also where the figures are of one. */
const projectNames = ({ projects, projectId }: RevenueCatRevenuePayload): string =>
  projects
    .filter((project) => projectId === null || project.projectId === projectId)
    .map(({ projectName }) => projectName)
    .join(', ');

type CountryRow = { country: string; subscribers: number };

const PAYING_RC_SUB_TYPES = ['new', 'renewal'];
const ACTIVE_RC_SUB_STATUSES = ['active', 'in_grace_period'];

/** Without a paying subscriber, every customer counts. */
export function aggregateRevenueCatSubsByCountry({
  transactions,
  customers,
}: Pick<RevenueCatRevenuePayload, 'transactions' | 'customers'>): CountryRow[] {
  const now = Date.now();
  const paying = transactions.filter(
    ({ kind, type, status, expiresAt }) =>
      kind === 'subscription' &&
      PAYING_RC_SUB_TYPES.includes(type) &&
      (status === null || ACTIVE_RC_SUB_STATUSES.includes(status)) &&
      (expiresAt === null || expiresAt >= now),
  );
  const counted: readonly { country: string | null; customerId: string }[] =
    paying.length > 0 ? paying : customers;
  const countries = Map.groupBy(counted, ({ country }) => country?.trim().toUpperCase() || '—');
  return [...countries]
    .map(([country, own]) => ({
      country,
      subscribers: new Set(own.map(({ customerId }) => customerId)).size,
    }))
    .sort(
      (one, other) =>
        other.subscribers - one.subscribers || one.country.localeCompare(other.country),
    );
}

function markdownCountrySubTable(rows: readonly CountryRow[], isTurkish: boolean): string {
  const total = sumOf(rows.map(({ subscribers }) => subscribers));
  return [
    isTurkish ? '| Ülke | Abone |' : '| Country | Subscribers |',
    '| --- | ---: |',
    ...rows.map(({ country, subscribers }) => `| ${country} | ${compactNumber(subscribers)} |`),
    `| **${isTurkish ? 'Toplam' : 'Total'}** | **${compactNumber(total)}** |`,
  ].join('\n');
}
