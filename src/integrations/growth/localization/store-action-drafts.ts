/** Approved changes that a store doesn't take are kept under "My Apps" as drafts. */

import type { ActionOf } from '#common/action-schemas.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { getDraftSource, resolveUserAppByAppleId, saveLocalizationDraft } from './drafts.ts';

async function listedApp(ownerEmail: string, appAppleId: string): Promise<OwnerApp> {
  const app = await resolveUserAppByAppleId(ownerEmail, appAppleId);
  if (app) return app;
  throw new Error('App is not tracked in Orvanta My Apps.');
}

/** Answers the draft's reference. A new language begins with what is known of the app. */
export async function saveMetadataActionAsLocalizationDraft(
  ownerEmail: string,
  appAppleId: string,
  { field, proposedValue, locale = 'en-US' }: ActionOf<'asc_metadata_update'>,
): Promise<string> {
  const userApp = await listedApp(ownerEmail, appAppleId);
  const { data: app } = await getWebSupabase()
    .from('user_apps')
    .select('app_name, subtitle, description')
    .eq('id', userApp.id)
    .single();
  const { app_name: title, ...others } = app;
  const isNew = (await getDraftSource(userApp.id, locale)) === null;
  const fields = { ...(isNew && { title, ...others }), [field]: proposedValue };
  await saveLocalizationDraft({ userApp, locale, sourceLocale: locale, fields });
  return `draft:${locale}:${field}`;
}

/** Answers the draft's reference. */
export async function saveVersionActionAsOrvantaDraft(
  ownerEmail: string,
  appAppleId: string,
  { versionString, whatsNew, rationale }: ActionOf<'asc_version_create'>,
): Promise<string> {
  const { id, user_id } = await listedApp(ownerEmail, appAppleId);
  const versions = () => getWebSupabase().from('app_versions');
  const { data: newest } = await versions()
    .select('version_number')
    .eq('user_app_id', id)
    .order('version_number', { ascending: false })
    .limit(1)
    .maybeSingle();
  const notes = [
    `Proposed ASC version: ${versionString}`,
    ...(whatsNew ? [`What's New:\n${whatsNew}`] : []),
    ...(rationale ? [`Rationale: ${rationale}`] : []),
  ];
  const { data: draft } = await versions()
    .insert({
      user_app_id: id,
      user_id,
      version_number: (newest?.version_number ?? 0) + 1,
      status: 'draft',
      notes: notes.join('\n\n'),
      source: 'cofounder',
    })
    .select('id')
    .single();
  return `version-draft:${draft.id}`;
}
