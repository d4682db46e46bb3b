/** What a briefing's e-mail shows beside its text: reviews, icons, the state of the data, decisions. */

import { type ProposedText, proposedTextLines } from '#common/action-types.ts';
import type { TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { clipText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import { optional } from '#server/optional.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { dateText, shortDate } from './brief-dates.ts';

export type PendingApproval = {
  title: string;
  description?: string | null;
  /** What the owner agrees to, word for word: `proposedTextOf` has it for an action. */
  text: ProposedText | null;
  /** Left out where links can't be signed: the owner then decides in the application. */
  approveUrl?: string;
  rejectUrl?: string;
  approveLabel?: string;
  rejectLabel?: string;
};

/** Further ones are counted. */
export const MAX_EMAIL_APPROVALS = 5;

/** The longest text of a store is no longer. */
const MAX_PROPOSED_CHARS = 4000;

export const changeOf = ({ text }: PendingApproval): string =>
  proposedTextLines(text, MAX_PROPOSED_CHARS);

/** In place of links, where there is no web page to lead to. */
export const WHOLE_BRIEFING_NOTE = 'The whole briefing is in Orvanta Desktop.';
export const DECIDE_NOTE = 'Decide in Orvanta Desktop.';

export type BriefReview = {
  /** 0 when the store gave none. */
  rating: number;
  title: string;
  excerpt: string;
  reviewer: string;
  territory: string;
  date: string;
  replied: boolean;
  replyStatus: 'Replied' | 'Unanswered';
};

/** In place of an app's id: the weekly briefing about all of them. */
export const PORTFOLIO = 'portfolio';
const MAX_EXCERPT_CHARS = 140;
const MAX_READ_REVIEWS = 50;

/**
 * Unanswered ones first, each group newest first, and each text once. An e-mail goes out without what
 * can't be read just now.
 */
export async function loadReviewsForBriefEmail(
  appId: string | null,
  limit = 5,
): Promise<BriefReview[]> {
  if (!appId || appId === PORTFOLIO) return [];
  const read = await optional('reviews', [], readReviews(appId, MAX_READ_REVIEWS));
  const alike = Map.groupBy(read, ({ title, excerpt }) => `${title}\n${excerpt}`);
  const reviews = [...alike.values()].flatMap(([newest]) => newest ?? []);
  const unanswered = reviews.filter((review) => !review.replied);
  return [...unanswered, ...reviews.filter((review) => review.replied)].slice(0, limit);
}

async function readReviews(appId: string, limit: number): Promise<BriefReview[]> {
  const { data } = await supabase
    .from('asc_reviews')
    .select('rating, title, body, reviewer_nickname, territory, review_created_at, response_body')
    .eq('app_apple_id', appId)
    .order('review_created_at', { ascending: false })
    .limit(limit);
  return data.map(briefReviewOf);
}

type ReviewRow = Pick<
  TableRow<'asc_reviews'>,
  | 'rating'
  | 'title'
  | 'body'
  | 'reviewer_nickname'
  | 'territory'
  | 'review_created_at'
  | 'response_body'
>;

function briefReviewOf(row: ReviewRow): BriefReview {
  const title = row.title?.trim() || '—';
  const replied = Boolean(row.response_body?.trim());
  return {
    rating: row.rating ?? 0,
    title,
    excerpt: clipText(row.body ?? '', MAX_EXCERPT_CHARS) || title,
    reviewer: row.reviewer_nickname?.trim() || 'Anonymous',
    territory: row.territory === 'USA' ? 'US' : row.territory || '—',
    date: reviewDate(row.review_created_at),
    replied,
    replyStatus: replied ? 'Replied' : 'Unanswered',
  };
}

function reviewDate(time: string | null): string {
  if (!time) return '—';
  if (Number.isNaN(Date.parse(time))) return time;
  return dateText(time, null, { month: 'short', day: 'numeric', year: 'numeric' });
}

/** The rating's filled stars, at most five. */
export function starCount(rating: number): number {
  return Math.min(Math.max(Math.round(rating), 0), 5);
}

export function formatStars(rating: number): string {
  return '★'.repeat(starCount(rating)).padEnd(5, '☆');
}

export function formatReviewLines(reviews: readonly BriefReview[]): string[] {
  return reviews.flatMap(({ rating, title, reviewer, territory, date, replyStatus, excerpt }) => [
    `  ${formatStars(rating)} ${title} — ${reviewer} (${territory}, ${date}) [${replyStatus}]`,
    `  ${excerpt}`,
  ]);
}

export async function loadOwnerTimezone(ownerEmail: string): Promise<string | null> {
  const reading = supabase
    .from('cofounder_preferences')
    .select('timezone')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .maybeSingle();
  return (await optional('time zone', null, reading))?.data?.timezone ?? null;
}

/** By app id. Mail programs fetch pictures over https alone. */
export async function loadAppIconUrls(
  ownerEmail: string,
  appIds: readonly string[],
): Promise<Map<string, string>> {
  if (appIds.every((id) => !id || id === PORTFOLIO)) return new Map();
  const apps = await optional('app icons', [], loadOwnerApps(ownerEmail));
  const icons = apps.map(
    ({ app_id, app_icon_url }) => [app_id, app_icon_url?.trim() ?? ''] as const,
  );
  return new Map(icons.filter(([id, url]) => appIds.includes(id) && url.startsWith('https://')));
}

export type DataSourceLine = {
  source: 'appstore' | 'play' | 'revenuecat';
  name: string;
  state: 'ok' | 'stale' | 'off';
  text: string;
  linkLabel?: string;
  linkUrl?: string;
};

type SyncHealthRow = Pick<
  TableRow<'integration_sync_health'>,
  'provider' | 'status' | 'last_error' | 'first_failed_at' | 'last_success_at'
>;

const SOURCES = [
  { provider: 'asc', source: 'appstore', name: 'App Store Connect' },
  { provider: 'google_play', source: 'play', name: 'Google Play' },
  { provider: 'revenuecat', source: 'revenuecat', name: 'RevenueCat' },
] as const;

const STATUS_RANK: Readonly<Record<string, number>> = {
  ok: 0,
  degraded: 1,
  failing: 2,
  blocked: 3,
};

export async function loadDataSourceLines(
  ownerEmail: string,
  timezone: string | null,
): Promise<DataSourceLine[]> {
  const reading = supabase
    .from('integration_sync_health')
    .select('provider, status, last_error, first_failed_at, last_success_at')
    .eq('owner_email', normalizeEmail(ownerEmail))
    // Nobody knows how one fares that was never tried.
    .not('last_attempt_at', 'is', null)
    .limit(50);
  const health = await optional('data sources', null, reading);
  return buildDataSourceLines(health?.data ?? [], timezone);
}

export function buildDataSourceLines(
  rows: readonly SyncHealthRow[],
  timezone: string | null,
): DataSourceLine[] {
  const rankOf = (row: SyncHealthRow) => STATUS_RANK[row.status] ?? 0;
  return SOURCES.flatMap(({ provider, source, name }): DataSourceLine[] => {
    const own = rows.filter((row) => row.provider === provider);
    const rank = Math.max(...own.map(rankOf));
    const worst = own
      .filter((row) => rankOf(row) === rank)
      .toSorted((a, b) => (a.last_success_at ?? '').localeCompare(b.last_success_at ?? ''))[0];
    if (!worst) return [];
    if (rank < 2) {
      return [{ source, name, state: 'ok', text: rank ? 'partly syncing' : 'syncing normally' }];
    }
    return [{ source, name, ...troubleOf(worst, timezone) }];
  });
}

function troubleOf(
  { provider, last_error, first_failed_at, last_success_at }: SyncHealthRow,
  timezone: string | null,
): Pick<DataSourceLine, 'state' | 'text' | 'linkLabel' | 'linkUrl'> {
  const error = last_error ?? '';
  if (provider === 'revenuecat' && /session expired|reconnect/i.test(error)) {
    const since = first_failed_at ? ` since ${shortDate(first_failed_at, timezone)}` : '';
    const { connectUrl } = EMAIL_BRAND;
    const link = connectUrl ? { linkLabel: 'Reconnect', linkUrl: connectUrl } : {};
    return { state: 'off', text: `disconnected${since}`, ...link };
  }
  const synced = last_success_at
    ? `last synced ${shortDate(last_success_at, timezone)}`
    : 'not synced yet';
  const role = /does not allow this request/i.test(error)
    ? ", the API key's role can't read this data"
    : '';
  return { state: 'stale', text: synced + role };
}
