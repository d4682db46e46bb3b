/** The company's ads on Meta and TikTok: what they are, and what each cost and brought on a day. */

import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { type Company, type CompanyApp, usdRate } from './company.ts';
import { between, count } from './noise.ts';

type SocialStatus = 'ACTIVE' | 'PAUSED' | 'DELETED';

export type SocialAd = { id: string; name: string; status: SocialStatus };
export type SocialAdGroup = SocialAd & { ads: SocialAd[] };
export type SocialCampaign = SocialAd & {
  /** Null for one that promotes none of the company's apps. */
  app: CompanyApp | null;
  /** By day, in the account's currency. */
  budget: number;
  /** What a day costs beside that of other campaigns. */
  size: number;
  groups: SocialAdGroup[];
};

/** An ad account of Meta, or an advertiser of TikTok. */
export type SocialAccount = {
  id: string;
  name: string;
  currency: string;
  campaigns: SocialCampaign[];
};

type CampaignPlan = Pick<SocialCampaign, 'id' | 'name' | 'app'> & {
  currency?: string;
  size?: number;
  groups?: readonly string[];
  adsPerGroup?: number;
};

export function makeCampaign(plan: CampaignPlan): SocialCampaign {
  const { id, name, app, currency = 'USD', size = 1, groups = ['Lookalike', 'Broad'] } = plan;
  const { adsPerGroup = 2 } = plan;
  const units = usdRate(currency, '2026-01-01') ?? 1;
  const budget = 25 * groups.length * adsPerGroup * size * units;
  return {
    id,
    name,
    app,
    size,
    status: 'ACTIVE',
    budget: units > 50 ? Math.round(budget / 100) * 100 : Math.max(Math.round(budget), 5),
    groups: groups.map((group, place) => ({
      id: `${id}${place + 1}`,
      name: `${name} · ${group}`,
      status: 'ACTIVE',
      ads: Array.from({ length: adsPerGroup }, (_, ad) => ({
        id: `${id}${place + 1}${ad + 10}`,
        name: `${app?.name ?? name} video ${ad + 1}`,
        status: 'ACTIVE',
      })),
    })),
  };
}

export type SocialDay = {
  impressions: number;
  reach: number;
  clicks: number;
  linkClicks: number;
  installs: number;
  /** In the account's currency. */
  spend: number;
};

const NO_DELIVERY: SocialDay = {
  impressions: 0,
  reach: 0,
  clicks: 0,
  linkClicks: 0,
  installs: 0,
  spend: 0,
};

const addDelivery = (one: SocialDay, other: SocialDay): SocialDay => ({
  impressions: one.impressions + other.impressions,
  reach: one.reach + other.reach,
  clicks: one.clicks + other.clicks,
  linkClicks: one.linkClicks + other.linkClicks,
  installs: one.installs + other.installs,
  // Cents don't add up exactly.
  spend: Number((one.spend + other.spend).toFixed(2)),
});

/** One ad on one day. What stands above it has the sum of its ads. */
function socialDay(
  { currency }: SocialAccount,
  { size }: SocialCampaign,
  ad: SocialAd,
  day: string,
): SocialDay {
  const key = `${ad.id}|${day}`;
  const impressions = count(2_600 * size, key);
  const clicks = Math.round(impressions * between(0.011, 0.028, `${key}|clicks`));
  const linkClicks = Math.round(clicks * 0.8);
  const spend = (impressions / 1000) * between(5, 11, `${key}|cpm`);
  const units = usdRate(currency, '2026-01-01') ?? 1;
  return {
    impressions,
    reach: Math.round(impressions * 0.83),
    clicks,
    linkClicks,
    installs: Math.round(linkClicks * between(0.08, 0.24, `${key}|installs`)),
    spend: Number((spend * units).toFixed(units > 50 ? 0 : 2)),
  };
}

/** Of some ads from one day to another, up to yesterday: ads run on where a store's reports are late. */
export function deliveryOf(
  company: Company,
  account: SocialAccount,
  campaign: SocialCampaign,
  ads: readonly SocialAd[],
  [from, to]: readonly [string, string],
): SocialDay {
  const first = from > company.firstDay ? from : company.firstDay;
  const yesterday = isoDaysAgo(1);
  const last = to < yesterday ? to : yesterday;
  const ofAd = (ad: SocialAd) =>
    daysBetween(first, last)
      .map((day) => socialDay(account, campaign, ad, day))
      .reduce(addDelivery, NO_DELIVERY);
  return ads
    .map((ad) =>
      KNOWN.getOrInsertComputed(ad, () => new Map()).getOrInsertComputed(`${first} ${last}`, () =>
        ofAd(ad),
      ),
    )
    .reduce(addDelivery, NO_DELIVERY);
}

/** By their days: a report of thousands of ads is read page by page, and what they brought stays as it was. */
const KNOWN = new WeakMap<SocialAd, Map<string, SocialDay>>();

/** What campaigns cost from one day to another, to the cent. */
export function spendOf(
  company: Company,
  account: SocialAccount,
  campaigns: readonly SocialCampaign[],
  days: readonly [string, string],
): number {
  const spends = campaigns.map((campaign) => {
    const ads = campaign.groups.flatMap((group) => group.ads);
    return deliveryOf(company, account, campaign, ads, days).spend;
  });
  return Number(sumOf(spends).toFixed(2));
}
