/**
 * What a good model says when an owner asks what came in: of the app, for the days and in the language of the
 * question. "And the month before?" goes on with what was asked last.
 */

import { readAskedPeriods } from '#common/asked-periods.ts';
import { isoDaysAgo } from '#common/days.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { PeriodQuery } from '#common/periods.ts';
import type { Answer, Conversation } from './conversation.ts';
import { ABOUT_ALL_APPS, appAsked } from './store-talk.ts';

type Told = { name: string; span: string; apple: string; play: string | null };

type Language = {
  earnings: RegExp;
  downloads?: RegExp;
  /** In English, for whoever reads the days. */
  days?: Readonly<Record<string, string>>;
  earned: (told: Told) => string;
  downloaded: (told: Told) => string;
};

const LANGUAGES: readonly Language[] = [
  {
    earnings: /\b(?:what|how much)\b.*\b(?:earn(?:ed)?|ma[dk]e|income)\b/,
    earned: ({ name, span, apple, play }) =>
      `${name} earned ${apple} in the App Store after Apple's share${play ? `, and customers paid ${play} on Google Play` : ''} (${span}).`,
    downloaded: ({ name, span, apple, play }) =>
      `${name} had ${apple} downloads in the App Store${play ? ` and ${play} installs on Google Play` : ''} (${span}).`,
  },
  {
    earnings: /\bwie ?viel\b.*\b(?:verdient|eingenommen|umsatz)\b/,
    downloads: /\bwie ?viele\b.*\bdownloads\b/,
    days: { 'letzten monat': 'last month', 'letzte woche': 'last week', gestern: 'yesterday' },
    earned: ({ name, span, apple, play }) =>
      `${name} hat im App Store nach Apples Anteil ${apple} verdient${play ? `, und auf Google Play haben Kunden ${play} bezahlt` : ''} (${span}).`,
    downloaded: ({ name, span, apple, play }) =>
      `${name} hatte im App Store ${apple} Downloads${play ? ` und auf Google Play ${play} Installationen` : ''} (${span}).`,
  },
  {
    earnings: /\bcuanto\b.*\b(?:gane|ganamos|ingres\w*)\b/,
    downloads: /\bcuantas\b.*\bdescargas\b/,
    days: { 'mes pasado': 'last month', 'semana pasada': 'last week', ayer: 'yesterday' },
    earned: ({ name, span, apple, play }) =>
      `${name} ganó ${apple} en el App Store después de la parte de Apple${play ? `, y en Google Play los clientes pagaron ${play}` : ''} (${span}).`,
    downloaded: ({ name, span, apple, play }) =>
      `${name} tuvo ${apple} descargas en el App Store${play ? ` y ${play} instalaciones en Google Play` : ''} (${span}).`,
  },
  {
    earnings: /\bne kadar\b.*\bkazan/,
    downloads: /\bkac\b.*\bindirme/,
    earned: ({ name, span, apple, play }) =>
      `${name}, App Store'da Apple'ın payından sonra ${apple} kazandı${play ? `; Google Play'de müşteriler ${play} ödedi` : ''} (${span}).`,
    downloaded: ({ name, span, apple, play }) =>
      `${name}, App Store'da ${apple} kez indirildi${play ? `; Google Play'de ${play} kurulum oldu` : ''} (${span}).`,
  },
];

const GOES_ON = /^(?:and|what about|how about|und|y|ve|peki)\b/;
const DOWNLOADS = /\b(?:how many|what about)\b.*\b(?:downloads?|installs?)\b/;

type Asked = { language: Language; isOfMoney: boolean };

function subjectOf(question: string): Asked | null {
  const text = normalizeIntentText(question);
  for (const language of LANGUAGES) {
    if (language.earnings.test(text)) return { language, isOfMoney: true };
    if (language.downloads?.test(text)) return { language, isOfMoney: false };
  }
  return null;
}

function daysOf(question: string, earlier: readonly PeriodQuery[] = []): readonly PeriodQuery[] {
  let text = normalizeIntentText(question);
  for (const { days = {} } of LANGUAGES) {
    for (const [own, english] of Object.entries(days)) text = text.replace(own, english);
  }
  return readAskedPeriods(text, { earlier }).periods;
}

/** As the tools take them. */
function windowOf({ days = 7, ago = 0, from, to }: PeriodQuery): LooseRecord {
  if (from) return { from, ...(to && { to }) };
  return ago ? { from: isoDaysAgo(days + ago), to: isoDaysAgo(ago + 1) } : { days };
}

export function salesTalk(conversation: Conversation): Answer | undefined {
  const { question, earlier = [], results, tools } = conversation;
  const needed = ['list_apps', 'get_country_breakdown', 'google_play_analytics_overview'];
  if (!needed.every((wanted) => tools.some(({ name }) => name === wanted))) return undefined;
  const before = earlier.at(-1) ?? '';
  const goesOn = GOES_ON.test(normalizeIntentText(question));
  const isOfDownloads = { language: LANGUAGES[0] as Language, isOfMoney: false };
  const asked =
    subjectOf(question) ??
    (goesOn
      ? (subjectOf(before) ?? (DOWNLOADS.test(before.toLowerCase()) ? isOfDownloads : null))
      : null);
  const [period = goesOn ? undefined : { days: 7 }] = daysOf(question, daysOf(before));
  if (!asked || !period) return undefined;

  const found = (name: string) =>
    results.filter((result) => result.name === name).map(({ output }) => fieldsOf(output));
  const [list] = found('list_apps');
  if (!list) return { calls: [{ name: 'list_apps', input: {} }] };
  const isOfAll = ABOUT_ALL_APPS.test(question);
  const one = isOfAll ? undefined : appAsked(conversation, asArray(list.apps).map(fieldsOf));
  const wanted = asArray(list.apps)
    .map(fieldsOf)
    .filter(({ app_name: name }) => !one || name === one.app_name);
  const sales = found('get_country_breakdown');
  const window = windowOf(period);
  if (sales.length === 0) {
    const apple = wanted.filter(({ platform }) => platform === 'ios');
    return {
      calls: [
        ...apple.map(({ app_id: appId }) => ({
          name: 'get_country_breakdown',
          input: { appId: String(appId), ...window },
        })),
        { name: 'google_play_analytics_overview', input: window },
      ],
    };
  }
  const names = [...new Set(wanted.map(({ app_name: name }) => String(name)))];
  return { text: answerOf(asked, names, sales, found('google_play_analytics_overview')) };
}

function answerOf(
  { language, isOfMoney }: Asked,
  names: readonly string[],
  sales: readonly LooseRecord[],
  overviews: readonly LooseRecord[],
): string {
  const problem = sales.find(({ error }) => error)?.error;
  if (problem) return `I can't tell: ${problem}`;
  const sum = (values: readonly unknown[]) =>
    values.reduce<number>((total, value) => total + Number(value ?? 0), 0);
  const text = (value: number) =>
    isOfMoney
      ? value.toLocaleString('en', { style: 'currency', currency: 'USD' })
      : value.toLocaleString('en');
  const apple = sum(
    sales.map(({ totals }) => fieldsOf(totals)[isOfMoney ? 'proceedsUsd' : 'downloads']),
  );
  const play = overviews
    .flatMap(({ apps }) => asArray(apps).map(fieldsOf))
    .filter(({ appName }) => names.includes(String(appName)))
    .map((app) => fieldsOf(app[isOfMoney ? 'revenueUsd' : 'installs']))
    // Google tells of a day some days later.
    .filter(({ value }) => typeof value === 'number');
  const [{ from, to } = {}] = sales;
  const end = play[0]?.to;
  const told: Told = {
    name: names.join(', '),
    span: `${from} – ${to}${end && end !== to ? `; Google Play: ${play[0]?.from} – ${end}` : ''}`,
    apple: text(apple),
    play: play.length > 0 ? text(sum(play.map(({ value }) => value))) : null,
  };
  return isOfMoney ? language.earned(told) : language.downloaded(told);
}
