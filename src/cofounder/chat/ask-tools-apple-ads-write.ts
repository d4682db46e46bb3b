/** The chat's tools that change the owner's Apple Ads at once. */

import { tool } from 'ai';
import { z } from 'zod';
import {
  createAppleSearchAdsNegativeKeywords,
  createAppleSearchAdsTargetingKeywords,
  describeRefused,
  type KeywordChanges,
  updateAppleSearchAdsCampaign,
  updateAppleSearchAdsTargetingKeywords,
} from '#integrations/apple-ads/search-ads-writes.ts';
import { noteStatus, resolveAdsCurrency } from '#integrations/apple-ads/synced-campaigns.ts';
import { withAppleAds } from './apple-ads-account.ts';
import { rights } from './tool-rights.ts';

const campaignInput = z.string().describe('From apple_ads_campaigns.');
const statusInput = z.enum(['ENABLED', 'PAUSED']).optional();
const currencyInput = z
  .string()
  .length(3)
  .optional()
  .describe("The ad account's own when left out.");
const matchInput = z.enum(['EXACT', 'BROAD']).default('EXACT');
const textInput = z.string().trim().min(1);

const UNCHANGED = 'unchanged';

export function buildAppleAdsWriteTools({ ownerEmail }: { ownerEmail: string }) {
  const moneyIn = async (currency: string | undefined) => {
    const code = currency?.trim() || (await resolveAdsCurrency(ownerEmail));
    return (amount: number) => ({ amount: String(amount), currency: code.toUpperCase() });
  };

  return {
    apple_ads_set_campaign: tool({
      metadata: rights({
        writes: 'account',
        title: 'Change a campaign in Apple Ads',
        order: 'change',
      }),
      description: 'Pauses or enables an Apple Search Ads campaign, or changes its daily budget.',
      inputSchema: z.object({
        campaignId: campaignInput,
        status: statusInput,
        dailyBudgetAmount: z
          .number()
          .positive()
          .optional()
          .describe("In the campaign's currency: 50 is 50 dollars a day."),
        currency: currencyInput,
      }),
      execute: ({ campaignId, status, dailyBudgetAmount: budget, currency }) => {
        if (!status && !budget) {
          return { error: 'Provide a status and/or a dailyBudgetAmount to change.' };
        }
        return withAppleAds(ownerEmail, async (credentials) => {
          const dailyBudgetAmount = budget && (await moneyIn(currency))(budget);
          await updateAppleSearchAdsCampaign(credentials, campaignId, {
            status,
            ...(dailyBudgetAmount && { dailyBudgetAmount }),
          });
          if (status) await noteStatus(ownerEmail, { campaign_id: campaignId }, status);
          return {
            ok: true,
            campaignId,
            status: status ?? UNCHANGED,
            dailyBudget: inWords(dailyBudgetAmount),
          };
        });
      },
    }),

    apple_ads_set_keyword_bid: tool({
      metadata: rights({
        writes: 'account',
        title: 'Change a keyword in Apple Ads',
        order: 'change',
      }),
      description:
        'Changes the bid of an Apple Search Ads targeting keyword, or pauses or enables it.',
      inputSchema: z.object({
        campaignId: campaignInput,
        keywordId: z.string().describe('From apple_ads_keyword_performance.'),
        bidAmount: z.number().positive().optional().describe("In the campaign's currency."),
        status: statusInput,
        currency: currencyInput,
      }),
      execute: ({ keywordId, bidAmount: bid, status, currency }) => {
        if (!status && !bid) return { error: 'Provide a bidAmount and/or a status to change.' };
        return withAppleAds(ownerEmail, async (credentials) => {
          const bidAmount = bid && (await moneyIn(currency))(bid);
          await updateAppleSearchAdsTargetingKeywords(credentials, [
            { id: keywordId, status, ...(bidAmount && { bidAmount }) },
          ]);
          if (status) await noteStatus(ownerEmail, { keyword_id: keywordId }, status);
          return { ok: true, keywordId, status: status ?? UNCHANGED, bid: inWords(bidAmount) };
        });
      },
    }),

    apple_ads_add_negative_keywords: tool({
      metadata: rights({ writes: 'account', title: 'Add negative keywords in Apple Ads' }),
      description:
        'Adds negative keywords to an Apple Search Ads campaign. Candidates come from apple_ads_search_terms with onlyWasteful.',
      inputSchema: z.object({
        campaignId: campaignInput,
        keywords: z
          .array(z.object({ text: textInput, matchType: matchInput }))
          .min(1)
          .max(100),
      }),
      execute: ({ campaignId, keywords }) =>
        withAppleAds(ownerEmail, async (credentials) => ({
          campaignId,
          ...outcomeOf(
            await createAppleSearchAdsNegativeKeywords(credentials, { campaignId }, keywords),
          ),
        })),
    }),

    apple_ads_add_keywords: tool({
      metadata: rights({ writes: 'account', title: 'Add keywords in Apple Ads' }),
      description: 'Adds targeting keywords with their bids to an ad group of Apple Search Ads.',
      inputSchema: z.object({
        campaignId: campaignInput,
        adGroupId: z.string().describe('From apple_ads_keyword_performance.'),
        keywords: z
          .array(
            z.object({
              text: textInput,
              matchType: matchInput,
              bidAmount: z.number().positive().describe("In the campaign's currency."),
            }),
          )
          .min(1)
          .max(100),
        currency: currencyInput,
      }),
      execute: ({ campaignId, adGroupId, keywords, currency }) =>
        withAppleAds(ownerEmail, async (credentials) => {
          const money = await moneyIn(currency);
          const wanted = keywords.map(({ bidAmount, ...keyword }) => ({
            ...keyword,
            bidAmount: money(bidAmount),
          }));
          return {
            campaignId,
            adGroupId,
            ...outcomeOf(
              await createAppleSearchAdsTargetingKeywords(credentials, adGroupId, wanted),
            ),
          };
        }),
    }),
  };
}

const inWords = (money: { amount: string; currency: string } | 0 | undefined) =>
  money ? `${money.amount} ${money.currency}` : UNCHANGED;

function outcomeOf(changes: KeywordChanges) {
  const refused = describeRefused(changes);
  return { ok: true, added: changes.data.length, ...(refused && { refused }) };
}
