/** The chat's tools for Superwall: always the application that is attached to the conversation's product. */

import { tool } from 'ai';
import { z } from 'zod';
import { ServiceError } from '#common/service-error.ts';
import { getSuperwallCredentialsFull } from '#integrations/superwall/credentials.ts';
import {
  DATE_PRESETS,
  getApplicationStatistics,
  getMetricsDashboard,
  getRecentTransactions,
  listCampaigns,
  queryChartData,
} from '#integrations/superwall/reports.ts';
import { attachedSuperwallAppIdsForProduct } from '../figures/superwall-apps.ts';
import { rights } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };

const application_id = z.string().optional().describe("The product's first when left out.");
const environment = z.enum(['PRODUCTION', 'SANDBOX']).optional();
const date_preset = z.enum(DATE_PRESETS).optional();

export function buildSuperwallReadTools(context: Context) {
  return {
    superwall_overview: tool({
      metadata: rights({ autonomous: true }),
      description:
        "What this product's paywalls bring: proceeds, MRR, new users, conversions. For owners who sell through Superwall and not RevenueCat. These figures belong to no other app.",
      inputSchema: z.object({ application_id, environment, date_preset }),
      execute: (input) =>
        withSuperwall(context, input.application_id, (key, applicationId) =>
          getApplicationStatistics(key, {
            applicationId,
            environment: input.environment,
            datePreset: input.date_preset,
          }),
        ),
    }),

    superwall_dashboard: tool({
      metadata: rights({ autonomous: true }),
      description:
        "All of the product's Superwall at once: statistics, net proceeds, MRR, new users, transactions and trials over time, and the latest purchases.",
      inputSchema: z.object({ application_id, environment, date_preset }),
      execute: (input) =>
        withSuperwall(context, input.application_id, (key, applicationId) =>
          getMetricsDashboard(key, {
            applicationId,
            environment: input.environment,
            datePreset: input.date_preset,
          }),
        ),
    }),

    superwall_chart: tool({
      metadata: rights({ autonomous: true }),
      description: "One of the product's Superwall figures over time.",
      inputSchema: z.object({
        application_id,
        y_axis: z
          .string()
          .min(1)
          .describe(
            "Superwall's name of the figure, such as netProceeds, mrr, newUsers, transactionCompletes or trialStarts.",
          ),
        x_axis: z.enum(['purchaseDate', 'installDate', 'mrrDate']).optional(),
        date_preset,
        date_interval: z.enum(['hour', 'day', 'week', 'month']).optional(),
      }),
      execute: (input) =>
        withSuperwall(context, input.application_id, (key, applicationId) =>
          queryChartData(key, {
            applicationId,
            yAxis: input.y_axis,
            xAxis: input.x_axis,
            datePreset: input.date_preset,
            dateInterval: input.date_interval,
          }),
        ),
    }),

    superwall_transactions: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The product's latest purchases, renewals and trials in Superwall: which paywalls sell, refunds, or what stands behind a jump in proceeds.",
      inputSchema: z.object({
        application_id,
        environment,
        date_preset,
        event_type: z.string().optional(),
      }),
      execute: (input) =>
        withSuperwall(context, input.application_id, (key, applicationId) =>
          getRecentTransactions(key, {
            applicationId,
            environment: input.environment,
            datePreset: input.date_preset,
            eventType: input.event_type,
          }),
        ),
    }),

    superwall_campaigns: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The product's Superwall campaigns with their placements: who sees which paywall when, and which campaign is live.",
      inputSchema: z.object({ application_id }),
      execute: (input) =>
        withSuperwall(context, input.application_id, (key, applicationId) =>
          listCampaigns(key, { applicationId }),
        ),
    }),
  };
}

async function withSuperwall<Answer extends object>(
  { ownerEmail, appId }: Context,
  asked: string | undefined,
  read: (key: string, applicationId: string) => Promise<Answer>,
) {
  const credentials = await getSuperwallCredentialsFull(ownerEmail);
  if (!credentials) return { error: "Superwall isn't connected for this account." };
  try {
    const attached = await attachedSuperwallAppIdsForProduct(ownerEmail, appId);
    const applicationId = asked ? attached.find((id) => id === asked) : attached[0];
    if (!applicationId) {
      return {
        error: asked
          ? `Superwall application ${asked} doesn't belong to this product. Its own: ${attached.join(', ') || 'none'}.`
          : 'No Superwall application is attached to this product.',
      };
    }
    const others = attached.filter((id) => id !== applicationId);
    const answer = await read(credentials.secretKey, applicationId);
    return { ...answer, ...(others.length > 0 && { otherApplicationsOfProduct: others }) };
  } catch (error) {
    if (error instanceof ServiceError) return { error: error.message };
    throw error;
  }
}
