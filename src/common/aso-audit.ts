/** How well an app's page in a store is made to be found and chosen. */

export type AsoScores = Record<
  | 'titleScore'
  | 'subtitleScore'
  | 'descriptionScore'
  | 'ratingScore'
  | 'reviewsScore'
  | 'keywordCoverageScore'
  | 'visualAssetsScore'
  | 'localizationScore'
  | 'updateFrequencyScore',
  number
>;

export type AsoRecommendation = {
  priority: 'high' | 'medium' | 'low';
  category: string;
  issue: string;
  suggestion: string;
};

/** Saved as it is: pages and the co-founder read its members. All scores go from 0 to 100. */
export type AsoAudit = {
  appId: string;
  country: string;
  app: {
    title: string;
    developer: string;
    icon: string;
    rating: number;
    reviews: number;
    category: string;
    price: number;
    /** Missing where the store tells none. */
    version?: string | null;
    lastUpdated: string;
    description: string;
    screenshotCount: number;
    /** Google Play tells none: 0. */
    languageCount: number;
  };
  asoScore: number;
  scoreBreakdown: AsoScores;
  gradeLabel: string;
  recommendations: AsoRecommendation[];
  keywords: {
    tracked: number;
    top10Count: number;
    top30Count: number;
    avgRank: number | null;
    bestKeyword: { keyword: string; rank: number } | null;
  };
  metadata: {
    titleLength: number;
    titleMaxChars: number;
    titleHasKeyword: boolean;
    descriptionLength: number;
    descriptionWordCount: number;
  };
  /** The search for the app's keywords has only begun. */
  keywordDiscoveryPending?: true;
};
