/** What Meta reports of the company's ads: one row an entity and period, and none without delivery. */

import { daysBetween, isoDaysAgo } from '#common/days.ts';
import type { Company } from './company.ts';
import { GraphError } from './meta-error.ts';
import {
  deliveryOf,
  type SocialAccount,
  type SocialAd,
  type SocialCampaign,
  type SocialDay,
} from './paid-social.ts';

export type InsightsQuery = {
  level?: string;
  fields?: string;
  time_range?: string;
  date_preset?: string;
  time_increment?: string;
  breakdowns?: string;
  filtering?: string;
};

type Row = Record<string, unknown>;
type Entity = { names: Row; parts: { campaign: SocialCampaign; ads: SocialAd[] }[] };

const MAX_DAYS_BACK = 37 * 31;
const PRESETS: Readonly<Record<string, number>> = { last_7d: 7, last_30d: 30, last_90d: 90 };

export function insightRows(
  company: Company,
  account: SocialAccount,
  campaigns: readonly SocialCampaign[],
  query: InsightsQuery,
): Row[] {
  if (query.breakdowns) throw new GraphError(100, 'The breakdown is not supported.');
  const { since, until } = rangeOf(query);
  const isDaily = query.time_increment === '1';
  const periods = isDaily ? daysBetween(since, until).map((day) => [day, day]) : [[since, until]];
  const fields = (query.fields ?? 'account_id,impressions,spend').split(',');
  const level = query.level ?? 'account';
  const isAsked = stateFilter(level, query.filtering);
  return entitiesOf(account, campaigns.filter(isAsked), level).flatMap(({ names, parts }) =>
    periods.flatMap(([from = '', to = '']) => {
      const days = parts.map(({ campaign, ads }) =>
        deliveryOf(company, account, campaign, ads, [from, to]),
      );
      const sum = (member: keyof SocialDay) => days.reduce((all, day) => all + day[member], 0);
      if (sum('impressions') === 0) return [];
      const whole = { ...names, ...figures(sum), date_start: from, date_stop: to };
      return [pick(whole, [...fields, 'date_start', 'date_stop'])];
    }),
  );
}

/** Deleted campaigns are told only where they are asked for, though sums of the account hold them. */
function stateFilter(level: string, filtering = '[]'): (campaign: SocialCampaign) => boolean {
  const filters: { field: string; operator: string; value: string[] }[] = JSON.parse(filtering);
  const states = filters.find(({ field }) => field === `${level}.effective_status`)?.value;
  return ({ status }) =>
    level === 'account' || (states ? states.includes(status) : status !== 'DELETED');
}

function rangeOf({ time_range, date_preset = 'last_30d' }: InsightsQuery) {
  const days = PRESETS[date_preset];
  if (!time_range && !days)
    throw new GraphError(100, 'date_preset must be one of the known values.');
  const preset = { since: isoDaysAgo(days ?? 0), until: isoDaysAgo(1) };
  const range: typeof preset = time_range ? JSON.parse(time_range) : preset;
  if (range.since < isoDaysAgo(MAX_DAYS_BACK)) {
    throw new GraphError(
      3018,
      'The start date of the time range cannot be beyond 37 months from the current date',
    );
  }
  return range;
}

function pick(row: Row, fields: readonly string[]): Row {
  const known = fields.filter((field) => {
    if (!Object.hasOwn(row, field) && !OTHER_FIELDS.includes(field)) {
      throw new GraphError(100, `${field} is not valid for fields param.`);
    }
    return row[field] !== undefined;
  });
  return Object.fromEntries(known.map((field) => [field, row[field]]));
}

/** Of levels below the row's own, or without a value. */
const OTHER_FIELDS = [
  ...['campaign_id', 'campaign_name', 'adset_id', 'adset_name', 'ad_id', 'ad_name'],
  'action_values',
];

function entitiesOf(
  account: SocialAccount,
  campaigns: readonly SocialCampaign[],
  level: string,
): Entity[] {
  const top = {
    account_id: account.id,
    account_name: account.name,
    account_currency: account.currency,
  };
  const ofCampaign = ({ id, name }: SocialAd) => ({ ...top, campaign_id: id, campaign_name: name });
  const adsOf = (campaign: SocialCampaign) => campaign.groups.flatMap(({ ads }) => ads);
  if (level === 'account') {
    const parts = campaigns.map((campaign) => ({ campaign, ads: adsOf(campaign) }));
    return [{ names: top, parts }];
  }
  if (level === 'campaign') {
    return campaigns.map((campaign) => ({
      names: ofCampaign(campaign),
      parts: [{ campaign, ads: adsOf(campaign) }],
    }));
  }
  return campaigns.flatMap((campaign) =>
    campaign.groups.flatMap(({ id, name, ads }) => {
      const names = { ...ofCampaign(campaign), adset_id: id, adset_name: name };
      if (level === 'adset') return [{ names, parts: [{ campaign, ads }] }];
      return ads.map((ad) => ({
        names: { ...names, ad_id: ad.id, ad_name: ad.name },
        parts: [{ campaign, ads: [ad] }],
      }));
    }),
  );
}

/** Figures are texts, rates are percentages, and one install stands under three types. */
function figures(sum: (member: keyof SocialDay) => number): Row {
  const [impressions, clicks, installs] = [sum('impressions'), sum('clicks'), sum('installs')];
  const spend = Number(sum('spend').toFixed(2));
  const actions = {
    link_click: sum('linkClicks'),
    omni_app_install: installs,
    mobile_app_install: installs,
    'app_custom_event.fb_mobile_activate_app': Math.round(installs * 1.4),
    app_install: installs,
  };
  const listed = Object.entries(actions).filter(([, count]) => count > 0);
  return {
    impressions: String(impressions),
    reach: String(sum('reach')),
    spend: String(spend),
    clicks: String(clicks),
    inline_link_clicks: String(sum('linkClicks')),
    cpc: clicks > 0 ? String(spend / clicks) : undefined,
    cpm: String((spend / impressions) * 1000),
    ctr: String((clicks / impressions) * 100),
    actions: listed.map(([action_type, count]) => ({ action_type, value: String(count) })),
    cost_per_action_type: listed.map(([action_type, count]) => ({
      action_type,
      value: String(spend / count),
    })),
  };
}
