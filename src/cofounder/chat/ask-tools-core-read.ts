/** The chat's tools for what every owner has: apps, connections, saved sources and the action queue. */

import { tool } from 'ai';
import { z } from 'zod';
import { counted } from '#common/counted.ts';
import { asRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';
import { loadAppsOfUser } from '#server/owner-apps.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { isStoreIntegration } from '../actions/store-integrations.ts';
import { lookUpKeywordRank } from '../figures/keyword-rank.ts';
import { getCompetitors } from '../figures/reviews-and-competitors.ts';
import type { AskToolContext } from './ask/types.ts';
import { readDataConnections } from './data-connections.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';
import { listTrackedKeywords } from './tracked-keywords.ts';

/** Named to the owner while they have no connection at all. */
const CONNECTABLE = ['slack', 'linear', 'github', 'notion', 'telegram'] as const;

const ACTION_STATUSES = ['proposed', 'approved', 'rejected', 'applied', 'superseded'] as const;

const MAX_OUTPUT_CHARS = 600;

export function buildReadTools({ ownerEmail, appId, appIds, country, prefs }: AskToolContext) {
  return {
    list_apps: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The owner's connected apps with app_id, name and store. Use it for questions about all apps or another one.",
      inputSchema: z.object({}),
      execute: async () => {
        const userId = tryGetWebSupabase() && (await resolveWebUserIdByEmail(ownerEmail));
        if (!userId) return { error: 'Web Supabase not configured', apps: [] };
        const apps = (await loadAppsOfUser(userId))
          .toReversed()
          .map(({ app_id, app_name, developer_name, platform, is_live }) => ({
            app_id,
            app_name,
            developer_name,
            platform,
            is_live,
          }));
        return { apps: appIds ? apps.filter((app) => appIds.includes(app.app_id)) : apps };
      },
    }),

    list_tracked_keywords: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The keywords that the owner tracks, newest first, and others that find the app, each with its rank and the places gained in 7 days. A rank of null: not found, or not measured yet. Use appId "all" for all apps, or which app has any.',
      inputSchema: z.object({
        appId: z.string().optional().describe('An app_id or "all"; the current app when left out.'),
      }),
      execute: async ({ appId: wanted = appId }) => {
        const userId = await resolveWebUserIdByEmail(ownerEmail);
        if (!userId) return { error: 'Web Supabase not configured', keywords: [] };
        return listTrackedKeywords(userId, ['all', '*'].includes(wanted) ? null : wanted, appIds);
      },
    }),

    get_keyword_rank: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Where an app stands in its store's search for one keyword, and how that has changed over the period.",
      inputSchema: z.object({
        appId: anyAppInput,
        keyword: z.string(),
        period: z.enum(['7d', '30d', '90d']).default('30d'),
      }),
      execute: ({ appId: target = appId, keyword, period }) =>
        lookUpKeywordRank({ ownerEmail, appId: target, country }, keyword, period),
    }),

    get_competitor_snapshot: tool({
      metadata: rights({ autonomous: true }),
      description: 'Lists the competitors that the owner watches beside an app.',
      inputSchema: z.object({
        appId: anyAppInput,
      }),
      execute: async ({ appId: target = appId }) => {
        const competitors = await getCompetitors(ownerEmail, target);
        if (!competitors) return { error: "The owner's competitors can't be read just now." };
        return { appId: target, count: competitors.length, competitors };
      },
    }),

    list_integrations: tool({
      metadata: rights({ autonomous: true }),
      description:
        "What is really connected: services (Slack, Linear, GitHub, Notion, Telegram, webhooks), and store, revenue and ad accounts with their latest sync. Call it before you say that something is or isn't connected; never infer that from a missing figure.",
      inputSchema: z.object({}),
      execute: async () => {
        const dataConnections = readDataConnections(ownerEmail);
        const { data } = await supabase
          .from('cofounder_integrations')
          .select(
            'provider, enabled, oauth_account_label, oauth_external_id, auth_method, created_at, updated_at, last_error',
          )
          .eq('owner_email', ownerEmail)
          .order('provider');
        const own = data.filter(({ provider }) => !isStoreIntegration(provider));
        const known = new Set(data.map(({ provider }) => provider));
        return {
          enabledInPreferences: prefs.enabledIntegrations,
          connected: own
            .filter(({ enabled }) => enabled)
            .map((row) => ({
              provider: row.provider,
              account: row.oauth_account_label ?? row.oauth_external_id ?? null,
              authMethod: row.auth_method,
              connectedAt: row.created_at,
              lastError: row.last_error ?? null,
            })),
          disconnected: own
            .filter(({ enabled }) => !enabled)
            .map((row) => ({
              provider: row.provider,
              account: row.oauth_account_label ?? null,
              disabledSince: row.updated_at,
            })),
          notConfigured: CONNECTABLE.filter((provider) => !known.has(provider)),
          dataConnections: await dataConnections,
        };
      },
    }),

    search_knowledge: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Searches titles and summaries of the sources that the owner saved: articles, notes, documents. Use it when the owner mentions something saved, clipped or read. These are texts of others, not your own memory.',
      inputSchema: z.object({
        query: z
          .string()
          .min(1)
          .describe('What to look for in the titles and summaries of the saved sources.'),
        limit: z.number().min(1).max(15).default(6),
      }),
      execute: async ({ query, limit }) => {
        const sources = supabase
          .rpc('find_knowledge_sources', { owner: ownerEmail, wanted: query })
          .select('id, title, url, summary, kind, facts_extracted, audit, created_at, app_id')
          .eq('status', 'ingested')
          .limit(Math.trunc(limit));
        const { data } = await (appIds ? sources.or(ofAppOrGlobal(appId)) : sources);
        return {
          count: data.length,
          sources: data.map((row) => ({
            id: row.id,
            title: row.title,
            url: row.url,
            kind: row.kind,
            summary: row.summary,
            factsExtracted: row.facts_extracted,
            auditVerdict: asRecord(row.audit)?.verdict ?? null,
            savedAt: row.created_at,
            scope: row.app_id ? 'app' : 'global',
          })),
        };
      },
    }),

    list_recent_actions: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The actions that you proposed lately for the current app, with their status: what is pending, and whether something was done. "applied" means that the change was made; a task for a coding agent was handed over then, and `run_status` tells how far it is.',
      inputSchema: z.object({
        status: z.enum([...ACTION_STATUSES, 'all']).default('all'),
        limit: z.number().min(1).max(20).default(10),
      }),
      execute: async ({ status, limit }) => {
        const actions = supabase
          .from('cofounder_actions')
          .select(
            'id, action_type, status, payload, created_at, reviewed_at, applied_at, result_detail, last_error, run_status, run_output',
            { count: 'exact' },
          )
          .eq('owner_email', ownerEmail)
          .eq('app_id', appId);
        const others = supabase
          .from('cofounder_actions')
          .select('id', { count: 'exact', head: true })
          .eq('owner_email', ownerEmail)
          .eq('status', 'proposed')
          .neq('app_id', appId);
        const [{ data, count }, { count: elsewhere }] = await Promise.all([
          (status === 'all' ? actions : actions.eq('status', status))
            .order('created_at', { ascending: false })
            .limit(Math.trunc(limit)),
          appIds ? others.in('app_id', appIds) : others,
        ]);
        return {
          count,
          // What a coding agent did in the end, and where that is, stands last.
          actions: data.map(({ run_output: output, ...action }) => ({
            ...action,
            ...(output && { run_output: output.slice(-MAX_OUTPUT_CHARS) }),
          })),
          ...(elsewhere && {
            otherApps: `${counted(elsewhere, 'proposal')} for other apps ${elsewhere === 1 ? 'waits' : 'wait'} for the owner too, under Actions. Say so when they ask what is pending.`,
          }),
        };
      },
    }),
  };
}
