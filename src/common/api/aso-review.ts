/** What the co-founder would change in an app's store texts, and which search terms work. */

import type { StorePlatform } from '../store-platform.ts';
import { coreRoute } from './route.ts';

/** The app's page in one language, with what waits for its next version. */
export type LiveListing = {
  locale: string;
  /** Whose searches the texts are for. */
  countryCode: string;
  /** Search terms, separated by commas. */
  keywordField: string | null;
  title: string | null;
  subtitle: string | null;
};

type InLocale = Pick<LiveListing, 'locale' | 'countryCode'>;

export type FieldSuggestion = InLocale & {
  id: string;
  actionId: string;
  field: 'title' | 'subtitle' | 'description' | 'promotional_text' | 'whats_new';
  current: string | null;
  proposed: string;
  rationale: string | null;
  createdAt: string;
};

export type KeywordReason =
  | 'proposed'
  | 'competitor_brand'
  | 'duplicate_in_title'
  | 'not_searched'
  | 'low_visibility'
  | 'ranking_well'
  | 'high_volume';

export type ReviewedKeyword = InLocale & {
  id: string;
  /** As the field or the proposal has it. */
  keyword: string;
  op: 'add' | 'remove' | 'keep';
  reason: KeywordReason;
  rank: number | null;
  popularity: number | null;
  /** The proposal that it comes from; null for what the review found itself. */
  actionId: string | null;
};

export type AsoReview = {
  appId: string;
  platform: StorePlatform;
  locales: LiveListing[];
  suggestions: Record<'title' | 'subtitle' | 'other', FieldSuggestion[]> & {
    keywords: ReviewedKeyword[];
  };
  /** Live search terms that work. */
  good: ReviewedKeyword[];
  counts: { suggestions: number; good: number };
  /** What the owner picks goes to the store at once. */
  canWrite: boolean;
};

export type AsoSelection = {
  appId: string;
  locale?: string;
  add?: string[];
  remove?: string[];
  fieldActionIds?: string[];
};

export type AppliedChange = {
  kind: 'keywords' | 'field';
  locale?: string;
  /** Empty when nothing could be queued. */
  actionId: string;
  status: 'applied' | 'approved' | 'queued' | 'failed';
  /** Such as when the change will show. */
  detail?: string;
  error?: string;
};

export const asoReviewRoutes = {
  getAsoReview: coreRoute<{ appId: string }, AsoReview>()('GET', '/cofounder/aso-review'),
  /** `skipped` are the terms for which the field has no room. */
  applyAsoReviewSelection: coreRoute<
    AsoSelection,
    { results: AppliedChange[]; skipped: string[] }
  >()('POST', '/cofounder/aso-review/apply'),
  dismissAsoReviewKeyword: coreRoute<
    { appId: string; locale: string; keyword: string },
    { dismissed: true }
  >()('POST', '/cofounder/aso-review/dismiss'),
};
