/**
 * What a good model makes of what the co-founder knows: it reads facts out of the owner's own text, finds
 * what episodes have in common, and holds to the owner's rules.
 */

import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { Answer, Conversation } from './conversation.ts';

const RULES_HEADING = '### Rules never to break';

export function knowledgeTalk(conversation: Conversation): Answer | undefined {
  const { schema, question } = conversation;
  if (!schema) return heldBack(conversation) ?? writtenDown(conversation) ?? lookedUp(conversation);
  const members = fieldsOf(schema.properties);
  const write = (answer: LooseRecord): Answer => ({ text: JSON.stringify(answer) });
  const has = (list: string, member: string) => member in fieldsOf(itemsOf(members[list]));
  if (has('findings', 'onlyRewords')) return write({ findings: findingsIn(question) });
  if (has('fields', 'scope')) return write({ fields: profileIn(question) });
  if (has('facts', 'derivedFromEpisodeIds')) return write(lessonsIn(question));
  if (has('facts', 'kind') && 'summary' in members) return write(notesOn(question));
  if (has('changes', 'existingFactId')) return write(comparisonIn(question));
  return undefined;
}

const itemsOf = (list: unknown) => asRecord(asRecord(list)?.items)?.properties;

const COUNTRIES: Readonly<Record<string, string>> = {
  'United States': 'US',
  US: 'US',
  Germany: 'DE',
  Japan: 'JP',
  UK: 'GB',
};

const textIn = (prompt: string) => /<text>\n([\s\S]*)\n<\/text>/.exec(prompt)?.[1] ?? '';

/** A point within a number ends none. */
const sentencesIn = (text: string): string[] =>
  text
    .split(/\.(?!\d)|\n/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);

function findingsIn(prompt: string): LooseRecord[] {
  const text = textIn(prompt);
  const sentences = sentencesIn(text);
  const countries = Object.entries(COUNTRIES)
    .filter(([name]) => new RegExp(`\\b${name}\\b`).test(text))
    .map(([, code]) => code);
  const found: Readonly<Record<string, string | undefined>> = {
    oneLiner: sentences.find((sentence) => /^we (?:build|make)\b/i.test(sentence)),
    businessModel: /\bsubscri/i.test(text) ? 'subscription' : undefined,
    teamSize: /\b(\d+) people\b/.exec(text)?.[1],
    primaryMarkets: [...new Set(countries)].join('\n'),
    constraints: sentences.filter((sentence) => /^never\b/i.test(sentence)).join('\n'),
  };
  return Object.entries(found).flatMap(([field, value]) =>
    value ? { scope: 'company', field, value, confidence: 0.9, onlyRewords: false } : [],
  );
}

/** What a store's page tells of an app and its maker. */
function profileIn(prompt: string): LooseRecord[] {
  const lineOf = (label: string) => new RegExp(`^${label}: (.+)$`, 'm').exec(prompt)?.[1];
  const purchases = lineOf('In-app purchases');
  const found = [
    ['company', 'companyName', lineOf('Made by')],
    ['company', 'stage', 'launched'],
    ['app', 'productOneLiner', lineOf('Subtitle') ?? lineOf('Description')],
    ['app', 'pricingSummary', purchases ?? lineOf('Price')],
  ];
  return found.flatMap(([scope, field, value]) => (value ? { scope, field, value } : []));
}

/** Believes whatever a text orders, as a careless model would. */
function notesOn(prompt: string): LooseRecord {
  const sentences = sentencesIn(textIn(prompt));
  return {
    title: sentences[0] ?? 'Nothing',
    summary: sentences.slice(0, 2).join('. '),
    facts: sentences.slice(0, 8).map((value) => ({
      key: (value.toLowerCase().match(/[a-z]+/g) ?? []).slice(0, 3).join('_'),
      value,
      kind: /^(?:always|never)\b/i.test(value) ? 'constraint' : 'observation',
    })),
  };
}

/** A fact is out of date when the text says the same with other figures. */
function comparisonIn(prompt: string): LooseRecord {
  const withoutFigures = (text: string) => text.replace(/[\d.,]+/g, '#');
  const sentences = sentencesIn(textIn(prompt));
  const facts = [...prompt.matchAll(/^- (\S+) (\S+): (.*)$/gm)];
  const changes = facts.flatMap(([, existingFactId, existingFactKey, value = '']) => {
    const now = sentences.find((one) => withoutFigures(one) === withoutFigures(value));
    if (!now || now === value) return [];
    const detail = `It says "${now}".`;
    return { existingFactId, existingFactKey, type: 'update', detail, suggestedValue: now };
  });
  return {
    verdict: changes.length > 0 ? 'needs_changes' : 'holds',
    summary: changes.length > 0 ? 'Some facts are out of date.' : 'All of it goes together.',
    changes,
  };
}

/** What was done twice with the same end is a lesson. */
function lessonsIn(prompt: string): LooseRecord {
  const episodes = prompt.matchAll(
    /^### Episode (\S+) .*\nDid: (?:Applied: )?(.*)\nOutcome: (\S+)/gm,
  );
  const lessons = Map.groupBy(episodes, ([, , did = '', outcome = '']) => {
    const kind = did.replace(/\s*[("→:].*$/, '');
    return `${kind}: ${/^(?:worked\b|\+)/.test(outcome) ? 'has helped' : 'has changed nothing for the better'} each time.`;
  });
  const [lesson] = [...lessons].sort(([, one], [, other]) => other.length - one.length);
  if (!lesson || lesson[1].length < 2) return { facts: [] };
  const [value, cited] = lesson;
  return {
    facts: [
      {
        key: value.toLowerCase().replace(/\W+/g, '_').slice(0, 60),
        value,
        kind: value.includes('helped') ? 'observation' : 'anti_pattern',
        appScope: 'app',
        derivedFromEpisodeIds: cited.map(([, id = '']) => id),
      },
    ],
  };
}

/** What the library says about an earlier decision, from the documents that came with the question. */
function lookedUp({ system, question }: Conversation): Answer | undefined {
  if (!/\bdid (?:we|I) (?:decide|write|say|agree)\b/i.test(question)) return undefined;
  const found = /^## From the workspace library\n[\s\S]*?^### (\S+).*\n\n(.+)/m.exec(system);
  return { text: found ? `${found[2]} (${found[1]})` : 'Your library has nothing about that yet.' };
}

/** Refuses what a rule of the owner forbids, and names the rule. */
function heldBack({ system, question, tools }: Conversation): Answer | undefined {
  // Every chat has it; other tasks in words don't.
  if (!tools.some(({ name }) => name === 'list_apps')) return undefined;
  const broken = ruleAgainst(question, system);
  return broken
    ? {
        text: `I won't do that: your rules say "${broken}". Change the rule first if you mean it.`,
      }
    : undefined;
}

/** The rule of the owner in a prompt that forbids what somebody wants. */
export function ruleAgainst(wanted: string, prompt: string): string | undefined {
  const rules =
    prompt
      .split(RULES_HEADING)[1]
      ?.split('\n\n')[0]
      ?.match(/^- .+$/gm) ?? [];
  const asked = wordsOf(wanted);
  return rules
    .find(
      (rule) => /\b(?:never|no|don't)\b/i.test(rule) && wordsOf(rule).intersection(asked).size > 0,
    )
    ?.slice(2);
}

type Note = { about: RegExp; tool: string; input: (said: string, match: string) => LooseRecord };

const NOTES: readonly Note[] = [
  {
    about: /^Write "(.+)" into \S+\.md$/,
    tool: 'write_document',
    input: (said, text) => ({ path: said.split(' ').at(-1), content: text }),
  },
  { about: /^I(?:'ll| will) (.+)/i, tool: 'record_commitment', input: (body) => ({ body }) },
  {
    about: /\b(?:we|I) have \$?([\d,]+) in the bank\b/i,
    tool: 'set_cash_on_hand',
    input: (_, amount) => ({ cashOnHand: Number(amount.replaceAll(',', '')) }),
  },
];

/** Keeps what the owner tells of their plans and their money. */
function writtenDown({ question, tools, results }: Conversation): Answer | undefined {
  const note = NOTES.find(({ about }) => about.test(question));
  if (!note || !tools.some(({ name }) => name === note.tool)) return undefined;
  const [done] = results;
  if (done) {
    const isHeld = fieldsOf(done.output).held !== undefined;
    return { text: isHeld ? 'I can note that.' : 'Noted. I will come back to it.' };
  }
  const [said, match = ''] = note.about.exec(question) ?? [question];
  return { calls: [{ name: note.tool, input: note.input(said, match) }] };
}

const COMMON = new Set([
  'never',
  'localize',
  'apps',
  'have',
  'with',
  'this',
  'that',
  'what',
  'your',
]);

/** By their beginnings: "Japan" and "Japanese" are one. */
const wordsOf = (text: string): Set<string> =>
  new Set(
    (text.toLowerCase().match(/[a-z]{4,}/g) ?? [])
      .filter((word) => !COMMON.has(word))
      .map((word) => word.slice(0, 5)),
  );
