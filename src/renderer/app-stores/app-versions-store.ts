/**
 * Planned releases of an app's store texts, and what happened to the live app. Releasing a version here
 * only records it: nothing is sent to a store.
 */

import { userAppRoutes } from '#common/api/user-apps.ts';
import type { TableRow } from '#common/database.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { PAGE_TEXT_LIMITS } from '#common/store-text-limits.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { getOwnerIdentity, supabase } from '#renderer/data/session.ts';
import { getCachedListingExact } from '#renderer/data/store-listings.ts';
import { dayKey, timeOf } from './calendar-days.ts';

export type VersionField = 'title' | 'subtitle' | 'keywords' | 'description';
export type VersionTexts = Record<VersionField, string | null>;

/** Why a version exists; only what the co-founder proposes has more than a rationale. */
type VersionOrigin = {
  rationale?: string;
  generated_by?: string;
  generated_at?: string;
  aso_score_before?: number;
  aso_score_after_estimated?: number;
  evidence?: { title: string; summary?: string }[];
};

type Told = {
  status: 'draft' | 'released';
  proposed_json: VersionTexts | null;
  intelligence_json: VersionOrigin | null;
};
export type AppVersion = Omit<TableRow<'app_versions'>, keyof Told> & Told;
export type AppTimelineEvent = TableRow<'app_timeline_events'>;

export type ReleaseProposalInput = {
  /** `YYYY-MM-DD`. */
  targetDate?: string;
  country?: string;
  notes?: string;
  /** Also texts of an open draft that somebody wrote give way to the store's. */
  replacesWritten?: boolean;
};

export type VersionFieldDef = { field: VersionField; label: string; limit: number };

const FIELD_LABELS: Readonly<Record<StorePlatform, Partial<Record<VersionField, string>>>> = {
  apple: {
    title: 'app_name',
    subtitle: 'subtitle',
    keywords: 'keywords',
    description: 'description',
  },
  google: { title: 'app_name', subtitle: 'short_description', description: 'description' },
};

/** Those that the store has. */
export const versionFields = (platform: StorePlatform): VersionFieldDef[] =>
  Object.entries(FIELD_LABELS[platform]).map(([name, label]) => {
    const field = name as VersionField;
    return { field, label, limit: PAGE_TEXT_LIMITS[platform][field] ?? 0 };
  });

export const DRAFT_COLOR = 'var(--color-warning)';
export const SCHEDULED_COLOR = 'var(--color-info)';
export const RELEASED_COLOR = 'var(--color-success)';

export type VersionStatus = 'draft' | 'scheduled' | 'released';

const STATUS_COLORS: Record<VersionStatus, string> = {
  draft: DRAFT_COLOR,
  scheduled: SCHEDULED_COLOR,
  released: RELEASED_COLOR,
};

type Dated = Pick<AppVersion, 'status' | 'target_date' | 'created_at'>;

/** A draft whose day is still to come is scheduled; on that day it is a draft again. */
export function versionStatusKey(version: Dated, now = new Date()): VersionStatus {
  if (version.status === 'released') return 'released';
  const planned = version.target_date ?? version.created_at;
  return planned && dayKey(timeOf(planned)) > dayKey(now) ? 'scheduled' : 'draft';
}

export function versionStatusLabel(version: Dated): { label: VersionStatus; color: string } {
  const label = versionStatusKey(version);
  return { label, color: STATUS_COLORS[label] };
}

export function charProgress(value: string, limit: number) {
  const len = value.length;
  return { len, pct: limit > 0 ? (len / limit) * 100 : 0, overLimit: len > limit };
}

type MaybeText = string | null | undefined;

export const fieldsDiffer = (a: MaybeText, b: MaybeText): boolean =>
  (a ?? '').trim() !== (b ?? '').trim();

/** Newest first. */
export async function getAppVersions(userAppId: string): Promise<AppVersion[]> {
  const { data } = await supabase
    .from('app_versions')
    .select()
    .eq('user_app_id', userAppId)
    .order('version_number', { ascending: false })
    .overrideTypes<Told>();
  return data;
}

type VersionChanges = Partial<
  Pick<
    AppVersion,
    VersionField | 'notes' | 'status' | 'released_at' | 'target_date' | 'source' | keyof Told
  >
>;

/** Another window may have released the version meanwhile, set it back or deleted it. */
async function changeVersion(
  id: string,
  expected: AppVersion['status'],
  changes: VersionChanges,
): Promise<AppVersion> {
  const { data: version } = await supabase
    .from('app_versions')
    .update(changes)
    .eq('id', id)
    .eq('status', expected)
    .select()
    .overrideTypes<Told>()
    .maybeSingle();
  if (version) return version;
  throw new Error(
    expected === 'draft'
      ? "This version isn't a draft any more."
      : "This version isn't released any more.",
  );
}

export const updateVersion = (
  versionId: string,
  texts: Partial<Record<VersionField | 'notes', string>>,
): Promise<AppVersion> => changeVersion(versionId, 'draft', texts);

export const releaseVersion = (versionId: string): Promise<AppVersion> =>
  changeVersion(versionId, 'draft', {
    status: 'released',
    released_at: new Date().toISOString(),
  });

export const revertVersion = (versionId: string): Promise<AppVersion> =>
  changeVersion(versionId, 'released', { status: 'draft', released_at: null });

export async function deleteVersion(versionId: string): Promise<void> {
  await supabase.from('app_versions').delete().eq('id', versionId);
}

/** The draft that the next proposal takes up again. */
export const openDraft = (versions: readonly AppVersion[]): AppVersion | undefined =>
  versions
    .filter(({ status }) => status === 'draft')
    .toSorted((a, b) => b.version_number - a.version_number)[0];

/** The store's keywords are known to nobody but the owner. */
const LISTED_FIELDS = ['title', 'subtitle', 'description'] as const;

type Draft = Pick<AppVersion, VersionField | 'source' | 'proposed_json'>;

/** Texts of a draft that aren't just what the store had when the user began it. */
export function writtenFields(draft: Draft): VersionField[] {
  const begun = draft.source === 'user' ? draft.proposed_json : null;
  return LISTED_FIELDS.filter(
    (field) => draft[field] && fieldsDiffer(draft[field], begun?.[field]),
  );
}

/** The store's texts take the place of those in the draft; what the store doesn't tell stays. */
function rebasedTexts(
  draft: Draft,
  live: VersionTexts,
  replacesWritten: boolean,
): Partial<VersionTexts> {
  const kept = replacesWritten ? [] : writtenFields(draft);
  const replaced = LISTED_FIELDS.filter((field) => live[field] && !kept.includes(field));
  return Object.fromEntries(replaced.map((field) => [field, live[field]]));
}

const FIRST_NOTES = 'New draft from live baseline';

/** Begins a draft with the texts that are in the store, or brings the open one up to them. */
export async function proposeReleaseClient(
  userId: string,
  userAppId: string,
  { targetDate, country = 'us', notes, replacesWritten = false }: ReleaseProposalInput,
): Promise<AppVersion> {
  const [listed, versions] = await Promise.all([
    getCachedListingExact(userAppId, country),
    getAppVersions(userAppId),
  ]);
  const { title = null, subtitle = null, description = null } = listed?.listing ?? {};
  const live: VersionTexts = { title, subtitle, description, keywords: null };
  const proposal = {
    proposed_json: live,
    intelligence_json: {
      rationale: notes || FIRST_NOTES,
      generated_by: 'user',
      generated_at: new Date().toISOString(),
    },
    target_date: targetDate ?? null,
    source: 'user',
  };
  const draft = openDraft(versions);
  if (draft) {
    return changeVersion(draft.id, 'draft', {
      ...rebasedTexts(draft, live, replacesWritten),
      ...(notes && { notes }),
      ...proposal,
    });
  }
  const { data: version } = await supabase
    .from('app_versions')
    .insert({
      user_app_id: userAppId,
      user_id: userId,
      version_number: Math.max(0, ...versions.map((one) => one.version_number)) + 1,
      ...live,
      notes: notes || FIRST_NOTES,
      status: 'draft',
      ...proposal,
    })
    .select()
    .overrideTypes<Told>()
    .single();
  return version;
}

/** Where the database can't be written from here, the hosted service may still do it. */
export async function proposeRelease(
  rowId: string,
  input: ReleaseProposalInput,
): Promise<AppVersion> {
  const { ownerUserId } = getOwnerIdentity();
  if (!ownerUserId) throw new ApiError('Sign in required.', 401, 'UNAUTHORIZED');
  try {
    return await proposeReleaseClient(ownerUserId, rowId, input);
  } catch (error) {
    const { targetDate = null, country } = input;
    const asked = { rowId, targetDate, country, source: 'user' } as const;
    const proposed = await callApi(userAppRoutes.proposeRelease, asked).catch(() => {
      throw error;
    });
    return proposed as AppVersion;
  }
}
