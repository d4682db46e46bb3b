/** What an app shows in its store, icon and screenshots, and what a model that sees them makes of it. */

import { z } from 'zod';
import { errorMessage } from '#common/error-message.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import * as appStore from '#integrations/store-data/app-store-screenshots.ts';
import * as googlePlay from '#integrations/store-data/google-play-screenshots.ts';
import { createLogger } from '#node/logger.ts';
import { config } from '#server/config/config.ts';
import { decryptApiKey } from '#server/secret-vault.ts';
import { type LlmPreferences, type ResolvedLlm, resolveLlm } from '../models/llm-providers.ts';
import { askForRecord } from '../prompts/structured-call.ts';

export type AppShots = {
  appId: string;
  title: string;
  /** Empty when the store has none. */
  icon: string;
  screenshots: string[];
};

type StoreShots = Omit<AppShots, 'screenshots'> & { screenshots: Record<string, string[]> };

/** The operator's keys come first, in this order. */
const VISION_MODELS = [
  { provider: 'anthropic', modelId: 'claude-sonnet-5-5' },
  { provider: 'google', modelId: 'gemini-2.5-flash' },
  { provider: 'openai', modelId: 'gpt-4.1' },
] as const;

const OWN_SCREENSHOTS = 4;
const COMPETITOR_SCREENSHOTS = 2;

const log = createLogger('cofounder:pictures');

/** Null when nobody's key pays for a model that sees. */
export function resolveVisionModel(prefs: LlmPreferences): ResolvedLlm | null {
  const ownKey = decryptApiKey(prefs.llmApiKeyEncrypted);
  const platform = VISION_MODELS.find(({ provider }) => config.llmPlatformKeys[provider]);
  const own = VISION_MODELS.find(({ provider }) => ownKey && provider === prefs.llmProvider);
  const chosen = platform ?? own;
  if (!chosen) return null;
  return resolveLlm({
    llmProvider: chosen.provider,
    synthesisModel: chosen.modelId,
    llmApiKeyEncrypted: platform ? null : prefs.llmApiKeyEncrypted,
  });
}

export async function fetchAppShots(
  appId: string,
  platform: StorePlatform,
  country: string,
): Promise<AppShots | null> {
  const shots =
    platform === 'google'
      ? await googlePlay.getAppScreenshots(appId, country.toUpperCase())
      : await appStore.getAppScreenshots(appId, country);
  return shots && flattened(shots);
}

/** The app itself first; none when the store doesn't know it. */
export async function fetchShotsBeside(
  appId: string,
  platform: StorePlatform,
  country: string,
  limit: number,
): Promise<AppShots[]> {
  const beside =
    platform === 'google'
      ? await googlePlay.getCompetitorScreenshots(appId, country.toUpperCase(), limit)
      : await appStore.getCompetitorScreenshots(appId, country, limit);
  return (beside?.apps ?? []).map(flattened);
}

/** A store may list the same pictures for several kinds of devices. */
const flattened = ({ appId, title, icon, screenshots }: StoreShots): AppShots => ({
  appId,
  title,
  icon,
  screenshots: [...new Set(Object.values(screenshots).flat())],
});

const Critique = z.object({
  summary: z.string().describe('Our creative against the competitors, in 2 or 3 sentences.'),
  hypotheses: z
    .array(
      z.object({
        asset: z.enum(['icon', 'screenshots', 'preview']),
        target: z.string().describe('Exactly which one, such as "screenshot 1" or "app icon".'),
        weakness: z.string().describe("What is wrong, or weaker than the competitors'."),
        test: z.string().describe('The variant to test against it, concretely.'),
        expectedImpact: z.string().describe('Why it could lift conversion.'),
        priority: z.enum(['high', 'medium', 'low']),
      }),
    )
    .max(6),
});

export type ScreenshotCritique = z.infer<typeof Critique> & {
  appId: string;
  platform: StorePlatform;
  imagesAnalyzed: number;
  competitorsCompared: number;
  visionModel: string;
};

type CritiqueRequest = {
  ownerEmail: string;
  preferences: LlmPreferences;
  /** The store's id. */
  appId: string;
  platform: StorePlatform;
  country: string;
  competitorLimit?: number;
  /** An angle to look from. */
  focus?: string | undefined;
};

/** Never raises. */
export async function critiqueAppScreenshots(
  request: CritiqueRequest,
): Promise<ScreenshotCritique | { error: string }> {
  try {
    return await critique(request);
  } catch (error) {
    log.warn(`no critique of ${request.appId}`, error);
    return { error: errorMessage(error) };
  }
}

async function critique(request: CritiqueRequest): Promise<ScreenshotCritique> {
  const { ownerEmail, preferences, appId, platform, country, competitorLimit = 2 } = request;
  const llm = resolveVisionModel(preferences);
  if (!llm) {
    throw new Error(
      'No vision model configured on this server (needs an Anthropic, Google, or OpenAI key).',
    );
  }
  const own = await fetchAppShots(appId, platform, country);
  if (!own || own.screenshots.length === 0) {
    throw new Error('No screenshots available for the current app to critique.');
  }
  const beside =
    competitorLimit > 0
      ? await fetchShotsBeside(appId, platform, country, competitorLimit + 1)
      : [];
  const competitors = beside.filter((app) => app.appId !== own.appId).slice(0, competitorLimit);
  const pictures = [
    ...picturesOf(own, 'OUR', OWN_SCREENSHOTS),
    ...competitors.flatMap((app, place) =>
      picturesOf(app, `COMPETITOR ${place + 1}`, COMPETITOR_SCREENSHOTS),
    ),
  ];
  if (pictures.length === 0) throw new Error('Could not load any screenshot images to critique.');
  const written = await askForRecord({
    ownerEmail,
    llm,
    schema: Critique,
    prompt: promptFor(
      pictures.map(({ label }) => label),
      request.focus,
    ),
    pictures: pictures.map(({ url }) => url),
  });
  return {
    appId: own.appId,
    platform,
    imagesAnalyzed: pictures.length,
    competitorsCompared: competitors.length,
    visionModel: llm.synthesisModelId,
    ...written,
  };
}

/** Models fetch pictures from the web alone. */
function picturesOf({ title, icon, screenshots }: AppShots, whose: string, count: number) {
  const labelled = [
    { label: `${whose} icon (${title})`, address: icon },
    ...screenshots
      .slice(0, count)
      .map((address, place) => ({ label: `${whose} screenshot ${place + 1}`, address })),
  ];
  return labelled.flatMap(({ label, address }) => {
    const url = URL.parse(address);
    return url && /^https?:$/.test(url.protocol) ? [{ label, url }] : [];
  });
}

const promptFor = (
  labels: readonly string[],
  focus?: string,
) => `You are an expert in the creative side of app store optimization.
The pictures that follow are from the store, in this order:
${labels.map((label, place) => `  [${place + 1}] ${label}`).join('\n')}

Compare OUR pictures with the competitors'. Find concrete weaknesses in OUR creative${focus ? ` (focus: ${focus})` : ''} that a test could prove. Each hypothesis names the very asset, the icon or screenshot N, and must be something that Apple's product page optimization can test against the present page.`;
