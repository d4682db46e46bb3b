import { useMutation } from '@tanstack/react-query';
import { Search } from 'lucide-react';
import type { ReactNode } from 'react';
import type { DesktopOverview, TableStat } from '#bridge/sync.ts';
import { tableLabel } from '#common/datasets.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatBytes, formatNumber } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';

export function DataPanel({ overview }: { overview: DesktopOverview }) {
  const { connectorStorage, storage } = overview;
  const reveal = useMutation({
    mutationFn: (method: 'revealDatabase' | 'revealConnectorDatabase') => desktop()[method](),
  });
  return (
    <>
      <Failure error={reveal.error} />
      <SettingsGroup
        title="Connector metrics cache"
        description="ASC, Apple Ads, RevenueCat, and Google Play metrics synced by the local connector."
        action={<Reveal onReveal={() => reveal.mutate('revealConnectorDatabase')} />}
        plain
      >
        <Path>{connectorStorage.dbPath}</Path>
        <p className="text-label text-muted tabular-nums">
          {formatBytes(connectorStorage.dbSizeBytes)} total
        </p>
        {connectorStorage.domains.length > 0 && (
          <ul className="grid gap-2 text-label tabular-nums">
            {connectorStorage.domains.map(({ domain, label, rows, sizeBytes }) => (
              <li key={domain} className="flex items-center gap-4">
                <span title={label} className="min-w-0 flex-1 truncate">
                  {label}
                </span>
                <span className="text-muted">{formatNumber(rows)} rows</span>
                <span className="w-16 text-right text-muted">{formatBytes(sizeBytes)}</span>
              </li>
            ))}
          </ul>
        )}
      </SettingsGroup>
      <SettingsGroup title="Metrics tables" plain>
        {connectorStorage.tableStats.length > 0 ? (
          <Tables stats={connectorStorage.tableStats} />
        ) : (
          <p className="text-muted">No synced metrics yet.</p>
        )}
      </SettingsGroup>
      <SettingsGroup
        title="Desktop metadata"
        action={<Reveal onReveal={() => reveal.mutate('revealDatabase')} />}
        plain
      >
        <Path>{storage.dbPath}</Path>
      </SettingsGroup>
      <SettingsGroup title="Metadata tables" plain>
        <Tables stats={storage.tableStats} />
      </SettingsGroup>
    </>
  );
}

type RevealProps = { onReveal: () => void };

const Reveal = ({ onReveal }: RevealProps) => (
  <Button variant="outline" size="xs" onClick={onReveal}>
    <Search aria-hidden />
    Reveal
  </Button>
);

function Path({ children }: { children: ReactNode }) {
  return (
    <Panel tone="muted" padding="sm" className="font-mono text-label break-all">
      {children}
    </Panel>
  );
}

function Tables({ stats }: { stats: readonly TableStat[] }) {
  return (
    <ul className="grid gap-2 text-label">
      {stats.map(({ name, rows }) => (
        <li key={name} className="flex items-center justify-between gap-4">
          <span className="min-w-0 break-words" title={name}>
            {tableLabel(name)}
          </span>
          <span className="text-muted tabular-nums">{formatNumber(rows)}</span>
        </li>
      ))}
    </ul>
  );
}
