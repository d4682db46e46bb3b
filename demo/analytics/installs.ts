/** Who installed one of the company's apps in the last two months, and what each of them did there. */

import { isoDaysAgo } from '#common/days.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS, MINUTE_MS } from '#common/times.ts';
import { type Company, type CompanyApp, campaignsOf, moodOf } from '../company.ts';
import { between, noise } from '../noise.ts';

type Visit = { at: number; seconds: number; screens: string[] };
export type Sale = { at: number; kind: string; usd: number };

export type Install = {
  id: string;
  alias: string;
  appUserId: string | null;
  firstSeenAt: number;
  country: string;
  region: string;
  city: string;
  lat: number;
  lon: number;
  platform: 'ios' | 'android';
  device: string;
  version: string;
  source: string | null;
  campaign: string | null;
  adgroup: string | null;
  keyword: string | null;
  visits: Visit[];
  trialAt: number | null;
  /** A refund takes away. */
  sales: Sale[];
};

/** Country, region, city, latitude, longitude. */
const PLACES = `
US|California|San Diego|32.7|-117.2
US|New York|Brooklyn|40.7|-73.9
US|Florida|Tampa|27.9|-82.5
US|Washington|Seattle|47.6|-122.3
DE|Hamburg|Hamburg|53.6|10.0
DE|Bavaria|Munich|48.1|11.6
GB|England|Brighton|50.8|-0.1
GB|Scotland|Edinburgh|56.0|-3.2
JP|Kanagawa|Yokohama|35.4|139.6
FR|Brittany|Brest|48.4|-4.5
CA|British Columbia|Vancouver|49.3|-123.1
AU|New South Wales|Sydney|-33.9|151.2
BR|Rio de Janeiro|Rio de Janeiro|-22.9|-43.2
ES|Basque Country|Bilbao|43.3|-2.9
MX|Baja California|Ensenada|31.9|-116.6
SE|Västra Götaland|Gothenburg|57.7|12.0
IN|Kerala|Kochi|9.9|76.3`
  .trim()
  .split('\n')
  .map((row) => {
    const [country = '', region = '', city = '', lat, lon] = row.split('|');
    return { country, region, city, lat: Number(lat), lon: Number(lon) };
  });

const DEVICES = {
  ios: ['iPhone17,1', 'iPhone16,2', 'iPhone15,4', 'iPhone14,5', 'iPhone14,6', 'iPad14,3'],
  android: ['SM-S921B', 'Pixel 8', 'SM-A546B', 'Pixel 7a', '23049PCD8G'],
};

const ANIMALS = ['Otter', 'Heron', 'Puffin', 'Lynx', 'Marten', 'Seal', 'Wren', 'Tern', 'Hare'];
const MOODS = ['Quiet', 'Brave', 'Amber', 'Swift', 'Lucky', 'Mellow', 'Bright', 'Clever', 'Gentle'];
const SCREENS = ['Home', 'Forecast', 'Map', 'Spots', 'Alerts', 'Settings'];

/** So many people do the same as each install here, or the company would be smaller than in its store. */
export const PEOPLE_EACH = 78;

const HISTORY_DAYS = 110;
const INSTALLS_A_DAY = 34;
const LIVE_SLOT_MS = 5 * MINUTE_MS;

const pick = <Item>(items: readonly Item[], key: string): Item =>
  items[Math.floor(noise(key) * items.length)] as Item;

/** Most come from the first places. */
const placeOf = (key: string) =>
  PLACES[Math.floor(noise(key) ** 1.8 * PLACES.length)] as (typeof PLACES)[number];

/** Now and then a day is far better or worse than its neighbours. */
function luckOf(day: string): number {
  const luck = noise(`luck|${day}`);
  if (luck > 0.94) return 2.1;
  return luck < 0.06 ? 0.4 : 1;
}

/** Of those from the App Store: about as many as Apple Ads counts itself. */
const SHARE_OF_ADS = 0.03;

type Acquisition = Pick<Install, 'source' | 'campaign' | 'adgroup' | 'keyword'>;

/** Each campaign of a smart link brings its part. */
export const LINK_CAMPAIGNS = ['spring-tiktok', 'instagram-bio', 'newsletter'] as const;

function acquisitionOf(
  company: Company,
  app: CompanyApp,
  platform: StorePlatform,
  key: string,
): Acquisition {
  const from = (source: string | null, campaign: string | null = null) => ({
    source,
    campaign,
    adgroup: null,
    keyword: null,
  });
  const chance = noise(`${key}|source`);
  if (chance < SHARE_OF_ADS && platform === 'apple') {
    const campaigns = campaignsOf(company).filter((one) => one.app.index === app.index);
    const campaign = pick(campaigns, `${key}|campaign`);
    const group = pick(campaign.adGroups, `${key}|group`);
    return {
      source: 'apple_search_ads',
      campaign: campaign.id,
      adgroup: group.id,
      keyword: pick(group.keywords, `${key}|keyword`).id,
    };
  }
  if (chance < 0.19) return from('smart_link', pick(LINK_CAMPAIGNS, `${key}|link`));
  if (chance < 0.25) return from('campaign_link', 'blog-review');
  return from(chance < 0.9 ? 'organic' : null);
}

/** Fewer come back with every day, and some people far more often than others. */
function visitsOf(key: string, firstSeenAt: number, now: number): Visit[] {
  const loyalty = between(0.15, 1.2, `${key}|loyalty`);
  const visits: Visit[] = [];
  for (let day = 0; firstSeenAt + day * DAY_MS <= now; day += 1) {
    const chance = day === 0 ? 1 : loyalty * 0.42 * day ** -0.42;
    const count =
      noise(`${key}|${day}`) < chance ? 1 + Math.floor(noise(`${key}|${day}|n`) * 3) : 0;
    for (let visit = 0; visit < count; visit += 1) {
      const visitKey = `${key}|${day}|${visit}`;
      const later = day + visit === 0 ? 0 : (noise(visitKey) - 0.3) * 0.6 * DAY_MS;
      const at = Math.max(firstSeenAt + day * DAY_MS + later, firstSeenAt);
      if (at > now) continue;
      const isFirst = day + visit === 0;
      const length = 1 + Math.floor(noise(`${visitKey}|length`) * 4);
      const screens = Array.from({ length }, (_, place) =>
        place === 0 ? 'Home' : pick(SCREENS, `${visitKey}|${place}`),
      );
      if (isFirst) screens.unshift('Welcome');
      if (isFirst && noise(`${key}|paywall`) < 0.64) screens.push('Paywall');
      visits.push({ at, seconds: Math.round(between(25, 420, `${visitKey}|seconds`)), screens });
    }
  }
  return visits.sort((one, other) => one.at - other.at);
}

function salesOf(key: string, app: CompanyApp, trialAt: number | null, now: number): Sale[] {
  const price = (place: number) => Number(((app.products[place]?.usdPrice ?? 0) * 0.85).toFixed(2));
  const sales: Sale[] = [];
  if (trialAt !== null && noise(`${key}|converts`) < 0.44) {
    const kind = noise(`${key}|yearly`) < 0.55 ? 1 : 0;
    const paidAt = trialAt + 3 * DAY_MS;
    sales.push({ at: paidAt, kind: 'trial_conversion', usd: price(kind) });
    if (kind === 0) {
      sales.push({ at: paidAt + 30 * DAY_MS, kind: 'renewal', usd: price(0) });
    }
    if (noise(`${key}|refund`) < 0.07) {
      sales.push({ at: paidAt + DAY_MS, kind: 'refund', usd: -price(kind) });
    }
  }
  return sales.filter(({ at }) => at <= now);
}

const versionOf = (app: CompanyApp, key: string) =>
  noise(`${key}|version`) < 0.8 ? app.version : app.version.replace(/\.\d+$/, '.9');

function installOf(
  company: Company,
  app: CompanyApp,
  store: StorePlatform,
  key: string,
  firstSeenAt: number,
  now: number,
): Install {
  const platform = store === 'apple' ? 'ios' : 'android';
  const visits = visitsOf(key, firstSeenAt, now);
  const sawPaywall = visits[0]?.screens.includes('Paywall');
  const acquisition = acquisitionOf(company, app, store, key);
  // Whoever searched for such an app tries it more often.
  const eagerness = acquisition.source === 'apple_search_ads' ? 0.6 : 0.3;
  const isTrying = sawPaywall && noise(`${key}|trial`) < eagerness;
  const trialAt = isTrying ? firstSeenAt + 4 * MINUTE_MS : null;
  const digits = (part: string) =>
    Math.floor(noise(`${key}|id|${part}`) * 2 ** 32)
      .toString(16)
      .padStart(8, '0');
  return {
    id: `ins_${digits('a')}${digits('b')}`,
    alias: `${pick(MOODS, `${key}|mood`)} ${pick(ANIMALS, `${key}|animal`)}`,
    appUserId: noise(`${key}|known`) < 0.5 ? `customer-${digits('c').slice(0, 5)}` : null,
    firstSeenAt,
    ...placeOf(`${key}|place`),
    platform,
    device: pick(DEVICES[platform], `${key}|device`),
    version: versionOf(app, key),
    ...acquisition,
    visits,
    trialAt: trialAt && trialAt <= now ? trialAt : null,
    sales: salesOf(key, app, trialAt, now),
  };
}

/** Some of them are in the app just now: other people every five minutes. */
function addLiveVisits(installs: readonly Install[], now: number): void {
  const slot = Math.floor(now / LIVE_SLOT_MS);
  for (let before = 0; before < 6; before += 1) {
    const count = before === 0 ? 9 : 4;
    for (let place = 0; place < count; place += 1) {
      const key = `live|${slot - before}|${place}`;
      const install = pick(installs.slice(-900), key);
      const at = Math.min((slot - before) * LIVE_SLOT_MS + noise(`${key}|at`) * LIVE_SLOT_MS, now);
      if (!install || at < install.firstSeenAt) continue;
      install.visits.push({ at, seconds: 90, screens: ['Home', pick(SCREENS, `${key}|screen`)] });
    }
  }
}

const known = new Map<string, { slot: number; installs: Install[] }>();

/** Oldest first. */
export function installsOf(company: Company, app: CompanyApp, store: StorePlatform): Install[] {
  const now = Date.now();
  const slot = Math.floor(now / MINUTE_MS);
  const name = `${app.index}|${store}`;
  const recent = known.get(name);
  if (recent?.slot === slot) return recent.installs;
  const installs: Install[] = [];
  for (let daysAgo = HISTORY_DAYS; daysAgo >= 0; daysAgo -= 1) {
    const day = isoDaysAgo(daysAgo, now);
    const count = Math.round(
      INSTALLS_A_DAY * app.size * moodOf(app, day) * luckOf(day) * between(0.8, 1.2, day + name),
    );
    for (let place = 0; place < count; place += 1) {
      const key = `${name}|${day}|${place}`;
      const firstSeenAt = Math.floor(Date.parse(`${day}T00:00:00Z`) + noise(key) * DAY_MS);
      if (firstSeenAt > now) continue;
      installs.push(installOf(company, app, store, key, firstSeenAt, now));
    }
  }
  installs.sort((one, other) => one.firstSeenAt - other.firstSeenAt);
  addLiveVisits(installs, now);
  known.set(name, { slot, installs });
  return installs;
}
