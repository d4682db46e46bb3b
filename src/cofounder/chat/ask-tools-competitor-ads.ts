/** The chat's tools for the ads that other apps run, from the networks' public libraries. */

import { tool } from 'ai';
import { z } from 'zod';
import { APPLE_AD_PERIODS, META_AD_STATUSES } from '#common/ad-libraries.ts';
import {
  getAppleAdIntelligence,
  searchAdvertisers,
} from '#integrations/ad-libraries/apple-ad-repository.ts';
import { searchMetaAds } from '#integrations/ad-libraries/meta-ad-library.ts';
import { rights } from './tool-rights.ts';

const MAX_ADS = 15;

export function buildCompetitorAdsReadTools() {
  return {
    meta_ad_library_search: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The ads that a brand or competitor runs on Facebook and Instagram: texts, the pages behind them, where they show and whether they still do.',
      inputSchema: z.object({
        searchTerms: z.string().min(2).describe('A brand or a keyword.'),
        countries: z
          .array(z.string().length(2))
          .optional()
          .describe('Country codes; left out for the widest search.'),
        activeStatus: z.enum(META_AD_STATUSES).default('ACTIVE'),
        limit: z.number().min(1).max(50).default(20),
      }),
      execute: async (input) => {
        const { ads, ...found } = await searchMetaAds(input);
        return {
          ...found,
          ads: ads.slice(0, input.limit).map(({ creative, ...ad }) => ({
            pageName: ad.pageName,
            active: ad.active,
            deliveryStartTime: ad.deliveryStartTime,
            platforms: ad.platforms,
            headline: creative.titles[0] ?? null,
            body: creative.bodies[0] ?? null,
            caption: creative.captions[0] ?? null,
            snapshotUrl: ad.snapshotUrl,
          })),
        };
      },
    }),

    apple_ads_search_advertisers: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Finds apps and developers that advertise in the App Store, by name; only ads that ran in the EU are known. apple_app_ad_intelligence tells more of one app.',
      inputSchema: z.object({
        name: z.string().min(2).describe('Of an app or a developer.'),
        types: z.array(z.enum(['APP', 'DEVELOPER'])).optional(),
        limit: z.number().min(1).max(50).default(15),
      }),
      execute: async ({ name, ...options }) => ({
        ...(await searchAdvertisers(name, options)),
        note: "Apple Ad Repository covers EU-delivered ads only; an app advertising only outside the EU won't appear.",
      }),
    }),

    apple_app_ad_intelligence: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The App Store ads of any app: how many, in which storefronts, placements and formats, and with what texts. Only ads that ran in the EU are known.',
      inputSchema: z.object({
        appId: z.string().describe("The app's App Store id."),
        datePreset: z.enum(APPLE_AD_PERIODS).optional(),
        countries: z
          .array(z.string().length(2))
          .optional()
          .describe('EU storefronts; all of them when left out.'),
      }),
      execute: async ({ appId, ...query }) => {
        const {
          ads,
          dataStartDate: _,
          dataEndDate: __,
          ...found
        } = await getAppleAdIntelligence(appId, query);
        return {
          ...found,
          ads: ads.slice(0, MAX_ADS).map(({ adBanner, adAssets, ...ad }) => ({
            adId: ad.adId,
            appName: ad.appName,
            placement: ad.placement,
            format: ad.format,
            countryOrRegion: ad.countryOrRegion,
            firstImpressionDate: ad.firstImpressionDate,
            lastImpressionDate: ad.lastImpressionDate,
            promotionalText: adBanner?.promotionalText ?? null,
            shortDescription: adBanner?.shortDescription ?? null,
            assetCount: adAssets.length,
          })),
        };
      },
    }),
  };
}
