/** What the hosted service does for search engine optimisation besides: links, letters, pages worth writing. */

export type SeoOpportunity = {
  id: string;
  url: string;
  pageTitle: string | null;
  domain: string;
  discoveredFromKeyword: string | null;
  opportunityType: string;
  relevanceScore: number | null;
  contactEmail: string | null;
  contactFormUrl: string | null;
  /** "new", "ignored", and what comes of a pitch. */
  status: string;
};

export type SeoOpportunityDiscovery = {
  pagesInspected: number;
  candidatesConsidered: number;
  created: number;
  skippedAlreadyLinked: number;
};

export type SeoThread = {
  id: string;
  subject: string;
  pitchBody: string;
  personalizationNotes: string[];
  /** Null when the pitch goes through the page's contact form. */
  contactEmail: string | null;
  status: 'draft' | 'queued' | 'sent' | 'replied' | 'won' | 'lost';
  sendError: string | null;
  followupCount: number;
  maxFollowups: number;
  lastMessageAt: string | null;
  sentAt: string | null;
  updatedAt: string | null;
};

export type SeoThreadMessage = {
  id: string;
  direction: 'inbound' | 'outbound';
  sentAt: string;
  body: string;
};

export type SeoThreadDetail = {
  thread: SeoThread;
  /** The page that the pitch is about, while it is known. */
  opportunity?: SeoOpportunity;
  messages: SeoThreadMessage[];
};

export type SeoBacklink = {
  id: string;
  sourceUrl: string;
  targetUrl: string;
  anchorText: string | null;
  status: 'live' | 'changed' | 'lost' | 'pending';
  verifyError: string | null;
  /** None for a link that search engines follow. */
  relAttributes: string[];
  lastVerifiedAt: string | null;
};

export type PageType = 'problem' | 'vs' | 'alternative' | 'roundup' | 'use_case';

export type MinedApp = {
  platform: string;
  appId: string;
  name: string;
  iconUrl: string | null;
  lowRatingCount: number;
};

export type SeoComplaintCluster = {
  theme: string;
  suggestedPageType: PageType;
  /** Their names. */
  apps: string[];
  frequency: string;
  quotes: string[];
  searchQueries: string[];
};

export type SeoComplaintMine = {
  id: string;
  projectId: string;
  status: 'queued' | 'running' | 'done' | 'failed';
  apps: MinedApp[];
  clusters: SeoComplaintCluster[];
  /** Low-rated reviews that were read. */
  reviewCount: number;
  /** Also tells why nothing was found. */
  error: string | null;
  createdAt: string;
  finishedAt: string | null;
};

export type SeoPageBrief = {
  id: string;
  projectId: string;
  keyword: string;
  pageType: PageType;
  /** "published" is a live page. */
  status: string;
  publishedUrl: string | null;
  createdAt: string;
  brief: {
    title: string;
    metaDescription: string;
    h1: string;
    answerFirst100Words: string;
    outline: { h2: string; bullets: string[] }[];
    competitorsToInclude: { name: string; honestPositioning: string }[];
    secondaryKeywords: string[];
    faq: { question: string; answer: string }[];
    ctaLine: string;
    screenshotBrief: string;
  };
};

export type SeoTemplatePreset = { variable: string; label: string; values: string[] };

export type ExpandedKeyword = {
  keyword: string;
  searchVolume: number | null;
  zeroVolume: boolean;
  alreadyTracked: boolean;
};

/** From which the owner's letters go out. */
export type SeoMailbox = {
  id: string;
  enabled: boolean;
  fromName: string;
  fromEmail: string;
  smtpHost: string;
  smtpPort: number;
  sentToday: number;
  dailySendLimit: number;
  lastVerifiedAt: string | null;
  verifyError: string | null;
};

export type NewMailbox = Pick<SeoMailbox, 'fromName' | 'fromEmail' | 'smtpHost' | 'smtpPort'> & {
  smtpUser: string;
  smtpPass: string;
  imapHost: string | null;
  imapUser: string;
  imapPass: string;
};
