/** What an app's paywalls earn, as Superwall tells it. */

import { grouped, moneyText, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { getSuperwallCredentialsFull } from '#integrations/superwall/credentials.ts';
import { getApplicationStatistics } from '#integrations/superwall/reports.ts';
import { attachedSuperwallAppIdsForProduct } from '../../figures/superwall-apps.ts';
import type { SuperwallSummary } from './collected-records.ts';

type Told = Pick<
  Awaited<ReturnType<typeof getApplicationStatistics>>,
  'applicationId' | 'datePreset' | 'statistics'
>;

const MRR = ['mrr', 'activeMrr'];
const PROCEEDS = ['netProceeds', 'grossProceeds'];
const MAX_OTHERS = 8;

/** Null without Superwall, and for an app that sells nothing there. */
export async function collectSuperwallSummary({
  ownerEmail,
  appId,
}: {
  ownerEmail: string;
  appId: string;
}): Promise<SuperwallSummary | null> {
  const credentials = await getSuperwallCredentialsFull(ownerEmail);
  if (!credentials) return null;
  const { secretKey } = credentials;
  const builds = await Promise.all(
    (await attachedSuperwallAppIdsForProduct(ownerEmail, appId)).map((applicationId) =>
      getApplicationStatistics(secretKey, { applicationId }),
    ),
  );
  return builds.length > 0 ? summarizeStatistics(addedUp(builds)) : null;
}

/** A product has an application for each store, and one that has sold nothing yet has no value. Shares don't add up. */
export function addedUp(builds: readonly Told[]): Told {
  const ofAll = Map.groupBy(
    builds.flatMap(({ statistics }) => statistics),
    ({ key }) => key,
  );
  return {
    applicationId: builds.map(({ applicationId }) => applicationId).join(', '),
    datePreset: builds[0]?.datePreset ?? 'last_30_days',
    statistics: [...ofAll.values()].flatMap((told) => {
      const known = told.flatMap(({ value }) => (value.type === 'error' ? [] : value));
      const [one, ...others] = known;
      const [statistic] = told;
      if (!one || !statistic || (others.length > 0 && one.type === 'percentage')) return [];
      return { ...statistic, value: { ...one, value: sumOf(known.map(({ value }) => value)) } };
    }),
  };
}

export function summarizeStatistics({
  applicationId,
  datePreset,
  statistics,
}: Told): SuperwallSummary {
  /** Of the first name that has one. */
  const amountOf = (names: readonly string[]): number | null => {
    const values = names.flatMap((name) =>
      statistics.filter(({ key, chart }) => key === name || chart === name),
    );
    return values.flatMap(({ value }) => (value.type === 'error' ? [] : value.value))[0] ?? null;
  };
  return {
    applicationId,
    datePreset,
    metrics: statistics.map(({ key, name, value }) => ({ key, name, ...value })),
    mrr: amountOf(MRR),
    // That no paywall has sold anything doesn't say that nothing was sold.
    proceeds: amountOf(PROCEEDS) || null,
  };
}

/** The prompt's block. */
export function formatSuperwallSummary(summary: SuperwallSummary | null): string {
  if (!summary) return '';
  const { applicationId, datePreset, metrics, mrr, proceeds } = summary;
  const others = metrics
    .filter(({ key, type }) => ![...MRR, ...PROCEEDS].includes(key) && type !== 'error')
    .slice(0, MAX_OTHERS)
    .map(({ name, type, value }) => {
      const text = type === 'currency' ? moneyText : (count: number) => grouped(rounded(count, 2));
      return `- ${name}: ${typeof value === 'number' ? text(value) : value}`;
    });
  const lines = [
    ...(proceeds === null ? [] : [`- Net/gross proceeds: ${moneyText(proceeds)}`]),
    ...(mrr === null ? [] : [`- MRR: ${moneyText(mrr)}`]),
    ...others,
  ];
  if (lines.length === 0) return '';
  return [
    '## Superwall (this product only — paywall proceeds. Do NOT copy onto other apps.)',
    `Application ${applicationId} · ${datePreset.replaceAll('_', ' ')}`,
    ...lines,
  ].join('\n');
}
