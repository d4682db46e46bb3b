/** How a good model uses the store's tools: it reads every app's figures before it says how they did. */

import { isoDaysAgo } from '#common/days.ts';
import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { MAX_DAYS_BEHIND } from '#common/periods.ts';
import type { Answer, Conversation, ToolCall } from './conversation.ts';

const ABOUT_FIGURES =
  /\b(?:how (?:did|do|does|are|were|is|was|many|much)|what about)\b.*\b(?:apps?|portfolio|downloads?|revenue|sales|week|month|doing|it)\b|\bsummar|\bhow's\b|\b(?:today|yesterday|this week)\b/i;
export const ABOUT_ALL_APPS = /\b(?:apps|portfolio)\b/i;

export function storeTalk(conversation: Conversation): Answer | undefined {
  const { question, tools } = conversation;
  const has = (name: string) => tools.some((tool) => tool.name === name);
  return ABOUT_FIGURES.test(question) && has('list_apps') && has('get_daily_downloads')
    ? storeFigures(conversation)
    : undefined;
}

/** The one that the question names, or else the one that the chat is about. */
export const appAsked = (
  { question, system }: Pick<Conversation, 'question' | 'system'>,
  listed: readonly LooseRecord[],
): LooseRecord | undefined =>
  listed.find(({ app_name: name }) => question.includes(String(name))) ??
  listed.find(({ app_id: id }) => String(id) === activeApp(system));

function storeFigures({ question, results, system, tools }: Conversation): Answer {
  const failure = results.map(({ output }) => asRecord(output)?.error).find(Boolean);
  if (failure) return { text: `I can't tell, since the figures didn't load: ${failure}` };
  if (ABOUT_ALL_APPS.test(question)) return allApps(question, results[0]?.output);
  const outputs = (name: string) =>
    results.filter((result) => result.name === name).map(({ output }) => fieldsOf(output));
  const [list] = outputs('list_apps');
  if (!list) return { calls: [{ name: 'list_apps', input: {} }] };
  const listed = asArray(list.apps).map(fieldsOf);
  const active = appAsked({ question, system }, listed);
  // Both builds of a product have its name.
  const wanted = listed.filter((app) => app.app_name === active?.app_name);
  const [app] = wanted.filter(({ platform }) => platform === 'ios');
  const isOnGooglePlay = wanted.some(({ platform }) => platform !== 'ios');

  const downloads = outputs('get_daily_downloads');
  const [play] = outputs('google_play_app_analytics');
  const days = daysAsked(question);
  if (downloads.length === 0 && !play) {
    const calls = app ? callsFor(app, days) : [];
    const isOffered = tools.some(({ name }) => name === 'google_play_app_analytics');
    if (isOnGooglePlay && isOffered) {
      calls.push({ name: 'google_play_app_analytics', input: { days } });
    }
    return { calls };
  }
  const installs = play ? `${countOf(play.installs).toLocaleString('en')} installs` : '';
  const installsEnd = lastDayOf(play?.installs);
  if (!app) {
    return {
      text: `${periodOf(days, installsEnd)} ${active?.app_name} had ${installs} on Google Play.`,
    };
  }

  const sold = fieldsOf(fieldsOf(downloads[0]?.totals).downloads);
  const lastDay = lastDayOf(sold);
  if (!lastDay) return { text: NO_FIGURES };
  const [money] = outputs('get_country_breakdown');
  const earned = Number(asRecord(money?.totals)?.proceedsUsd ?? 0);
  const onPlay = installs && `, and ${installs} on Google Play`;
  // Each store's figures end on a day of their own.
  const until = installs && installsEnd !== lastDay ? ` (up to ${installsEnd})` : '';
  return {
    text: [
      `${periodOf(days, lastDay)} ${app.app_name} had ${inWords(countOf(sold), earned)}${onPlay && ` in the App Store${onPlay}${until}`}.`,
      '',
      `From the App Store Connect Sales reports, up to ${lastDay}.`,
    ].join('\n'),
  };
}

const NO_FIGURES = 'No App Store figures are here yet. Sync them first.';

/** One call tells of them all. */
function allApps(question: string, output: unknown): Answer {
  const days = daysAsked(question);
  if (!output) return { calls: [{ name: 'get_daily_downloads', input: { appId: 'all', days } }] };
  const { apps, totals } = fieldsOf(output);
  const { downloads, proceedsUsd } = fieldsOf(totals);
  const lastDay = lastDayOf(downloads);
  if (!lastDay) return { text: NO_FIGURES };
  const lines = asArray(apps).map((app) => {
    const { appName, ...sold } = fieldsOf(app);
    return `- **${appName}**: ${inWords(Number(sold.downloads), Number(sold.proceedsUsd))}`;
  });
  return {
    text: [
      `${periodOf(days, lastDay)} your apps had ${inWords(countOf(downloads), countOf(proceedsUsd))}.`,
      '',
      ...lines,
      '',
      `From the App Store Connect Sales reports, up to ${lastDay}.`,
    ].join('\n'),
  };
}

/** Of a figure, which also has its days. */
const countOf = (figure: unknown) => Number(fieldsOf(figure).value ?? 0);

/** The app that the conversation is about, as the instructions name it. */
export function activeApp(system: string): string | undefined {
  return /ACTIVE app_id for this turn: (\S+)\./.exec(system)?.[1];
}

function callsFor({ app_id: id }: LooseRecord, days: number): ToolCall[] {
  const appId = String(id);
  return [
    { name: 'get_daily_downloads', input: { appId, days } },
    { name: 'get_country_breakdown', input: { appId, days, topN: 50 } },
  ];
}

/** The tools look back 90 days at most. */
export function daysAsked(question: string): number {
  const asked = Number(/\b(\d+)[- ]days?\b/i.exec(question)?.[1]);
  if (/\byesterday\b/i.test(question)) return 1;
  return Math.min(asked || (/\bmonth\b/i.test(question) ? 30 : 7), 90);
}

const lastDayOf = (figure: unknown) => String(fieldsOf(figure).to ?? '');

/** The newest days that a store has told of may be long over. */
function periodOf(days: number, lastDay: string): string {
  if (days === 1) return lastDay === isoDaysAgo(1) ? 'Yesterday' : `On ${lastDay}`;
  return lastDay < isoDaysAgo(MAX_DAYS_BEHIND)
    ? `In the ${days} days up to ${lastDay}`
    : `Over the last ${days} days`;
}

const inWords = (downloads: number, revenue: number) =>
  `${downloads.toLocaleString('en')} downloads and ${revenue.toLocaleString('en', { style: 'currency', currency: 'USD' })} of revenue`;
