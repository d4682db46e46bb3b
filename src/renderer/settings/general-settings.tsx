import { LogOut, Wifi } from 'lucide-react';
import type { DesktopOverview } from '#bridge/sync.ts';
import { capitalized } from '#common/capitalized.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatBytes, formatNumber } from '#renderer/ui/formatters.ts';
import { Badge } from '#renderer/ui/states.tsx';
import { countRoutes, hasRoutes } from './routes.ts';
import { SettingsRow } from './settings-row.tsx';

type GeneralSettingsProps = {
  overview: DesktopOverview;
  userEmail: string | null;
  onSignOut: () => void;
};

export function GeneralSettings({ overview, userEmail, onSignOut }: GeneralSettingsProps) {
  const { connector, routingPreferences } = overview;
  const { local, cloud } = countRoutes(routingPreferences);
  return (
    <div className="ui-settings-rows">
      <SettingsRow label="Account" hint={userEmail ?? 'Signed in'}>
        <Button variant="destructive" size="sm" onClick={onSignOut}>
          <LogOut aria-hidden />
          Sign out
        </Button>
      </SettingsRow>
      <SettingsRow label="Connector" hint={connector.url ?? 'Not running'}>
        <Badge
          variant="outline"
          className={connector.state === 'running' ? 'text-success' : 'text-warning'}
        >
          <Wifi aria-hidden />
          {capitalized(connector.state)}
        </Badge>
      </SettingsRow>
      {hasRoutes() && (
        <SettingsRow label="Routing" hint={`${local} local · ${cloud} cloud`}>
          <Badge variant="outline">{local} local</Badge>
        </SettingsRow>
      )}
      <LocalStoresSummary overview={overview} />
    </div>
  );
}

export function LocalStoresSummary({ overview }: { overview: DesktopOverview }) {
  const { connectorStorage, storage } = overview;
  return (
    <div className="grid gap-3">
      <SettingsRow label="Local data stores" hint={connectorStorage.dbPath}>
        <Size bytes={connectorStorage.dbSizeBytes} />
      </SettingsRow>
      <ul className="grid gap-2.5 pl-4 text-label">
        {connectorStorage.domains.map(({ domain, label, path, rows, sizeBytes }) => (
          <li key={domain} className="flex items-center justify-between gap-6">
            <span className="min-w-0">
              <span title={label} className="block truncate">
                {label}
              </span>
              <span title={path} className="block truncate font-mono text-muted">
                {path}
              </span>
            </span>
            <span className="shrink-0 text-right text-muted tabular-nums">
              <span className="block text-foreground">{formatNumber(rows)} rows</span>
              {formatBytes(sizeBytes)}
            </span>
          </li>
        ))}
        {connectorStorage.domains.length === 0 && (
          <li className="text-muted">
            No local data SQLite files yet. Run a sync from Local Data to create them.
          </li>
        )}
      </ul>
      <SettingsRow label="Desktop metadata" hint={storage.dbPath}>
        <Size bytes={storage.dbSizeBytes} />
      </SettingsRow>
      <p className="text-label text-muted">
        Whoever signs in on {THIS_MACHINE} works with these data, the saved keys and the studio's
        files.
      </p>
    </div>
  );
}

const Size = ({ bytes }: { bytes: number }) => (
  <span className="tabular-nums">{formatBytes(bytes)}</span>
);
