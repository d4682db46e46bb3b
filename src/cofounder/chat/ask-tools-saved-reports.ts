/** The chat's tools for reports that are there already: the owner's saved ones, and past briefings. */

import { tool } from 'ai';
import { z } from 'zod';
import { competitorReportRoutes, myAppRoutes } from '#common/api/my-apps.ts';
import { unlessRefused } from '#common/database.ts';
import { getProductGroupSiblingAppIds } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { isWebApiHosted, orvantaApiFetch } from '#server/web-api.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

export function buildReportsReadTools({ ownerEmail, appId: currentAppId, appIds }: AskToolContext) {
  return {
    user_reports_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Lists the ASO and audit reports that the owner made and saved in My Apps, Reports. Your own briefings are in cofounder_reports_list.',
      inputSchema: z.object({
        app_id: anyAppInput,
        report_type: z.string().optional().describe('Such as aso_audit.'),
        limit: z.number().min(1).max(100).default(20),
      }),
      execute: async ({ app_id: appId = currentAppId, report_type: type, limit }) => {
        const asked = { limit, type, appId };
        const reports = await orvantaApiFetch(myAppRoutes.listReports, asked, ownerEmail);
        if (!Array.isArray(reports)) return { error: "The saved reports can't be read just now." };
        return { count: reports.length, reports };
      },
    }),

    user_reports_get: tool({
      metadata: rights({ autonomous: true }),
      description: 'One saved report with all that it found.',
      inputSchema: z.object({ report_id: z.string() }),
      execute: async ({ report_id: reportId }) =>
        (await orvantaApiFetch(myAppRoutes.getReport, { reportId }, ownerEmail)) ?? {
          error: 'Report not found',
        },
    }),

    ...(isWebApiHosted() && {
      aso_competitor_report: tool({
        metadata: rights({ autonomous: true }),
        description:
          'A deep comparison of the app with one competitor: metadata, keywords, screenshots, gaps.',
        inputSchema: z.object({
          app_id: anyAppInput,
          competitor_id: z.string().describe("The competitor's App Store id."),
          country: z.string().default('us'),
        }),
        execute: async ({ app_id: appId = currentAppId, competitor_id: competitorId, country }) => {
          const asked = { appId, competitorId, country };
          const report = await orvantaApiFetch(competitorReportRoutes.compare, asked, ownerEmail);
          return report ?? { error: 'Could not generate competitor report' };
        },
      }),
    }),

    cofounder_reports_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Lists your own past briefings of an app with headline and date, for how things were before.',
      inputSchema: z.object({
        app_id: anyAppInput,
        limit: z.number().min(1).max(50).default(10),
      }),
      execute: async ({ app_id: appId = currentAppId, limit }) => {
        const { data, count } = await supabase
          .from('cofounder_reports')
          .select('id, app_id, cadence, headline, period_from, period_to, created_at', {
            count: 'exact',
          })
          .eq('owner_email', ownerEmail)
          .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
          .order('created_at', { ascending: false })
          .limit(Math.trunc(limit));
        return { appId, count, reports: data };
      },
    }),

    cofounder_reports_get: tool({
      metadata: rights({ autonomous: true }),
      description: 'One of your past briefings in full: text, proposed actions and health.',
      inputSchema: z.object({ report_id: z.string() }),
      execute: async ({ report_id }) => {
        const report = supabase
          .from('cofounder_reports')
          .select()
          .eq('owner_email', ownerEmail)
          .eq('id', report_id);
        const ofSeat = appIds ? report.in('app_id', appIds) : report;
        const found = await unlessRefused('no such value', ofSeat.maybeSingle());
        return found?.data ?? { error: 'Report not found' };
      },
    }),
  };
}
