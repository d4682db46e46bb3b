/** Every family of chat tools, a group each. What isn't in this list no model is offered. */

import { runsJobsInProcess } from '#server/jobs.ts';
import { isWebApiHosted } from '#server/web-api.ts';
import type { AskToolContext } from '../ask/types.ts';
import { buildAiVisibilityReadTools } from '../ask-tools-ai-visibility.ts';
import { buildAnalyticsReadTools } from '../ask-tools-analytics.ts';
import { buildAppleAdsReadTools } from '../ask-tools-apple-ads-read.ts';
import { buildAppleAdsWriteTools } from '../ask-tools-apple-ads-write.ts';
import { buildAscReadTools } from '../ask-tools-asc-read.ts';
import { buildAscWriteTools } from '../ask-tools-asc-write.ts';
import { buildCompetitorAdsReadTools } from '../ask-tools-competitor-ads.ts';
import { buildReadTools } from '../ask-tools-core-read.ts';
import { buildWriteTools } from '../ask-tools-core-write.ts';
import { buildGooglePlayReadTools } from '../ask-tools-google-play.ts';
import { buildGrowthReadTools } from '../ask-tools-growth.ts';
import { buildKeywordIntelReadTools } from '../ask-tools-keyword-intel.ts';
import { buildCommitmentTools, buildFinanceTools } from '../ask-tools-ledger.ts';
import { buildLinearReadTools, buildLinearWriteTools } from '../ask-tools-linear.ts';
import {
  buildLocalizationReadTools,
  buildLocalizationWriteTools,
} from '../ask-tools-localizations.ts';
import {
  buildMetaAdsReadTools,
  buildMetaAdsWriteTools,
  buildTikTokAdsReadTools,
  buildTikTokAdsWriteTools,
} from '../ask-tools-meta-and-tiktok-ads.ts';
import { buildMyAppsReadTools, buildMyAppsWriteTools } from '../ask-tools-my-apps.ts';
import { buildProposalTools } from '../ask-tools-proposals.ts';
import { buildRevenueCatReadTools } from '../ask-tools-revenuecat.ts';
import { buildRoutineTools } from '../ask-tools-routines.ts';
import { buildReportsReadTools } from '../ask-tools-saved-reports.ts';
import { buildScreenshotReadTools } from '../ask-tools-screenshots.ts';
import { buildSignalTools } from '../ask-tools-signals.ts';
import { buildSuperwallReadTools } from '../ask-tools-superwall.ts';
import { buildDocumentReadTools, buildDocumentWriteTools } from '../library-tools.ts';
import { buildPatchProposalTool } from '../patch-tool.ts';
import { buildExaSearchTools } from '../web-tools.ts';
import { limitToApps } from './app-limit.ts';
import type { AskToolGroup } from './select-tools.ts';
import {
  ADS_TOPIC,
  AI_VISIBILITY_TOPIC,
  ANALYTICS_TOPIC,
  anyOf,
  COMPETITOR_TOPIC,
  DOCUMENT_TOPIC,
  FINANCE_TOPIC,
  GROWTH_TOPIC,
  KEYWORD_TOPIC,
  LOCALIZATION_TOPIC,
  MONEY_TOPIC,
  REPORT_TOPIC,
  ROUTINE_TOPIC,
  SCREENSHOT_TOPIC,
  WEB_TOPIC,
} from './topics.ts';

/** Whoever has a seat for some apps gets tools that reach no others. */
export function buildAskToolGroups(ctx: AskToolContext): AskToolGroup[] {
  const { appIds } = ctx;
  const groups = allGroups(ctx);
  return appIds
    ? groups.map((group) => ({ ...group, tools: limitToApps(group.tools, appIds) }))
    : groups;
}

/** The order decides which tools give way when there are too many: the last ones first. */
function allGroups(ctx: AskToolContext): AskToolGroup[] {
  return [
    { id: 'my_apps', tools: { ...buildMyAppsReadTools(ctx), ...buildMyAppsWriteTools(ctx) } },
    { id: 'core', tools: { ...buildReadTools(ctx), ...buildWriteTools(ctx) } },
    { id: 'proposals', tools: buildProposalTools(ctx) },
    // The company's money, and what its owner promised, is no matter of a member of some apps.
    { id: 'commitments', tools: ctx.appIds ? {} : buildCommitmentTools(ctx) },
    // The whole team would hear what a member of some apps made it remember.
    { id: 'signals', tools: ctx.appIds ? {} : buildSignalTools(ctx) },
    {
      id: 'finance',
      trimmable: FINANCE_TOPIC,
      tools: ctx.appIds ? {} : buildFinanceTools(ctx),
    },
    { id: 'asc', tools: { ...buildAscReadTools(ctx), ...buildAscWriteTools(ctx) } },
    {
      id: 'apple_ads',
      integration: 'apple_search_ads',
      topic: anyOf(
        ADS_TOPIC,
        'apple ads',
        'search ads',
        'search term',
        'negative keyword',
        /\basa\b/,
      ),
      always: ['apple_ads_campaigns', 'apple_ads_profitability'],
      // The ad account is that of all apps.
      tools: ctx.appIds ? {} : { ...buildAppleAdsReadTools(ctx), ...buildAppleAdsWriteTools(ctx) },
    },
    {
      id: 'meta_ads',
      integration: 'meta_ads',
      topic: anyOf(ADS_TOPIC, /\bmeta\b|facebook|instagram/),
      always: ['meta_ads_performance'],
      tools: ctx.appIds ? {} : { ...buildMetaAdsReadTools(ctx), ...buildMetaAdsWriteTools(ctx) },
    },
    {
      id: 'tiktok_ads',
      integration: 'tiktok_ads',
      topic: anyOf(ADS_TOPIC, /tik ?tok/),
      always: ['tiktok_ads_performance'],
      tools: ctx.appIds
        ? {}
        : { ...buildTikTokAdsReadTools(ctx), ...buildTikTokAdsWriteTools(ctx) },
    },
    {
      id: 'keyword_intel',
      trimmable: KEYWORD_TOPIC,
      tools: buildKeywordIntelReadTools(ctx),
    },
    { id: 'web', topic: WEB_TOPIC, tools: buildExaSearchTools(ctx) },
    {
      id: 'screenshots',
      topic: SCREENSHOT_TOPIC,
      namesPictures: true,
      tools: buildScreenshotReadTools(ctx),
    },
    {
      id: 'revenuecat',
      integration: 'revenuecat',
      // A project may hold apps beyond those of a member's seat.
      tools: ctx.appIds ? {} : buildRevenueCatReadTools(ctx),
    },
    {
      id: 'superwall',
      integration: 'superwall',
      topic: anyOf(MONEY_TOPIC, 'superwall', 'placement', /[ck]onversi|conversao|コンバージョン/),
      always: ['superwall_overview'],
      tools: buildSuperwallReadTools(ctx),
    },
    {
      id: 'analytics',
      topic: anyOf(MONEY_TOPIC, ADS_TOPIC, ANALYTICS_TOPIC),
      always: ['analytics_summary'],
      tools: ctx.hasAnalytics ? buildAnalyticsReadTools(ctx) : {},
    },
    {
      id: 'linear',
      integration: 'linear',
      topic: anyOf(
        'linear',
        'issue',
        'ticket',
        /\b(?:task|bug)s?\b|backlog|sprint|engineer|developer|gorev/,
        /aufgabe|fehler|entwickler|\bta(?:rea|refa|che)s?\b|タスク|バグ|課題|チケット/,
      ),
      tools: {
        ...buildLinearReadTools(ctx),
        // The workspace, too, is the whole company's.
        ...(!ctx.appIds && buildLinearWriteTools(ctx)),
      },
    },
    {
      id: 'localizations',
      trimmable: LOCALIZATION_TOPIC,
      tools: { ...buildLocalizationReadTools(ctx), ...buildLocalizationWriteTools(ctx) },
    },
    { id: 'reports', trimmable: REPORT_TOPIC, tools: buildReportsReadTools(ctx) },
    {
      id: 'google_play',
      ...(!ctx.isOnGooglePlay && { topic: anyOf('android', 'google play', /\bplay\b/) }),
      tools: buildGooglePlayReadTools(ctx),
    },
    {
      id: 'documents',
      trimmable: DOCUMENT_TOPIC,
      tools: {
        ...buildDocumentReadTools(ctx),
        // The library belongs to the whole company, so a member of some apps only reads it.
        ...(!ctx.appIds && buildDocumentWriteTools(ctx)),
      },
    },
    {
      id: 'routines',
      topic: ROUTINE_TOPIC,
      // They may tell of every app; and in the application's own process nothing would start them.
      tools: ctx.appIds || runsJobsInProcess() ? {} : buildRoutineTools(ctx),
    },
    {
      id: 'patches',
      tools: ctx.appIds ? {} : buildPatchProposalTool({ ...ctx, origin: 'chat' }),
    },
    {
      id: 'competitor_ads',
      topic: anyOf(ADS_TOPIC, COMPETITOR_TOPIC),
      trimmable: anyOf(COMPETITOR_TOPIC, /\bad librar|\badvertis|\bads? intel/),
      tools: buildCompetitorAdsReadTools(),
    },
    {
      id: 'ai_visibility',
      topic: AI_VISIBILITY_TOPIC,
      trimmable: AI_VISIBILITY_TOPIC,
      tools: ctx.hasAiVisibility ? buildAiVisibilityReadTools(ctx) : {},
    },
    {
      id: 'growth',
      topic: GROWTH_TOPIC,
      trimmable: GROWTH_TOPIC,
      // Only the hosted service has a Reddit channel.
      tools: !ctx.appIds && isWebApiHosted() ? buildGrowthReadTools(ctx) : {},
    },
  ];
}
