/** What starts a briefing. */

import { z } from 'zod';
import { LLM_PROVIDER_IDS } from '#common/llm-providers.ts';
import { MAX_CATCH_UP_ATTEMPTS } from '../../../automation/runs-of-today.ts';

export const RunForAppPayload = z.object({
  ownerEmail: z.string().includes('@'),
  appId: z.string(),
  /** A storefront; the app's own market when left out. */
  country: z.string().optional(),
  triggerSource: z.enum(['schedule', 'manual', 'event', 'signal']).default('schedule'),
  /** The kind of the signal that an event run is about. */
  eventType: z.string().optional(),
  cadence: z
    .enum(['daily', 'weekly_competitor', 'weekly_portfolio', 'event', 'adhoc'])
    .default('daily'),
  /** In place of the owner's setting. */
  analysisDepth: z.enum(['quick', 'standard', 'deep']).optional(),
  platform: z.enum(['apple', 'google']).optional(),
  storeAppId: z.string().optional(),
  signalIds: z.array(z.uuid()).optional(),
  /** A digest tells of the app there. */
  suppressTelegramPerApp: z.boolean().default(false),
  suppressEmailPerApp: z.boolean().default(false),
  suppressSlackPerApp: z.boolean().default(false),
  suppressPhonePerApp: z.boolean().default(false),
  /** An operator's trial, which the owner never hears of. */
  internal: z.boolean().default(false),
  /** Of internal runs alone. */
  modelOverride: z
    .object({ provider: z.enum(LLM_PROVIDER_IDS), model: z.string().min(1) })
    .optional(),
  catchUpAttempt: z.int().min(1).max(MAX_CATCH_UP_ATTEMPTS).optional(),
});

export type RunForApp = z.infer<typeof RunForAppPayload>;
