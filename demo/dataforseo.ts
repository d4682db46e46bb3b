/** DataForSEO over the made-up web. It refuses what the real one refuses, and bills what it bills. */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { isoDaysAgo } from '#common/days.ts';
import { ISO_COUNTRIES } from '#common/iso-countries.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { APP_STORE_STOREFRONTS } from '#common/storefronts.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { ASSISTANTS, assistantAnswer, isReasoning } from './ai-answers.ts';
import type { Company } from './company.ts';
import { between, noise } from './noise.ts';
import { type DemoService, startService } from './service.ts';
import {
  figuresOf,
  rankedFor,
  resultPage,
  searchesAround,
  topicOf,
  type Website,
  websitesOf,
} from './web-rankings.ts';

export type DataForSeoService = DemoService & {
  variables: Record<string, string>;
  login: string;
  password: string;
  /** Every task, in order. */
  tasks: LooseRecord[];
  /** What the account still pays for, in US dollars. */
  setBalance: (dollars: number) => void;
  /** Orders a failure of the next tasks of a path, which is billed all the same. */
  failTasks: (failure: { on: string; code: number; message: string; times?: number }) => void;
};

type Result = {
  /** In US dollars. */
  cost: number;
  result: unknown[] | null;
  code?: number;
  message?: string;
};

const LOGIN = 'seo@lanternrow.example';
const PASSWORD = 'lantern-row-data';

/** In US dollars: the first page of ten results, or each task and each of its items. */
const PRICES = {
  searchPage: 0.002,
  labs: [0.012, 0.000_12],
  backlinks: [0.024, 0.000_036],
  googleAds: 0.09,
} as const;

/** As a share of the first one's price. */
const LATER_PAGE = 0.75;

const MOST_LABS_KEYWORDS = 700;
const MOST_ADS_KEYWORDS = 1000;
const ADS_TASKS_A_MINUTE = 12;

/** Searches with them are slower to find, and cost five times as much. */
const OPERATOR = /\b(?:site|link|define|id|info|filetype|(?:all)?in(?:url|title|text|anchor)):/i;

const OK = { code: 20_000, message: 'Ok.' };
const NO_RESULTS = { code: 40_102, message: 'No Search Results.' };
const refused = (code: number, message: string): Result => ({
  cost: 0,
  result: null,
  code,
  message,
});
const invalid = (field: string) => refused(40_501, `Invalid Field: '${field}'.`);

export async function startDataForSeo(company: Company): Promise<DataForSeoService> {
  const websites = websitesOf(company);
  const tasks: LooseRecord[] = [];
  let failures: { on: string; code: number; message: string; times: number }[] = [];
  let balance = 48.2;
  let adsTasks: number[] = [];

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use(async (c, next) => {
    const sent = (c.req.header('authorization') ?? '').replace(/^Basic /, '');
    if (Buffer.from(sent, 'base64').toString() === `${LOGIN}:${PASSWORD}`) return next();
    return c.json(envelope({ code: 40_100, message: 'You are not Authorized.' }), 401);
  });
  app.get('/v3/appendix/user_data', (c) =>
    c.json(reply(c.req.path, {}, { cost: 0, result: [{ login: LOGIN, money: { balance } }] })),
  );

  app.get('/v3/dataforseo_labs/locations_and_languages', (c) =>
    c.json(reply(c.req.path, {}, { cost: 0, result: LOCATIONS })),
  );

  const live = (path: string, answer: (task: LooseRecord) => Result) => {
    app.post(path, async (c: Context) => {
      const sent = asArray(await c.req.json());
      const task = fieldsOf(sent[0]);
      if (sent.length !== 1) {
        return c.json(envelope({ code: 40_000, message: 'You can set only one task at a time.' }));
      }
      const outcome = answer(task);
      if (outcome.cost > balance) {
        return c.json(envelope({ code: 40_200, message: 'Payment Required.' }), 402);
      }
      tasks.push({ path, ...task });
      const failure = failures.find(({ on, times }) => times > 0 && path.includes(on));
      if (failure) failure.times -= 1;
      balance = Number((balance - outcome.cost).toFixed(4));
      return c.json(
        reply(path, task, failure ? { ...outcome, ...failure, result: null } : outcome),
      );
    });
  };

  live('/v3/serp/google/organic/live/advanced', (task) => {
    const keyword = decodeURIComponent(String(task.keyword));
    const depth = Number(task.depth ?? 10);
    if (!keyword || keyword.length > 700) return invalid('keyword');
    if (!task.location_code) return invalid('location_code');
    if (!task.language_code) return invalid('language_code');
    if (depth > 200) return invalid('depth');
    const found = resultPage(company, websites, keyword, isoDaysAgo(0)).slice(0, depth);
    // Google loads some overviews only after the page; waiting for them costs as much as the first page.
    const isLate = ({ type }: LooseRecord) =>
      type === 'ai_overview' && noise(`late|${keyword}`) > 0.5;
    const waits = task.load_async_ai_overview === true;
    const items = found.map((item) =>
      isLate(item) && !waits ? { type: item.type, asynchronous_ai_overview: true } : item,
    );
    const organic = found.filter(({ type }) => type === 'organic').length;
    const laterPages = Math.max(Math.ceil(organic / 10) - 1, 0);
    const pages = (1 + laterPages * LATER_PAGE) * (OPERATOR.test(keyword) ? 5 : 1);
    const paid = pages + (waits && found.some(isLate) ? 1 : 0);
    const cost = Number((PRICES.searchPage * paid).toFixed(4));
    return { cost, result: [{ keyword, se_results_count: 4_120_000, items }] };
  });

  const labs = (path: string, answer: (task: LooseRecord, location: number) => unknown[] | null) =>
    live(`/v3/dataforseo_labs/google/${path}/live`, (task) => {
      const location = Number(task.location_code);
      const place = LOCATIONS.find(({ location_code: code }) => code === location);
      if (!place) return invalid('location_code');
      if (!isListed(place, task.language_code)) return invalid('language_code');
      const keywords = asArray(task.keywords);
      if (keywords.length > MOST_LABS_KEYWORDS || keywords.some(isRefused)) {
        return invalid('keywords');
      }
      if (Number(task.limit ?? 100) > 1000) return invalid('limit');
      const items = answer(task, location);
      const cost = costOf(PRICES.labs, items ?? []);
      if (!items) return { cost, result: null, ...NO_RESULTS };
      return { cost, result: [{ items_count: items.length, items }] };
    });

  labs('keyword_overview', ({ keywords }, location) =>
    asArray(keywords).map((keyword) => keywordData(String(keyword), location)),
  );
  labs('related_keywords', ({ keyword, limit }, location) =>
    searchesAround(topicOf(String(keyword)) ?? '')
      .slice(0, Number(limit))
      .map((related) => ({ keyword_data: keywordData(related, location) }))
      .filter(({ keyword_data }) => keyword_data.keyword_info.search_volume),
  );
  labs('keyword_suggestions', ({ keyword, limit }, location) =>
    ['', ' app', ' online', ' free', ' 2027', ' review', ' alternative']
      .slice(0, Number(limit))
      .map((ending) => keywordData(`${keyword}${ending}`, location)),
  );
  labs('ranked_keywords', ({ target, limit = 100, filters, order_by: order }, location) => {
    const deepest = asArray(filters).length > 0 ? 30 : 100;
    const ranked = rankedKeywords(websites, String(target), location);
    const visits = ({ place, volume }: Ranked) => visitsOf(place, volume);
    if (String(order).includes('etv')) ranked.sort((one, other) => visits(other) - visits(one));
    const found = ranked.filter(({ place }) => place <= deepest).slice(0, Number(limit));
    return found.length === 0 ? null : found.map(({ item }) => item);
  });
  labs('domain_rank_overview', ({ target }, location) => {
    const ranked = rankedKeywords(websites, String(target), location);
    return ranked.length === 0 ? null : [{ metrics: { organic: organicMetrics(ranked) } }];
  });
  labs('relevant_pages', ({ target, limit = 100 }, location) => {
    const ranked = rankedKeywords(websites, String(target), location);
    return ['', 'guide', 'blog/how-to', 'pricing', 'blog/news']
      .slice(0, Number(limit))
      .map((page, place) => ({
        page_address: `https://${target}/${page}`,
        metrics: { organic: organicMetrics(ranked.filter((_, at) => at % 5 === place)) },
      }));
  });
  labs('competitors_domain', ({ target, limit = 100 }, location) => {
    const own = websites.find(({ domain }) => domain === target);
    if (!own) return null;
    const mine = rankedKeywords(websites, own.domain, location).length;
    return websites
      .filter(({ topic, domain }) => domain === target || topic === null || topic === own.topic)
      .slice(0, Number(limit))
      .map(({ domain, authority }) => ({
        domain,
        avg_position: between(4, 40, `average|${domain}`),
        intersections: Math.round(mine * (domain === target ? 1 : authority)),
        full_domain_metrics: { organic: { etv: Math.round(authority * 84_000) } },
      }));
  });
  live(
    '/v3/keywords_data/google_ads/search_volume/live',
    ({ keywords, location_code: location }) => {
      const asked = asArray(keywords).map(String);
      adsTasks = adsTasks.filter((at) => at > Date.now() - 60_000);
      if (adsTasks.length >= ADS_TASKS_A_MINUTE) {
        return refused(40_202, 'The rate limit per minute has been exceeded.');
      }
      adsTasks.push(Date.now());
      if (
        asked.length > MOST_ADS_KEYWORDS ||
        asked.some(
          (keyword) => isRefused(keyword) || /[?!\p{Extended_Pictographic}]/u.test(keyword),
        )
      ) {
        return invalid('keywords');
      }
      const result = asked.map((keyword) => {
        const figures =
          noise(`ads|${keyword}`) > 0.5 ? figuresOf(`${keyword} app`, Number(location)) : null;
        return {
          keyword,
          search_volume: figures?.searchVolume ?? null,
          cpc: figures?.cpc ?? null,
          competition: figures ? 'LOW' : null,
          competition_index: figures ? Math.round(figures.competition * 100) : null,
          monthly_searches: null,
        };
      });
      return { cost: PRICES.googleAds, result };
    },
  );

  const links = (path: string, answer: (website: Website, task: LooseRecord) => LooseRecord) =>
    live(`/v3/backlinks/${path}/live`, (task) => {
      const website = websites.find(({ domain }) => domain === task.target);
      const result = website ? answer(website, task) : { target: task.target, backlinks: 0 };
      return { cost: costOf(PRICES.backlinks, asArray(result.items)), result: [result] };
    });
  const linking = ({ domain }: Website, limit: unknown) =>
    websites
      .filter((other) => other.domain !== domain && noise(`link|${domain}|${other.domain}`) > 0.45)
      .sort((one, other) => other.authority - one.authority)
      .slice(0, Number(limit ?? 100));
  links('summary', (website) => {
    const count = linking(website, 1000).length;
    return {
      target: website.domain,
      first_seen: '2021-03-09 08:14:02 +00:00',
      rank: Math.round(website.authority * 520),
      backlinks: count * 7,
      backlinks_spam_score: 6,
      broken_backlinks: 3,
      referring_domains: count,
      referring_main_domains: count - 2,
      referring_ips: count - 5,
      referring_domains_nofollow: Math.round(count / 4),
      referring_links_tld: { example: count * 6, com: count, org: 4 },
    };
  });
  links('referring_domains', (website, { limit }) => ({
    items: linking(website, limit).map(({ domain, authority }) => ({
      domain,
      rank: Math.round(authority * 520),
      backlinks: 7,
      backlinks_spam_score: Math.round(between(0, 30, `spam|${domain}`)),
      first_seen: '2024-06-02 11:40:00 +00:00',
    })),
  }));
  links('anchors', (website) => ({
    items: [website.name, website.domain, 'this app', null].map((anchor, place) => ({
      anchor,
      backlinks: 120 - place * 28,
      referring_domains: 31 - place * 7,
      first_seen: '2023-01-17 04:00:00 +00:00',
    })),
  }));
  links('backlinks', (website, { limit }) => ({
    items: linking(website, limit).map(({ domain, authority }, place) => ({
      url_from: `https://${domain}/articles/${place + 3}`,
      url_to: `https://${website.domain}/`,
      domain_from: domain,
      anchor: place % 4 === 0 ? null : website.name,
      dofollow: place % 3 !== 0,
      page_from_rank: Math.round(authority * 300),
      first_seen: '2025-10-11 19:22:41 +00:00',
      is_new: place % 9 === 0,
    })),
  }));

  for (const [assistant, { models }] of Object.entries(ASSISTANTS)) {
    const responses = `/v3/ai_optimization/${assistant}/llm_responses`;
    const listed = models.map((name) => ({ model_name: name, reasoning: isReasoning(name) }));
    app.get(`${responses}/models`, (c) =>
      c.json(reply(c.req.path, {}, { cost: 0, result: listed })),
    );
    live(`${responses}/live`, (task) => {
      if (!models.includes(String(task.model_name))) return invalid('model_name');
      const question = String(task.user_prompt ?? '');
      if (!question || question.length > 500) return invalid('user_prompt');
      const country = task.web_search_country_iso_code;
      const isCountry = assistant !== 'gemini' && /^[A-Z]{2}$/.test(String(country));
      if (country !== undefined && !isCountry) return invalid('web_search_country_iso_code');
      const result = [assistantAnswer({ company, websites }, assistant, task)];
      return { cost: 0.0018, result };
    });
  }

  const service = await startService(app, (status) =>
    envelope({ code: status * 100, message: `Failed with ${status}` }),
  );
  return {
    ...service,
    recover: () => {
      service.recover();
      failures = [];
    },
    variables: addressVariables({ dataforseo: service.address }),
    login: LOGIN,
    password: PASSWORD,
    tasks,
    setBalance: (dollars) => {
      balance = dollars;
    },
    failTasks: (failure) => failures.push({ times: 1, ...failure }),
  };
}

const costOf = ([task, item]: readonly [number, number], items: readonly unknown[]) =>
  task + items.length * item;

const envelope = ({ code, message }: typeof OK) => ({
  version: '0.1.20261201',
  status_code: code,
  status_message: message,
  cost: 0,
  tasks: null as unknown,
});

/** The form of every answer. */
export function reply(path: string, task: LooseRecord, outcome: Result): LooseRecord {
  const { cost, result, code = OK.code, message = OK.message } = outcome;
  const answered = {
    status_code: code,
    status_message: message,
    cost,
    path: path.split('/').slice(1),
  };
  return { ...envelope(OK), cost, tasks: [{ ...answered, data: task, result }] };
}

const isRefused = (keyword: unknown) =>
  String(keyword).length > 80 || String(keyword).split(/\s+/).length > 10;

const languageNames = new Intl.DisplayNames('en', { type: 'language' });

/** Countries with a second language, and languages with a code of the provider's own. */
const LANGUAGES: Readonly<Record<string, string>> = {
  ca: 'en fr',
  gr: 'el en',
  hk: 'en zh-TW',
  no: 'nb',
  tw: 'zh-TW',
};

/** Labs knows each country in these languages alone. */
const LOCATIONS = APP_STORE_STOREFRONTS.map(({ code, name, language }) => {
  const country = ISO_COUNTRIES.find(({ alpha2 }) => alpha2 === code.toUpperCase());
  return {
    location_code: 2000 + Number(country?.numeric),
    location_name: name,
    location_code_parent: null,
    country_iso_code: code.toUpperCase(),
    location_type: 'Country',
    available_languages: (LANGUAGES[code] ?? language).split(' ').map((languageCode) => ({
      available_sources: ['google'],
      language_name: languageNames.of(languageCode),
      language_code: languageCode,
    })),
  };
});

const isListed = ({ available_languages: listed }: (typeof LOCATIONS)[number], language: unknown) =>
  listed.some(({ language_code: code }) => code === language);

/** Labs tells what it has stored, which may be weeks old. */
const lookedDaysAgo = (keyword: string) => Math.round(between(2, 30, `looked|${keyword}`));

function keywordData(keyword: string, location: number) {
  const figures = figuresOf(keyword, location);
  const volume = figures?.searchVolume ?? null;
  return {
    keyword,
    location_code: location,
    keyword_info: {
      search_volume: volume,
      cpc: figures?.cpc ?? null,
      competition: figures?.competition ?? null,
      monthly_searches:
        figures?.monthlySearches.map(({ searchVolume, ...month }) => ({
          ...month,
          search_volume: searchVolume,
        })) ?? null,
    },
    keyword_properties: { keyword_difficulty: figures?.difficulty ?? null },
    search_intent_info: figures && { main_intent: figures.intent },
    serp_info: { last_updated_time: `${isoDaysAgo(lookedDaysAgo(keyword))} 04:12:09 +00:00` },
  };
}

type Ranked = { place: number; volume: number; item: LooseRecord };

const visitsOf = (place: number, volume: number) => volume * 0.3 * 0.82 ** (place - 1);

/** The most searched first. */
function rankedKeywords(websites: readonly Website[], target: string, location: number): Ranked[] {
  const website = websites.find(({ domain }) => domain === target.toLowerCase());
  if (!website?.topic) return [];
  const searches = [...searchesAround(website.topic), website.name.toLowerCase()];
  return searches
    .flatMap((keyword): Ranked[] => {
      const place = rankedFor(websites, keyword, isoDaysAgo(0)).indexOf(website) + 1;
      const data = keywordData(keyword, location);
      const volume = data.keyword_info.search_volume ?? 0;
      if (place === 0 || place > 100) return [];
      const url = `https://${website.domain}/${place % 3 === 0 ? 'guide' : ''}`;
      const found = { type: 'organic', rank_group: place, rank_absolute: place + 2, url };
      const serp_item = { ...found, etv: visitsOf(place, volume) };
      return [{ place, volume, item: { keyword_data: data, ranked_serp_element: { serp_item } } }];
    })
    .sort((one, other) => other.volume - one.volume);
}

const RANGES = [1, 3, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100];

function organicMetrics(ranked: readonly Ranked[]): LooseRecord {
  const ranges = RANGES.map((last, at) => {
    const first = (RANGES[at - 1] ?? 0) + 1;
    const within = ranked.filter(({ place }) => place >= first && place <= last);
    return [first === last ? `pos_${last}` : `pos_${first}_${last}`, within.length];
  });
  const etv = ranked.reduce((sum, { place, volume }) => sum + visitsOf(place, volume), 0);
  return {
    ...Object.fromEntries(ranges),
    count: ranked.length,
    etv,
    estimated_paid_traffic_cost: etv * 1.3,
    is_new: 6,
    is_up: 21,
    is_down: 14,
    is_lost: 3,
  };
}
