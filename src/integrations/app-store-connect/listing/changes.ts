/**
 * Changes of an app's page in the App Store, with the owner's key. They raise what Apple refuses. New texts
 * go into the version in preparation and show with its release; the promotional text alone shows at once.
 */

import { setTimeout as wait } from 'node:timers/promises';
import type { ActionOf } from '#common/action-schemas.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import { isPassingFailure } from '#common/service-error.ts';
import { validateAscMetadataValue } from '#common/store-text-check.ts';
import { TEXT_MEMBERS } from '#common/store-text-limits.ts';
import { AppStoreConnectError } from '../client/error.ts';
import type { AscResource } from '../client/request.ts';
import { listAppInfoLocalizations } from '../client/resources.ts';
import type { AscCredentials } from '../client/token.ts';
import { loadAscCredentials } from '../credentials.ts';
import { createPpoExperiment, startPpoExperiment } from '../product-page-experiments.ts';
import {
  changeTexts,
  findLocalization,
  primaryLocaleOf,
  type WrittenTexts,
  writeTexts,
} from './localizations.ts';
import {
  appInfosOf,
  createIosVersion,
  ensureEditableAscVersion,
  iosVersionsOf,
  lockOf,
  nextAscVersionString,
  nextStepOf,
  versionStringOf,
} from './versions.ts';

/**
 * The result shared by the writes in this module. A failure is thrown instead, except where
 * something already stands in App Store Connect; then the trouble is told in `detail`.
 */
export type StoreWrite = {
  /** Of what was written. */
  externalId: string;
  /**
   * Set where one text is changed, and null if there was none before. Creating a version or an
   * experiment leaves it out.
   */
  previousValue?: string | null;
  /** A sentence for the owner. */
  detail?: string;
};

/**
 * The subtitle is taken out because it belongs to the app information, while these fields are
 * attributes of a version, looked up in TEXT_MEMBERS.
 */
type VersionField = Exclude<ActionOf<'asc_metadata_update'>['field'], 'subtitle'>;

/**
 * The 409 matters: writeNextAppTexts takes that status as a lock worth one more try, so a refusal
 * raised here counts just like one from the client.
 */
const refused = (code: string, message: string) => new AppStoreConnectError(409, code, message);

type MetadataUpdate = {
  field: VersionField | 'subtitle';
  proposedValue: string;
  locale?: string | undefined;
};

/**
 * Picks the record by field: a subtitle goes to writeSubtitle, a promotional text first to the
 * live version, the rest to the version in preparation. The length is checked before the key is
 * loaded, so a text that is too long fails without any request.
 */
export async function executeAscMetadataUpdate(
  ownerEmail: string,
  appAppleId: string,
  { field, proposedValue, locale = 'en-US' }: MetadataUpdate,
): Promise<StoreWrite> {
  const tooLong = validateAscMetadataValue(field, proposedValue);
  if (tooLong) throw refused('ASC_TEXT_TOO_LONG', tooLong);
  const key = await loadAscCredentials(ownerEmail);
  if (field === 'subtitle') return writeSubtitle(key, appAppleId, locale, proposedValue);

  // A null from promote means that there is no live version or that it lacks the language. The
  // text is then written like any other, into the version in preparation.
  if (field === 'promotional_text') {
    const promotion = await promote(key, appAppleId, locale, proposedValue);
    if (promotion) return promotion;
  }
  const { next, editable } = await iosVersionsOf(key, appAppleId);
  if (!editable) {
    const missing =
      'No editable iOS version found (need PREPARE_FOR_SUBMISSION or similar). Create a new version draft first.';
    // A next version may exist and still be closed to changes, for example while in review. lockOf
    // then supplies the error that says so, and the general advice to create a draft is left for
    // the other cases.
    throw lockOf({ next, editable }) ?? refused('ASC_NO_EDITABLE_VERSION', missing);
  }
  const attribute = TEXT_MEMBERS[field];
  const texts = { [attribute]: proposedValue };
  // changeTexts only touches a language that is there already and gives nothing back otherwise.
  // writeTexts would add the language, which a single text must not do.
  const change = await changeTexts(key, { record: 'version', id: editable.id }, locale, texts);
  if (!change) throw lacksLanguage(locale);
  return {
    externalId: change.id,
    previousValue: trimmedText(change.before?.attributes?.[attribute]),
    detail: carriedBy(appAppleId, versionStringOf(editable)),
  };
}

/** The one text that shows without a release. Null where the App Store doesn't have the language yet. */
async function promote(
  key: AscCredentials,
  appId: string,
  locale: string,
  promotionalText: string | null,
): Promise<StoreWrite | null> {
  const { live, next } = await iosVersionsOf(key, appId);
  const change = (version: AscResource) =>
    changeTexts(key, { record: 'version', id: version.id }, locale, { promotionalText });
  // The live version goes first. If it can't take the text, the next version hasn't been touched
  // either, and the caller is free to choose another way.
  const shown = live && (await change(live));
  if (!shown) return null;
  // The next version has a copy of its own, which would bring the old text back.
  let warning = '';
  if (next) {
    // The live text has changed by now, so a failure here becomes a sentence in the detail.
    // Throwing would report the whole change as failed although customers can see it.
    await change(next).catch((error: unknown) => {
      warning = ` Version ${versionStringOf(next)} still has the old one, so change it there too: ${errorMessage(error)}`;
    });
  }
  return {
    externalId: shown.id,
    previousValue: trimmedText(shown.before.attributes?.promotionalText),
    detail: `${promotionalText === null ? "The App Store doesn't show it any more" : 'It shows in the App Store now'}.${warning}`,
  };
}

const carriedBy = (appId: string, versionString: string) =>
  `It shows in the App Store once version ${versionString} is released. ${nextVersionPage(appId)}`;

/** Where the owner submits the version in preparation. */
const nextVersionPage = (appId: string) =>
  `https://appstoreconnect.apple.com/apps/${appId}/distribution/ios/version/inflight`;

const lacksLanguage = (locale: string) =>
  refused(
    'ASC_LANGUAGE_MISSING',
    `The app has no texts in ${locale} in App Store Connect, and one text alone can't add a language: App Review asks for a name, a description, keywords and a support address in each. Translate the whole page first.`,
  );

/**
 * Looks for the language before it makes sure of a version, because ensureEditableAscVersion may
 * create one, and a refusal after that would leave an unwanted version behind.
 */
async function writeSubtitle(
  key: AscCredentials,
  appId: string,
  locale: string,
  subtitle: string,
): Promise<StoreWrite> {
  const { next, live } = await appInfosOf(key, appId);
  // The languages are read from the next app information, or from the live one while no version is
  // in preparation. With neither, the list stays empty and the language counts as missing.
  const info = next ?? live;
  const { data: known = [] } = info ? await listAppInfoLocalizations(key, info.id) : {};
  if (!findLocalization(known, locale)) throw lacksLanguage(locale);
  const version = await ensureEditableAscVersion(key, appId);
  const { versionString, isCreated } = version;
  // Passing on `isCreated` allows the second try, which is meant only for a version made a moment
  // ago.
  const { id, before } = await writeNextAppTexts(key, appId, locale, { subtitle }, isCreated);
  const created = `Created iOS version ${versionString} (Prepare for Submission) so App Store Connect would accept the subtitle change.`;
  return {
    externalId: id,
    previousValue: trimmedText(before?.attributes?.subtitle),
    detail: [...(isCreated ? [created] : []), carriedBy(appId, versionString)].join(' '),
  };
}

/** How long Apple may take until a new version has app information of its own. */
const NEW_VERSION_PAUSE_MS = 2000;

/**
 * Writes into the editable app information, adding the language if needed. A version that was just
 * created may not have its app information yet, so one refusal is waited out; a second one reaches
 * the caller.
 */
async function writeNextAppTexts(
  key: AscCredentials,
  appId: string,
  locale: string,
  texts: Record<string, string | null>,
  isNewVersion: boolean,
): Promise<WrittenTexts> {
  // Reads the app information anew on each call. The second try depends on this, since the record
  // it needs may have appeared during the pause.
  const write = async () => {
    const { editable } = await appInfosOf(key, appId);
    if (editable) {
      return writeTexts(key, appId, { record: 'app', id: editable.id }, locale, texts);
    }
    throw refused(
      'ASC_NO_EDITABLE_APP_INFO',
      'App Store Connect blocked the change because no editable iOS version exists. Create a version draft in ASC (or approve a co-founder version action), then retry.',
    );
  };
  return write().catch(async (error: unknown) => {
    // Covers both the refusal thrown in `write` and a 409 from the client. Other errors, and a 409
    // for a version that existed before, are thrown on at once.
    const isLocked = error instanceof AppStoreConnectError && error.statusCode === 409;
    if (!isNewVersion || !isLocked) throw error;
    await wait(NEW_VERSION_PAUSE_MS);
    return write();
  });
}

type NewVersion = {
  versionString: string;
  whatsNew?: string | null | undefined;
  /** The app's primary one when left out. */
  locale?: string | undefined;
};

/**
 * Creates the version and then writes its notes, which are two separate steps. A failure in
 * between leaves a version without notes, so a repeated call first looks for such a version and
 * goes on from there.
 */
export async function executeAscVersionCreate(
  ownerEmail: string,
  appAppleId: string,
  { versionString, whatsNew, locale }: NewVersion,
): Promise<StoreWrite> {
  const key = await loadAscCredentials(ownerEmail);
  const notes = trimmedText(whatsNew);
  // Blank notes count as none: there is nothing to resume, and neither the language nor an earlier
  // version is looked up.
  if (!notes) return { externalId: await createIosVersion(key, appAppleId, versionString) };
  const language = locale ?? (await primaryLocaleOf(key, appAppleId));
  // Creating 2.5 again would be refused if an earlier try had already made it, so that one is
  // reused while its notes are missing or the same.
  const externalId =
    (await versionWithoutNotes(key, appAppleId, versionString, language, notes)) ??
    (await createIosVersion(key, appAppleId, versionString));
  try {
    const place = { record: 'version', id: externalId } as const;
    if (await changeTexts(key, place, language, { whatsNew: notes })) return { externalId };
    // Caught just below, so a missing language ends as a sentence in `detail` beside the id of the
    // version.
    throw lacksLanguage(language);
  } catch (error) {
    // Another try finds the version and writes them.
    if (isPassingFailure(error)) throw error;
    const detail = `The version is there, but its What's New text isn't: ${errorMessage(error)}`;
    return { externalId, detail };
  }
}

/** The version in preparation, where it has that number and no other notes: an earlier try got only so far. */
async function versionWithoutNotes(
  key: AscCredentials,
  appId: string,
  versionString: string,
  language: string,
  notes: string,
): Promise<string | null> {
  const { editable } = await iosVersionsOf(key, appId);
  if (!editable || versionStringOf(editable) !== versionString) return null;
  // Given no texts, this call serves only to read what the language holds at present, through
  // `before`.
  const texts = await changeTexts(key, { record: 'version', id: editable.id }, language, {});
  const present = trimmedText(texts?.before.attributes?.whatsNew);
  // A language that is missing also gives null here and lets the version be reused. Different
  // notes give null as the result, so the caller tries to create the version and App Store Connect
  // refuses the duplicate.
  return present === null || present === notes ? editable.id : null;
}

export async function executeAscPpoExperimentCreateAction(
  ownerEmail: string,
  appAppleId: string,
  { name, trafficProportion, treatments }: ActionOf<'ppo_experiment_create'>,
): Promise<StoreWrite> {
  const key = await loadAscCredentials(ownerEmail);
  const experiment = { name, trafficProportion, treatments };
  // Stays outside the try: a failure to create is thrown to the caller, while a failure to start
  // is only told in the detail.
  const { experimentId, treatmentIds } = await createPpoExperiment(key, appAppleId, experiment);
  const what = `PPO experiment "${name}" with ${treatmentIds.length} treatment(s).`;
  try {
    await startPpoExperiment(key, experimentId);
    return { externalId: experimentId, detail: `Started ${what}` };
  } catch (error) {
    // It stands, and another try would create a second one.
    const isWaiting = error instanceof AppStoreConnectError && error.statusCode === 409;
    const next = isWaiting
      ? 'It can start once App Review has approved it: submit it in App Store Connect.'
      : `Start it in App Store Connect: ${errorMessage(error)}`;
    return { externalId: experimentId, detail: `Created ${what} ${next}` };
  }
}

/** Of one language, as they are published. An empty text takes away what the page can do without. */
type LocalizationTexts = Partial<
  Record<
    'title' | 'subtitle' | 'description' | 'keywords' | 'promotionalText' | 'whatsNew',
    string | null
  >
>;

/**
 * Names of members, not of attributes, because attributesOf compares them before it translates the
 * name.
 */
const DISPENSABLE = ['subtitle', 'promotionalText'];

/**
 * These two maps decide which record a text belongs to. Each member of LocalizationTexts stands in
 * exactly one of them; a new member missing from both would be dropped silently.
 */
const APP_TEXTS = { title: 'name', subtitle: 'subtitle' } as const;
const VERSION_TEXTS = {
  description: 'description',
  keywords: 'keywords',
  promotionalText: 'promotionalText',
  whatsNew: 'whatsNew',
} as const;

/** Null where none is given. */
function attributesOf(
  texts: LocalizationTexts,
  names: Partial<Record<keyof LocalizationTexts, string>>,
): Record<string, string | null> | null {
  // Goes through the names of one record, so texts of the other record are passed over. With
  // VERSION_TEXTS, a title "Marées", keywords "marée" and notes of one space give only { keywords:
  // 'marée' }: the title isn't in the map and the blank notes are dropped.
  const given = Object.entries(names).flatMap(([member, attribute]) => {
    const text = texts[member as keyof LocalizationTexts];
    if (text === '' && DISPENSABLE.includes(member)) return [[attribute, null]];
    return text?.trim() ? [[attribute, text]] : [];
  });
  return given.length > 0 ? Object.fromEntries(given) : null;
}

type VersionNeed = { suggestedVersionString: string; reason: string };

/** What keeps the texts from being published: that no version is in preparation. */
export async function analyzeNeedsEditableVersion(
  key: AscCredentials,
  appId: string,
  locale: string,
  texts: LocalizationTexts,
): Promise<VersionNeed | null> {
  const { versions, editable } = await iosVersionsOf(key, appId);
  if (editable) return null;
  // Derived from all iOS versions, not just the live one: after 2.3 and 2.10 the suggestion is
  // 2.11.
  const suggestedVersionString = nextAscVersionString(versions.map(versionStringOf));
  if (attributesOf(texts, VERSION_TEXTS)) {
    const reason =
      "App Store Connect needs an editable iOS version (Prepare for Submission) before publishing description, keywords, or What's New.";
    return { suggestedVersionString, reason };
  }
  // Without any text to publish, a missing version is no obstacle.
  if (!attributesOf(texts, APP_TEXTS)) return null;
  const { live } = await appInfosOf(key, appId);
  const known = live ? (await listAppInfoLocalizations(key, live.id)).data : [];
  // Only the wording differs: a language that the live app information lacks would be added, while
  // a known one would be changed.
  const reason =
    live && !findLocalization(known ?? [], locale)
      ? `Publishing ${locale} adds a new App Information language on App Store Connect. Create a version draft first, then we can publish this locale.`
      : 'App Store Connect requires an editable iOS version draft before updating app name or subtitle.';
  return { suggestedVersionString, reason };
}

/**
 * `createdVersionString` is there only if this very call created the version.
 */
type Publication = StoreWrite & { createdVersionString?: string };

/**
 * A language that the app lacks is added as a whole. Both records are tried, so that a refusal of one
 * doesn't keep back the other.
 */
export async function publishAscLocalization(
  ownerEmail: string,
  appAppleId: string,
  locale: string,
  texts: LocalizationTexts,
  { ensureEditableVersion = false } = {},
): Promise<Publication> {
  const key = await loadAscCredentials(ownerEmail);
  const ofApp = attributesOf(texts, APP_TEXTS) ?? {};
  const ofVersion = attributesOf(texts, VERSION_TEXTS) ?? {};
  const { promotionalText, ...released } = ofVersion;
  // Compared with undefined because null is a real change: it takes the promotional text away.
  const isPromoted = promotionalText !== undefined;
  const isPromotionOnly = isPromoted && !Object.keys({ ...ofApp, ...released }).length;
  const promoteIt = async () =>
    isPromoted ? promote(key, appAppleId, locale, promotionalText) : null;
  // A promotional text alone needs no release, so it is tried before a version is ensured, and
  // none is created for it. If the live page lacks the language, the full publication below takes
  // over.
  const onlyChange = isPromotionOnly ? await promoteIt() : null;
  if (onlyChange) return onlyChange;

  // Where this is refused, nothing has been changed.
  const ensured = ensureEditableVersion ? await ensureEditableAscVersion(key, appAppleId) : null;
  // Must stay after the version is ensured. Earlier, a refusal for a version in review would come
  // when the live text had already changed.
  const promotion = isPromotionOnly ? null : await promoteIt();
  const written: string[] = [];
  const failures: string[] = [];
  // Collects failures instead of throwing, so the second record is tried even if the first is
  // refused.
  const attempt = async (part: string, write: () => Promise<{ id: string }>) => {
    try {
      written.push((await write()).id);
    } catch (error) {
      failures.push(`${part} (${locale}): ${errorMessage(error)}`);
    }
  };
  // Runs even when no title or subtitle is given, since a new language must be added to the app
  // information as well. German keywords alone also produce a German app name there.
  await attempt('app info', () =>
    writeNextAppTexts(key, appAppleId, locale, ofApp, ensured?.isCreated ?? false),
  );
  // Read only now, so that a version created above is found.
  const { editable } = await iosVersionsOf(key, appAppleId);
  await attempt('version', async () => {
    const place = editable && ({ record: 'version', id: editable.id } as const);
    // `ofVersion` still holds the promotional text, so the version in preparation gets the same
    // one and won't bring back the old text on release.
    if (place) return writeTexts(key, appAppleId, place, locale, ofVersion);
    throw refused(
      'ASC_NO_EDITABLE_VERSION',
      'No editable iOS version found (need PREPARE_FOR_SUBMISSION). Create a new version draft first to publish description/keywords.',
    );
  });
  // A part that was accepted stays written even though the call throws; the message names only the
  // parts that failed.
  if (failures.length > 0) throw refused('ASC_PUBLISH_FAILED', failures.join(' | '));
  // Without an editable version the attempt above has failed and the line before has thrown, so
  // both values are set from here on.
  const [version, nextStep] = editable ? [versionStringOf(editable), nextStepOf(editable)] : [];
  // The app information is written first and the version last, so the id is that of the version's
  // texts.
  return {
    externalId: written.at(-1) ?? '',
    detail: [
      ...(promotion ? ['The promotional text has changed in the App Store.'] : []),
      `${promotion ? 'The others' : 'They'} go live with version ${version}: ${nextStep}.`,
      nextVersionPage(appAppleId),
    ].join(' '),
    ...(ensured?.isCreated && { createdVersionString: ensured.versionString }),
  };
}
