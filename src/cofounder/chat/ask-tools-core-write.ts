/** What the owner can have done from the chat: watch lists, a new briefing, decisions, own settings. */

import { tool } from 'ai';
import { z } from 'zod';
import { PREFERENCE_CHOICES } from '#common/cofounder-preferences.ts';
import { isGooglePackageAppId, isValidStoreAppId } from '#common/store-platform.ts';
import {
  addCompetitor,
  cleanKeyword,
  trackKeyword,
  untrackKeyword,
} from '#integrations/store-data/followed.ts';
import { resolveCanonicalAppId } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { reviewAction } from '../actions/action-review.ts';
import { followNewCompetitor } from '../agents/competitor-tracking/watch-list.ts';
import { askForBriefing } from '../automation/asked-briefings.ts';
import { BRIEF_TASK } from '../automation/passes.ts';
import { changedColumns } from '../preferences/preference-fields.ts';
import type { AskToolContext } from './ask/types.ts';
import { leftToOwner } from './ask-tools-proposals.ts';
import { findNewKeywords } from './new-keywords.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

const keywordInput = z.string().min(1).max(100);
const actionInput = z.object({ actionId: z.uuid() });

export function buildWriteTools({
  ownerEmail,
  appId: currentAppId,
  appIds,
  country: currentCountry,
  isDecided,
}: AskToolContext) {
  const ownApp = async (appId = currentAppId) => {
    const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
    const error = `App ${appId} is not connected — ask the user to add it in Orvanta first.`;
    return app ?? { ok: false as const, error };
  };
  /** What they would replace has changed: the owner sees that before anybody approves them. */
  const shownAgain = new Set<string>();
  const decide = async (actionId: string, decision: 'approved' | 'rejected') => {
    // What waits quotes reviews and pages, and so do earlier answers: none of them may decide.
    if (shownAgain.has(actionId) || !(await isDecided?.(actionId, decision))) {
      return leftToOwner(actionId);
    }
    const outcome = await reviewAction({ ownerEmail, actionId, decision, appIds: appIds ?? null });
    if (!outcome.ok) return { ok: false, error: outcome.error };
    const { status, error } = outcome.result;
    if (status !== 'proposed') return { ok: true, ...outcome.result };
    shownAgain.add(actionId);
    return { ...leftToOwner(actionId), error };
  };
  return {
    track_keyword: tool({
      metadata: rights({ writes: 'undoable' }),
      description:
        'Adds a keyword to those that are tracked for an app. Doing it twice does no harm.',
      inputSchema: z.object({ keyword: keywordInput, appId: anyAppInput }),
      execute: async ({ keyword, appId }) => {
        const app = await ownApp(appId);
        if ('error' in app) return app;
        const told = { keyword: cleanKeyword(keyword), country: currentCountry };
        return (await trackKeyword(app, keyword, currentCountry))
          ? { ok: true, tracked: true, ...told, appName: app.app_name }
          : { ok: true, alreadyTracked: true, ...told };
      },
    }),

    untrack_keyword: tool({
      metadata: rights({ writes: 'undoable' }),
      description: 'Takes a keyword off those that are tracked for an app.',
      inputSchema: z.object({ keyword: keywordInput, appId: anyAppInput }),
      execute: async ({ keyword, appId }) => {
        const app = await ownApp(appId);
        return 'error' in app ? app : { ok: true, removed: await untrackKeyword(app, keyword) };
      },
    }),

    add_competitor: tool({
      metadata: rights({ writes: 'undoable' }),
      description: 'Adds an app to the competitors that are watched beside one of the owner.',
      inputSchema: z.object({
        competitorAppId: z
          .string()
          .describe("The competitor's App Store id, or its package name on Google Play."),
        competitorName: z.string().optional(),
        appId: anyAppInput,
        notes: z.string().max(500).optional(),
      }),
      execute: async ({ competitorAppId, competitorName: name, appId, notes }) => {
        const app = await ownApp(appId);
        if ('error' in app) return app;
        if (
          isGooglePackageAppId(competitorAppId) &&
          !isValidStoreAppId(competitorAppId, 'google')
        ) {
          const error = `${competitorAppId} is neither an App Store id (digits) nor a package name.`;
          return { ok: false, error };
        }
        const competitor = { storeAppId: competitorAppId, country: currentCountry };
        const added = await addCompetitor(app, { ...competitor, name, notes });
        if (added) void followNewCompetitor(app.store_app_id ?? app.app_id, added, currentCountry);
        return {
          ok: true,
          competitorAppId,
          ...(added ? { added: true } : { alreadyTracked: true }),
        };
      },
    }),

    find_new_keywords: tool({
      metadata: rights({ writes: 'undoable' }),
      description:
        'Looks for new keywords of an app in the background, for some minutes; what is found stands on its ASO tab. Use it when few are known, or when the owner names a new market or use.',
      inputSchema: z.object({
        appId: anyAppInput,
        themeHint: z.string().max(200).optional().describe('A competitor, a market or a use.'),
        country: z.string().length(2).optional(),
      }),
      execute: async ({ appId, themeHint, country = currentCountry }) => {
        const app = await ownApp(appId);
        if ('error' in app) return app;
        return findNewKeywords(app, themeHint?.trim() || null, country);
      },
    }),

    ...(cofounderJobs().supports(BRIEF_TASK) && {
      trigger_run: tool({
        metadata: rights({ writes: 'undoable' }),
        description: 'Starts a new briefing of an app at once.',
        inputSchema: z.object({
          appId: anyAppInput,
          country: z.string().length(2).optional(),
          analysisDepth: z.enum(PREFERENCE_CHOICES.analysisDepth).optional(),
        }),
        execute: async ({ appId = currentAppId, ...wanted }) => {
          const triggerRunId = await askForBriefing({
            ownerEmail,
            appId: await resolveCanonicalAppId(ownerEmail, appId),
            triggerSource: 'manual',
            cadence: 'adhoc',
            ...wanted,
          });
          return { ok: true, triggered: true, triggerRunId };
        },
      }),
    }),

    approve_action: tool({
      metadata: rights({ writes: 'decision' }),
      description:
        'Approves a proposed action by its id, and carries it out. Only when the owner says so. The answer tells what came of it.',
      inputSchema: actionInput,
      execute: ({ actionId }) => decide(actionId, 'approved'),
    }),

    reject_action: tool({
      metadata: rights({ writes: 'decision' }),
      description: 'Declines a proposed action by its id.',
      inputSchema: actionInput,
      execute: ({ actionId }) => decide(actionId, 'rejected'),
    }),

    // Those of the company are no matter of a member of some apps.
    ...(!appIds && {
      update_preferences: tool({
        metadata: rights({
          writes: 'account',
          title: "Change the co-founder's settings",
          order: 'change',
          like: { method: 'PUT', path: '/cofounder/preferences' },
        }),
        description:
          "Changes your own settings (tone, mode, language, depth), only when the owner asks for it in so many words. Integrations aren't among them: the owner connects those on their page.",
        inputSchema: z.object({
          agentMode: z.enum(PREFERENCE_CHOICES.agentMode).optional(),
          autopilotLevel: z.int().min(0).max(4).optional(),
          analysisDepth: z.enum(PREFERENCE_CHOICES.analysisDepth).optional(),
          briefingLanguage: z.enum(PREFERENCE_CHOICES.briefingLanguage).optional(),
          personalityProfile: z.enum(PREFERENCE_CHOICES.personalityProfile).optional(),
        }),
        execute: async (given) => {
          const updated = changedColumns(given);
          if (Object.keys(updated).length === 0) {
            return { ok: false, error: 'No supported preference fields were provided.' };
          }
          await supabase
            .from('cofounder_preferences')
            .update(updated)
            .eq('owner_email', ownerEmail);
          return { ok: true, updated };
        },
      }),
    }),
  };
}
