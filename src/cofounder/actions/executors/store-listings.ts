/** Changes apps' pages in their stores, and answers reviews there. */

import type { ActionOf, ExternalAction } from '#common/action-schemas.ts';
import { errorMessage } from '#common/error-message.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { validateStoreText } from '#common/store-text-check.ts';
import {
  executeAscMetadataUpdate,
  executeAscPpoExperimentCreateAction,
  executeAscVersionCreate,
  type StoreWrite,
} from '#integrations/app-store-connect/listing/changes.ts';
import { answerCustomerReview } from '#integrations/app-store-connect/review-answers.ts';
import { getListing, patchListing } from '#integrations/google-play/client.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import { afterPlayChange } from '#integrations/google-play/listing-texts.ts';
import {
  saveMetadataActionAsLocalizationDraft,
  saveVersionActionAsOrvantaDraft,
} from '#integrations/growth/localization/store-action-drafts.ts';
import { resolveGooglePlayPackageName } from '#server/app-lookup.ts';
import { optional } from '#server/optional.ts';
import { storeBuildsOf } from '#server/store-builds.ts';
import { type ActionExecutionResult, type ActionProvider, refusal } from '../executor-interface.ts';
import { GOOGLE_PLAY_TEXT } from '../live-texts.ts';

export const AscWriteProvider: ActionProvider = {
  async execute(action, { ownerEmail: owner }, { appId: app }) {
    if (!owner) return refusal('AscWrite: missing ownerEmail');
    const ownerEmail = String(owner);
    const tooLong = validateStoreText(action);
    if (tooLong) return refusal(tooLong);
    if (action.type === 'asc_review_reply') {
      const { reviewId, proposedReply } = action;
      const { response_id } = await answerCustomerReview(ownerEmail, reviewId, proposedReply);
      return { success: true, externalId: response_id };
    }
    if (!isOfApp(action)) {
      return refusal(`AscWriteProvider does not handle action type: ${action.type}`);
    }
    if (!app) return refusal('AscWrite: missing appId');
    const { appleId } = await storeBuildsOf(ownerEmail, String(app));
    const appId = appleId ?? String(app);
    switch (action.type) {
      case 'asc_metadata_update':
        return writeOrDraft(appleId, {
          write: (storeId) => executeAscMetadataUpdate(ownerEmail, storeId, action),
          draft: () => saveMetadataActionAsLocalizationDraft(ownerEmail, appId, action),
          nextStep: `To send it, open the app's Localizations, choose ${action.locale ?? 'en-US'} and press "Send to App Store Connect…": that also creates the next version if there is none. It shows once that version is released.`,
        });
      case 'asc_version_create':
        return writeOrDraft(appleId, {
          write: (storeId) => executeAscVersionCreate(ownerEmail, storeId, action),
          draft: () => saveVersionActionAsOrvantaDraft(ownerEmail, appId, action),
          nextStep:
            "It stands among the app's Releases. Create the version in App Store Connect when nothing keeps it back any more.",
        });
      case 'ppo_experiment_create': {
        if (!appleId) return refusal("The app isn't in the App Store.");
        const written = await executeAscPpoExperimentCreateAction(ownerEmail, appleId, action);
        return { success: true, ...written };
      }
    }
  },
};

type OfApp = ActionOf<'asc_metadata_update' | 'asc_version_create' | 'ppo_experiment_create'>;

const isOfApp = (action: ExternalAction): action is OfApp =>
  ['asc_metadata_update', 'asc_version_create', 'ppo_experiment_create'].includes(action.type);

type Ways = {
  write: (storeId: string) => Promise<StoreWrite>;
  draft: () => Promise<string>;
  /** By which the owner brings a draft to the store. */
  nextStep: string;
};

/**
 * What Apple won't take is kept as a draft, and the owner reads why. An outage or a refused key is no
 * reason for that: approved again, the change arrives.
 */
async function writeOrDraft(
  storeId: string | null,
  { write, draft, nextStep }: Ways,
): Promise<ActionExecutionResult> {
  if (!storeId) {
    const detail = "Saved as a draft under My Apps: the app isn't in the App Store.";
    return { success: true, externalId: await draft(), detail };
  }
  try {
    return { success: true, ...(await write(storeId)) };
  } catch (error) {
    const isRefused =
      error instanceof ServiceError && !isPassingFailure(error) && !error.isOutcomeUnknown;
    if (!isRefused || error.kind === 'auth' || error.kind === 'forbidden') throw error;
    const reason = errorMessage(error);
    try {
      const saved = 'Saved as a draft under My Apps, not in the App Store';
      const detail = `${saved}: ${reason.replace(/\.?$/, '.')} ${nextStep}`;
      return { success: true, externalId: await draft(), detail };
    } catch (failure) {
      return refusal(`${reason} (draft fallback: ${errorMessage(failure)})`);
    }
  }
}

export const GooglePlayWriteProvider: ActionProvider = {
  async execute(action, { ownerEmail: owner }, { appId }) {
    if (action.type !== 'google_play_metadata_update') {
      return refusal(`GooglePlayWriteProvider does not handle action type: ${action.type}`);
    }
    if (!owner) return refusal('GooglePlayWrite: missing ownerEmail');
    const ownerEmail = String(owner);
    const credentials = await getGooglePlayCredentialsFull(ownerEmail);
    if (!credentials) {
      const missing =
        'Google Play not connected — add a service account in Settings → Integrations.';
      return refusal(missing, 'config');
    }
    const { defaultPackageName } = credentials;
    const packageName = await resolveGooglePlayPackageName(
      ownerEmail,
      String(appId ?? ''),
      defaultPackageName,
    );
    if (!packageName) {
      const missing =
        'GooglePlayWrite: no Play package name for this app — link the Android listing in My Apps.';
      return refusal(missing, 'config');
    }
    const tooLong = validateStoreText(action);
    if (tooLong) return refusal(tooLong);
    const { field, language, proposedValue } = action;
    const property = GOOGLE_PLAY_TEXT[field];
    const reading = getListing(credentials, packageName, language);
    const listing = await optional('the listing before the change', null, reading);
    const changed = { language, [property]: proposedValue };
    const outcome = await patchListing(credentials, packageName, language, changed);
    return {
      success: true,
      detail: afterPlayChange(outcome),
      externalId: `gp:${packageName}:${language}:${field}`,
      ...(listing && { previousValue: listing[property] ?? null }),
    };
  },
};
