import type { ToolSet } from 'ai';

const ICON = /^(?:\w+_)?icon(?:_?url)?$/i;

/** A model can't see icons, and their addresses were up to two thirds of what some tools answer. */
export function withoutIcons(tools: ToolSet): ToolSet {
  const lean = Object.entries(tools).map(([name, tool]) => {
    const { execute } = tool;
    if (!execute) return [name, tool];
    const executeLean: typeof execute = async (input, options) => {
      const reply = await execute(input, options);
      const text = JSON.stringify(reply, (field, value) => (ICON.test(field) ? undefined : value));
      return text === undefined ? reply : JSON.parse(text);
    };
    return [name, { ...tool, execute: executeLean }];
  });
  return Object.fromEntries(lean);
}
