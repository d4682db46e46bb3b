/** The chat's tools for what an app shows in its store: its icon and screenshots, beside those of others. */

import { tool } from 'ai';
import { z } from 'zod';
import { storeIdOf } from '#server/store-builds.ts';
import { critiqueAppScreenshots, fetchAppShots, fetchShotsBeside } from './app-pictures.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

const wanted = { appId: anyAppInput, platform: z.enum(['apple', 'google']).default('apple') };

const NOBODY_BESIDE =
  "The store's similar apps can't be read just now: conclude nothing about competitors.";

export function buildScreenshotReadTools({
  ownerEmail,
  appId: current,
  country,
  prefs,
}: Pick<AskToolContext, 'ownerEmail' | 'appId' | 'country' | 'prefs'>) {
  return {
    get_app_screenshots: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Addresses of one app's icon and screenshots in its store. compare_competitor_screenshots has its rivals' too; critique_screenshots looks at them.",
      inputSchema: z.object(wanted),
      execute: async ({ appId = current, platform }) => {
        const storeId = await storeIdOf(ownerEmail, appId, platform);
        const shots = await fetchAppShots(storeId, platform, country);
        return shots
          ? { ...shots, screenshotCount: shots.screenshots.length }
          : { error: 'No screenshots found for that app.' };
      },
    }),

    compare_competitor_screenshots: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Addresses of the icons and screenshots of an app and its rivals, side by side: how they order them and what they promise. Only critique_screenshots sees what is on them.',
      inputSchema: z.object({ ...wanted, limit: z.int().min(1).max(8).default(5) }),
      execute: async ({ appId = current, platform, limit }) => {
        const storeId = await storeIdOf(ownerEmail, appId, platform);
        const apps = await fetchShotsBeside(storeId, platform, country, limit);
        if (apps.length === 0) return { error: 'No competitor screenshots found.' };
        return { appId: storeId, apps, ...(apps.length === 1 && { note: NOBODY_BESIDE }) };
      },
    }),

    critique_screenshots: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Looks at an app's icon and first screenshots beside its rivals' and returns hypotheses to test. The main source of ideas for product page optimization (PPO), which tests nothing but pictures.",
      inputSchema: z.object({
        ...wanted,
        competitorLimit: z.int().min(0).max(3).default(2),
        focus: z
          .string()
          .max(200)
          .optional()
          .describe('An angle, such as what the first screenshot does for conversion.'),
      }),
      execute: async ({ appId = current, platform, competitorLimit, focus }) =>
        critiqueAppScreenshots({
          ownerEmail,
          preferences: prefs,
          appId: await storeIdOf(ownerEmail, appId, platform),
          platform,
          country,
          competitorLimit,
          focus,
        }),
    }),
  };
}
