/** What a proposed change of a store page would replace, in the store's own words and never a model's. */

import type { ActionOf, ExternalAction } from '#common/action-schemas.ts';
import { TEXT_MEMBERS } from '#common/store-text-limits.ts';
import { type PageTexts, pullAppPages } from '#integrations/app-store-connect/listing/pages.ts';
import {
  ForeignReviewError,
  presentAnswer,
} from '#integrations/app-store-connect/review-answers.ts';
import { getListing } from '#integrations/google-play/client.ts';
import { getGooglePlayCredentialsFull } from '#integrations/google-play/credentials.ts';
import { getProductGroupSiblingAppIds, resolveGooglePlayPackageName } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { storeIdOf } from '#server/store-builds.ts';

export const GOOGLE_PLAY_TEXT = {
  title: 'title',
  short_description: 'shortDescription',
  full_description: 'fullDescription',
} as const;

type AppStoreChange = ActionOf<'asc_metadata_update'>;
type GooglePlayChange = ActionOf<'google_play_metadata_update'>;

export function textIn(
  listing: readonly PageTexts[],
  { field, locale }: Pick<AppStoreChange, 'field' | 'locale'>,
): string | null {
  const page = listing.find((texts) => texts.locale === locale);
  return page ? (page[TEXT_MEMBERS[field]] ?? '') : null;
}

/** Empty where the store has none; null where nobody knows, which the owner reads then. */
export function replacing<Action extends AppStoreChange | GooglePlayChange>(
  text: string | null | undefined,
  { currentValue: _, ...change }: Action,
) {
  return text == null ? change : { ...change, currentValue: text };
}

/** Asks the store for the text; other actions stay as they are. */
export async function withLiveText(
  ownerEmail: string,
  appId: string,
  action: ExternalAction,
): Promise<ExternalAction> {
  if (action.type === 'asc_metadata_update') {
    const reading = storeIdOf(ownerEmail, appId, 'apple').then((id) =>
      pullAppPages(ownerEmail, id),
    );
    const pages = await optional('the present text', null, reading);
    return replacing(textIn(pages?.latest ?? [], action), action);
  }
  if (action.type === 'google_play_metadata_update') {
    return withGooglePlayText(ownerEmail, appId, action);
  }
  if (action.type === 'asc_review_reply') {
    const { presentReply: _, ...reply } = action;
    const reading = presentAnswer(ownerEmail, reply.reviewId).catch((error) => {
      if (error instanceof ForeignReviewError) return error;
      throw error;
    });
    const answer = await optional('the present answer', null, reading);
    // Nobody can carry it out.
    if (answer instanceof ForeignReviewError) throw answer;
    return { ...reply, ...(answer && { presentReply: answer }) };
  }
  return action;
}

/** Once the owner has changed the app's page: the changes that wait show what they would replace now. */
export async function renewLiveTexts(ownerEmail: string, appId: string): Promise<void> {
  const { data: waiting } = await supabase
    .from('cofounder_actions')
    .select('id, payload')
    .match({ owner_email: ownerEmail, status: 'proposed' })
    .in('action_type', ['asc_metadata_update', 'google_play_metadata_update'])
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .overrideTypes<{ payload: AppStoreChange | GooglePlayChange }>();
  for (const { id, payload } of waiting) {
    const renewing = withLiveText(ownerEmail, appId, payload);
    const renewed = await optional('the renewal of a proposal', payload, renewing);
    await supabase
      .from('cofounder_actions')
      .update({ payload: renewed })
      .match({ id, status: 'proposed' });
  }
}

async function withGooglePlayText(ownerEmail: string, appId: string, action: GooglePlayChange) {
  const { field, language } = action;
  const reading = getGooglePlayCredentialsFull(ownerEmail);
  const key = await optional('the key for Google Play', null, reading);
  if (!key) return replacing(null, action);
  const { defaultPackageName } = key;
  const packageName = await resolveGooglePlayPackageName(ownerEmail, appId, defaultPackageName);
  // Nobody can carry it out.
  if (!packageName) throw new Error("The app isn't on Google Play, as far as My Apps knows.");
  const text = getListing(key, packageName, language).then(
    (listing) => listing[GOOGLE_PLAY_TEXT[field]] ?? '',
  );
  return replacing(await optional('the present text', null, text), action);
}
