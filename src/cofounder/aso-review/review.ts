/** Gathers for one app what waits for the owner's decision on its store texts, and judges its search terms. */

import type { ActionOf } from '#common/action-schemas.ts';
import type {
  AsoReview,
  FieldSuggestion,
  KeywordReason,
  LiveListing,
  ReviewedKeyword,
} from '#common/api/aso-review.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import {
  classifyKeyword,
  diffKeywordFields,
  extractBrandName,
  localeToCountry,
  parseKeywordField,
} from '#integrations/keywords/keyword-field.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { getProductGroupSiblingAppIds } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { loadPublishedLocales, localeIn, resolveUserApp } from '../actions/live-listings.ts';
import { ensureStoreIntegrations } from '../actions/store-integrations.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';
import { DISMISS_KEY_PREFIX, dismissFactKey } from './dismissals.ts';
import { type KeywordSignals, loadKeywordSignals, signalKey } from './keyword-signals.ts';

const MAX_ACTIONS = 200;
const MAX_DISMISSALS = 1000;
const BASE_LOCALE = 'en-US';

const STORES = {
  apple: { action: 'asc_metadata_update', integration: 'asc_write' },
  google: { action: 'google_play_metadata_update', integration: 'google_play_write' },
} as const;

const PLAY_FIELDS = {
  title: 'title',
  short_description: 'subtitle',
  full_description: 'description',
} as const;

type ListingChange = ActionOf<'asc_metadata_update' | 'google_play_metadata_update'>;
type KeywordChange = ActionOf<'asc_metadata_update'> & { field: 'keywords' };
type Pending<Change = ListingChange> = { id: string; createdAt: string; change: Change };

export async function buildAsoReview(ownerEmail: string, appId: string): Promise<AsoReview> {
  const { platform } = await resolveAppListing(ownerEmail, appId);
  const [canWrite, app, pending, dismissed] = await Promise.all([
    mayWriteListing(ownerEmail, platform),
    resolveUserApp(ownerEmail, appId),
    loadPendingChanges(ownerEmail, appId, platform),
    loadDismissed(ownerEmail, appId),
  ]);
  const locales = app ? await loadPublishedLocales(ownerEmail, app) : [];
  const fields = pending.flatMap((one) => fieldSuggestion(one, locales) ?? []);
  const proposals = pending.filter(isKeywordChange);
  const judged = app
    ? reviewKeywords(
        locales,
        proposals,
        await loadKeywordSignals(app, termsOf(locales, proposals)),
        app.app_name ?? '',
      )
    : { suggested: [], good: [] };
  const keywords = judged.suggested.filter(
    ({ locale, keyword }) => !dismissed.has(dismissFactKey(locale, keyword)),
  );
  const ofField = (name: FieldSuggestion['field']) => fields.filter(({ field }) => field === name);
  return {
    appId,
    platform,
    locales,
    suggestions: {
      title: ofField('title'),
      subtitle: ofField('subtitle'),
      other: fields.filter(({ field }) => field !== 'title' && field !== 'subtitle'),
      keywords,
    },
    good: judged.good,
    counts: { suggestions: fields.length + keywords.length, good: judged.good.length },
    canWrite,
  };
}

/** Whether the owner lets the co-founder change the app's page in its store. */
export async function mayWriteListing(
  ownerEmail: string,
  platform: StorePlatform,
): Promise<boolean> {
  await ensureStoreIntegrations(ownerEmail);
  const prefs = await loadCofounderPreferences(ownerEmail);
  return (
    prefs?.agentMode === 'write' && prefs.enabledIntegrations.includes(STORES[platform].integration)
  );
}

/** Newest first. A change for one store may stand under the product's build in the other one. */
export async function loadPendingChanges(
  ownerEmail: string,
  appId: string,
  platform: StorePlatform,
): Promise<Pending[]> {
  const { data } = await supabase
    .from('cofounder_actions')
    .select('id, payload, created_at')
    .eq('owner_email', ownerEmail)
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .eq('status', 'proposed')
    .eq('action_type', STORES[platform].action)
    .order('created_at', { ascending: false })
    .limit(MAX_ACTIONS)
    .overrideTypes<{ payload: ListingChange }>();
  return data.map(({ id, payload, created_at }) => ({
    id,
    createdAt: created_at,
    change: payload,
  }));
}

async function loadDismissed(ownerEmail: string, appId: string): Promise<ReadonlySet<string>> {
  const { data } = await supabase
    .from('cofounder_memory_facts')
    .select('key')
    .match({ owner_email: ownerEmail, app_id: appId, status: 'active' })
    .like('key', `${DISMISS_KEY_PREFIX.replaceAll('_', '\\_')}%`)
    .limit(MAX_DISMISSALS);
  return new Set(data.map(({ key }) => key));
}

const isKeywordChange = (pending: Pending): pending is Pending<KeywordChange> =>
  pending.change.field === 'keywords';

const localeOf = (change: ListingChange) =>
  (change.type === 'asc_metadata_update' ? change.locale : change.language) || BASE_LOCALE;

/** Null for search terms, which the owner picks one by one. */
function fieldSuggestion(
  { id, createdAt, change }: Pending,
  locales: readonly LiveListing[],
): FieldSuggestion | null {
  const field =
    change.type === 'google_play_metadata_update' ? PLAY_FIELDS[change.field] : change.field;
  if (field === 'keywords') return null;
  const locale = localeOf(change);
  const live = localeIn(locales, locale);
  const liveText = field === 'title' || field === 'subtitle' ? live?.[field] : null;
  return {
    id,
    actionId: id,
    locale,
    countryCode: live?.countryCode ?? localeToCountry(locale),
    field,
    current: change.currentValue ?? liveText ?? null,
    proposed: change.proposedValue,
    rationale: change.rationale ?? null,
    createdAt,
  };
}

const termsOf = (
  locales: readonly LiveListing[],
  proposals: readonly Pending<KeywordChange>[],
): { country: string; keyword: string }[] => [
  ...locales.flatMap(({ countryCode: country, keywordField }) =>
    parseKeywordField(keywordField).map((keyword) => ({ country, keyword })),
  ),
  ...proposals.flatMap(({ change }) =>
    parseKeywordField(change.proposedValue).map((keyword) => ({
      country: localeToCountry(localeOf(change)),
      keyword,
    })),
  ),
];

/** Proposals come newest first, and of two that say the same the newer one counts. */
export function reviewKeywords(
  locales: readonly LiveListing[],
  proposals: readonly Pending<KeywordChange>[],
  signals: KeywordSignals,
  appName: string,
): { suggested: ReviewedKeyword[]; good: ReviewedKeyword[] } {
  const audited = auditPublished(locales, signals, appName);
  const proposed = new Map<string, ReviewedKeyword>();
  for (const { id, change } of proposals) {
    const given = localeOf(change);
    const live = localeIn(locales, given);
    const place = live ?? { locale: given, countryCode: localeToCountry(given) };
    const current = live?.keywordField ?? change.currentValue ?? null;
    const { add, remove } = diffKeywordFields(current, change.proposedValue);
    const reviewed = [
      ...add.map((keyword) => judgedKeyword(signals, place, keyword, 'add', 'proposed')),
      ...remove.map((keyword) => {
        const known = audited.get(auditKey(place.locale, keyword));
        const reason = known?.op === 'remove' ? known.reason : 'proposed';
        return judgedKeyword(signals, place, keyword, 'remove', reason);
      }),
    ];
    for (const one of reviewed) {
      if (!proposed.has(one.id)) proposed.set(one.id, { ...one, actionId: id });
    }
  }
  const decided = [...proposed.values()];
  for (const { op, locale, keyword } of decided) {
    if (op === 'remove') audited.delete(auditKey(locale, keyword));
  }
  const left = [...audited.values()];
  const suggested = [...decided, ...left.filter(({ op }) => op === 'remove')];
  return {
    suggested: suggested.sort(inReadingOrder),
    good: left.filter(({ op }) => op === 'keep').sort(inReadingOrder),
  };
}

/** What the published terms are worth, as far as that can be said, by `auditKey`. */
function auditPublished(
  locales: readonly LiveListing[],
  signals: KeywordSignals,
  appName: string,
): Map<string, ReviewedKeyword> {
  const mainTitle = (localeIn(locales, BASE_LOCALE) ?? locales[0])?.title;
  const ownBrand = extractBrandName(mainTitle ?? appName);
  const audited = new Map<string, ReviewedKeyword>();
  for (const live of locales) {
    for (const keyword of parseKeywordField(live.keywordField)) {
      const key = signalKey(live.countryCode, keyword);
      const verdict = classifyKeyword({
        keyword,
        titleText: [live.title, live.subtitle].filter(Boolean).join(' '),
        competitorBrands: signals.competitorBrands,
        ownBrand,
        volumeScore: signals.volume.get(key) ?? null,
        rank: signals.rank.get(key) ?? null,
        // Nobody may take a term for useless whose rank was never measured.
        tracked: signals.tracked.has(key) && signals.rank.has(key),
      });
      if (!verdict) continue;
      const op = verdict.kind === 'remove' ? 'remove' : 'keep';
      const row = judgedKeyword(signals, live, keyword, op, verdict.reason);
      audited.set(auditKey(live.locale, keyword), row);
    }
  }
  return audited;
}

const judgedKeyword = (
  { rank, volume }: KeywordSignals,
  { locale, countryCode }: Pick<LiveListing, 'locale' | 'countryCode'>,
  keyword: string,
  op: ReviewedKeyword['op'],
  reason: KeywordReason,
): ReviewedKeyword => ({
  id: `${locale}:${op}:${normalizeKeyword(keyword)}`,
  locale,
  countryCode,
  keyword,
  op,
  reason,
  rank: rank.get(signalKey(countryCode, keyword)) ?? null,
  popularity: volume.get(signalKey(countryCode, keyword)) ?? null,
  actionId: null,
});

const auditKey = (locale: string, keyword: string) =>
  `${locale.toLowerCase()}|${normalizeKeyword(keyword)}`;

const OPS = ['remove', 'add', 'keep'];

const inReadingOrder = (one: ReviewedKeyword, other: ReviewedKeyword) =>
  one.locale.localeCompare(other.locale) ||
  OPS.indexOf(one.op) - OPS.indexOf(other.op) ||
  one.keyword.localeCompare(other.keyword);
