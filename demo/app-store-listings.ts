/** What the public App Store lists: the company's apps, those that compete with them, and many others. */

import { addDays, isoDaysAgo } from '#common/days.ts';
import { type Company, iconOf, SEARCH_TERMS } from './company.ts';
import { between, noise } from './noise.ts';

export type StoreListing = {
  id: string;
  bundleId: string;
  name: string;
  subtitle: string;
  developer: string;
  description: string;
  genre: { id: string; name: string };
  iconUrl: string;
  rating: number;
  ratings: number;
  usdPrice: number;
  purchases: { name: string; usdPrice: number }[];
  /** The newest first. */
  versions: { version: string; day: string; notes: string }[];
  /** Pictures of the phone and of the tablet. */
  screenshots: { phone: number; pad: number };
};

const GENRES: Readonly<Record<string, string>> = {
  Weather: '6001',
  Utilities: '6002',
  Productivity: '6007',
  Lifestyle: '6012',
};

const genreOf = (name: string) => ({ id: GENRES[name] ?? '6002', name });

/** Name, subtitle and ratings, by category. */
const COMPETITORS: Readonly<Record<string, readonly (readonly [string, string, number])[]>> = {
  Weather: [
    ['Harbor Tides', 'Tide chart for sailors', 48_200],
    ['Swell Almanac', 'Surf forecast, every beach', 31_900],
    ['Moonwater', 'Tides and moon phases', 9_400],
    ['Gust & Gale', 'Wind map and sea weather', 22_700],
  ],
  Lifestyle: [
    ['Leafwise: Plant Identifier', 'Know every plant', 96_300],
    ['Sprout Diary', 'Garden planner and journal', 12_100],
    ['Waterday', 'Water reminder for plants', 27_800],
    ['Fern & Friends', 'Plant care made simple', 5_600],
  ],
  Productivity: [
    ['Margin', 'Notes that link themselves', 41_500],
    ['Slipbox', 'Simple notes and lists', 18_900],
    ['Inkwell Daily', 'Journal, diary and notes', 63_000],
    ['Paperweight', 'Write without noise', 3_200],
  ],
};

const OTHERS = 260;
const FIRST = [
  'Blue',
  'Bright',
  'Clever',
  'Daily',
  'Easy',
  'Handy',
  'Little',
  'My',
  'Smart',
  'Tiny',
];
const SECOND = [
  'Atlas',
  'Buddy',
  'Corner',
  'Desk',
  'Helper',
  'Keeper',
  'Lab',
  'Mate',
  'Nest',
  'Pal',
];

export function listingsOf(company: Company): StoreListing[] {
  const own = company.apps.map((app) => ({
    id: app.appleId,
    bundleId: app.bundleId,
    name: app.name,
    subtitle: app.subtitle,
    developer: company.name,
    description: `${app.name}: ${app.subtitle}.`,
    genre: genreOf(app.category),
    iconUrl: app.iconUrl,
    rating: app.averageRating,
    ratings: app.ratingsCount,
    usdPrice: 0,
    purchases: app.products.map(({ name, usdPrice }) => ({ name, usdPrice })),
    versions: [app.version, '1.9.2', '1.9.1', '1.9.0'].map((version, place) => ({
      version,
      // A bad week begins with the last update.
      day: (place === 0 && app.badFrom) || addDays(company.lastDay, -12 - place * 33),
      notes: place === 3 ? '' : 'Small improvements, and two bugs fewer.',
    })),
    screenshots: { phone: 4, pad: 2 },
  }));
  const competitors = Object.entries(COMPETITORS).flatMap(([category, apps], group) =>
    apps.map(([name, subtitle, ratings], place) =>
      strangerListing(String(1_450_100_000 + group * 1000 + place), {
        name,
        subtitle,
        category,
        ratings,
      }),
    ),
  );
  const others = Array.from({ length: OTHERS }, (_, place) => {
    const term = SEARCH_TERMS[place % SEARCH_TERMS.length] ?? '';
    const [first, second] = [FIRST[place % 10], SECOND[Math.floor(place / 10) % 10]];
    return strangerListing(String(990_000_000 + place), {
      name: `${first} ${second}${place % 3 === 0 ? `: ${term}` : ''}`,
      subtitle: place % 3 === 0 ? 'For every day' : `Your ${term}`,
      category: Object.keys(GENRES)[place % 4] ?? '',
      ratings: Math.round(between(3, 900, `ratings|${place}`)),
    });
  });
  return [...own, ...competitors, ...others];
}

type Stranger = { name: string; subtitle: string; category: string; ratings: number };

function strangerListing(
  id: string,
  { name, subtitle, category, ratings }: Stranger,
): StoreListing {
  const short = name.split(':')[0] ?? name;
  const developer = `${short.split(' ')[0]} Works`;
  return {
    id,
    bundleId: `com.${short.toLowerCase().replace(/\W+/g, '')}.app`,
    name,
    subtitle,
    developer,
    description: `${name}. ${subtitle}. Made with care by ${developer}.`,
    genre: genreOf(category),
    iconUrl: iconOf(name, Number(id)),
    rating: Number(between(3.4, 4.9, `rating|${id}`).toFixed(2)),
    ratings,
    usdPrice: noise(`paid|${id}`) > 0.9 ? 3.99 : 0,
    purchases: ratings > 1000 ? [{ name: `${short} Pro`, usdPrice: 24.99 }] : [],
    versions: releases(id),
    screenshots: { phone: 3, pad: Number(id) % 2 },
  };
}

const RELEASE_EVERY_DAYS = 34;

/** By the calendar, so that a release stays where it was when the next one comes. */
function releases(id: string): StoreListing['versions'] {
  const today = Math.floor(Date.parse(isoDaysAgo(0)) / 86_400_000);
  const offset = Math.floor(noise(`release|${id}`) * RELEASE_EVERY_DAYS);
  const newest = Math.floor((today - offset) / RELEASE_EVERY_DAYS);
  return [0, 1, 2, 3, 4].map((back) => {
    const release = newest - back;
    const day = new Date((release * RELEASE_EVERY_DAYS + offset) * 86_400_000);
    return {
      version: `${Math.floor(release / 12) - 40}.${release % 12}`,
      day: day.toISOString().slice(0, 10),
      notes: `Release ${release % 12}: faster, and easier to read.`,
    };
  });
}

/**
 * The store's order for a search: by its words, by what is known, and a little different every day. Where
 * little fits, apps follow that have nothing to do with it.
 */
export function searchListings(listings: readonly StoreListing[], term: string): StoreListing[] {
  const words = wordsOf(term);
  const day = isoDaysAgo(0);
  const scored = listings.map((listing, place) => {
    const name = wordsOf(listing.name);
    const rest = wordsOf(`${listing.subtitle} ${listing.genre.name} ${listing.description}`);
    const isIn = (text: string[]) => (word: string) => text.some((one) => one.startsWith(word));
    const fit = words.filter(isIn(name)).length * 3 + words.filter(isIn(rest)).length;
    const known = fit === 0 ? 0 : Math.log10(listing.ratings + 10);
    const luck = noise(`${term}|${day}|${listing.id}`);
    const isFiller = place >= listings.length - OTHERS;
    return { listing, fit, isFiller, score: fit * 4 + known + luck };
  });
  if (scored.every(({ fit }) => fit === 0)) return [];
  return scored
    .filter(({ fit, isFiller }) => fit > 0 || isFiller)
    .sort((one, other) => other.score - one.score)
    .map(({ listing }) => listing);
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

const ENDINGS = ['app', 'free', 'for beginners', 'widget', 'offline', 'planner', 'pro', 'today'];

/** What the store offers to finish a search with, the most searched first. */
export function suggestionsFor(listings: readonly StoreListing[], typed: string): string[] {
  const start = typed.trim().toLowerCase();
  if (!start) return [];
  const names = listings.slice(0, 40).map(({ name }) => name.toLowerCase());
  const terms = [...SEARCH_TERMS, ...names].filter((term) => term.startsWith(start));
  const longer = terms.length > 0 ? ENDINGS.map((ending) => `${terms[0]} ${ending}`) : [];
  return [...new Set([...terms, ...longer])].slice(0, 10);
}
