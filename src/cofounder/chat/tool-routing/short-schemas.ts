/** All definitions go out with every question: what a model can do without would cost time and money. */

import { asSchema, type JSONSchema7, jsonSchema, type ToolSet } from 'ai';
import { asRecord } from '#common/loose-values.ts';

export function withShortSchemas(tools: ToolSet): ToolSet {
  const short = Object.entries(tools).map(([name, tool]) => {
    const schema = asSchema(tool.inputSchema);
    const inputSchema = jsonSchema(async () => shortened(await schema.jsonSchema) as JSONSchema7, {
      validate: schema.validate,
    });
    return [name, { ...tool, inputSchema }];
  });
  return Object.fromEntries(short);
}

/** A call may have members that its schema doesn't know: they are dropped when it is checked. */
function shortened(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(shortened);
  const members = asRecord(value);
  if (!members) return value;
  const kept = Object.entries(members).filter(
    ([name, member]) =>
      name !== '$schema' && !(name === 'additionalProperties' && member === false),
  );
  return Object.fromEntries(kept.map(([name, member]) => [name, shortened(member)]));
}
