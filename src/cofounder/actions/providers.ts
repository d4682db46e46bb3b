/** Who carries out approved actions: one executor an integration. What isn't here is never proposed. */

import type { ActionProviderId } from '#common/action-types.ts';
import type { ActionProvider } from './executor-interface.ts';
import { AppleAdsWriteProvider } from './executors/apple-ads.ts';
import { CursorProvider } from './executors/coding-agents/cursor.ts';
import { HermesProvider } from './executors/coding-agents/hermes.ts';
import { OpenClawProvider } from './executors/coding-agents/openclaw.ts';
import { GitHubProvider } from './executors/github-issue.ts';
import { LinearProvider } from './executors/linear.ts';
import { MetaAdsWriteProvider } from './executors/meta-ads.ts';
import { RevenueCatProvider } from './executors/revenuecat.ts';
import { NotionProvider } from './executors/slack-webhook-notion/notion.ts';
import { SlackProvider } from './executors/slack-webhook-notion/slack.ts';
import { WebhookProvider } from './executors/slack-webhook-notion/webhook.ts';
import { AscWriteProvider, GooglePlayWriteProvider } from './executors/store-listings.ts';
import { TikTokAdsWriteProvider } from './executors/tiktok-ads.ts';
import { UgcProvider } from './executors/ugc-clip.ts';
import { EmailLifecycleProvider } from './executors/winback-email.ts';

/** By their ids, so that the type check names a missing one. */
const PROVIDERS: Readonly<Record<ActionProviderId, ActionProvider>> = {
  slack: SlackProvider,
  linear: LinearProvider,
  github: GitHubProvider,
  webhook: WebhookProvider,
  notion: NotionProvider,
  asc_write: AscWriteProvider,
  google_play_write: GooglePlayWriteProvider,
  apple_search_ads: AppleAdsWriteProvider,
  meta_ads: MetaAdsWriteProvider,
  tiktok_ads: TikTokAdsWriteProvider,
  revenuecat: RevenueCatProvider,
  email: EmailLifecycleProvider,
  ugc: UgcProvider,
  cursor: CursorProvider,
  hermes: HermesProvider,
  openclaw: OpenClawProvider,
};

export const PROVIDER_MAP = new Map<string, ActionProvider>(Object.entries(PROVIDERS));
