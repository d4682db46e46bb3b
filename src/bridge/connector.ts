/** The loopback connector, through which the web app and coding agents read local data. */

export type ConnectorStatus = {
  state: 'stopped' | 'starting' | 'running' | 'error';
  port: number | null;
  url: string | null;
  pairingCode: string;
  allowedOrigins: string[];
  paired: boolean;
  credentialsBackend: 'keychain' | 'file' | 'none';
  version: string | null;
  error: string | null;
};

/** What a page sees of the coding agents' configuration: tokens and keys are masked. */
export type McpSetup = {
  displayConfig: Record<string, unknown>;
  connectorUrl: string;
  connectorPaired: boolean;
  mcpReady: boolean;
  cursorConfigPath: string;
  instructions: string[];
};

export type ConnectorRequests = {
  refreshPairingCode: () => Promise<ConnectorStatus>;
  restartConnector: (endPortHolder: boolean) => Promise<ConnectorStatus>;
  getMcpSetup: (apiKey: string | null) => Promise<McpSetup>;
  copyMcpConfig: (apiKey: string | null) => Promise<McpSetup>;
};
