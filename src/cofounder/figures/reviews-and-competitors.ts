/** What customers wrote of an app in its store, and which apps its owner watches. */

import { allRows } from '#common/all-rows.ts';
import { myAppRoutes } from '#common/api/my-apps.ts';
import { storePageRoutes } from '#common/api/store-apps.ts';
import { asArray, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { hasAscCredentialsRow } from '#integrations/app-store-connect/credentials.ts';
import { syncCustomerReviews } from '#integrations/app-store-connect/customer-reviews.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import type { AppInStore } from './keyword-movers.ts';

export type StoreReview = {
  author: string | null;
  rating: number | null;
  title: string | null;
  content: string | null;
  date: string | null;
};

export type CompetitorApp = {
  appId: string;
  name: string;
  developer: string;
  icon: string | null;
};

/** Newest first; null when nobody could be asked, which isn't the same as none. */
export async function getRecentReviews(
  app: AppInStore,
  since: Date,
): Promise<StoreReview[] | null> {
  const { platform, storeAppId } = await resolveAppListing(app.ownerEmail, app.appId);
  if (platform === 'google') return readPlayReviews(app.ownerEmail, storeAppId, since);
  const own = readAscReviews(app.ownerEmail, storeAppId, since);
  return (await optional('App Store reviews', null, own)) ?? askForReviews(app, since);
}

/** Null for an owner whose account isn't connected. */
async function readAscReviews(
  ownerEmail: string,
  storeAppId: string,
  since: Date,
): Promise<StoreReview[] | null> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId || !(await hasAscCredentialsRow(ownerEmail))) return null;
  await syncCustomerReviews(ownerEmail, storeAppId);
  const reviews = await allRows((from, to) =>
    supabase
      .from('asc_reviews')
      .select('reviewer_nickname, rating, title, body, review_created_at')
      .eq('user_id', userId)
      .eq('app_apple_id', storeAppId)
      .gte('review_created_at', since.toISOString())
      .order('review_created_at', { ascending: false })
      .order('id')
      .range(from, to),
  );
  return reviews.map((review) => ({
    author: review.reviewer_nickname,
    rating: review.rating,
    title: review.title,
    content: review.body,
    date: review.review_created_at,
  }));
}

async function askForReviews(
  { ownerEmail, appId, country }: AppInStore,
  since: Date,
): Promise<StoreReview[] | null> {
  const asked = { appId, country, sortBy: 'mostRecent' };
  const reply = await orvantaApiFetch(storePageRoutes.listNewestReviews, asked, ownerEmail);
  if (!reply) return null;
  const reviews = asArray(fieldsOf(reply).reviews).map((entry) => {
    const { author, rating, title, content, date } = fieldsOf(entry);
    return {
      author: trimmedText(author),
      rating: parseNumber(rating),
      title: trimmedText(title),
      content: trimmedText(content),
      date: trimmedText(date),
    };
  });
  return reviews.filter(({ date }) => date === null || Date.parse(date) >= since.getTime());
}

/** Those that came with the account's reports, so without any report nobody has asked. */
async function readPlayReviews(
  ownerEmail: string,
  packageName: string,
  since: Date,
): Promise<StoreReview[] | null> {
  const { data: reports } = await supabase
    .from('google_play_daily_metrics')
    .select('metric_date')
    .eq('owner_email', ownerEmail)
    .eq('package_name', packageName)
    .limit(1);
  if (reports.length === 0) return null;
  const reviews = await allRows((from, to) =>
    supabase
      .from('google_play_reviews')
      .select('author_name, star_rating, review_title, review_text, review_last_modified_at')
      .eq('owner_email', ownerEmail)
      .eq('package_name', packageName)
      .gte('review_last_modified_at', since.toISOString())
      .order('review_last_modified_at', { ascending: false })
      .order('review_id')
      .range(from, to),
  );
  return reviews.map((review) => ({
    author: review.author_name,
    rating: review.star_rating,
    title: review.review_title,
    content: review.review_text,
    date: review.review_last_modified_at,
  }));
}

/** The apps that the owner watches beside this one; null when nobody could be asked. */
export async function getCompetitors(
  ownerEmail: string,
  appId: string,
): Promise<CompetitorApp[] | null> {
  const rows = await orvantaApiFetch(myAppRoutes.listCompetitors, { appId }, ownerEmail);
  if (!rows) return null;
  return asArray(rows).map((entry) => {
    const row = fieldsOf(entry);
    // On Google Play an app's number is only ours.
    const id = trimmedText(row.competitor_store_app_id) ?? String(row.competitor_app_id);
    return {
      appId: id,
      name: trimmedText(row.competitor_name) ?? `App ${id}`,
      developer: trimmedText(row.competitor_developer) ?? 'Unknown',
      icon: trimmedText(row.competitor_icon_url),
    };
  });
}
