/**
 * How often AI assistants name the owner's app when somebody asks them for one of its kind: the records
 * that screens, services and scans share. Percentages go from 0 to 100. An app that no store listing
 * fits has no `trackId`.
 */

import { sumOf } from './figures.ts';

/** In the order in which they are listed everywhere. */
export const AI_VISIBILITY_MODEL_SLUGS = ['chatgpt', 'claude', 'gemini', 'perplexity'] as const;

export type AiVisibilityModel = (typeof AI_VISIBILITY_MODEL_SLUGS)[number];

export const AI_VISIBILITY_MODEL_LABELS: Readonly<Record<AiVisibilityModel, string>> = {
  chatgpt: 'ChatGPT',
  claude: 'Claude',
  gemini: 'Gemini',
  perplexity: 'Perplexity',
};

/** A later version may ask assistants that this one doesn't know. */
export const assistantLabel = (slug: string): string =>
  isAssistant(slug) ? AI_VISIBILITY_MODEL_LABELS[slug] : slug;

export const isAssistant = (slug: unknown): slug is AiVisibilityModel =>
  AI_VISIBILITY_MODEL_SLUGS.some((known) => known === slug);

/** The known ones of a list, in their usual order. */
export const assistantsIn = (slugs: readonly string[]): AiVisibilityModel[] =>
  AI_VISIBILITY_MODEL_SLUGS.filter((slug) => slugs.includes(slug));

export const PROMPT_STYLES = ['branded', 'unbranded', 'problem', 'use_case', 'comparison'] as const;

export type PromptStyle = (typeof PROMPT_STYLES)[number];

export type TrackedStatus = 'active' | 'paused' | 'archived';

/** The first place counts whole, each further one a tenth less, and from the eighth on it stays. */
const weightOf = (place: number): number => Math.max(1 - 0.1 * (place - 1), 0.3);

/**
 * The one measure of how visible an app is, for any app in any answers: by its place in each answer that
 * names it, of so many. From 0 to 100.
 */
export const visibilityOf = (places: readonly number[], answers: number): number =>
  answers > 0 ? (100 * sumOf(places.map(weightOf))) / answers : 0;

export type AiVisibilityGrade = 'excellent' | 'good' | 'fair' | 'poor';

export function gradeForScore(score: number): AiVisibilityGrade {
  if (score >= 80) return 'excellent';
  if (score >= 60) return 'good';
  return score >= 40 ? 'fair' : 'poor';
}

/** How an app is scanned in one country. */
export type AiVisibilitySettings = {
  appId: string;
  /** Two letters, in lower case. */
  country: string;
  language: string | null;
  /** Whether it is scanned by the clock. */
  enabled: boolean;
  models: AiVisibilityModel[];
  scanCadenceDays: number | null;
  nextScanAt: string | null;
  lastScanAt: string | null;
  /** When its first intents and prompts stood; null until then. */
  lastBootstrapAt: string | null;
  weeklyDigestEnabled: boolean;
};

export type AiVisibilitySettingsChange = Partial<
  Pick<AiVisibilitySettings, 'enabled' | 'models' | 'scanCadenceDays' | 'weeklyDigestEnabled'>
>;

export type AiVisibilityRun = {
  id: string;
  triggerSource: string | null;
  models: AiVisibilityModel[];
  status: 'running' | 'completed' | 'partial' | 'failed';
  /** How many answers it expects. */
  promptsTotal: number;
  answersOk: number;
  answersFailed: number;
  startedAt: string;
  completedAt: string | null;
  degradedReason: string | null;
  /** Answers that failed, by assistant; lists of runs have it. */
  failuresByModel?: Partial<Record<AiVisibilityModel, number>>;
};

/** It stopped before it had asked everything: the next scan of that day goes on with it. */
export const isCutShort = (
  run: Pick<AiVisibilityRun, 'status' | 'promptsTotal' | 'answersOk' | 'answersFailed'>,
): boolean => run.status === 'partial' && run.answersOk + run.answersFailed < run.promptsTotal;

export type ModelHealth = { status: 'ok' | 'degraded' | 'down' };

export type AiVisibilityStatus = {
  latestRun: AiVisibilityRun | null;
  setup: Pick<AiVisibilitySettings, 'enabled' | 'scanCadenceDays' | 'lastScanAt' | 'nextScanAt'>;
  modelHealth: Partial<Record<AiVisibilityModel, ModelHealth>>;
};

export type AiVisibilityApp = {
  trackId: string | null;
  name: string;
  isOwnerApp: boolean;
  iconUrl: string | null;
};

/** What somebody wants when asking for an app, with its latest scores for one assistant. */
export type AiVisibilityIntent = {
  intentId: string;
  label: string;
  description: string | null;
  status: TrackedStatus;
  /** `user` for one that was added by hand. */
  source: string | null;
  /** Higher places count more; null when it was never scored. */
  visibilityPct: number | null;
  sentimentPct: number | null;
  positionAvg: number | null;
  /** 0 when it was never scored. */
  promptsTotal: number;
  /** Those named most, at most three. */
  topApps: AiVisibilityApp[];
};

export type AiVisibilityPrompt = {
  promptId: string;
  text: string;
  style: PromptStyle;
  source: string | null;
  status: TrackedStatus;
  /** Newest first. */
  latestAnswers: { answerId: string; apps: AiVisibilityApp[] }[];
};

export type AiVisibilityIntentDetail = { label: string; prompts: AiVisibilityPrompt[] };

export type AiVisibilityCompetitor = {
  trackId: string | null;
  name: string;
  iconUrl: string | null;
  appearancesTotal: number;
  intentsCovered: number;
  positionAvg: number | null;
  visibilityPct: number;
  /** On the owner's row alone. */
  isOwnerApp?: true;
};

export type AiVisibilityOverview = {
  appId: string;
  country: string;
  modelSlug: AiVisibilityModel;
  /** The day of the latest score; null when the app was never scored. */
  scoredAt: string | null;
  visibilityScore: { score: number; label: AiVisibilityGrade };
  sentimentPct: number | null;
  /** Active ones that the assistant was asked about that day. */
  intentsTotal: number;
  /** Those of them in which some answer named the app. */
  intentsCovered: number;
  /** The same of the day that was scored before. */
  trend: { visibilityScorePrev: number | null; sentimentPctPrev: number | null };
};

export type AiVisibilityTrendPoint = {
  date: string;
  visibilityScore: number;
  visibilityPct: number;
  sentimentPct: number | null;
  positionAvg: number | null;
  promptsTotal: number;
  promptsWithOwner: number;
};

export type AiVisibilityRunAnswer = {
  answerId: string;
  promptId: string;
  promptText: string;
  intentId: string;
  intentLabel: string;
  modelSlug: AiVisibilityModel;
  status: AnswerStatus;
  fetchedAt: string;
  /** The start of the answer, on one line. */
  excerpt: string;
  mentionsCount: number;
  ownerMentioned: boolean;
};

export type AnswerStatus = 'ok' | 'refusal' | 'error' | 'parse_failed';

export type AiVisibilityRunDetail = { run: AiVisibilityRun; answers: AiVisibilityRunAnswer[] };

export type Citation = { url: string; title: string | null };

export type AiVisibilityMention = {
  name: string;
  trackId: string | null;
  isOwnerApp: boolean;
  /** From 1; null when the answer was no list. */
  position: number | null;
  /** From -1 to 1. */
  sentiment: number | null;
  /** Into the answer's citations. */
  citationIndex: number | null;
};

export type AiVisibilityAnswer = {
  answer: {
    promptText: string;
    intentLabel: string;
    modelSlug: AiVisibilityModel;
    /** The assistant's own name for its model. */
    modelId: string | null;
    status: AnswerStatus;
    fetchedAt: string;
    rawText: string;
    citations: Citation[];
  };
  mentions: AiVisibilityMention[];
};

export type AiVisibilityOpportunity = {
  intentId: string;
  label: string;
  status: 'missing' | 'weak' | 'winning' | 'no_data';
  ownerVisibilityPct: number | null;
  byModel: Partial<Record<AiVisibilityModel, { visibilityPct: number; promptsTotal: number }>>;
  /** Who is recommended instead, with how visible that app is. */
  winners: { trackId: string | null; name: string; iconUrl: string | null; sharePct: number }[];
};

/** One site that assistants cite. */
export type AiVisibilitySource = {
  domain: string;
  url: string;
  title: string | null;
  count: number;
  citesOwner: boolean;
  models: AiVisibilityModel[];
  /** The apps that the citing answers recommended. */
  appsMentioned: string[];
};

export type AiVisibilitySources = {
  answersTotal: number;
  answersWithCitations: number;
  /** Of the owner's website, where one is known. */
  ownerDomain: string | null;
  /** The most cited first. */
  sources: AiVisibilitySource[];
};

/** At the last scan, as everything but the trends. */
export type AiVisibilityOpportunities = {
  summary: { missing: number; weak: number; winning: number };
  intents: AiVisibilityOpportunity[];
  sources: AiVisibilitySources;
};

export type FixMeasure = { visibilityPct: number; avgPosition: number | null };

/** What the owner can do so that assistants name the app for an intent. */
export type AiVisibilityFix = {
  id: string;
  kind: 'publish_page' | 'get_listed' | 'answer_prompt';
  /** While `shipped` it waits for its re-measurement. */
  status: 'open' | 'shipped' | 'verified' | 'no_change' | 'dismissed';
  title: string;
  rationale: string;
  targetPrompt: string | null;
  targetUrl: string | null;
  baseline: FixMeasure | null;
  result: FixMeasure | null;
};

export type AiVisibilityBootstrapResult = {
  taskRunId: string | null;
  alreadyBootstrapped: boolean;
};

/** In which languages the store shows the app. */
export type AiVisibilityStorefronts = { languages: string[]; primaryLanguage: string | null };

/** Where AI visibility is on. */
export type AiVisibilityCatalogEntry = {
  appId: string;
  country: string;
  isReady: boolean;
  lastScanAt: string | null;
};
