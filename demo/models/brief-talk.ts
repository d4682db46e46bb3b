/**
 * What a good model makes of an app's data when it writes the owner's briefing: it quotes the data's
 * own lines, so that every number stands in them, and proposes one change that can be carried out.
 */

import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { addedWords, subtitleFor } from './change-talk.ts';
import type { Answer, Conversation } from './conversation.ts';
import { ruleAgainst } from './knowledge-talk.ts';
import { valueForSchema } from './schema-value.ts';

const MAX_LINE = 180;

const LANGUAGES = new Intl.DisplayNames(['en'], { type: 'language' });

export function briefTalk({
  schema,
  system,
  question,
  tools,
  toolChoice,
}: Conversation): Answer | undefined {
  // Some clients ask for the form as the arguments of a tool.
  const tool = tools.find(({ name }) => typeof toolChoice === 'object' && name === toolChoice.name);
  const form = schema ?? tool?.parameters;
  const asked = fieldsOf(form?.properties);
  const write = (input: LooseRecord): Answer =>
    tool ? { calls: [{ name: tool.name, input }] } : { text: JSON.stringify(input) };
  if ('briefingMarkdown' in asked)
    return write(briefing(question, /A coding agent is connected \((\w+)/.exec(system)?.[1]));
  if ('verdict' in asked && 'issues' in asked) return write({ issues: [], verdict: 'ship' });
  const language = /Translate these alerts about an app into (\w+)/.exec(system)?.[1];
  if (language) return write({ alerts: translated(question, language) });
  if (form && 'findings' in asked && 'recommendedActions' in asked) {
    const filledIn = fieldsOf(valueForSchema(form, { question }));
    return write({ ...filledIn, ...specialistReport(question) });
  }
  return undefined;
}

/** It knows no other language, but says which one was asked for. */
const translated = (alerts: string, language: string) =>
  (JSON.parse(alerts) as { title: string; detail: string }[]).map(({ title, detail }) => ({
    title: `${title} (in ${language})`,
    detail,
  }));

/** "- App Store downloads 7d: 13,752 | 30d: 110,459 (-24% vs …)". */
const FIGURE = /^- (.+?) 7d(?: \([^)]*\))?: ([$€£]?[\d,.]*\d).*?\(([+−-]\d+(?:\.\d+)?)\s?%/gm;

const MAX_FIGURES = 4;

type Figure = { what: string; value: string; change: number };

function figuresOf(data: string): Figure[] {
  const figures = Array.from(data.matchAll(FIGURE), ([, what = '', value = '', change = '']) => ({
    what,
    value,
    change: Number(change.replace('−', '-')),
  }));
  return figures.slice(0, MAX_FIGURES);
}

const signed = (change: number) =>
  `${change > 0 ? '+' : change < 0 ? '−' : ''}${Math.abs(change)}%`;
const categoryOf = ({ what }: Figure) =>
  /revenue|proceeds|mrr/i.test(what) ? 'revenue' : 'downloads';

/** The first thing that an owner must know, when the data names one. */
const firstOfAll = (data: string): string | undefined =>
  /^## 🚨 First of all\n- ([^:\n]+)/m.exec(data)?.[1];

function headlineOf(data: string, figures: readonly Figure[]): string {
  const worst = firstOfAll(data);
  if (worst) return worst;
  const sizeOf = ({ change }: Figure) => Math.abs(change);
  const [largest] = figures.toSorted((one, other) => sizeOf(other) - sizeOf(one));
  if (!largest) return 'The stores have no figures yet';
  const { what, change } = largest;
  const verb = /s$/.test(what) ? 'are' : 'is';
  if (change === 0) return `${what} ${verb} as high as the week before`;
  return `${what} ${verb} ${change > 0 ? 'up' : 'down'} ${sizeOf(largest)}%`;
}

/** In the stores: what moves in web searches stands elsewhere in the data, in the same form. */
function risenKeywords(data: string): string[] {
  const inStores = data.match(/^## Keyword movement.*\n(?:- .*\n?)+/gm)?.join('') ?? '';
  const moves = inStores.matchAll(/"([^"\n]+)" #(\d+) ?→ ?#(\d+)/g);
  return Array.from(moves, ([, keyword, before, after]) => ({ keyword, before, after }))
    .filter(({ before, after }) => Number(after) < Number(before))
    .map(
      ({ keyword, before, after }) =>
        `"${keyword}" rose from #${before} to **#${after}** in search.`,
    )
    .slice(0, 2);
}

type Idea = { insight: string; advice: string; action?: LooseRecord };

/** What the data shows to be missing, the quickest to mend first. */
function ideaFrom(data: string): Idea | undefined {
  return subtitleIdea(data) ?? languageIdea(data);
}

function subtitleIdea(data: string): Idea | undefined {
  // What waits for the next version stands below what is live.
  const current = Array.from(data.matchAll(/^- Subtitle \(.+?\): (.+)$/gm)).at(-1)?.[1];
  const app = /^# (.+) \(app_id /m.exec(data)?.[1] ?? '';
  const proposedValue = subtitleFor(app);
  const [added] = current ? addedWords(current, proposedValue) : [];
  if (!added || /^ {2}- "Update subtitle.*dismissed/m.test(data)) return undefined;
  const rationale = `It keeps every word and adds "${added}", which people search for.`;
  return {
    insight: `The subtitle has room for "${added}", which people search for.`,
    advice: `I would approve the new subtitle today. ${rationale}`,
    action: {
      type: 'asc_metadata_update',
      field: 'subtitle',
      locale: 'en-US',
      proposedValue,
      rationale,
    },
  };
}

const REGIONS = new Intl.DisplayNames(['en'], { type: 'region' });

function languageIdea(data: string): Idea | undefined {
  const market = /^Top unlocalized markets:\n\s*• ([A-Z]{2}) — ([\d.]+%) share/m.exec(data);
  if (!market?.[1]) return undefined;
  const country = REGIONS.of(market[1]);
  return {
    insight: `${country} brings **${market[2]}** of the downloads, and reads the page in another language.`,
    advice: `I would have the page translated for ${country} next.`,
  };
}

function briefing(data: string, codingAgent?: string): LooseRecord {
  const figures = figuresOf(data);
  const waiting = data.match(/^.*\[Q\d+\].*$/gm) ?? [];
  const idea = ideaFrom(data);
  // Figures that are late are nothing that the owner has to mend.
  const worst = firstOfAll(data.replace(/^- (?:The .* figures end on|No new figures) .*\n/gm, ''));
  const reply = 'Reply to the newest unanswered App Store reviews.';
  const isReplyDue = data.includes('## Reviews that nobody has answered');
  const search = 'Find out what changed in the last days, and undo it if it was yours.';
  const sections = [
    [
      '📊 This period',
      figures.map((one) => `${one.what}: **${one.value}** in 7 days (${signed(one.change)}).`),
    ],
    ["✅ What's working", risenKeywords(data)],
    [
      "🎯 Today's focus",
      [
        ...(worst ? [`**~30 min** ${search}`] : []),
        ...(isReplyDue ? [`**~15 min** ${reply}`] : []),
      ],
    ],
    ['💡 One insight', worst || !idea ? [] : [idea.insight]],
    [
      '🤝 If I were you',
      worst ? ['I would leave everything else until this is clear.'] : idea ? [idea.advice] : [],
    ],
    ['⏰ Still waiting on you', waiting.map((line) => cleaned(line))],
  ] as const;
  const written = sections
    .filter(([, items]) => items.length > 0)
    .map(([title, items]) => [`**${title}**`, ...items.map((item) => `• ${item}`)].join('\n'));
  return {
    schemaVersion: 1,
    appId: /\b\d{9,13}\b/.exec(data)?.[0] ?? 'app',
    country: 'us',
    headline: headlineOf(data, figures),
    health: {},
    highlights: figures.map((one) => ({
      title: `${one.what} ${signed(one.change)}`,
      detail: `${one.value} in 7 days`,
      impact: one.change < 0 ? 'negative' : 'positive',
      category: categoryOf(one),
    })),
    prioritizedActions: [
      ...(worst
        ? [
            {
              priority: 'critical',
              category: 'product',
              action: search,
              rationale: worst,
              effort: 'M',
            },
          ]
        : []),
      ...(isReplyDue
        ? [
            {
              priority: 'medium',
              category: 'reviews',
              action: reply,
              rationale: 'An answer often brings a better rating.',
              effort: 'S',
            },
          ]
        : []),
    ],
    proposedExternalActions: [
      ...(idea?.action ? [idea.action] : []),
      ...(codingAgent ? [delegation(codingAgent)] : []),
      ...nextEpisode(data),
    ],
    briefingMarkdown: ['Good morning! Here is how your app is doing.', ...written].join('\n\n'),
  };
}

const delegation = (provider: string): LooseRecord => ({
  type: 'engineering_delegate',
  provider,
  title: 'Let the widget follow the chosen place',
  brief:
    'The widget shows the place that was chosen first. Make it follow the choice in the app.\n\nDone when a new choice shows within a minute, with a test for it. Deliver a draft pull request.',
  featureGap: 'The widget ignores the chosen place.',
  evidence: 'Several reviews of the last weeks mention it.',
  constraints: ['No new permission is asked for.'],
});

/** Of the first creator, unless an episode still waits. */
function nextEpisode(data: string): LooseRecord[] {
  const [, personaName, personaId] = /^### (.+) \(personaId: (.+)\)$/m.exec(data) ?? [];
  if (!personaId || data.includes('do not propose another this run')) return [];
  return [
    {
      ...{ type: 'ugc_clip', personaId, personaName },
      episode: Number(/^Next episode number: (\d+)$/m.exec(data)?.[1]),
      title: 'The neighbour asks',
      script: 'My neighbour asked how I always know when to leave. I just showed her my phone.',
      scene: 'On the stairs of an old apartment house, keys in hand',
      caption: 'She has it now, too. #smallthings #appsilove',
      rationale:
        'People who use the app tell others about it, and the last episode ended at the door.',
    },
  ];
}

function specialistReport(data: string): LooseRecord {
  // Who asks, and about which app, stands before.
  const figures = /\btoday is [\d-]+\.([\s\S]*)/.exec(data)?.[1] ?? data;
  const found = linesWithFigures(figures);
  const worthwhile = /^Worthwhile languages: (.+)$/m.exec(data)?.[1]?.split(', ') ?? [];
  const languages = worthwhile
    .filter((locale) => !ruleAgainst(LANGUAGES.of(locale) ?? '', data))
    .join(', ');
  return {
    status: found.length > 0 || languages ? 'completed' : 'skipped',
    summary:
      found[0] ??
      (languages
        ? `The App Store page is missing in ${languages}.`
        : 'The data holds too little evidence.'),
    findings: found.map((detail) => ({ title: 'In the data', detail })),
    recommendedActions: [],
    missionProposal: languages
      ? {
          kind: 'asc_localization',
          title: `Bring the App Store page into ${languages}`,
          objective: 'People there already download the app, and read its page in English.',
          targetLocales: languages.split(', '),
          rationale: 'These countries bring downloads without a page in their language.',
        }
      : undefined,
  };
}

/** The first lines that hold a figure: neither rules for the writer nor tables, records or customers' words. */
function linesWithFigures(data: string): string[] {
  return data
    .split('\n')
    .filter((line) => /\d/.test(line) && !/^\s*(?:[#|{}[\]"(]|- \[)/.test(line))
    .filter((line) => !/\b(?:never|must|do not|rules?|write|authoritative)\b/i.test(line))
    .map(cleaned)
    .filter((line) => line.length <= MAX_LINE)
    .slice(0, 3);
}

const cleaned = (line: string): string =>
  line
    .replace(/^\s*(?:[-*•]|\d+\.)\s+/, '')
    .replaceAll('**', '')
    .trim();
