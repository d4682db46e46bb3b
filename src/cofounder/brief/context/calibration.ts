/** How an owner has taken each kind of recommendation of an app so far, and how often it worked. */

import { type ActionArea, actionAreaOf } from '#common/action-types.ts';
import type { PrioritizedAction } from '#common/daily-report-schemas.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';

const BUCKET_LABEL: Readonly<Record<ActionArea, string>> = {
  aso_metadata: 'Store listing texts',
  aso: 'Keywords and store visuals',
  reviews: 'Review replies',
  product: 'Product and engineering',
  revenue: 'Pricing and retention',
  ads: 'Ads and marketing',
  other: 'Everything else',
};

type Counters = { applied: number; rejected: number; wins: number; losses: number };

export type CalibrationProfile = Readonly<Record<ActionArea, Counters>>;

/** So many decisions, and so many finished experiments, until a share means something. */
const MIN_ACCEPT_SAMPLES = 5;
const MIN_OUTCOME_SAMPLES = 3;

const BUCKETS = Object.keys(BUCKET_LABEL) as ActionArea[];

const EXPERIMENT_KIND_BUCKETS = {
  aso_metadata: 'aso_metadata',
  localization: 'aso_metadata',
  aso_visual: 'aso',
  pricing: 'revenue',
  retention: 'revenue',
  product: 'product',
  release: 'product',
  ads: 'ads',
} as const;

const CATEGORY_BUCKETS: Readonly<Record<PrioritizedAction['category'], ActionArea>> = {
  aso: 'aso',
  keywords: 'aso',
  aso_metadata: 'aso_metadata',
  reviews: 'reviews',
  product: 'product',
  revenue: 'revenue',
  marketing: 'ads',
  competitors: 'other',
  analytics: 'other',
  downloads: 'other',
};

function bucketIn(buckets: Readonly<Record<string, ActionArea>>, name: string | null): ActionArea {
  return (name !== null && Object.hasOwn(buckets, name) && buckets[name]) || 'other';
}

export function getCalibrationProfile(
  ownerEmail: string,
  appId: string,
): Promise<CalibrationProfile> {
  const profile = readProfile(ownerEmail, appId);
  return optional('how the owner takes recommendations', emptyProfile(), profile);
}

function emptyProfile(): Record<ActionArea, Counters> {
  const counters = () => ({ applied: 0, rejected: 0, wins: 0, losses: 0 });
  const entries = BUCKETS.map((bucket) => [bucket, counters()]);
  return Object.fromEntries(entries);
}

async function readProfile(ownerEmail: string, appId: string): Promise<CalibrationProfile> {
  const [feedback, outcomes] = await Promise.all([
    supabase
      .from('cofounder_recommendation_feedback')
      .select('action_type, applied_count, reject_count')
      .eq('owner_email', ownerEmail)
      .eq('app_id', appId),
    supabase
      .from('cofounder_experiment_observations')
      .select('outcome, cofounder_experiments!inner(kind)')
      .eq('owner_email', ownerEmail)
      .eq('app_id', appId)
      .in('outcome', ['won', 'lost']),
  ]);
  const profile = emptyProfile();
  for (const { action_type: type, applied_count, reject_count } of feedback.data) {
    const counters = profile[actionAreaOf(type)];
    counters.applied += applied_count;
    counters.rejected += reject_count;
  }
  for (const { outcome, cofounder_experiments: experiment } of outcomes.data) {
    const counters = profile[bucketIn(EXPERIMENT_KIND_BUCKETS, experiment.kind)];
    counters[outcome === 'won' ? 'wins' : 'losses'] += 1;
  }
  return profile;
}

/** Shares from 0 to 1; null while too little is known. */
function sharesOf({ applied, rejected, wins, losses }: Counters) {
  const [decided, measured] = [applied + rejected, wins + losses];
  return {
    accepted: decided >= MIN_ACCEPT_SAMPLES ? applied / decided : null,
    won: measured >= MIN_OUTCOME_SAMPLES ? wins / measured : null,
  };
}

/** From 0.5 for what is always refused and never works, to 1.5. */
function multiplierOf(counters: Counters): number {
  const { accepted, won } = sharesOf(counters);
  return 1 + 0.6 * ((accepted ?? 0.5) - 0.5) + 0.4 * ((won ?? 0.5) - 0.5);
}

export function calibrationMultiplierForAction(
  profile: CalibrationProfile,
  { category }: Pick<PrioritizedAction, 'category'>,
): number {
  return multiplierOf(profile[CATEGORY_BUCKETS[category]]);
}

/** Empty while nothing is known. */
export function formatCalibrationForContext(profile: CalibrationProfile): string {
  const share = (name: string, value: number | null, part: number, whole: number) =>
    value === null ? [] : [`${name} ${Math.round(value * 100)}% (${part}/${whole})`];
  const lines = BUCKETS.flatMap((bucket) => {
    const { applied, rejected, wins, losses } = profile[bucket];
    const { accepted, won } = sharesOf(profile[bucket]);
    const parts = [
      ...share('applied', accepted, applied, applied + rejected),
      ...share('worked', won, wins, wins + losses),
    ];
    const lean = leanOf(multiplierOf(profile[bucket]));
    return parts.length > 0 ? [`- **${BUCKET_LABEL[bucket]}**: ${parts.join(', ')}${lean}`] : [];
  });
  return lines.length > 0 ? `${INTRODUCTION}\n${lines.join('\n')}` : '';
}

function leanOf(multiplier: number): string {
  if (multiplier >= 1.15) return ' → lean in';
  return multiplier <= 0.85 ? ' → deprioritize / try a new angle' : '';
}

const INTRODUCTION = `

## 🎚️ Your preference profile (learned)
How the owner has historically acted on each kind of recommendation, and how often it worked. Weight your proposals accordingly — don't keep pushing categories they reject, and double down on what lands.`;
