/** The user's accounts at outside services. No saved secret ever crosses to a page. */

import type { DataMode } from '#common/providers.ts';
import type { DesktopOverview } from './sync.ts';

export type LocalConnection = {
  id: string;
  provider: string;
  accountLabel: string;
  mode: DataMode;
  status: 'connected' | 'pending' | 'error' | 'disabled';
  metadata: Record<string, unknown>;
  keychainService: string | null;
  keychainAccount: string | null;
  lastVerifiedAt: string | null;
  createdAt: string;
  updatedAt: string;
};

export type SecretToSave = {
  provider: string;
  secretKind: string;
  /** Empty keeps the saved secret and updates the rest. */
  value: string;
  metadata?: Record<string, unknown>;
  accountLabel?: string;
};

export type ConnectionFormState = {
  provider: string;
  secretKind: string;
  hasSecret: boolean;
  keyPreview: string | null;
  savedAt: string | null;
  issuerId: string;
  keyId: string;
  vendorNumber: string;
  reportsBucket: string;
  clientId: string;
  teamId: string;
  orgId: string;
  clientEmail: string | null;
  projectId: string | null;
};

export type RevenueCatKeySummary = {
  keyId: string;
  preview: string;
  primary: boolean;
  projects: { projectId: string; projectName: string; iconUrl: string | null }[];
  error: string | null;
  checkedAt: string | null;
};

type RevenueCatKeys = { keys: RevenueCatKeySummary[]; overview: DesktopOverview };

export type ConnectionRequests = {
  saveSecret: (
    secret: SecretToSave,
  ) => Promise<{ connection: LocalConnection; overview: DesktopOverview }>;
  deleteSecret: (provider: string, secretKind: string) => Promise<void>;
  getConnectionForm: (provider: string) => Promise<ConnectionFormState>;
  /** The providers whose keys the hosted service keeps, too. */
  listKeysInCloud: () => Promise<string[]>;
  /** Hands the saved key over to it, or has it forget the key. */
  keepKeyInCloud: (provider: string, isKept: boolean) => Promise<void>;
  markOAuthConnected: (account: {
    provider: string;
    accountLabel?: string;
  }) => Promise<LocalConnection>;
  clearOAuthConnection: (provider: string) => Promise<void>;
  listRevenueCatKeys: () => Promise<RevenueCatKeySummary[]>;
  addRevenueCatKey: (key: string) => Promise<RevenueCatKeys>;
  removeRevenueCatKey: (keyId: string) => Promise<RevenueCatKeys>;
};
