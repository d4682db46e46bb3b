/** What a good model says to the questions that everybody asks first, beside those on sales. */

import { getActionTitle } from '#common/action-types.ts';
import { readAskedPeriods } from '#common/asked-periods.ts';
import { sumOf } from '#common/figures.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { Answer, Conversation } from './conversation.ts';
import { ABOUT_ALL_APPS, daysAsked } from './store-talk.ts';

type Talk = {
  about: RegExp;
  /** Whose answer it needs; without one it says the same each time. */
  tool?: string;
  input?: (question: string) => LooseRecord;
  say: (output: LooseRecord, system: string) => string;
};

const QUOTED = /"([^"]+)"|“([^”]+)”/;
const quotedIn = (question: string) => QUOTED.exec(question)?.slice(1).find(Boolean);

const TALKS: readonly Talk[] = [
  {
    about: /^(?:hi|hello|hey|good (?:morning|evening))\b.{0,12}$/i,
    say: () => 'Hello! Ask me how your apps are doing, or what you could change next.',
  },
  // What the buttons of a briefing's to-dos ask.
  {
    about: /^About today's briefing: "reply\b/i,
    tool: 'get_unanswered_reviews',
    say: replySteps,
  },
  {
    about: /^About today's briefing: "find out what changed\b/i,
    tool: 'asc_list_app_versions',
    say: searchSteps,
  },
  {
    about: /^(?:please )?write\b.*\b(?:push|notification)\b/i,
    say: () =>
      'How about this? "We have missed you. Have a look at what is new: it takes ten seconds."',
  },
  {
    about: /\bwhat can you do\b|\bwho are you\b|^help\b/i,
    say: () =>
      "I know your apps' downloads, revenue, subscribers and countries, and I suggest changes, which wait for your approval. Ask me how last week went.",
  },
  {
    about: /\b(?:chat ?gpt|claude|gemini|perplexity)\b/i,
    tool: 'ai_visibility_overview',
    input: (question) => ({
      model: /\b(?:claude|gemini|perplexity)\b/i.exec(question)?.[0].toLowerCase() ?? 'chatgpt',
    }),
    say: assistantVisibility,
  },
  {
    about: /\bactive (?:users?|devices?)\b|\bonline now\b/i,
    tool: 'analytics_summary',
    input: (question) => ({ range: /\btoday\b/i.test(question) ? 'today' : '30d' }),
    say: ({ range, kpis, onlineUsers }) =>
      `${range === 'today' ? 'Today' : 'In the last 30 days'} ${whole(fieldsOf(fieldsOf(kpis).activeUsers).value)} people used the app; ${whole(onlineUsers)} have it open now.`,
  },
  {
    about: /\b(?:our|my|the) (?:web ?)?sites?\b/i,
    say: () => "I can't look up the ranks of your website. You find them under SEO.",
  },
  {
    about: /\bposts?\b/i,
    say: () => "I can't look up your posts. You find them under Social Media.",
  },
  {
    about: /\bmrr\b/i,
    tool: 'revenuecat_overview',
    say: monthlyRevenue,
  },
  {
    about: /\bmrr\b|\barr\b|\bsubscri|\bchurn\b|\btrials?\b/i,
    tool: 'get_subscription_metrics',
    input: () => ({ days: 30 }),
    say: subscriptions,
  },
  {
    about: /\bcountr(?:y|ies)\b|\bmarkets?\b/i,
    tool: 'get_country_breakdown',
    input: () => ({ days: 30, topN: 5 }),
    say: countries,
  },
  {
    about: /\bandroid\b|\bgoogle play\b/i,
    tool: 'google_play_analytics_overview',
    input: (question) => ({ days: /\bweek\b/i.test(question) ? 7 : 30 }),
    say: androidInstalls,
  },
  {
    about: /\bwhy\b.*\b(?:downloads?|installs?|sales)\b|\btrends?\b/i,
    tool: 'get_daily_downloads',
    input: () => ({ days: 14 }),
    say: (output, system) => causeIn(system) ?? downloadTrend(output),
  },
  {
    about: /\bimpressions?\b|\bconversions?\b/i,
    tool: 'get_daily_downloads',
    input: (question) => ({ days: daysAsked(question) }),
    say: storeVisits,
  },
  {
    about: /^(?:please )?track\b.*["“]/i,
    tool: 'track_keyword',
    input: (question) => ({ keyword: quotedIn(question) ?? '' }),
    say: ({ keyword, alreadyTracked }) =>
      alreadyTracked ? `You track "${keyword}" already.` : `Done. You now track "${keyword}".`,
  },
  {
    about: /^(?:please )?watch\b.*\d{6,}/i,
    tool: 'add_competitor',
    input: (question) => ({ competitorAppId: /\d{6,}/.exec(question)?.[0] ?? '' }),
    say: ({ alreadyTracked }) =>
      alreadyTracked ? 'You watch that app already.' : 'Done. You now watch that app too.',
  },
  {
    about: /\b(?:spike|drop)\b.*\b(?:was|because|came from)\b/i,
    tool: 'explain_signal',
    input: (question) => ({ explanation: question }),
    say: ({ resolvedSummary }) =>
      resolvedSummary
        ? `Thank you. That settles this alert: ${resolvedSummary}`
        : 'Thank you, I will remember that.',
  },
  {
    about: /\bsince the last briefing\b/i,
    tool: 'get_daily_downloads',
    input: () => ({ days: 14 }),
    say: downloadTrend,
  },
  {
    about: /\blocali[sz]ation drafts?\b/i,
    tool: 'list_localizations',
    say: ({ localizations }) => {
      const drafts = asArray(localizations)
        .map(fieldsOf)
        .filter(({ status }) => status === 'draft');
      return drafts.length > 0
        ? `These wait to be published: ${drafts.map(({ locale }) => locale).join(', ')}.`
        : 'No. Every text that you have here is in the store.';
    },
  },
  {
    about: /\bkeywords?\b.*\bgo after\b/i,
    tool: 'keyword_gap',
    say: ({ opportunities }) => {
      const [best] = asArray(opportunities).map(fieldsOf);
      return best
        ? `"${best.keyword}": a competitor is found for it, and you are not.`
        : 'Add some competitors first: then I can tell which keywords they have and you lack.';
    },
  },
  {
    about: /\bkeywords\b.*\b(?:ranks?|moved)\b/i,
    tool: 'list_tracked_keywords',
    say: ({ keywords, untracked }) =>
      [...asArray(keywords), ...asArray(untracked)]
        .map(fieldsOf)
        .filter(({ rank }) => rank)
        .map(({ keyword, rank, placesGained7d: gained }) => {
          const moved = gained
            ? `, ${Number(gained) > 0 ? 'up' : 'down'} ${Math.abs(Number(gained))}`
            : '';
          return `- "${keyword}": number ${rank}${moved}`;
        })
        .join('\n') || "None of this app's keywords has been measured yet.",
  },
  {
    about: /\bkeywords?\b.*\btrack|\btrack.*\bkeywords?\b/i,
    tool: 'list_tracked_keywords',
    say: ({ keywords }) => {
      const names = asArray(keywords).map((one) => `"${fieldsOf(one).keyword}"`);
      return names.length > 0
        ? `You track ${new Intl.ListFormat('en').format(names)}.`
        : "You don't track any keywords of this app yet.";
    },
  },
  {
    about: /\bwho\b.*\branks?\b.*["“]/i,
    tool: 'keyword_ranks_matrix',
    input: (question) => ({ keyword: quotedIn(question) ?? '' }),
    say: ({ apps }) => {
      const lines = asArray(apps).slice(0, 5).map(fieldsOf);
      return lines.map(({ rank, title }) => `${rank}. ${title}`).join('\n') || 'Nobody.';
    },
  },
  {
    about: /\brank\b.*["“]|\bkeyword\b.*["“]/i,
    tool: 'get_keyword_rank',
    input: (question) => ({ keyword: quotedIn(question) ?? '' }),
    say: ({ keyword, rank }) =>
      rank
        ? `You are number ${rank} for "${keyword}".`
        : `The store doesn't show the app for "${keyword}".`,
  },
  {
    about: /\bkeywords?\b|\brank/i,
    say: () =>
      'Which keyword do you mean? Put it in quotes, as in: where do I rank for "tide charts"?',
  },
  {
    about: /\bversions?\b/i,
    tool: 'asc_list_app_versions',
    say: ({ versions }) => {
      const lines = asArray(versions)
        .map(fieldsOf)
        .map(({ versionString, state }) => `- **${versionString}**: ${words(state)}`);
      return ['App Store Connect has these versions:', '', ...lines].join('\n');
    },
  },
  {
    about: /\bconnected\b|\bconnections?\b/i,
    tool: 'list_integrations',
    say: connections,
  },
  {
    about: /\breviews?\b.*\b(?:answer|reply)\b/i,
    tool: 'get_unanswered_reviews',
    say: ({ reviews }) => {
      const groups = Map.groupBy(asArray(reviews).map(fieldsOf), ({ title }) => title);
      const lines = [...groups].map(([title, alike]) => {
        const { rating, store, body } = alike[0] ?? {};
        const count = alike.length > 1 ? ` (${alike.length} alike)` : '';
        return `- **${title ?? store}**, ${rating} of 5 stars${count}: ${body}`;
      });
      return lines.length > 0
        ? ['These wait for an answer, the newest first:', '', ...lines].join('\n')
        : 'None of your bad reviews waits for an answer.';
    },
  },
  {
    about: /\breviews?\b(?!.*\b(?:issue|ticket)\b)|\bcomplain|\bratings?\b/i,
    tool: 'get_recent_reviews',
    input: (question) => ({
      limit: 20,
      ...(/\bone[- ]star\b/i.test(question) && { ratingMax: 1 }),
    }),
    say: newestReviews,
  },
  {
    about: /\btik ?tok\b/i,
    tool: 'tiktok_ads_performance',
    input: daysIn,
    say: (found) => `Your ads on TikTok ${costAndResults(found)}.`,
  },
  {
    about: /\bmeta\b|\bfacebook\b|\binstagram\b/i,
    tool: 'meta_ads_performance',
    input: daysIn,
    say: ({ adAccounts }) =>
      asArray(adAccounts)
        .map(fieldsOf)
        .map((account) => `The app's ads in "${account.adAccountName}" ${costAndResults(account)}.`)
        .join('\n\n'),
  },
  {
    about:
      /\b(?:ads?|campaigns?)\b.*\b(?:stop|pause|cut|profitab\w*|worth|pay|earn)\b|\b(?:stop|pause|cut)\b.*\b(?:ads?|campaigns?)\b/i,
    tool: 'apple_ads_profitability',
    input: (question) => ({
      level: 'campaign',
      ...(ABOUT_ALL_APPS.test(question) && { appId: 'all' }),
    }),
    say: adsVerdict,
  },
  {
    about: /\bads?\b|\bcampaigns?\b/i,
    tool: 'apple_ads_campaigns',
    input: (question) => ({
      ...daysIn(question),
      ...(ABOUT_ALL_APPS.test(question) && { appId: 'all' }),
    }),
    say: adSpend,
  },
  {
    about: /\bhow long\b.*\b(?:cash|money)\b|\brunway\b/i,
    tool: 'list_finance',
    say: runway,
  },
  {
    about: /\b(?:raise|lower|change)\b.*\bprices?\b/i,
    tool: 'get_subscription_metrics',
    input: () => ({ days: 30 }),
    say: priceAdvice,
  },
  {
    about: /\bwhat did you (?:change|do)\b/i,
    tool: 'list_recent_actions',
    input: () => ({ status: 'applied' }),
    say: ({ actions }) => {
      const lines = asArray(actions)
        .map(fieldsOf)
        .map(
          ({ action_type: type, payload, applied_at: at }) =>
            `- ${String(at).slice(0, 10)}: ${getActionTitle({ ...fieldsOf(payload), type: String(type) })}`,
        );
      return lines.length > 0
        ? ['With your approval:', '', ...lines].join('\n')
        : 'Nothing: you approved no change of this app yet.';
    },
  },
  {
    about: /\bcommitments?\b|\bpromised?\b/i,
    tool: 'list_commitments',
    say: ({ commitments }) => {
      const lines = asArray(commitments)
        .map(fieldsOf)
        .map(
          ({ body, dueAt }) => `- ${body}${dueAt ? ` (due ${String(dueAt).slice(0, 10)})` : ''}`,
        );
      return lines.length > 0 ? ['You said:', '', ...lines].join('\n') : 'Nothing is open.';
    },
  },
  {
    about: /\bcompetitors?\b|\bcompetition\b/i,
    tool: 'get_competitor_snapshot',
    say: ({ competitors }) => {
      const names = asArray(competitors).map((one) => String(fieldsOf(one).name));
      return names.length > 0
        ? `You watch ${new Intl.ListFormat('en').format(names)}.`
        : "You don't watch any competitors of this app yet.";
    },
  },
];

/** Undefined for any other question, and where the tool isn't offered. */
export function firstQuestions({
  question,
  system,
  results,
  tools,
}: Conversation): Answer | undefined {
  const isOffered = (wanted: string) => tools.some(({ name }) => name === wanted);
  // Every chat has it; other tasks in words don't.
  if (!isOffered('list_apps')) return undefined;
  const talk = TALKS.find(({ about, tool }) => about.test(question) && (!tool || isOffered(tool)));
  if (!talk) return undefined;
  const { tool, input, say } = talk;
  if (!tool) return { text: say({}, system) };
  const answered = results.find(({ name }) => name === tool);
  if (!answered) return { calls: [{ name: tool, input: input?.(question) ?? {} }] };
  const output = fieldsOf(answered.output);
  return { text: output.error ? `I can't tell: ${output.error}` : say(output, system) };
}

const money = (value: unknown, currency: unknown) =>
  Number(value).toLocaleString('en', { style: 'currency', currency: String(currency) });
const dollars = (value: unknown) => money(value, 'USD');
const whole = (value: unknown) => Number(value ?? 0).toLocaleString('en');

const words = (name: unknown) => String(name).replaceAll('_', ' ').toLowerCase();

/** A line for each app. */
function monthlyRevenue({ projects }: LooseRecord): string {
  const lines = asArray(projects)
    .map(fieldsOf)
    .map(({ project, metrics, error }) => {
      const metric = asArray(metrics)
        .map(fieldsOf)
        .find(({ id }) => id === 'mrr');
      return `- **${project}**: ${metric ? dollars(metric.value) : (error ?? 'unknown')}`;
    });
  return ['Your monthly recurring revenue, as RevenueCat has it:', '', ...lines].join('\n');
}

function assistantVisibility(found: LooseRecord): string {
  const { score } = fieldsOf(found.visibilityScore);
  const before = fieldsOf(found.trend).visibilityScorePrev;
  const change = typeof before === 'number' ? `, after ${before} at the scan before` : '';
  return `Your visibility there is ${score} of 100${change}. It names your app for ${found.intentsCovered} of the ${found.intentsTotal} things you track, up to ${found.scoredAt}.`;
}

function androidInstalls({ apps, note }: LooseRecord): string {
  const lines = asArray(apps).map((app) => {
    const { value, from, to } = fieldsOf(fieldsOf(app).installs);
    return `- **${fieldsOf(app).appName}**: ${whole(value)} installs from ${from} to ${to}`;
  });
  return lines.length > 0 ? ['On Google Play:', '', ...lines].join('\n') : String(note);
}

function replySteps({ reviews }: LooseRecord): string {
  const [newest, ...others] = asArray(reviews).map(fieldsOf);
  if (!newest) return 'None of your bad reviews waits for an answer any more.';
  const { title, body, reviewer } = newest;
  const alike = others.filter((one) => one.title === title).length;
  return [
    `1. Open Reviews and begin with "${title ?? body}" by ${reviewer}${alike > 0 ? `: ${alike} more say the same` : ''}.`,
    '2. Press Reply and paste this:',
    '',
    '> Thank you for telling us, and sorry for the trouble. We are working on it, and will write here once it is mended.',
    '',
    '3. When the update is out, change the answer and ask them to try again.',
  ].join('\n');
}

function searchSteps({ versions }: LooseRecord, system: string): string {
  const live = asArray(versions)
    .map(fieldsOf)
    .find(({ state }) => state === 'READY_FOR_SALE');
  const day = String(live?.createdDate ?? '').slice(0, 10);
  const said = /one star: (“.+”)$/m.exec(system)?.[1];
  return [
    `1. Version ${live?.versionString} is live since ${day}: compare that day with the one on which the figures began to fall.`,
    said
      ? `2. Install it anew and try what people write: ${said}`
      : '2. Install it anew and go through the first minutes as a new customer.',
    '3. Mend what you find, and ask Apple for an expedited review.',
  ].join('\n');
}

/** The worst that runs, beside the one that earns most. */
function adsVerdict({ rows, dateRange, error }: LooseRecord): string {
  const known = asArray(rows)
    .map(fieldsOf)
    .filter(({ profit, spend }) => typeof profit === 'number' && Number(spend) > 0)
    .sort((one, other) => Number(one.profit) - Number(other.profit));
  const [worst, best] = [known[0], known.at(-1)];
  if (!worst || !best) return String(error ?? 'Nobody knows yet what your ads earn.');
  const told = ({ name, spend, profit }: LooseRecord) => {
    const result = Number(profit) < 0 ? 'lost' : 'earned';
    return `**${name}** cost ${dollars(spend)} and ${result} ${dollars(Math.abs(Number(profit)))}`;
  };
  const { from, to } = fieldsOf(dateRange);
  const days = `from ${from} to ${to}, after the stores' share`;
  if (Number(worst.profit) >= 0)
    return `I would stop none: each of them pays. ${told(worst)} ${days}.`;
  return `I would stop the first of these. ${told(worst)} ${days}. ${best === worst ? '' : `${told(best)}.`}`.trim();
}

function runway({ cashOnHand, runway: found }: LooseRecord): string {
  const { runwayMonths, monthlyBurnUsd, notes } = fieldsOf(found);
  if (typeof runwayMonths === 'number') {
    return `For ${runwayMonths} months: you spend ${dollars(monthlyBurnUsd)} a month more than comes in.`;
  }
  if (cashOnHand === null) return 'Tell me how much cash you have and what you pay every month.';
  return `I can't tell. ${asArray(notes).join(' ')}`;
}

function priceAdvice({ totals }: LooseRecord): string {
  const { churnPctPerMonth: churn, trialConversionPct: conversion } = fieldsOf(totals);
  if (typeof churn !== 'number') return 'Let us wait until subscribers have come and gone a while.';
  return churn > 12
    ? `Not now: ${churn}% of your subscribers leave in a month. Find out why first.`
    : `I would test it with new customers: ${conversion}% of trials become paid, and only ${churn}% of your subscribers leave in a month.`;
}

function daysIn(question: string): LooseRecord {
  return readAskedPeriods(question).periods[0] ?? { days: 30 };
}

function costAndResults({ totals, currency }: LooseRecord): string {
  const { spend, results } = fieldsOf(totals);
  return `cost ${money(spend, currency)} and brought ${whole(results)} results`;
}

function adSpend({ totals, campaigns, appFilter, from, to, note }: LooseRecord): string {
  const { spend, installs, currency } = fieldsOf(totals);
  if (spend === undefined) return String(note);
  const names = asArray(campaigns)
    .map(fieldsOf)
    .map((one) => `- **${one.name}**: ${money(one.spend, one.currency)}`);
  return [
    `From ${from} to ${to} ${appFilter === 'all' ? 'all your' : "the app's"} Apple Ads cost ${money(spend, currency)} and brought ${whole(installs)} installs:`,
    '',
    ...names,
  ].join('\n');
}

/** The newest of each store. */
function newestReviews({ reviews, note }: LooseRecord): string {
  const newest = Map.groupBy(asArray(reviews).map(fieldsOf), ({ store }) => store);
  const lines = [...newest].map(([store, [review = {}]]) => {
    const { rating, title, body, createdAt } = review;
    const text = [title, body].filter(Boolean).join(': ');
    return `- **${store}**, ${rating} of 5 stars on ${String(createdAt).slice(0, 10)}: ${text}`;
  });
  const found = lines.length > 0 ? ['The newest:', '', ...lines] : ['I found no such review.'];
  return [...found, ...(note ? ['', String(note)] : [])].join('\n');
}

function connections({ connected, dataConnections }: LooseRecord): string {
  const accounts = Object.entries(fieldsOf(dataConnections)).map(([name, state]) => {
    const { connected: isConnected, unknown, lastError } = fieldsOf(state);
    const told = unknown ?? (isConnected ? 'connected' : 'not connected');
    return `- **${name}**: ${told}${lastError ? `, but its last sync failed: ${lastError}` : ''}`;
  });
  const services = asArray(connected).map((one) => `- **${fieldsOf(one).provider}**: connected`);
  return ['This is connected:', '', ...accounts, ...services].join('\n');
}

function subscriptions({ latest, totals }: LooseRecord): string {
  const { date, mrrUsd, payingSubscribers } = fieldsOf(latest);
  if (!date) return 'This app has no subscription figures yet. Sync App Store Connect first.';
  const { lostSubscribers: lost, netSubs, churnPctPerMonth: churn } = fieldsOf(totals);
  return [
    `On ${date} you had ${whole(payingSubscribers)} paying subscribers`,
    mrrUsd ? `, worth ${dollars(mrrUsd)} a month` : '',
    '.',
    typeof lost === 'number'
      ? ` Over the last 30 days ${whole(lost + Number(netSubs))} came and ${whole(lost)} left: ${churn}% in a month.`
      : '',
  ].join('');
}

function countries({ countries: listed }: LooseRecord): string {
  const rows = asArray(listed).map(fieldsOf);
  if (rows.length === 0) return 'No sales by country are here yet. Sync App Store Connect first.';
  const nameOf = new Intl.DisplayNames('en', { type: 'region' });
  const lines = rows.map(
    ({ country, downloads, proceedsUsd }) =>
      `- **${nameOf.of(String(country).toUpperCase())}**: ${whole(downloads)} downloads and ${dollars(proceedsUsd)}`,
  );
  return ['These countries led the last 30 days:', '', ...lines].join('\n');
}

function storeVisits({ totals, note }: LooseRecord): string {
  const { conversionPct, ...visits } = fieldsOf(totals);
  const { value: impressions, from, to } = fieldsOf(visits.impressions);
  const { value: pageViews } = fieldsOf(visits.pageViews);
  if (typeof impressions !== 'number') {
    return 'No impressions of this app are here yet. Sync App Store Connect first.';
  }
  const conversion =
    typeof conversionPct === 'number'
      ? ` Of all who saw the page, ${conversionPct}% downloaded the app.`
      : '';
  return [
    `From ${from} to ${to} search and browse brought ${whole(impressions)} impressions and ${whole(pageViews)} views of the app's page.${conversion}`,
    ...(note ? ['', String(note)] : []),
  ].join('\n');
}

/** What the morning's warnings say of a fall, where people write why. */
function causeIn(system: string): string | null {
  const fall = /^- (.+ downloads are (?:still )?down \d+%)/m.exec(system)?.[1];
  const reviews = /^- (\d+ of \d+ reviews in 24 hours gave one star): (.+)$/m.exec(system);
  return fall && reviews ? `${fall}, and people say why: ${reviews[2]} ${reviews[1]}.` : null;
}

function downloadTrend({ series }: LooseRecord): string {
  const days = asArray(series).map(fieldsOf);
  const change = (name: string) => {
    // Impressions and page views end some days before downloads.
    const known = days.flatMap((day) => (day[name] === null ? [] : Number(day[name])));
    const share = sumOf(known.slice(0, 7)) / sumOf(known.slice(7)) - 1;
    return `${share < 0 ? 'fell' : 'rose'} by ${Math.abs(share * 100).toFixed(1)}%`;
  };
  return days.length < 14
    ? 'I need two weeks of downloads to compare, and have fewer.'
    : `Against the week before, downloads ${change('downloads')} and visits to your page ${change('pageViews')}.`;
}
