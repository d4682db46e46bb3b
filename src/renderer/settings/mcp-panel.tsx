import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { McpSetup } from '#bridge/connector.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { CodeBlock, CodeBlockCode } from '#renderer/ui/code-block.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';

/** Without a hosted service all that an agent reads lies on this machine, and no key is asked for. */
const texts = () =>
  hostedService().isLocal
    ? {
        title: 'Cursor (local MCP)',
        description: `Lets a coding agent read the figures on ${THIS_MACHINE} through the local connector.`,
      }
    : {
        title: 'Cursor (local hybrid MCP)',
        description:
          'Uses the local connector for private data and the cloud API for everything else. Pair the connector first so ORVANTA_CONNECTOR_TOKEN is populated.',
      };

export function McpPanel() {
  const [typedKey, setTypedKey] = useState('');
  const [setup, setSetup] = useState<McpSetup | null>(null);
  const apiKey = typedKey.trim() || null;
  const preview = useMutation({
    mutationFn: () => desktop().getMcpSetup(apiKey),
    onSuccess: setSetup,
  });
  const copy = useMutation({
    mutationFn: () => desktop().copyMcpConfig(apiKey),
    onSuccess: setSetup,
  });
  const error = copy.error ?? preview.error;
  return (
    <SettingsGroup {...texts()} plain>
      {!hostedService().isLocal && (
        <TextField
          label="Orvanta API key (optional)"
          type="password"
          autoComplete="off"
          placeholder="orv_..."
          value={typedKey}
          onChange={setTypedKey}
          className="font-mono"
        />
      )}
      <div className="flex items-center gap-2">
        <Button variant="outline" size="sm" onClick={() => preview.mutate()}>
          Preview config
        </Button>
        <Button size="sm" onClick={() => copy.mutate()}>
          Copy to clipboard
        </Button>
      </div>
      <Failure error={error} />
      {copy.data && <p role="status">Copied Cursor MCP config to clipboard</p>}
      {setup && <Setup setup={setup} />}
    </SettingsGroup>
  );
}

function Setup({ setup }: { setup: McpSetup }) {
  return (
    <>
      <div className="text-label text-muted">
        <p>Connector: {setup.connectorUrl}</p>
        <p>Status: {setup.connectorPaired ? 'paired' : 'pair this desktop connector first'}</p>
        <p>
          MCP server: {setup.mcpReady ? 'ready' : 'not available — reinstall or update the app'}
        </p>
      </div>
      <p className="text-muted">
        Preview below masks secrets. Copy to clipboard adds the full config for Cursor.
      </p>
      <CodeBlock className="max-h-80 shrink-0 overflow-y-auto">
        <CodeBlockCode code={JSON.stringify(setup.displayConfig, null, 2)} language="json" />
      </CodeBlock>
      <ul className="grid list-disc gap-1 pl-5 text-muted">
        {setup.instructions.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    </>
  );
}
