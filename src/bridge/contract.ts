/**
 * The contract of `orvantaDesktop`, the one object through which pages reach the main process.
 *
 * A method is a line in its area's type and a line in the channel list below. Every method
 * has a handler and every subscription is there, pushed or not: pages call them without a test.
 */

import type { CofounderJobNotice } from '#common/cofounder-messages.ts';
import type { ApplicationRequests, UpdateStatus } from './application.ts';
import type { CofounderRequests } from './cofounder.ts';
import type { ConnectionRequests } from './connections.ts';
import type { ConnectorRequests } from './connector.ts';
import type { HostedService, HostedServiceRequests } from './hosted-service.ts';
import type { KeywordTrackerRequests } from './keyword-tracker.ts';
import type { LocalChatRequests, LocalChatStreamEvent } from './local-chat.ts';
import type { LocalDataRequests } from './local-data.ts';
import type { RevenueRequests } from './revenue.ts';
import type { ReviewRequests } from './reviews.ts';
import type { SyncEvent, SyncRequests, SyncRun } from './sync.ts';
import type { TerminalMessages, TerminalPushes, TerminalRequests } from './terminals.ts';
import type { StudioRequests, UgcLocalEvent } from './ugc.ts';

/** Methods that wait for one reply. A handler's error reaches the page as a failed call. */
export type BridgeRequests = SyncRequests &
  ConnectionRequests &
  ConnectorRequests &
  HostedServiceRequests &
  LocalDataRequests &
  RevenueRequests &
  ReviewRequests &
  KeywordTrackerRequests &
  StudioRequests &
  LocalChatRequests &
  CofounderRequests &
  ApplicationRequests &
  TerminalRequests;

export const REQUEST_CHANNELS: Readonly<Record<keyof BridgeRequests, string>> = {
  getDesktopOverview: 'desktop:get-overview',
  runLocalSync: 'desktop:run-local-sync',
  cancelLocalSync: 'desktop:cancel-local-sync',
  getRoutingMode: 'desktop:get-routing-mode',
  setRoutingPreference: 'desktop:set-routing-preference',
  revealDatabase: 'desktop:reveal-database',
  revealConnectorDatabase: 'desktop:reveal-connector-database',

  saveSecret: 'desktop:save-secret',
  deleteSecret: 'desktop:delete-secret',
  getConnectionForm: 'desktop:get-connection-form',
  listKeysInCloud: 'desktop:list-keys-in-cloud',
  keepKeyInCloud: 'desktop:keep-key-in-cloud',
  markOAuthConnected: 'desktop:mark-oauth-connected',
  clearOAuthConnection: 'desktop:clear-oauth-connection',
  listRevenueCatKeys: 'desktop:list-revenuecat-keys',
  addRevenueCatKey: 'desktop:add-revenuecat-key',
  removeRevenueCatKey: 'desktop:remove-revenuecat-key',

  refreshPairingCode: 'desktop:refresh-pairing-code',
  restartConnector: 'desktop:restart-connector',
  getMcpSetup: 'desktop:get-mcp-setup',
  copyMcpConfig: 'desktop:copy-mcp-config',

  loginWithOAuth: 'desktop:login-with-oauth',
  authStorageGet: 'desktop:auth-storage-get',
  authStorageSet: 'desktop:auth-storage-set',
  callAuthenticatedApi: 'desktop:call-authenticated-api',
  syncStoreListing: 'desktop:sync-store-listing',
  getKeywordTrends: 'desktop:get-keyword-trends',
  getKeywordRanks: 'desktop:get-keyword-ranks',
  getKeywordRanksHistory: 'desktop:get-keyword-ranks-history',
  openExternal: 'desktop:open-external',

  fetchWebApi: 'desktop:fetch-web-api',
  searchApps: 'desktop:search-apps',
  getAppReviews: 'desktop:get-app-reviews',
  getCountryRankings: 'desktop:get-country-rankings',
  getAppLiveSnapshot: 'desktop:get-app-live-snapshot',
  getStoreAnalytics: 'desktop:get-store-analytics',
  getGooglePlayAnalytics: 'desktop:get-google-play-analytics',
  getPlayVitals: 'desktop:get-play-vitals',
  listPlayVitalsPackages: 'desktop:list-play-vitals-packages',
  getAscSubscriptions: 'desktop:get-asc-subscriptions',
  getRevenueCatRevenue: 'desktop:get-revenuecat-revenue',
  getKeywordIntelligence: 'desktop:get-keyword-intelligence',
  getRoasWorkflow: 'desktop:get-roas-workflow',
  getMetaAdsIntelligenceLocal: 'desktop:get-meta-ads-intelligence-local',
  getTikTokAdsIntelligenceLocal: 'desktop:get-tiktok-ads-intelligence-local',

  getOwnedReviews: 'desktop:get-owned-reviews',
  replyToOwnedReview: 'desktop:reply-to-owned-review',

  getKeywordRankData: 'desktop:get-keyword-rank-data',
  getTrackedKeyword: 'desktop:get-tracked-keyword',
  addTrackedKeyword: 'desktop:add-tracked-keyword',
  removeTrackedKeyword: 'desktop:remove-tracked-keyword',
  refreshKeywordRanks: 'desktop:refresh-keyword-ranks',
  refreshTrackedKeyword: 'desktop:refresh-tracked-keyword',

  ugcLocalRequest: 'desktop:ugc-local-request',

  localLlmStatus: 'desktop:local-llm-status',
  localChatSendStream: 'desktop:local-chat-send-stream',
  listLocalChatThreads: 'desktop:list-local-chat-threads',
  listLocalChatMessages: 'desktop:list-local-chat-messages',
  deleteLocalChatThread: 'desktop:delete-local-chat-thread',
  deleteLocalChatMessage: 'desktop:delete-local-chat-message',

  getCofounderRuntimeStatus: 'desktop:get-cofounder-runtime-status',
  cofounderRuntimeUpdate: 'desktop:cofounder-runtime-update',
  cofounderRuntimeRenew: 'desktop:cofounder-runtime-renew',
  cofounderRuntimeSeed: 'desktop:cofounder-runtime-seed',
  cofounderRuntimeImport: 'desktop:cofounder-runtime-import',

  takeNotices: 'desktop:take-notices',
  showMainWindow: 'desktop:show-main-window',
  getAppVersion: 'desktop:get-app-version',
  checkForUpdates: 'desktop:check-for-updates',
  installUpdate: 'desktop:install-update',
  getAnalyticsSdkPlaces: 'desktop:get-analytics-sdk-places',
  getAnalyticsSource: 'desktop:get-analytics-source',
  analyticsSourceUpdate: 'desktop:analytics-source-update',
  analyticsSourceClear: 'desktop:analytics-source-clear',

  terminalCreate: 'terminal:create',
};

/** Methods that wait for nothing. */
export type BridgeMessages = TerminalMessages;

export const MESSAGE_CHANNELS: Readonly<Record<keyof BridgeMessages, string>> = {
  terminalWrite: 'terminal:write',
  terminalResize: 'terminal:resize',
  terminalKill: 'terminal:kill',
  terminalDrawn: 'terminal:drawn',
};

/** What the main process pushes to pages, by the method that subscribes to it. */
export type BridgePushes = TerminalPushes & {
  onSyncStarted: SyncEvent;
  /** A run whose message tells how far it is. */
  onSyncProgress: SyncRun;
  onSyncFinished: SyncEvent;
  onCofounderLocalJob: CofounderJobNotice;
  onLocalChatStream: LocalChatStreamEvent;
  onUpdateStatus: UpdateStatus;
  onUgcLocalEvent: UgcLocalEvent;
  /** There are notices to take. */
  onNotice: null;
};

export const PUSH_CHANNELS: Readonly<Record<keyof BridgePushes, string>> = {
  onSyncStarted: 'desktop:sync-started',
  onSyncProgress: 'desktop:sync-progress',
  onSyncFinished: 'desktop:sync-finished',
  onCofounderLocalJob: 'desktop:cofounder-local-job',
  onLocalChatStream: 'desktop:local-chat-stream',
  onUpdateStatus: 'desktop:update-status',
  onUgcLocalEvent: 'desktop:ugc-local-event',
  onNotice: 'desktop:notice',

  onTerminalData: 'terminal:data',
  onTerminalExit: 'terminal:exit',
  onTerminalBusy: 'terminal:busy',
};

/** Each subscription returns the function that ends it. */
type BridgeSubscriptions = {
  [Method in keyof BridgePushes]: (listener: (push: BridgePushes[Method]) => void) => () => void;
};

export type OrvantaDesktop = BridgeRequests &
  BridgeMessages &
  BridgeSubscriptions & {
    /** Known without asking: where the hosted service is. */
    hostedService: HostedService;
  };

declare global {
  interface Window {
    /** Missing only where the page runs outside the application. */
    orvantaDesktop?: OrvantaDesktop;
  }
}
