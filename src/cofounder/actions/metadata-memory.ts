/** What an app's store listing said day by day, and what its changes brought. */

import { createHash } from 'node:crypto';
import type { ExternalAction } from '#common/action-schemas.ts';
import { camelCased } from '#common/camel-cased.ts';
import { isoDay } from '#common/days.ts';
import { cutText } from '#common/short-text.ts';
import { type AscTextField, TEXT_MEMBERS } from '#common/store-text-limits.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import {
  FOLLOW_UP_DAYS,
  type MetadataImpact,
  measureActionOutcomeWindow,
} from './outcome-window.ts';

export type CurrentMetadata = { appVersion: string | null } & Record<
  (typeof TEXT_MEMBERS)[AscTextField],
  string | null
>;

const FIELDS = Object.keys(TEXT_MEMBERS) as AscTextField[];

export type MetadataChangeSignal = {
  /** The last day on which the old texts were seen. */
  changedAt: string;
  appVersion: string | null;
  changedFields: { field: string; before: string | null; after: string | null }[];
  /** It is too young to be measured. */
  scheduleFollowUp: boolean;
  daysSinceChange: number;
  measuredImpact: MetadataImpact | null;
};

export const daysSince = (time: string): number =>
  Math.floor((Date.now() - Date.parse(time)) / DAY_MS);

/** Compares with the newest reading of an earlier day. */
export async function detectMetadataChange(
  ownerEmail: string,
  appId: string,
  country: string,
  current: CurrentMetadata | null,
): Promise<MetadataChangeSignal | null> {
  if (!current) return null;
  const { data: earlier } = await snapshotsOf(ownerEmail, appId, country)
    .lt('snapshot_date', isoDay(Date.now()))
    .limit(1)
    .maybeSingle();
  await storeSnapshot(ownerEmail, appId, country, current);
  if (!earlier || earlier.fingerprint === computeFingerprint(current)) return null;
  const changedFields = FIELDS.map((field) => ({
    field,
    before: earlier[field],
    after: current[TEXT_MEMBERS[field]],
  })).filter(({ before, after }) => (before ?? '') !== (after ?? ''));
  if (changedFields.length === 0) return null;
  const changedAt = earlier.snapshot_date;
  const daysSinceChange = daysSince(changedAt);
  const isMeasurable = daysSinceChange >= FOLLOW_UP_DAYS;
  return {
    changedAt,
    appVersion: current.appVersion,
    changedFields,
    scheduleFollowUp: !isMeasurable,
    daysSinceChange,
    measuredImpact: isMeasurable
      ? await measureActionOutcomeWindow(ownerEmail, appId, changedAt)
      : null,
  };
}

/** The newest first. */
export const snapshotsOf = (ownerEmail: string, appId: string, country: string) =>
  supabase
    .from('cofounder_metadata_snapshots')
    .select(
      'snapshot_date, fingerprint, title, subtitle, keywords, description, promotional_text, whats_new',
    )
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('country', country)
    .order('snapshot_date', { ascending: false });

async function storeSnapshot(
  ownerEmail: string,
  appId: string,
  country: string,
  current: CurrentMetadata,
): Promise<void> {
  await supabase.from('cofounder_metadata_snapshots').upsert(
    {
      owner_email: ownerEmail,
      app_id: appId,
      country,
      snapshot_date: isoDay(Date.now()),
      app_version: current.appVersion,
      title: current.title,
      subtitle: current.subtitle,
      keywords: current.keywords,
      description: current.description,
      promotional_text: current.promotionalText,
      whats_new: current.whatsNew,
      fingerprint: computeFingerprint(current),
    },
    { onConflict: 'owner_email,app_id,country,snapshot_date' },
  );
}

function computeFingerprint(current: CurrentMetadata): string {
  const texts = FIELDS.map((field) => current[TEXT_MEMBERS[field]] ?? '');
  return createHash('sha256').update(JSON.stringify(texts)).digest('hex');
}

/** The texts that are published, in English where there are any; null where none are known. */
export async function loadCurrentMetadata(
  ownerEmail: string,
  appId: string,
): Promise<CurrentMetadata | null> {
  const web = tryGetWebSupabase();
  const app = web && findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!app) return null;
  const { data } = await web
    .from('app_localizations')
    .select('locale, title, subtitle, keywords, description, promotional_text, whats_new')
    .eq('user_app_id', app.id)
    .eq('status', 'published');
  const row = data.find(({ locale }) => locale === 'en-US') ?? data[0];
  if (!row) return null;
  const { locale: _, ...texts } = row;
  return { appVersion: null, ...camelCased(texts) };
}

/** The App Store shows new texts with the next release; the promotional text alone changes at once. */
export const comesWithRelease = (action: ExternalAction): boolean =>
  action.type === 'asc_version_create' ||
  (action.type === 'asc_metadata_update' && action.field !== 'promotional_text');

/** So that the next reading doesn't take the agent's own change for somebody else's. */
export async function onMetadataActionApplied(params: {
  ownerEmail: string;
  appId: string;
  /** The storefront of the briefing that proposed it. */
  country: string;
  action: ExternalAction;
}): Promise<void> {
  const { ownerEmail, appId, country, action } = params;
  if (action.type !== 'asc_metadata_update' || comesWithRelease(action)) return;
  const current = await loadCurrentMetadata(ownerEmail, appId);
  // One text alone would make all others look new.
  if (!current) return;
  const changed = { ...current, [TEXT_MEMBERS[action.field]]: action.proposedValue };
  await storeSnapshot(ownerEmail, appId, country, changed);
}

/** Without what no report tells. */
export function formatMeasuredImpact(impact: MetadataImpact): string {
  const { impressionsBeforePerDay, downloadsBeforePerDay, conversionBefore } = impact;
  const change = (what: string, before: number | null, after: number | null) =>
    before === null || after === null
      ? []
      : `${what} ${before}→${after} (${after >= before ? '+' : ''}${after - before})`;
  const parts = [
    change('impressions/day', impressionsBeforePerDay, impact.impressionsAfterPerDay),
    change('downloads/day', downloadsBeforePerDay, impact.downloadsAfterPerDay),
    conversionBefore === null || impact.conversionAfter === null
      ? []
      : `conversion ${conversionBefore}%→${impact.conversionAfter}%`,
  ].flat();
  return parts.length > 0 ? `14d window: ${parts.join('; ')}` : '';
}

const MAX_SHOWN_CHARS = 100;

/** Empty without a change. */
export function formatMetadataChange(signal: MetadataChangeSignal | null): string {
  if (!signal) return '';
  const { appVersion, daysSinceChange, changedFields, measuredImpact: impact } = signal;
  const known = (value: number | null) => value ?? '?';
  const quoted = (text: string | null) => `"${cutText(text ?? '(empty)', MAX_SHOWN_CHARS)}"`;
  const version = appVersion ? `, v${appVersion}` : '';
  return [
    `## 🧪 Metadata Change Detected (${daysSinceChange}d ago${version})`,
    ...changedFields.map(
      ({ field, before, after }) => `  • ${field}: ${quoted(before)} → ${quoted(after)}`,
    ),
    ...(impact
      ? [
          '',
          'Measured impact (14d window):',
          `  Impressions/day: ${known(impact.impressionsBeforePerDay)} → ${known(impact.impressionsAfterPerDay)}`,
          `  Conversion:      ${known(impact.conversionBefore)}% → ${known(impact.conversionAfter)}%`,
          `  Downloads/day:   ${known(impact.downloadsBeforePerDay)} → ${known(impact.downloadsAfterPerDay)}`,
        ]
      : []),
    ...(!impact && signal.scheduleFollowUp
      ? ['', '(Scheduled 14-day follow-up to measure impact.)']
      : []),
  ].join('\n');
}
