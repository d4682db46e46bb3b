/** Which block a wish in plain words means. No model is asked. */

import type { BlockKind } from '#common/workflow-graph.ts';
import { argsWith } from '../new-blocks.ts';

export const SUGGESTIONS = [
  'List my App Store Connect apps',
  'Run an ASO audit on my app',
  'Search the store for photo editors',
] as const;

type Interpretation = {
  kind: Exclude<BlockKind, 'start'>;
  toolName: string;
  argsJson: string;
  reply: string;
};

const NO_TOOL = { toolName: '', argsJson: '{}' };

/** The first that matches counts. */
const RULES: readonly (Interpretation & { words: RegExp })[] = [
  {
    words: /audit|aso/,
    kind: 'mcp',
    toolName: 'aso_full_audit',
    argsJson: argsWith('appId', '{{orvanta}}'),
    reply: 'Added an ASO audit MCP tool. Set `appId` in Editor, then Run.',
  },
  {
    words: /keyword/,
    kind: 'mcp',
    toolName: 'get_keyword_ranks',
    argsJson: argsWith('keyword', '{{orvanta}}'),
    reply: 'Added keyword ranks. Put the keyword in Start → Value, then Run.',
  },
  {
    words: /review/,
    kind: 'mcp',
    toolName: 'get_app_reviews',
    argsJson: argsWith('id', '{{orvanta}}'),
    reply: 'Added app reviews. Pass the App Store id from Start.',
  },
  {
    words: /search/,
    kind: 'mcp',
    toolName: 'search_apps',
    argsJson: argsWith('q', 'photo editor'),
    reply: 'Added a store search. Edit the query in Arguments, then Run.',
  },
  {
    words: /condition|if /,
    kind: 'condition',
    ...NO_TOOL,
    reply: 'Added a condition. It continues only if the last output contains your phrase.',
  },
  {
    words: /agent|summar/,
    kind: 'agent',
    ...NO_TOOL,
    reply: 'Added an agent block. It drafts a brief from the previous step’s output.',
  },
];

const OTHERWISE: Interpretation = {
  kind: 'mcp',
  toolName: 'asc_list_apps',
  argsJson: '{}',
  reply:
    'Added `asc_list_apps` — the same MCP tool as the Figma canvas. Hit Run to fetch your App Store Connect apps.',
};

export function interpretPrompt(prompt: string): Interpretation {
  const wish = prompt.toLowerCase();
  const { kind, toolName, argsJson, reply } =
    RULES.find(({ words }) => words.test(wish)) ?? OTHERWISE;
  return { kind, toolName, argsJson, reply };
}
