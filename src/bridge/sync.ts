/** Syncs, where data is routed, and the overview that settings and data screens show. */

import type { DataMode } from '#common/providers.ts';
import type { ServiceFailureKind } from '#common/service-error.ts';
import type { LocalConnection } from './connections.ts';
import type { ConnectorStatus } from './connector.ts';

export type SyncStatus = 'running' | 'success' | 'error';

/** What a sync could not bring, or why it brought nothing. */
export type SyncFailure = {
  /** A sentence for the user. */
  message: string;
  /** Null for what isn't a service's doing. */
  kind: ServiceFailureKind | null;
};

/** The message of a sync that its owner ended. */
export const SYNC_STOPPED = 'Sync was stopped before it finished.';

export type SyncRun = {
  id: string;
  provider: string;
  capability: string;
  status: SyncStatus;
  rowsImported: number;
  startedAt: string;
  /** Null while the sync runs. */
  finishedAt: string | null;
  message: string | null;
  /** Those of a successful run tell what is missing beside what it brought. */
  failures: readonly SyncFailure[];
};

export type LocalSyncRequest = {
  provider: string;
  capability: string;
  ownerEmail?: string;
};

export type SyncSummary = {
  status: 'success' | 'error';
  rowsImported: number;
  message: string;
  failures: readonly SyncFailure[];
};

export type RoutingPreference = {
  id: string;
  provider: string;
  capability: string;
  mode: DataMode;
  scopeType: string;
  scopeId: string | null;
  status: string;
  updatedAt: string;
};

export type RoutingChange = {
  provider: string;
  capability: string;
  mode: DataMode;
  scopeType?: string;
  scopeId?: string | null;
  accessToken?: string;
};

export type LocalApp = {
  id: string;
  platform: 'ios' | 'android' | 'mixed';
  name: string;
  appStoreId: string | null;
  bundleId: string | null;
  packageName: string | null;
  iconUrl: string | null;
  createdAt: string;
  updatedAt: string;
};

export type TableStat = {
  name: string;
  rows: number;
  /** By the email of who signs in to them, where they belong to accounts and not to this computer. */
  owned?: Readonly<Record<string, number>>;
};

export type ConnectorStorageStats = {
  dbPath: string;
  dbSizeBytes: number;
  tableStats: TableStat[];
  domains: { domain: string; label: string; path: string; sizeBytes: number; rows: number }[];
};

export type DesktopOverview = {
  account: { email: string | null; plan: string; signedIn: boolean };
  connector: ConnectorStatus;
  storage: { dbPath: string; dbSizeBytes: number; tableStats: TableStat[] };
  connectorStorage: ConnectorStorageStats;
  apps: LocalApp[];
  connections: LocalConnection[];
  routingPreferences: RoutingPreference[];
  /** The newest 50, newest first. */
  syncRuns: SyncRun[];
};

export type SyncEvent = { run: SyncRun; overview: DesktopOverview };

export type SyncRequests = {
  getDesktopOverview: () => Promise<DesktopOverview>;
  runLocalSync: (request: LocalSyncRequest) => Promise<SyncEvent>;
  /** Its end is pushed like any other. */
  cancelLocalSync: (runId: string) => Promise<void>;
  getRoutingMode: (provider: string, capability: string) => Promise<DataMode>;
  setRoutingPreference: (change: RoutingChange) => Promise<{
    preference: RoutingPreference;
    overview: DesktopOverview;
    /** The choice is saved here, but the hosted service could not be told. */
    routingSyncError?: string;
  }>;
  revealDatabase: () => Promise<void>;
  revealConnectorDatabase: () => Promise<void>;
};
