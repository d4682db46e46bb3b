/** The loopback connector and the coding agents' configuration, for pages. */

import type { HostedService } from '#bridge/hosted-service.ts';
import { buildMcpSetup } from '#main/connector/coding-agent-setup.ts';
import type { LocalConnectorServer } from '#main/connector/connector-lifecycle.ts';
import type { Desktop } from '#shell/desktop.ts';
import type { RequestHandlers } from './register.ts';

type Services = {
  connector: LocalConnectorServer;
  desktop: Desktop;
  hostedService: HostedService;
};

export function connectorRequests({ connector, desktop, hostedService }: Services) {
  const build = (apiKey: string | null) =>
    buildMcpSetup({ apiKey, runningConnector: connector.getStatus().url, hostedService });
  return {
    refreshPairingCode: connector.refreshPairingCode,
    restartConnector: connector.restart,
    getMcpSetup: (apiKey) => build(apiKey).setup,
    copyMcpConfig: (apiKey) => {
      const { setup, config } = build(apiKey);
      desktop.copyText(JSON.stringify(config, null, 2));
      return setup;
    },
  } satisfies Partial<RequestHandlers>;
}
