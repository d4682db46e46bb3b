/**
 * Every section of the settings. The navigation offers exactly what stands here, in this order: a new
 * section is one entry, and other screens open it by its id (`shell.openSettings('pairing')`).
 */

import {
  ArrowLeftRight,
  Cable,
  Clapperboard,
  CloudDownload,
  HardDrive,
  Info,
  KeyRound,
  Mail,
  Megaphone,
  Plug,
  Settings2,
  SquareTerminal,
  Users,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { DesktopOverview, RoutingPreference, SyncRun } from '#bridge/sync.ts';
import { LOCAL_SYNCS } from '#common/datasets.ts';
import { type DataMode, providerLabel, type SyncTarget } from '#common/providers.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { useHasActiveSync } from '#renderer/data/sync-activity.ts';
import { TerminalSettings } from '#renderer/terminal/terminal-settings.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { CloudAdsIntegrationsPanel } from './cloud-ads-panel.tsx';
import { sectionOfProvider } from './connections/provider-section.ts';
import { ConnectionsPanel } from './connections-panel.tsx';
import { AboutSettings, ContactSettings, UpdateMark } from './contact-and-about.tsx';
import { DataPanel } from './data-panel.tsx';
import { GeneralSettings } from './general-settings.tsx';
import { McpPanel } from './mcp-panel.tsx';
import { PairingPanel } from './pairing-panel.tsx';
import { hasRoutes } from './routes.ts';
import { RoutingSettings } from './routing-settings.tsx';
import { SyncPanel } from './sync-panel.tsx';
import { TeamPanel } from './team/team-panel.tsx';
import { UgcKeysPanel } from './ugc-keys-panel.tsx';

/** What the settings take of the window. */
export type SettingsWindow = {
  userEmail: string | null;
  signOut: () => Promise<void>;
  reloadWorkspaces: () => Promise<void>;
  overview: DesktopOverview | null;
  overviewError: Error | null;
  refresh: () => Promise<void>;
  runLocalSync: (sync: SyncTarget) => Promise<SyncRun>;
  changeMode: (preference: RoutingPreference, mode: DataMode) => Promise<void>;
  settingsSection: string | null;
  settingsItem: string | null;
  openSettings: (section: string, item?: string) => void;
  closeSettings: () => void;
  /** Leaves the settings for synced figures. */
  openDataset: (datasetId: string) => void;
};

/** What a section may take. */
export type SettingsAccess = { shell: SettingsWindow; overview: DesktopOverview };

export type SettingsItem = {
  id: string;
  /** In the navigation, and the page's title. */
  label: string;
  icon: Icon;
  /** What stands in the section, for who searches for it. */
  search: string;
  /** Everywhere, unless it says otherwise. */
  isOffered?: () => boolean;
  /** Follows the label. */
  mark?: (access: SettingsAccess) => ReactNode;
  panel: (access: SettingsAccess) => ReactNode;
};

export type SettingsGroup = { heading: string; items: readonly SettingsItem[] };

const PROVIDERS = [...new Set(LOCAL_SYNCS.map(({ provider }) => providerLabel(provider)))].join(
  ' ',
);

export const settingsGroups: readonly SettingsGroup[] = [
  {
    heading: 'Account',
    items: [
      {
        id: 'general',
        label: 'General',
        icon: Settings2,
        search: 'account email sign out connector local data stores',
        panel: ({ shell, overview }) => (
          <GeneralSettings
            overview={overview}
            userEmail={shell.userEmail}
            onSignOut={shell.signOut}
          />
        ),
      },
      {
        id: 'team',
        label: 'Team',
        icon: Users,
        search: 'workspace name members invite teammates roles access activity leave',
        isOffered: () => !hostedService().isLocal,
        panel: ({ shell }) => (
          <TeamPanel onWorkspaceChanged={shell.reloadWorkspaces} onLeft={shell.reloadWorkspaces} />
        ),
      },
    ],
  },
  {
    heading: 'Data',
    items: [
      {
        id: 'connections',
        label: 'Connections',
        icon: KeyRound,
        search: `api keys accounts ${PROVIDERS} issuer vendor number service account reports bucket disconnect remove`,
        panel: ({ shell, overview }) => (
          <ConnectionsPanel
            overview={overview}
            firstOpen={shell.settingsItem}
            onSaved={shell.refresh}
            onOpenSection={shell.openSettings}
            onSync={shell.runLocalSync}
            onOpenFigures={shell.openDataset}
          />
        ),
      },
      {
        id: 'cloud-ads',
        label: 'Ads integrations',
        icon: Megaphone,
        search: 'meta facebook instagram tiktok token advertiser ad accounts oauth connect',
        panel: ({ shell }) => (
          <CloudAdsIntegrationsPanel
            onChanged={shell.refresh}
            onSync={shell.runLocalSync}
            onOpenFigures={shell.openDataset}
          />
        ),
      },
      {
        id: 'sync',
        label: 'Sync',
        icon: SyncIcon,
        search: `run history import ${PROVIDERS}`,
        panel: ({ shell, overview }) => (
          <SyncPanel
            overview={overview}
            firstOpen={shell.settingsItem}
            onSync={shell.runLocalSync}
            onConnect={(provider) => shell.openSettings(sectionOfProvider(provider), provider)}
          />
        ),
      },
      {
        id: 'ugc',
        label: 'UGC Studio',
        icon: Clapperboard,
        search: 'ugc creators fal elevenlabs key voices ffmpeg media folder',
        panel: () => <UgcKeysPanel />,
      },
      {
        id: 'routing',
        label: 'Routing',
        icon: ArrowLeftRight,
        search: 'cloud local where data come from',
        isOffered: hasRoutes,
        panel: ({ shell, overview }) => (
          <RoutingSettings overview={overview} onModeChange={shell.changeMode} />
        ),
      },
      {
        id: 'data',
        label: 'Storage',
        icon: HardDrive,
        search: 'files databases size rows tables folder reveal',
        panel: ({ overview }) => <DataPanel overview={overview} />,
      },
    ],
  },
  {
    heading: 'Agents',
    items: [
      {
        id: 'pairing',
        label: 'Pairing',
        icon: Cable,
        search: 'code connector coding agents cursor codex mcp allowed origins restart',
        mark: ({ overview }) =>
          overview.connector.paired && (
            <Badge variant="success" size="sm">
              Paired
            </Badge>
          ),
        panel: ({ shell, overview }) => (
          <PairingPanel overview={overview} onRefresh={shell.refresh} />
        ),
      },
      {
        id: 'mcp',
        label: 'Coding agents',
        icon: Plug,
        search: 'mcp cursor codex configuration api key',
        panel: () => <McpPanel />,
      },
    ],
  },
  {
    heading: 'Tools',
    items: [
      {
        id: 'terminal',
        label: 'Terminal',
        icon: SquareTerminal,
        search: 'shell saved commands run',
        panel: () => <TerminalSettings />,
      },
    ],
  },
  {
    heading: 'Help',
    items: [
      {
        id: 'contact',
        label: 'Contact',
        icon: Mail,
        search: 'email support help feedback bug question',
        panel: () => <ContactSettings />,
      },
      {
        id: 'about',
        label: 'About',
        icon: Info,
        search: 'version update documentation privacy terms',
        mark: () => <UpdateMark />,
        panel: ({ shell }) => <AboutSettings onOpenMcp={() => shell.openSettings('mcp')} />,
      },
    ],
  },
];

/** Those of the groups that are offered here. */
export const settingsNavItems = (): SettingsItem[] =>
  settingsGroups.flatMap(({ items }) => items).filter(({ isOffered }) => isOffered?.() ?? true);

export const isSettingsMatch = ({ label, search }: SettingsItem, typed: string): boolean =>
  `${label} ${search}`.toLowerCase().includes(typed.trim().toLowerCase());

/** Turns while any sync runs. */
function SyncIcon({ className }: { className?: string }) {
  if (useHasActiveSync()) return <Spinner className={`${className} text-info`} />;
  return <CloudDownload aria-hidden className={className} />;
}
