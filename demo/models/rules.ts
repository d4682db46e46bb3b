/**
 * How the made-up models answer. They call the tools whose names and descriptions fit the question
 * and then report the figures that came back. A question that says "simulate" brings about what is
 * hard to get from a real provider:
 *
 *   simulate a rate limit · an outage · an unpaid bill · a refusal · a malformed call ·
 *   an unknown tool · a cut-off answer · an empty answer
 *
 * Followed by "of" and a provider (`simulate an outage of anthropic`) only that one does it, so the
 * next provider can take over.
 */

import { asRecord } from '#common/loose-values.ts';
import { adsTalk } from './ads-talk.ts';
import { briefTalk } from './brief-talk.ts';
import { changeTalk } from './change-talk.ts';
import {
  type Answer,
  type Conversation,
  ModelFailure,
  type ModelTool,
  type ToolCall,
  type ToolResult,
} from './conversation.ts';
import { firstQuestions } from './first-questions.ts';
import { keywordTalk } from './keyword-talk.ts';
import { knowledgeTalk } from './knowledge-talk.ts';
import { salesTalk } from './sales-talk.ts';
import { argumentsFor, canFillIn, type ValueHints, valueForSchema } from './schema-value.ts';
import { activeApp, storeTalk } from './store-talk.ts';
import { translationTalk } from './translation-talk.ts';
import { visibilityTalk } from './visibility-talk.ts';
import { whyTalk } from './why-talk.ts';

/** Undefined leaves the request to the next rule; a promise that stays open is a model that hangs. */
export type Rule = (conversation: Conversation) => Answer | undefined | Promise<Answer | undefined>;

const MAX_CALLS = 3;

export const DEFAULT_RULES: readonly Rule[] = [
  briefTalk,
  briefResearch,
  simulated,
  whyTalk,
  knowledgeTalk,
  keywordTalk,
  visibilityTalk,
  translationTalk,
  structuredAnswer,
  forcedCall,
  adsTalk,
  salesTalk,
  changeTalk,
  firstQuestions,
  storeTalk,
  fittingCalls,
  report,
];

const unpaidBill = {
  openai: () => new ModelFailure(429, 'You exceeded your current quota, please check your plan.'),
  anthropic: () => new ModelFailure(400, 'Your credit balance is too low to access the API.'),
  google: () => new ModelFailure(403, 'This API method requires billing to be enabled.'),
  moonshot: () => new ModelFailure(403, 'Your account is suspended: insufficient balance.'),
  deepseek: () => new ModelFailure(402, 'Insufficient Balance'),
};

function simulated(conversation: Conversation): Answer | undefined {
  const { provider, question, results } = conversation;
  const wish = /\bsimulate (?:an? )?([a-z -]+?)(?: of (\w+))?(?:[.,!?]|$)/i.exec(question);
  if (!wish || (wish[2] && wish[2].toLowerCase() !== provider)) return undefined;
  switch (wish[1]?.toLowerCase()) {
    case 'rate limit':
      throw new ModelFailure(429, 'Rate limit reached. Please slow down.', 1);
    case 'outage':
      throw new ModelFailure(provider === 'anthropic' ? 529 : 503, 'The service is overloaded.');
    case 'unpaid bill':
      throw unpaidBill[provider]();
    case 'refusal':
      return { refusal: "I can't help with that." };
    case 'cut-off answer':
      return { text: 'Last week your apps were downloaded', isCutOff: true };
    case 'empty answer':
      return { text: '' };
    case 'malformed call':
      return results.length > 0 ? undefined : brokenCall(conversation, '{"days": "seven", ');
    case 'unknown tool':
      return results.length > 0 ? undefined : { calls: [{ name: 'read_tea_leaves', input: {} }] };
    default:
      return undefined;
  }
}

function brokenCall({ tools }: Conversation, input: string): Answer | undefined {
  const [tool] = tools;
  return tool && { calls: [{ name: tool.name, input }] };
}

function structuredAnswer(conversation: Conversation): Answer | undefined {
  const { schema } = conversation;
  return schema
    ? { text: JSON.stringify(valueForSchema(schema, hintsOf(conversation))) }
    : undefined;
}

/** Before a briefing is written, the request holds all of an app's data in place of a question. */
function briefResearch({
  schema,
  system,
  question,
  tools,
  results,
}: Conversation): Answer | undefined {
  if (schema || !/\bbriefing about one of their apps\b/.test(system)) return undefined;
  const keyword = /^- Keywords \(.+?\): ([^,\n]+),/m.exec(question)?.[1];
  const isOffered = tools.some(({ name }) => name === 'get_keyword_movement');
  return keyword && isOffered && results.length === 0
    ? { calls: [{ name: 'get_keyword_movement', input: { keyword, period: '7d' } }] }
    : { text: 'The data holds what I need.' };
}

function forcedCall(conversation: Conversation): Answer | undefined {
  const { tools, toolChoice } = conversation;
  const name = typeof toolChoice === 'object' ? toolChoice.name : null;
  const tool = tools.find((one) => one.name === name);
  return tool && { calls: [callOf(tool, conversation, valueForSchema)] };
}

function fittingCalls(conversation: Conversation): Answer | undefined {
  const { question, results, tools, toolChoice } = conversation;
  if (results.length > 0 || toolChoice === 'none') return undefined;
  const fitting = tools
    .filter(({ parameters }) => canFillIn(parameters, hintsOf(conversation)))
    .filter(({ name }) => !ASKS_TO_KNOW.test(question) || !CHANGES.test(name))
    .map((tool) => ({ tool, fit: fitOf(tool, wordsOf(question)) }))
    .filter(({ fit }) => fit > 1)
    .sort((one, other) => other.fit - one.fit)
    .slice(0, MAX_CALLS)
    .map(({ tool }) => tool);
  const chosen = fitting.length > 0 || toolChoice !== 'required' ? fitting : tools.slice(0, 1);
  return chosen.length > 0
    ? { calls: chosen.map((tool) => callOf(tool, conversation, argumentsFor)) }
    : undefined;
}

function callOf(
  tool: ModelTool,
  conversation: Conversation,
  inputFor: typeof argumentsFor,
): ToolCall {
  return { name: tool.name, input: inputFor(tool.parameters, hintsOf(conversation)) };
}

/** The app is the one that the conversation is about, else the first store id that anybody names. */
function hintsOf({ question, system }: Conversation): ValueHints {
  const named = /\b\d{9,13}\b/.exec(`${question}\n${system}`)?.[0];
  return { question, appId: activeApp(system) ?? named };
}

/** What people ask, and what tools that answer it are called. */
const MEANINGS: Readonly<Record<string, readonly string[]>> = {
  week: ['metric', 'analytic', 'performance'],
  month: ['metric', 'analytic', 'performance'],
  sale: ['metric', 'revenue'],
  download: ['metric', 'analytic'],
  money: ['revenue', 'finance'],
  rank: ['keyword'],
  rating: ['review'],
};

/** Tools that change something are called only when the question asks for just that. */
const CHANGES =
  /^(propose|set|add|create|update|delete|remove|schedule|remember|record|resolve|trigger|approve|pause|write)_/;

const ASKS_TO_KNOW = /^(?:which|what|how|when|who|why|where)\b/i;

function fitOf(tool: ModelTool, asked: ReadonlySet<string>): number {
  const verb = CHANGES.exec(tool.name)?.[1];
  if (verb && !asked.has(verb)) return 0;
  const shared = (text: string) => [...wordsOf(text)].filter((word) => asked.has(word)).length;
  return 3 * shared(tool.name.replaceAll('_', ' ')) + Math.min(shared(tool.description), 3);
}

function wordsOf(text: string): Set<string> {
  const words = (text.toLowerCase().match(/[a-z]{3,}/g) ?? []).map((word) =>
    word.replace(/s$/, ''),
  );
  return new Set(words.flatMap((word) => [word, ...(MEANINGS[word] ?? [])]));
}

function report({ results }: Conversation): Answer {
  if (results.length === 0) {
    return { text: 'I have no figures on that. Ask me about downloads, revenue or subscribers.' };
  }
  return { text: results.map(lineOf).join('\n') };
}

function lineOf({ name, output }: ToolResult): string {
  const source = name.replaceAll('_', ' ');
  const problem = typeof output === 'string' ? output : asRecord(output)?.error;
  if (typeof problem === 'string') return `- ${source}: ${problem}`;
  const figures = figuresIn(output).slice(0, 6);
  const listed = figures.map(([label, value]) => `${label} ${value.toLocaleString('en-US')}`);
  return `- ${source}: ${listed.join(', ') || 'nothing yet'}`;
}

/** Every number of a result with the name it stands under. */
function figuresIn(value: unknown, label = ''): [label: string, value: number][] {
  if (typeof value === 'number') return [[label, value]];
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    figuresIn(member, /^\d+$/.test(key) ? label : words(key)),
  );
}

function words(key: string): string {
  return key
    .replaceAll('_', ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase();
}
