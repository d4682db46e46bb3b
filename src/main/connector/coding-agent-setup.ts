/** The configuration with which a coding agent runs the MCP server against the paired connector. */

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { McpSetup } from '#bridge/connector.ts';
import type { HostedService } from '#bridge/hosted-service.ts';
import { DEFAULT_PORT, HOST } from '#main/databases/connector-store.ts';
import { secretPreview } from '#main/secrets/preview.ts';
import { readTokens } from './pairing.ts';

const MCP_SERVER_ENTRY = path.join(import.meta.dirname, '..', 'mcp-server', 'index.ts');

type McpServer = { command: string; args: string[]; env: Record<string, string> };
type AgentConfig = { mcpServers: { orvanta: McpServer } };

type SetupOptions = {
  apiKey: string | null;
  runningConnector: string | null;
  hostedService: HostedService;
};

/** `config` holds the keys and tokens and is for the clipboard; `setup` is what a page may see. */
export function buildMcpSetup({ apiKey, runningConnector, hostedService }: SetupOptions): {
  setup: McpSetup;
  config: AgentConfig;
} {
  const [token] = readTokens();
  const connectorUrl =
    process.env.ORVANTA_CONNECTOR_URL?.trim() ||
    runningConnector ||
    `http://${HOST}:${DEFAULT_PORT}`;
  const hasCloud = !hostedService.isLocal;
  const key = apiKey?.trim();
  const secrets = {
    ...(key && { ORVANTA_API_KEY: key }),
    ...(token && { ORVANTA_CONNECTOR_TOKEN: token }),
  };
  const configWith = (args: string[], shownSecrets: Record<string, string>): AgentConfig => ({
    mcpServers: {
      orvanta: {
        command: process.execPath,
        args,
        env: {
          ORVANTA_MCP_MODE: 'hybrid',
          ORVANTA_CONNECTOR_URL: connectorUrl,
          ...(hasCloud && { ORVANTA_CORE_API_URL: hostedService.coreApi }),
          ...shownSecrets,
        },
      },
    },
  });
  const masked = Object.entries(secrets).map(([name, secret]) => [name, mask(secret)]);
  const cursorConfigPath = path.join(homedir(), '.cursor', 'mcp.json');
  return {
    config: configWith([MCP_SERVER_ENTRY], secrets),
    setup: {
      displayConfig: configWith(['<bundled-with-orvanta-desktop>'], Object.fromEntries(masked)),
      connectorUrl,
      connectorPaired: token !== undefined,
      mcpReady: existsSync(MCP_SERVER_ENTRY),
      cursorConfigPath,
      instructions: [
        'Open Cursor or Codex → Settings → MCP and add the Orvanta server, or paste the copied JSON into your MCP config.',
        `Config file: ${cursorConfigPath}`,
        ...(token ? [] : PAIR_FIRST),
        ...(token && hasCloud ? [PAIRED_HYBRID] : []),
        ...(hasCloud ? [ROUTED] : []),
      ],
    },
  };
}

const PAIR_FIRST = [
  'Pair this desktop connector first (Settings → Pairing) so local data tools work.',
  'To pair, tell the agent the code that stands there.',
];
const PAIRED_HYBRID =
  'Connector is paired — hybrid mode will use local data when routing prefers it.';
const ROUTED = 'Hybrid mode uses your cloud routing preferences to decide which tools run locally.';

const mask = (secret: string) => (secret.length < 20 ? '••••••••' : secretPreview(secret));
