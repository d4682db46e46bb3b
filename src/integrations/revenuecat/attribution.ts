/** What led customers to an app, as the app told RevenueCat, and what they have paid since. */

import { asArray, fieldsOf } from '#common/loose-values.ts';
import { resolveRevenueSegmentId } from '../apple-ads/revenue-chart.ts';
import { getChartOptions, patientCall, readPages } from './client.ts';
import { listCustomers, ofEachCustomer, readAttributes } from './customers.ts';
import { customerPath, earned } from './transactions.ts';

const MAX_SAMPLE = 100;
const AT_A_TIME = 5;

type AttributionRow = {
  mediaSource: string | null;
  campaign: string | null;
  adGroup: string | null;
  keyword: string | null;
  country: string | null;
  customerCount: number;
  /** In US dollars. */
  totalRevenue: number;
};

export type AttributionSummary = {
  sampleSize: number;
  customersWithAttribution: number;
  appleSearchAdsAttributed: number;
  attributionEnabled: boolean;
  /** Highest revenue first. */
  rows: AttributionRow[];
};

export async function getAttributionSummary(
  credential: string,
  projectId: string,
  { maxCustomers = 50 }: { maxCustomers?: number } = {},
): Promise<AttributionSummary> {
  const wanted = Math.min(Math.max(maxCustomers, 1), MAX_SAMPLE);
  const customers = await listCustomers(credential, projectId, wanted);
  const attributed = await ofEachCustomer(customers, AT_A_TIME, async ({ customerId, country }) => {
    const customer = { projectId, customerId };
    const source = sourceOf(await readAttributes(credential, customer));
    if (!source.mediaSource && !source.campaign && !source.keyword) return [];
    const path = `${customerPath(customer)}/subscriptions`;
    const { items } = await readPages(credential, path, patientCall());
    const revenue = items.reduce((sum, one) => sum + earned(one.total_revenue_in_usd), 0);
    return [{ ...source, country, revenue }];
  });
  const groups = Map.groupBy(attributed, ({ revenue: _, ...source }) => JSON.stringify(source));
  return {
    sampleSize: customers.length,
    customersWithAttribution: attributed.length,
    appleSearchAdsAttributed: attributed.filter(({ mediaSource }) =>
      /apple/i.test(mediaSource ?? ''),
    ).length,
    attributionEnabled: attributed.length > 0,
    rows: [...groups]
      .map(([source, members]) => ({
        ...(JSON.parse(source) as Omit<AttributionRow, 'customerCount' | 'totalRevenue'>),
        customerCount: members.length,
        totalRevenue: members.reduce((sum, { revenue }) => sum + revenue, 0),
      }))
      .sort((one, other) => other.totalRevenue - one.totalRevenue),
  };
}

const sourceOf = (attributes: ReadonlyMap<string, string>) => ({
  mediaSource: attributes.get('$mediaSource') || null,
  campaign: attributes.get('$campaign') || null,
  adGroup: attributes.get('$adGroup') || null,
  keyword: attributes.get('$keyword') || null,
});

/** By which Apple Ads levels the project's revenue can be split. */
export async function checkAppleSearchAdsChartSegments(
  credential: string,
  projectId: string,
): Promise<{ keyword: boolean; campaign: boolean; adGroup: boolean; segmentIds: string[] }> {
  const options = await getChartOptions(credential, projectId, 'revenue');
  const segmentIds = asArray(options.segments).map((segment) => String(fieldsOf(segment).id ?? ''));
  const offers = (level: string) =>
    segmentIds.includes(resolveRevenueSegmentId(options, level) ?? '');
  return {
    keyword: offers('keyword'),
    campaign: offers('campaign'),
    adGroup: offers('adgroup'),
    segmentIds,
  };
}
