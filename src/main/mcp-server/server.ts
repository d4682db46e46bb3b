/** Offers the tools to whatever speaks the Model Context Protocol. */

import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { errorMessage } from '#common/error-message.ts';
import { withinReach } from '#common/within-reach.ts';
import { getAppVersion } from '#shell/auto-update.ts';
import type { Question, Sources } from './sources.ts';
import { TOOLS, type Tool } from './tools.ts';

const INSTRUCTIONS = [
  'Reads the store, revenue and ad figures that Orvanta Desktop keeps on this computer.',
  'They are as of the last sync, which the user starts in the application.',
  'A store day is known once it is over: "the last 28 days" end yesterday, as they do there.',
  'Accounts are connected there too, under Settings → Connections, and by no command.',
].join(' ');

export function createMcpServer(sources: Sources): McpServer {
  const server = new McpServer(
    { name: 'orvanta', version: getAppVersion() },
    { instructions: INSTRUCTIONS },
  );
  for (const tool of TOOLS) {
    server.registerTool(
      tool.name,
      {
        description: tool.description,
        inputSchema: z.strictObject(tool.parameters),
        annotations: { readOnlyHint: true },
      },
      (given) => answered(() => sources.read(questionOf(tool, given))),
    );
  }
  server.registerTool(
    'pair_connector',
    {
      description:
        'Pairs this agent with Orvanta Desktop, with the code that the user reads there in Settings → Pairing. Needed once, when another tool says so.',
      inputSchema: { code: z.string().describe('The code, such as ABCD-EFGH') },
    },
    ({ code }) =>
      answered(async () => {
        await sources.pair(code);
        return 'Paired with Orvanta Desktop.';
      }),
  );
  return server;
}

/** What stands in the path leaves the query. */
function questionOf({ path, provider, capability }: Tool, given: Question['query']): Question {
  const query = { ...given };
  const filled = path.replace(/:(\w+)/g, (_, name) => {
    const value = String(query[name]);
    delete query[name];
    return encodeURIComponent(value);
  });
  return { provider, capability, path: filled, query };
}

async function answered(answer: () => Promise<unknown>): Promise<CallToolResult> {
  try {
    const result = await answer();
    if (typeof result === 'string') return { content: [{ type: 'text', text: result }] };
    const { answer: read, leftOut } = withinReach(result);
    const texts = [JSON.stringify(read), ...(leftOut ? [leftOut] : [])];
    return { content: texts.map((text) => ({ type: 'text', text })) };
  } catch (error) {
    return { isError: true, content: [{ type: 'text', text: errorMessage(error) }] };
  }
}
