/** Mends the arguments that models get wrong most: numbers sent as text, and numbers out of bounds. */

import type { ToolCallRepairFunction, ToolSet } from 'ai';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';

/** Null leaves the model with the validation's own error. */
export const repairToolCall: ToolCallRepairFunction<ToolSet> = async ({
  toolCall,
  inputSchema,
}) => {
  try {
    const schema = await inputSchema({ toolName: toolCall.toolName });
    const properties = asRecord(schema.properties);
    const given = asRecord(JSON.parse(toolCall.input));
    if (!properties || !given) return null;
    const mended = Object.entries(given).map(([name, value]) => [
      name,
      mendNumber(value, asRecord(Object.hasOwn(properties, name) ? properties[name] : null)),
    ]);
    return { ...toolCall, input: JSON.stringify(Object.fromEntries(mended)) };
  } catch {
    // Arguments that are no JSON, or a tool that doesn't exist.
    return null;
  }
};

function mendNumber(value: unknown, rule: LooseRecord | null): unknown {
  if (rule?.type !== 'number' && rule?.type !== 'integer') return value;
  const isNumberText = typeof value === 'string' && value.trim() !== '' && !Number.isNaN(+value);
  const number = isNumberText ? Number(value) : value;
  if (typeof number !== 'number') return value;
  const { minimum, maximum } = rule;
  if (typeof minimum === 'number' && number < minimum) return minimum;
  return typeof maximum === 'number' && number > maximum ? maximum : number;
}
