/** A plausible value for a JSON schema: what a model would fill in, without thinking. */

import { isoDaysAgo } from '#common/days.ts';
import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';
import type { JsonSchema } from './conversation.ts';

/** What the conversation tells about values, such as the app that it is about. */
export type ValueHints = { appId?: string | undefined; question: string };

const MAX_DEPTH = 12;

export function valueForSchema(schema: JsonSchema, hints: ValueHints): unknown {
  const resolve = (part: unknown): JsonSchema => {
    const record = asRecord(part) ?? {};
    const target = typeof record.$ref === 'string' ? record.$ref.split('/').slice(1) : null;
    if (!target) return { ...limitsIn(record.description), ...record };
    const found = target.reduce<unknown>((place, key) => asRecord(place)?.[key], schema);
    return resolve(found);
  };

  const fill = (part: unknown, name: string, depth: number): unknown => {
    const rule = resolve(part);
    if (rule.const !== undefined) return rule.const;
    if (Array.isArray(rule.enum)) return chooseFrom(rule.enum, hints.question);
    const choices = asArray(rule.anyOf ?? rule.oneOf).map(resolve);
    if (choices.length > 0) {
      return fill(choices.find((choice) => choice.type !== 'null') ?? choices[0], name, depth);
    }
    if (Array.isArray(rule.allOf)) {
      return fill(
        Object.assign({}, rule, { allOf: undefined }, ...rule.allOf.map(resolve)),
        name,
        depth,
      );
    }
    const type = Array.isArray(rule.type) ? rule.type.find((one) => one !== 'null') : rule.type;
    switch (type) {
      case 'string':
        return textFor(rule, name, hints);
      case 'integer':
      case 'number':
        return numberFor(rule, name, type === 'integer');
      case 'boolean':
        return false;
      case 'null':
        return null;
      case 'array': {
        const least = Number(rule.minItems ?? 0);
        const most = Number(rule.maxItems ?? Math.max(least, 1));
        const count = depth > MAX_DEPTH ? least : Math.min(Math.max(least, 1), most);
        return Array.from({ length: count }, () => fill(rule.items, name, depth + 1));
      }
      default: {
        const required = new Set(asArray(rule.required));
        const members = Object.entries(asRecord(rule.properties) ?? {}).filter(
          ([key]) => required.has(key) || depth <= MAX_DEPTH / 2,
        );
        return Object.fromEntries(
          members.map(([key, member]) => [key, fill(member, key, depth + 1)]),
        );
      }
    }
  };
  return fill(schema, '', 0);
}

/** The arguments of a tool call: what it needs, and what the conversation has an answer for. */
export function argumentsFor(parameters: JsonSchema, hints: ValueHints): unknown {
  const required = new Set(asArray(parameters.required));
  const known = /^(app_?id|days|country|query|question)$/i;
  const properties = Object.entries(asRecord(parameters.properties) ?? {}).filter(
    ([name]) => required.has(name) || (known.test(name) && !(isAppId(name) && !hints.appId)),
  );
  return valueForSchema({ ...parameters, properties: Object.fromEntries(properties) }, hints);
}

/** Whether the conversation tells all that a tool must be called with: no good model makes up an id. */
export function canFillIn({ required, properties }: JsonSchema, hints: ValueHints): boolean {
  const rules = fieldsOf(properties);
  return asArray(required).every((name) => {
    const rule = fieldsOf(rules[String(name)]);
    return !/id$/i.test(String(name)) || rule.enum || (isAppId(String(name)) && hints.appId);
  });
}

/** Some clients move limits into the description, as `max length: 40`. */
function limitsIn(description: unknown): JsonSchema {
  const limits = String(description ?? '').matchAll(
    /((?:exclusive )?m(?:in|ax)(?:imum)?(?: length| items)?): (-?\d+(?:\.\d+)?)/g,
  );
  const key = (words = '') => words.replace(/ (\w)/g, (_, letter) => letter.toUpperCase());
  return Object.fromEntries(limits.map(([, words, limit]) => [key(words), Number(limit)]));
}

const isAppId = (name: string) => /^(store_?)?app_?id$/i.test(name);

function chooseFrom(values: unknown[], question: string): unknown {
  const asked = question.toLowerCase();
  return (
    values.find((value) => asked.includes(String(value).toLowerCase())) ??
    // The first of these is often "unlikely".
    values.find((value) => value === 'likely') ??
    values[0]
  );
}

/** True of most apps. */
const ANYTHING = 'People use it every day, and say so.';

/** A longer question is a whole prompt, which nobody searches for. */
const MAX_QUERY = 200;

const TEXTS: readonly (readonly [name: RegExp, value: () => string])[] = [
  [/^(country|storefront|region)/i, () => 'us'],
  [/^(locale|language)/i, () => 'en-US'],
  [/^currency/i, () => 'USD'],
  [/title|name|label|headline|theme/i, () => 'Small and useful'],
  [/^observation/i, () => 'More people came from search than in the weeks before.'],
  [/against/i, () => 'No release and no change of price fell into these days.'],
  [/notes$/i, () => 'Worth another look when two more weeks are known.'],
  [/reason|rationale|why|evidence/i, () => 'Several reviews of the last weeks say so.'],
  [/action|suggest|recommend|next|fix/i, () => 'Ask three customers what they miss most.'],
  [/query|question|keyword|search/i, () => 'daily planner'],
  [/email/i, () => 'maya@lanternrow.example'],
  [/ur[il]$/i, () => 'https://lanternrow.example/'],
  [/^(from|start|since)|(From|Start)$/i, () => isoDaysAgo(7)],
  [/^(to|until|end)|(To|End)$|date|^day$/i, () => isoDaysAgo(1)],
];

function textFor(rule: JsonSchema, name: string, hints: ValueHints): string {
  if (rule.format === 'date-time') return new Date().toISOString();
  if (rule.format === 'date') return isoDaysAgo(1);
  if (rule.format === 'uuid') return '3f1c6a52-8a2e-4d1f-9d55-0a3c5b7e9f10';
  if (rule.format === 'uri') return 'https://lanternrow.example/';
  if (isAppId(name) && hints.appId) return hints.appId;
  const isAsked = /query|question|keyword|search/i.test(name) && hints.question.length <= MAX_QUERY;
  if (isAsked) return fitted(rule, hints.question);
  const known = TEXTS.find(([pattern]) => pattern.test(name))?.[1]();
  return fitted(rule, known ?? ANYTHING);
}

function fitted(rule: JsonSchema, text: string): string {
  const least = Number(rule.minLength ?? 0);
  return text.padEnd(least, '.').slice(0, Number(rule.maxLength ?? 2000));
}

function numberFor(rule: JsonSchema, name: string, isWhole: boolean): number {
  const above = Number(rule.exclusiveMinimum ?? Number.NaN) + (isWhole ? 1 : 0.01);
  const least = Number(rule.minimum ?? (Number.isNaN(above) ? 0 : above));
  const most = Number(rule.maximum ?? rule.exclusiveMaximum ?? Number.POSITIVE_INFINITY);
  const wanted = /days/i.test(name) ? 7 : isWhole ? 1 : 0.7;
  return Math.min(Math.max(wanted, least), most);
}
