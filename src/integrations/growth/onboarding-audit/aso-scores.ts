/** The marks for each side of a store listing, from 0 to 100, and what to do about the bad ones. */

import type { AsoAudit, AsoRecommendation, AsoScores } from '#common/aso-audit.ts';
import { grouped, sumOf } from '#common/figures.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { PLAY_LISTING_LIMITS } from '#common/store-text-limits.ts';
import { DAY_MS } from '#common/times.ts';

export const APPLE_LIMITS = { title: 30 };
export const GOOGLE_LIMITS = {
  title: PLAY_LISTING_LIMITS.title,
  shortDescription: PLAY_LISTING_LIMITS.short_description,
};

const WEIGHTS: AsoScores = {
  titleScore: 0.15,
  subtitleScore: 0.05,
  descriptionScore: 0.1,
  ratingScore: 0.15,
  reviewsScore: 0.15,
  keywordCoverageScore: 0.2,
  visualAssetsScore: 0.08,
  localizationScore: 0.05,
  updateFrequencyScore: 0.07,
};

export const weightedScore = (scores: AsoScores): number =>
  Math.round(
    sumOf(
      Object.entries(WEIGHTS).map(([name, weight]) => scores[name as keyof AsoScores] * weight),
    ),
  );

export function getGradeLabel(score: number): string {
  return step(score, [
    [90, 'Excellent'],
    [75, 'Good'],
    [60, 'Average'],
    [40, 'Needs Work'],
    [Number.NEGATIVE_INFINITY, 'Poor'],
  ]);
}

/** What belongs to the highest bound that the value reaches. */
const step = <Mark>(value: number, marks: readonly (readonly [from: number, mark: Mark])[]): Mark =>
  (marks.find(([from]) => value >= from) ?? marks.at(-1) ?? [0, undefined as Mark])[1];

const points = (...earned: readonly [number, boolean][]): number =>
  Math.min(100, sumOf(earned.map(([worth, isEarned]) => (isEarned ? worth : 0))));

const isWithin = (value: number, from: number, to: number) => value >= from && value <= to;

const SEPARATOR = /[:\-–]/;
const startsWithCapital = (text: string) => /^[A-Z]/.test(text);
const hasNumber = (text: string) => /[0-9]{3}/.test(text);

export const wordsIn = (text: string): string[] => text.split(/\s+/).filter(Boolean);

export const scoreTitleQuality = (title: string): number =>
  points(
    [40, isWithin(title.length, 5, APPLE_LIMITS.title)],
    [15, isWithin(title.length, 1, 4)],
    [20, title.length > APPLE_LIMITS.title],
    [20, isWithin(title.length, 15, 28)],
    [10, startsWithCapital(title)],
    [15, SEPARATOR.test(title)],
    [15, !hasNumber(title)],
  );

export const scoreGoogleTitleQuality = (title: string): number =>
  points(
    [45, isWithin(title.length, 5, GOOGLE_LIMITS.title)],
    [15, title.length > GOOGLE_LIMITS.title],
    [25, isWithin(title.length, 18, 45)],
    [10, startsWithCapital(title)],
    [20, !hasNumber(title)],
  );

export function scoreSubtitle(title: string): number {
  if (SEPARATOR.test(title)) return 70;
  return title.length >= 20 ? 50 : 30;
}

export const scoreGoogleShortDescription = (summary: string): number =>
  points(
    [55, isWithin(summary.length, 1, GOOGLE_LIMITS.shortDescription)],
    [30, isWithin(summary.length, 30, 75)],
    [15, !detectKeywordStuffing(summary)],
  );

export function scoreDescription(text: string): number {
  const words = wordsIn(text).length;
  return points(
    [10, words < 50],
    [20, isWithin(words, 50, 99)],
    [30, words >= 100],
    [25, isWithin(words, 200, 500)],
    [20, words > 500],
    [15, /[•●★✓✔]|^\s*[-*]\s/m.test(text)],
    [15, text.includes('\n\n')],
    [5, /[!?]/.test(text)],
    [10, !detectKeywordStuffing(text)],
  );
}

const STUFFED_SHARE = 0.05;
const MIN_JUDGED_WORDS = 20;

export function detectKeywordStuffing(text: string): boolean {
  const words = text.toLowerCase().split(/\s+/);
  if (words.length < MIN_JUDGED_WORDS) return false;
  const counts = Map.groupBy(words, (word) => word);
  return [...counts].some(
    ([word, found]) => word.length >= 3 && found.length / words.length > STUFFED_SHARE,
  );
}

export function scoreRating(rating: number): number {
  if (rating <= 0) return 0;
  return step(rating, [
    [4.7, 100],
    [4.5, 90],
    [4, 75],
    [3.5, 55],
    [3, 35],
    [0, 15],
  ]);
}

export const scoreReviews = (count: number): number =>
  step(count, [
    [100_000, 100],
    [50_000, 90],
    [10_000, 75],
    [5_000, 60],
    [1_000, 45],
    [100, 30],
    [10, 15],
    [0, 5],
  ]);

export const scoreKeywordCoverage = (total: number, top10: number, top30: number): number =>
  Math.min(30, 2 * total) + Math.min(40, 10 * top10) + Math.min(30, 3 * top30);

export const scoreVisualAssets = (screenshots: number): number =>
  step(screenshots, [
    [8, 100],
    [5, 75],
    [3, 50],
    [1, 25],
    [0, 0],
  ]);

export const scoreLocalization = (languages: number): number =>
  step(languages, [
    [20, 100],
    [10, 80],
    [5, 60],
    [2, 40],
    [0, 20],
  ]);

export function scoreUpdateFrequency(lastUpdated: string, now: number = Date.now()): number {
  const days = Math.floor((now - Date.parse(lastUpdated)) / DAY_MS);
  if (Number.isNaN(days)) return 20;
  return step(-days, [
    [-30, 100],
    [-60, 80],
    [-90, 60],
    [-180, 40],
    [Number.NEGATIVE_INFINITY, 20],
  ]);
}

type ListingFacts = Pick<AsoAudit['app'], 'title' | 'rating' | 'reviews'> & {
  description: string;
  /** Null while they are still looked for. */
  keywords: number | null;
  screenshots: number;
  /** Null where the store doesn't tell. */
  languages: number | null;
};

/** Above this mark there is nothing to say; in the order in which they are tried. */
const RULES: readonly {
  score: keyof AsoScores;
  below: number;
  priority: AsoRecommendation['priority'];
  category: string;
  issue: (listing: ListingFacts) => string;
  /** In two forms where the stores differ. */
  suggestion: string | Readonly<Record<StorePlatform, string>>;
}[] = [
  {
    score: 'titleScore',
    below: 60,
    priority: 'high',
    category: 'Title',
    issue: ({ title }) => `Title "${title}" (${title.length} chars) may not be optimized`,
    suggestion:
      "Use format 'Brand: Primary Keyword' within 30 characters. Include your strongest keyword naturally in the title.",
  },
  {
    score: 'descriptionScore',
    below: 50,
    priority: 'high',
    category: 'Description',
    issue: ({ description }) => {
      const words = wordsIn(description).length;
      return `Description is ${words} words - ${words < 100 ? 'too short' : 'needs better formatting'}`;
    },
    suggestion:
      'Write 200-500 words with bullet points, clear paragraphs, and a strong call-to-action. Include keywords naturally in the first 3 lines.',
  },
  {
    score: 'ratingScore',
    below: 60,
    priority: 'high',
    category: 'Rating',
    issue: ({ rating }) => `Rating of ${rating.toFixed(1)} is below competitive threshold (4.0+)`,
    suggestion:
      'Address negative reviews, fix reported bugs, and implement in-app review prompts at positive moments (after level completion, successful action, etc.).',
  },
  {
    score: 'reviewsScore',
    below: 45,
    priority: 'medium',
    category: 'Reviews',
    issue: ({ reviews }) => `Only ${grouped(reviews)} reviews - need more social proof`,
    suggestion: {
      apple:
        "Use Apple's SKStoreReviewController to prompt reviews at strategic moments. Respond to existing reviews to boost engagement.",
      google:
        "Use Google Play's in-app review API to prompt reviews at strategic moments. Respond to existing reviews to boost engagement.",
    },
  },
  {
    score: 'keywordCoverageScore',
    below: 50,
    priority: 'high',
    category: 'Keywords',
    issue: ({ keywords }) => `Only ranking for ${keywords} keywords with limited top-10 positions`,
    suggestion: {
      apple:
        'Research and target 15-25 keywords mixing high-volume (competitive) and long-tail (easier to rank) terms. Update keyword field regularly.',
      google:
        'Research and target 15-25 keywords mixing high-volume (competitive) and long-tail (easier to rank) terms. Google Play has no keyword field: use them in the title, the short description and the description.',
    },
  },
  {
    score: 'visualAssetsScore',
    below: 75,
    priority: 'medium',
    category: 'Screenshots',
    issue: ({ screenshots }) =>
      `Only ${screenshots} screenshots - users decide to download based on visuals`,
    suggestion: {
      apple:
        'Add 8-10 screenshots showing key features with callout text. Include both iPhone and iPad screenshots. Consider adding an app preview video.',
      google:
        'Add 8 screenshots, the most that Google Play shows, with key features and callout text, and others for tablets. Consider adding a preview video.',
    },
  },
  {
    score: 'localizationScore',
    below: 60,
    priority: 'low',
    category: 'Localization',
    issue: ({ languages }) => `Only ${languages} languages supported`,
    suggestion:
      'Localize metadata (title, subtitle, keywords, description) for top markets: Spanish, German, French, Japanese, Chinese, Portuguese, Korean.',
  },
  {
    score: 'updateFrequencyScore',
    below: 60,
    priority: 'medium',
    category: 'Update Frequency',
    issue: () => "App hasn't been updated recently",
    suggestion: {
      apple:
        'Apple favors regularly updated apps. Aim for updates every 2-4 weeks. Even minor improvements signal an active app to the algorithm.',
      google:
        'Aim for updates every 2-4 weeks. Even minor improvements show users that the app is looked after.',
    },
  },
];

const PRIORITIES = ['high', 'medium', 'low'];

const byPriority = (
  one: Pick<AsoRecommendation, 'priority'>,
  other: Pick<AsoRecommendation, 'priority'>,
) => PRIORITIES.indexOf(one.priority) - PRIORITIES.indexOf(other.priority);

export const generateRecommendations = (
  platform: StorePlatform,
  scores: AsoScores,
  listing: ListingFacts,
): AsoRecommendation[] =>
  RULES.filter(({ score, below }) => scores[score] < below)
    // Nobody can be told that an app speaks no language, or has no keyword, while that isn't known.
    .filter(({ score }) => score !== 'localizationScore' || listing.languages !== null)
    .filter(({ score }) => score !== 'keywordCoverageScore' || listing.keywords !== null)
    .map(({ priority, category, issue, suggestion }) => ({
      priority,
      category,
      issue: issue(listing),
      suggestion: typeof suggestion === 'string' ? suggestion : suggestion[platform],
    }))
    .sort(byPriority);
