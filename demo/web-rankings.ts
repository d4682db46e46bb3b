/** The made-up web as a search engine sees it: websites, what people search for, and who ranks where. */

import { isoDaysAgo } from '#common/days.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { type Company, type CompanyApp, SEARCHES } from './company.ts';
import { between, noise } from './noise.ts';

export type Website = {
  domain: string;
  name: string;
  /** Whose searches it wants to be found for; null for what is found for everything. */
  topic: string | null;
  /** From 0 to 1. */
  authority: number;
  /** The company works on it. */
  isOwn?: boolean;
};

const ENDINGS = [
  '',
  'app',
  'today',
  'near me',
  'for beginners',
  'free',
  'for iphone',
  'how to read',
];

/** Those that compete with an app of the category. */
const RIVALS: Readonly<Record<string, readonly string[]>> = {
  Weather: ['Harbor Tides', 'Swell Almanac', 'Moonwater', 'Gust and Gale', 'Shoreline Guide'],
  Lifestyle: ['Leafwise', 'Sprout Diary', 'Waterday', 'Fern and Friends', 'Potting Shed'],
  Productivity: ['Margin Notes', 'Slipbox', 'Inkwell Daily', 'Paperweight', 'Quiet Desk'],
};

const PLATFORMS: readonly (readonly [domain: string, name: string])[] = [
  ['youtube.com', 'YouTube'],
  ['reddit.com', 'Reddit'],
  ['en.wikipedia.org', 'Wikipedia'],
];

/** Those that write about everything, by the parts of their names. */
const ADJECTIVES = 'Daily Simple Open Bright Northern Quiet Little Common Plain Modern'.split(' ');
const NOUNS = 'Guide Review Journal Index Forum Digest Corner Notebook Atlas'.split(' ');

const slugOf = (name: string) => name.toLowerCase().replaceAll(/\W+/g, '');

export const websiteOf = (app: Pick<CompanyApp, 'name'>): string => `${slugOf(app.name)}.example`;

export function websitesOf(company: Company): Website[] {
  const own = company.apps.map(({ name, category }) => {
    return { domain: websiteOf({ name }), name, topic: category, authority: 0.3, isOwn: true };
  });
  const rivals = Object.entries(RIVALS).flatMap(([topic, names]) =>
    names.map((name, place) => {
      return { domain: `${slugOf(name)}.example`, name, topic, authority: 0.75 - place * 0.1 };
    }),
  );
  const platforms = PLATFORMS.map(([domain, name]) => {
    return { domain, name, topic: null, authority: 0.7 };
  });
  const others = ADJECTIVES.flatMap((adjective) =>
    NOUNS.map((noun) => {
      const name = `${adjective} ${noun}`;
      return {
        domain: `${slugOf(name)}.example`,
        name,
        topic: null,
        authority: between(0, 0.5, name),
      };
    }),
  );
  return [...own, ...rivals, ...platforms, ...others];
}

export const searchesAround = (topic: string): string[] =>
  (SEARCHES[topic] ?? []).flatMap((term) =>
    ENDINGS.map((ending) =>
      ending.startsWith('how') ? `${ending} ${term}` : `${term} ${ending}`.trim(),
    ),
  );

/** The category whose words a search has; null for searches about something else. */
export function topicOf(keyword: string): string | null {
  const found = Object.entries(SEARCHES).find(([, terms]) =>
    terms.some((term) => term.split(' ').some((word) => word.length > 3 && keyword.includes(word))),
  );
  return found?.[0] ?? null;
}

/**
 * The websites in the order of the results. They move a little from day to day, and the company's own rise
 * slowly. For its own name everybody is found first.
 */
export function rankedFor(websites: readonly Website[], keyword: string, day: string): Website[] {
  const topic = topicOf(keyword);
  const words = slugOf(keyword);
  const week = Math.floor(Date.parse(day) / 604_800_000);
  const rise = ((week % 26) / 26) * 0.3;
  const scoreOf = ({ domain, name, topic: own, authority, isOwn }: Website) => {
    const isBrand = words.length > 3 && (words.includes(slugOf(name)) || words === slugOf(domain));
    const fit = own === null ? 0.1 : own === topic ? 0.4 : -0.6;
    const taste = noise(`${keyword}|${domain}`) * 0.8;
    const luck = noise(`${keyword}|${domain}|${day}`) * 0.08;
    return authority + fit + taste + luck + (isOwn ? rise : 0) + (isBrand ? 3 : 0);
  };
  return websites
    .map((website) => ({ website, score: scoreOf(website) }))
    .sort((one, other) => other.score - one.score)
    .map(({ website }) => website);
}

/** With an advert on top, so that places among all results differ from those among websites. */
export function resultPage(
  company: Company,
  websites: readonly Website[],
  keyword: string,
  day: string,
): LooseRecord[] {
  const topic = topicOf(keyword);
  const app = company.apps.find(({ category }) => category === topic);
  const listing = app && {
    domain: 'apps.apple.com',
    url: `https://apps.apple.com/us/app/id${app.appleId}`,
    title: `${app.name} on the App Store`,
  };
  const pages = rankedFor(websites, keyword, day).map(({ domain, name }) => ({
    domain,
    url: `https://${domain}/${keyword.replaceAll(' ', '-')}`,
    title: `${keyword[0]?.toUpperCase()}${keyword.slice(1)} | ${name}`,
  }));
  if (listing && noise(`listing|${keyword}`) > 0.3) {
    pages.splice(Math.floor(between(2, 12, `listed|${keyword}`)), 0, listing);
  }
  const organic = pages.slice(0, 100).map((page, place) => ({
    type: 'organic',
    rank_group: place + 1,
    rank_absolute: place + 2,
    description: `All about ${keyword}.`,
    ...page,
  }));
  const advert = { type: 'paid', rank_group: 1, rank_absolute: 1, domain: 'adverts.example' };
  if (noise(`overview|${keyword}`) < 0.6) return [advert, ...organic];
  const references = organic.slice(0, 9).map(({ domain, url }) => ({ domain, url }));
  const overview = { type: 'ai_overview', markdown: `In short: ${keyword}.`, references };
  return [overview, advert, ...organic];
}

function lastMonths(keyword: string, volume: number) {
  const now = new Date(isoDaysAgo(0));
  return Array.from({ length: 12 }, (_, back) => {
    const month = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - 1 - back, 1));
    return {
      year: month.getUTCFullYear(),
      month: month.getUTCMonth() + 1,
      searchVolume: Math.round(volume * between(0.7, 1.3, `${keyword}|${back}`)),
    };
  });
}

type KeywordFigures = {
  searchVolume: number;
  cpc: number;
  competition: number;
  difficulty: number;
  intent: 'informational' | 'navigational' | 'commercial' | 'transactional';
  monthlySearches: { year: number; month: number; searchVolume: number }[];
};

/** Null for what nobody searches for. */
export function figuresOf(keyword: string, location: number): KeywordFigures | null {
  const key = `${keyword}|${location}`;
  const isKnown = topicOf(keyword) !== null || noise(`known|${key}`) > 0.4;
  if (!isKnown) return null;
  const words = keyword.split(' ').length;
  const searchVolume = Math.round(between(400, 60_000, `volume|${key}`) / words ** 2 / 10) * 10;
  return {
    searchVolume,
    monthlySearches: lastMonths(keyword, searchVolume),
    cpc: Number(between(0.2, 4.8, `cpc|${key}`).toFixed(2)),
    competition: Number(between(0.05, 0.95, `competition|${key}`).toFixed(2)),
    difficulty: Math.round(between(8, 72, `difficulty|${key}`) / Math.sqrt(words)),
    intent: /\b(app|free|iphone)\b/.test(keyword)
      ? 'transactional'
      : /\b(best|planner)\b/.test(keyword)
        ? 'commercial'
        : 'informational',
  };
}
