/** The chat's tools that change an app's page in the App Store at once, for owners who allow it. */

import { tool } from 'ai';
import { z } from 'zod';
import { REPLY_LIMITS } from '#common/review-replies.ts';
import { CHANGEABLE_TEXTS } from '#common/store-text-limits.ts';
import {
  executeAscMetadataUpdate,
  executeAscVersionCreate,
} from '#integrations/app-store-connect/listing/changes.ts';
import { answerCustomerReview } from '#integrations/app-store-connect/review-answers.ts';
import { storeIdOf } from '#server/store-builds.ts';
import { rights } from './tool-rights.ts';

type Context = {
  ownerEmail: string;
  appId: string;
  /** The apps that whoever asks is limited to. */
  appIds?: readonly string[] | null | undefined;
};

const appIdInput = z
  .string()
  .optional()
  .describe('An App Store id; the current app when left out.');

export function buildAscWriteTools({ ownerEmail, appId: currentAppId, appIds }: Context) {
  const replyToReview = tool({
    metadata: rights({ writes: 'account', title: 'Answer a review in the App Store' }),
    description:
      "Publishes the developer's response to a customer review in the App Store, or replaces it.",
    inputSchema: z.object({
      reviewId: z.string().describe("Apple's id of the review, as get_recent_reviews returns it."),
      body: z
        .string()
        .min(1)
        .max(REPLY_LIMITS.apple)
        .describe(`At most ${REPLY_LIMITS.apple} characters, which is Apple's hard limit.`),
    }),
    execute: async ({ reviewId, body }) => {
      const response = await answerCustomerReview(ownerEmail, reviewId, body);
      const { response_id: responseId, response_state: state } = response;
      return { ok: true, reviewId, responseId, state };
    },
  });
  return {
    // A review doesn't say whose app it is about.
    ...(!appIds && { reply_to_review: replyToReview }),

    asc_metadata_update: tool({
      metadata: rights({
        writes: 'account',
        title: 'Change a text of the App Store page',
        order: 'change',
      }),
      description:
        "Changes one text of an app's App Store page in one language. At most 30 characters for the subtitle, 100 for keywords, 170 for the promotional text and 4000 for the others: count before you call. Tell the user when it will show.",
      inputSchema: z.object({
        appId: appIdInput,
        field: z.enum(CHANGEABLE_TEXTS),
        proposedValue: z.string().min(1).describe('The complete new text.'),
        locale: z.string().default('en-US').describe('BCP-47 tag, such as en-US or de-DE.'),
      }),
      execute: async ({ appId = currentAppId, field, proposedValue, locale }) => {
        const update = { field, proposedValue, locale };
        const storeId = await storeIdOf(ownerEmail, appId, 'apple');
        const { externalId, detail } = await executeAscMetadataUpdate(ownerEmail, storeId, update);
        return { ok: true, field, locale, localizationId: externalId, detail };
      },
    }),

    asc_version_create: tool({
      metadata: rights({ writes: 'account', title: 'Create a new version in App Store Connect' }),
      description: 'Creates a new iOS version in App Store Connect.',
      inputSchema: z.object({
        appId: appIdInput,
        versionString: z.string().min(1).describe('A semantic version, such as 1.2.0.'),
        whatsNew: z.string().max(4000).optional().describe('Release notes.'),
        locale: z
          .string()
          .optional()
          .describe("Language of the release notes. Leave it out for the app's primary one."),
      }),
      execute: async ({ appId = currentAppId, versionString, whatsNew, locale }) => {
        const version = { versionString, whatsNew, locale };
        const storeId = await storeIdOf(ownerEmail, appId, 'apple');
        const { externalId, detail } = await executeAscVersionCreate(ownerEmail, storeId, version);
        return { ok: true, versionId: externalId, versionString, ...(detail && { detail }) };
      },
    }),
  };
}
