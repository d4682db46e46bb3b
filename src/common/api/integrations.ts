/** The outside accounts through which the co-founder acts, and what is wrong with them. */

import { coreRoute } from './route.ts';

/** Keys are never part of it. */
export type IntegrationRow = {
  id: string;
  provider: string;
  /** The co-founder may use it. */
  enabled: boolean;
  config: Record<string, unknown>;
  last_used_at: string | null;
  last_error: string | null;
  created_at: string;
  updated_at: string;
  auth_method: string | null;
  oauth_scope: string | null;
  oauth_expires_at: string | null;
  oauth_external_id: string | null;
  oauth_account_label: string | null;
  oauth_token_type: string | null;
};

type IntegrationChange = {
  provider: string;
  /** Tried before they are saved. */
  credentials?: Record<string, string>;
  integrationConfig?: Record<string, unknown>;
  enabled?: boolean;
};

/** One that the connected accounts reach. */
export type GithubRepo = {
  owner: string;
  name: string;
  fullName: string;
  private: boolean;
  /** Empty for a personal token. */
  installationId: string;
  accountLogin: string;
};

/** A table of pages; a database may hold several. */
export type NotionDatabase = {
  id: string;
  /** By which older settings name it. */
  databaseId: string | null;
  title: string;
  url: string | null;
};

/** Opens the bot with a code that pairs the chat, once. */
export type TelegramPairing = { url: string; botUsername: string; expiresAt: string };

export const integrationRoutes = {
  listIntegrations: coreRoute<object, { integrations: IntegrationRow[] }>()(
    'GET',
    '/cofounder/integrations',
  ),
  listNotionDatabases: coreRoute<{ query?: string }, { databases: NotionDatabase[] }>()(
    'GET',
    '/cofounder/integrations/notion/databases',
  ),
  listGithubInstallationRepos: coreRoute<object, { repos: GithubRepo[] }>()(
    'GET',
    '/cofounder/integrations/github/repos',
  ),
  startTelegramLink: coreRoute<object, TelegramPairing>()(
    'POST',
    '/cofounder/integrations/telegram/start-link',
  ),
  upsertIntegration: coreRoute<IntegrationChange, IntegrationRow>()(
    'PUT',
    '/cofounder/integrations/:provider',
  ),
  deleteIntegration: coreRoute<{ provider: string }, { deleted: true; provider: string }>()(
    'DELETE',
    '/cofounder/integrations/:provider',
  ),
};

export type IntegrationIssue = {
  provider: string;
  providerLabel: string;
  issueType: 'auth_revoked' | 'config_missing' | 'error';
  message: string | null;
  status: 'open' | 'snoozed';
  firstSeen: string;
  lastSeen: string;
  snoozedUntil: string | null;
};

export const integrationHealthRoutes = {
  listIntegrationHealth: coreRoute<object, { issues: IntegrationIssue[] }>()(
    'GET',
    '/cofounder/integration-health',
  ),
  snoozeIntegrationHealth: coreRoute<
    { provider: string; days?: number },
    { snoozed: true; days: number }
  >()('POST', '/cofounder/integration-health/:provider/snooze'),
  resolveIntegrationHealth: coreRoute<{ provider: string }, { resolved: true }>()(
    'POST',
    '/cofounder/integration-health/:provider/resolve',
  ),
};
