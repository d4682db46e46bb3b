import type { ToolSet } from 'ai';
import { fieldsOf } from '#common/loose-values.ts';
import { withinReach } from '#common/within-reach.ts';

const ICON = /^(?:\w+_)?icon(?:_?url)?$/i;

/**
 * A model can't see icons, and their addresses were up to two thirds of what some tools answer. Of what is far too
 * long it gets the beginning, where it would otherwise refuse the whole question.
 */
export function leanReplies(tools: ToolSet): ToolSet {
  const lean = Object.entries(tools).map(([name, tool]) => {
    const { execute } = tool;
    if (!execute) return [name, tool];
    const executeLean: typeof execute = async (input, options) => {
      const reply = await execute(input, options);
      const text = JSON.stringify(reply, (field, value) => (ICON.test(field) ? undefined : value));
      if (text === undefined) return reply;
      const { answer, leftOut } = withinReach(JSON.parse(text));
      return leftOut
        ? { ...(Array.isArray(answer) ? { answer } : fieldsOf(answer)), leftOut }
        : answer;
    };
    return [name, { ...tool, execute: executeLean }];
  });
  return Object.fromEntries(lean);
}
