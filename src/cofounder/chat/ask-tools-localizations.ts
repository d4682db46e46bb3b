/** The chat's tools for an app's store texts in other languages, which are drafts until they are published. */

import { tool } from 'ai';
import { z } from 'zod';
import {
  getDraftSource,
  resolveUserAppByAppleId,
  saveLocalizationDraft,
} from '#integrations/growth/localization/drafts.ts';
import { translateMetadata } from '#integrations/growth/localization/metadata-translation.ts';
import { importStorePages, readStorePages } from '#integrations/growth/localization/store-pages.ts';
import { publishStoreTexts } from '#integrations/growth/localization/store-texts.ts';
import { translationSource } from '#integrations/growth/localization/translation-source.ts';
import { optional } from '#server/optional.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { renewLiveTexts } from '../actions/live-texts.ts';
import { askForRecord } from '../prompts/structured-call.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

const BASE_LOCALE = 'en-US';

const localeInput = z.string().min(2).max(10).describe('Such as tr, pt-BR, de-DE or ja.');

type Context = Pick<AskToolContext, 'ownerEmail' | 'appId'>;

async function appOf({ ownerEmail, appId: current }: Context, appId = current) {
  const app = await resolveUserAppByAppleId(ownerEmail, appId);
  return app ?? { error: `App ${appId} is not connected in Orvanta.` };
}

export function buildLocalizationReadTools(context: Context) {
  return {
    list_localizations: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Lists the languages in which an app's store texts are kept, with their state. Use it for which languages there are, and before you add one.",
      inputSchema: z.object({ appId: anyAppInput }),
      execute: async ({ appId }) => {
        const app = await appOf(context, appId);
        if ('error' in app) return app;
        const { data } = await getWebSupabase()
          .from('app_localizations')
          .select('locale, status, source, source_locale, updated_at')
          .eq('user_app_id', app.id)
          .order('locale');
        return { appId: app.app_id, count: data.length, localizations: data };
      },
    }),

    get_localization: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's store texts in one language, as they are kept here. A draft has only those that it changes.",
      inputSchema: z.object({ locale: localeInput, appId: anyAppInput }),
      execute: async ({ locale, appId }) => {
        const app = await appOf(context, appId);
        if ('error' in app) return app;
        const localization = await getDraftSource(app.id, locale);
        return localization
          ? { appId: app.app_id, locale, localization }
          : { error: `No localization for ${locale}` };
      },
    }),
  };
}

export function buildLocalizationWriteTools(context: Context) {
  const { ownerEmail } = context;
  return {
    generate_localization: tool({
      metadata: rights({
        writes: 'account',
        title: "Translate the app's store texts",
        order: 'translate',
      }),
      description:
        "Translates an app's store texts into another language, as people there would search and read, and saves them as a draft. Call list_localizations first, so that no language is written over by mistake.",
      inputSchema: z.object({
        targetLocale: localeInput,
        appId: anyAppInput,
        sourceLocale: localeInput
          .optional()
          .describe(`To translate from; the app's own texts (${BASE_LOCALE}) when left out.`),
      }),
      execute: async ({ targetLocale, appId, sourceLocale = BASE_LOCALE }) => {
        const app = await appOf(context, appId);
        if ('error' in app) return { ok: false, ...app };
        const reading = readStorePages(ownerEmail, app);
        const pages = await optional('the texts of the store page', null, reading);
        const generated = await translateMetadata({
          source: (await translationSource(app, sourceLocale, pages?.latest ?? [])) ?? {},
          sourceLocale,
          targetLocale,
          appName: app.app_name,
          category: app.category,
          ask: (question) => askForRecord({ ownerEmail, ...question }),
        });
        await saveLocalizationDraft({
          userApp: app,
          locale: targetLocale,
          sourceLocale,
          fields: generated,
        });
        return {
          ok: true,
          saved: true,
          isDraft: true,
          locale: targetLocale,
          sourceLocale,
          appName: app.app_name,
          generated,
          note: 'Saved as a DRAFT in Orvanta → Localizations tab. Not published to the live store.',
        };
      },
    }),

    publish_localization: tool({
      metadata: rights({
        writes: 'account',
        title: 'Send a translation to the store',
        order: 'publish',
      }),
      description:
        "Sends a language's draft to the app's store: into the App Store's next version, or to Google Play.",
      inputSchema: z.object({ locale: localeInput, appId: anyAppInput }),
      execute: async ({ locale, appId }) => {
        const app = await appOf(context, appId);
        if ('error' in app) return { ok: false, ...app };
        const result = await publishStoreTexts(ownerEmail, app, locale);
        const renewing = renewLiveTexts(ownerEmail, app.app_id);
        await optional('the texts that others replace', undefined, renewing);
        return { ok: true, locale, result };
      },
    }),

    pull_localizations: tool({
      metadata: rights({ writes: 'account', title: "Take over the store's own texts" }),
      description:
        'Takes over the texts that the store has, with those that wait for the next version. A draft stays, unless you name its language: then it is replaced.',
      inputSchema: z.object({ appId: anyAppInput, locales: z.array(localeInput).optional() }),
      execute: async ({ appId, locales = [] }) => {
        const app = await appOf(context, appId);
        if ('error' in app) return { ok: false, ...app };
        const { latest } = await importStorePages(ownerEmail, app, { replaced: locales });
        const isWanted = ({ locale }: { locale: string }) =>
          locales.length === 0 || locales.includes(locale);
        return { ok: true, result: latest.filter(isWanted) };
      },
    }),
  };
}
