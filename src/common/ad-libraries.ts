/** The ads of any app, as the networks' public libraries show them. */

/** Texts and pictures as they came: each member may be missing, and a missing address may read "null". */
export type AppleAdAsset = { pictureUrl?: string | null; videoUrl?: string | null };

type AppleAdBanner = {
  iconPictureUrl?: string | null;
  subtitle?: string | null;
  primaryCategory?: string | null;
  shortDescription?: string | null;
  promotionalText?: string | null;
  inAppPurchases?: boolean | string | null;
};

/** One ad in one storefront: in several it stands there with the same id. */
export type AppleRepositoryAd = {
  adId: string;
  appId: number;
  appName: string;
  developerName: string;
  legalName: string;
  placement: string;
  format: string;
  /** In capitals. */
  countryOrRegion: string;
  audienceRefinement: {
    ageTarget: boolean;
    genderTarget: boolean;
    locationTarget: boolean;
    /** Whether there is one, or which. */
    customerTypeTarget: boolean | string;
  } | null;
  firstImpressionDate: string | null;
  lastImpressionDate: string | null;
  adBanner: AppleAdBanner | null;
  adAssets: AppleAdAsset[];
};

export const APPLE_AD_PERIODS = ['LAST_90_DAYS', 'LAST_180_DAYS', 'LAST_YEAR'] as const;
export type AppleAdPeriod = (typeof APPLE_AD_PERIODS)[number];

export type AppleAdIntelligence = {
  appId: number;
  datePreset: AppleAdPeriod;
  /** Apple tells only of ads that ran in the European Union. */
  coverage: 'EU_ONLY';
  dataStartDate: string | null;
  dataEndDate: string | null;
  summary: {
    isAdvertising: boolean;
    /** May be more than were read. */
    totalAds: number;
    /** Those with most ads first. */
    countries: { code: string; adCount: number }[];
    placements: Record<string, number>;
    formats: Record<string, number>;
    firstImpressionDate: string | null;
    lastImpressionDate: string | null;
    usesAudienceRefinement: boolean;
  };
  ads: AppleRepositoryAd[];
};

type AppleAdVariation = {
  languageTag: string;
  languageDisplayName: string;
  appName: string | null;
  subtitle: string | null;
  promotionalText: string | null;
  deviceAssets: { previewDevice: string; adAssets: AppleAdAsset[] }[];
};

/** An ad in each of its languages. */
export type AppleAdVariationDetail = {
  defaultLanguageTag: string | null;
  adLocaleVariations: AppleAdVariation[];
  appIconVariations: string[];
  adAssets: AppleAdAsset[];
};

/** The refusal where nothing on this machine reads Meta's public pages: asking again changes nothing. */
export const NO_META_READER = 'META_AD_LIBRARY_SCRAPER_DISABLED';

export const META_AD_STATUSES = ['ACTIVE', 'ALL', 'INACTIVE'] as const;
export type MetaAdStatus = (typeof META_AD_STATUSES)[number];

/** The same from Meta's archive and from its public pages. */
export type MetaLibraryAd = {
  libraryId: string;
  pageId: string | null;
  pageName: string | null;
  deliveryStartTime: string | null;
  deliveryStopTime: string | null;
  active: boolean;
  /** Meta's own page of the ad. */
  snapshotUrl: string | null;
  /** A picture or a video. */
  previewUrl: string | null;
  /** Such as "INSTAGRAM". */
  platforms: string[];
  creative: {
    bodies: string[];
    titles: string[];
    captions: string[];
    descriptions: string[];
    videoUrl: string | null;
    linkUrl: string | null;
    ctaText: string | null;
  };
};

/** More of an app's ads aren't read. */
export const MOST_META_ADS = 50;

/** The ads of the page that stands for an app at Meta. */
export type MetaAdIntelligence = {
  /** Null where Meta knows no page of that name. */
  pageName: string | null;
  ads: MetaLibraryAd[];
};
