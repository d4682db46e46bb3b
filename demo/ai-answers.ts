/** What the four AI assistants recommend when somebody asks them for an app of the company's kinds. */

import { isoDaysAgo } from '#common/days.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { listingsOf, type StoreListing } from './app-store-listings.ts';
import type { Company } from './company.ts';
import { between, noise } from './noise.ts';
import { rankedFor, topicOf, type Website } from './web-rankings.ts';

/** By the name that stands in the path. How much each likes the company's own apps differs. */
export const ASSISTANTS: Readonly<Record<string, { models: readonly string[]; favour: number }>> = {
  chat_gpt: { models: ['gpt-5.2', 'gpt-5-mini', 'gpt-4.1-mini'], favour: 0.52 },
  claude: { models: ['claude-opus-4-5', 'claude-haiku-4-5', 'claude-3-5-haiku'], favour: 0.34 },
  gemini: { models: ['gemini-3-pro', 'gemini-2.5-flash', 'gemini-2.5-flash-lite'], favour: 0.18 },
  perplexity: { models: ['sonar-pro', 'sonar'], favour: 0.42 },
};

/** Titles as people say them, without what is added for the store's search. */
const spoken = (name: string) => name.split(':')[0] ?? name;

const PRAISE = [
  'clear, quick to read and works offline',
  'a favourite of people who use it every day',
  'more than most need, but very thorough',
  'simple and free for the basics',
];

export function assistantAnswer(
  { company, websites }: { company: Company; websites: readonly Website[] },
  assistant: string,
  { user_prompt: question, model_name: model }: LooseRecord,
  day = isoDaysAgo(0),
) {
  const asked = String(question).toLowerCase();
  const topic = topicOf(asked);
  const found = topic ? recommended(company, topic, `${assistant}|${asked}`, day) : [];
  const isSearching = assistant === 'perplexity';
  const cited = isSearching ? rankedFor(websites, asked, day).slice(0, 5) : [];
  const lines = found.map(({ name }, place) => {
    const mark = cited[place] ? ` [${place + 1}]` : '';
    const praise = PRAISE[Math.floor(noise(`${name}|${asked}`) * PRAISE.length)];
    return `${place + 1}. **${spoken(name)}** – ${praise}.${mark}`;
  });
  const text =
    lines.length > 0
      ? `These apps are worth a look:\n\n${lines.join('\n')}\n\nTry one or two of them for a week.`
      : 'I can’t recommend a particular app for that.';
  const reasoning = isReasoning(String(model)) && {
    type: 'reasoning',
    sections: [{ type: 'summary_text', text: thoughtsOn(company), annotations: null }],
  };
  return {
    model_name: model,
    input_tokens: 24,
    output_tokens: 180,
    web_search: isSearching,
    money_spent: 0.0012,
    items: [
      ...(reasoning ? [reasoning] : []),
      {
        type: 'message',
        sections: [
          {
            type: 'text',
            text,
            annotations: isSearching
              ? cited.map(({ domain, name }) => ({
                  title: `The best apps of the year | ${name}`,
                  url: `https://${domain}/best-apps`,
                }))
              : null,
          },
        ],
      },
    ],
  };
}

/** Their thoughts come first, and cost as much as the answer. */
export const isReasoning = (model: string): boolean => /^(gpt-5|gemini-3)/.test(model);

/** Every app that came to mind, whether the answer names it or not. */
const thoughtsOn = (company: Company): string =>
  company.apps
    .map(({ name }, place) => `${place + 1}. **${spoken(name)}** – fits, but may be too special.`)
    .join('\n');

function recommended(company: Company, topic: string, key: string, day: string): StoreListing[] {
  const listed = listingsOf(company);
  const [path = ''] = key.split('|');
  const favour = ASSISTANTS[path]?.favour ?? 0;
  const others = listed
    .slice(company.apps.length)
    .filter(({ genre, ratings }) => genre.name === topic && ratings > 3000)
    .slice(0, 4)
    .filter(({ name }) => noise(`${key}|${name}`) > 0.25)
    .sort((one, other) => noise(`${key}|${one.name}`) - noise(`${key}|${other.name}`));
  const own = listed.find(({ genre }) => genre.name === topic);
  if (!own || noise(`${key}|${day}|own`) > favour) return others;
  return others.toSpliced(Math.floor(between(0, others.length + 1, `${key}|place`)), 0, own);
}
