/**
 * Everything that changed an app, to be measured later: what the agent did, releases, and changes of the
 * listing that nobody told it of. Prompts list the newest, so that it repeats no failure.
 */

import type { ExternalAction } from '#common/action-schemas.ts';
import { getActionTitle } from '#common/action-types.ts';
import type { NewRow } from '#common/database.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { readAdFigures } from './ad-figures.ts';
import {
  actionChangeSummary,
  actionExperimentKind,
  actionHypothesis,
  type ExperimentKind,
  expectedMetricsForAction,
  LISTING_METRICS,
  RELEASE_METRICS,
} from './experiment-texts.ts';
import type { MetadataChangeSignal } from './metadata-memory.ts';
import { FOLLOW_UP_DAYS, windowsAround } from './outcome-window.ts';

export type ExperimentContextRow = {
  id: string;
  kind: string;
  sourceType: string;
  sourceExternalId: string | null;
  title: string;
  hypothesis: string | null;
  changeSummary: string;
  expectedMetrics: string[];
  countries: string[];
  /** `running` and `measuring`, then what came of it. */
  status: string;
  changedAt: string;
  nextCheckAt: string | null;
  result: LooseRecord;
  evidence: LooseRecord[];
};

type NewExperiment = Omit<NewRow<'cofounder_experiments'>, 'next_check_at' | 'due_at'> & {
  kind: ExperimentKind;
  source_external_id: string;
  /** A time, or a day. */
  changed_at: string;
};

const FIRST_CHECK_DAYS = 7;
const DUE_DAYS = 30;

/** When a change is looked at for the first time, and when it has to be decided. */
export function checksAfter(changedAt: string): { next_check_at: string; due_at: string } {
  const after = (days: number) => new Date(Date.parse(changedAt) + days * DAY_MS).toISOString();
  return { next_check_at: after(FIRST_CHECK_DAYS), due_at: after(DUE_DAYS) };
}

/** The same change recorded again, as releases are by every briefing, keeps what was measured of it. */
async function record({ status = 'running', ...experiment }: NewExperiment): Promise<void> {
  const { data: known } = await supabase
    .from('cofounder_experiments')
    .update(experiment)
    .eq('owner_email', experiment.owner_email)
    .eq('app_id', experiment.app_id)
    .eq('source_type', experiment.source_type)
    .eq('source_external_id', experiment.source_external_id)
    .eq('changed_at', experiment.changed_at)
    .select('id');
  if (known.length > 0) return;
  await supabase
    .from('cofounder_experiments')
    .upsert(
      { ...experiment, ...checksAfter(experiment.changed_at), status },
      { onConflict: 'owner_email,app_id,source_type,source_external_id' },
    );
}

export async function recordExperimentFromAppliedAction({
  ownerEmail,
  appId,
  actionId = null,
  action,
  country,
  changedAt = new Date().toISOString(),
  baseline,
}: {
  ownerEmail: string;
  appId: string;
  actionId?: string | null;
  action: ExternalAction;
  country?: string | null;
  changedAt?: string;
  baseline?: LooseRecord;
}): Promise<void> {
  const title = getActionTitle(action);
  const kind = actionExperimentKind(action);
  const ads = kind === 'ads' ? adsBaseline(ownerEmail, action, changedAt) : Promise.resolve({});
  await record({
    owner_email: ownerEmail,
    app_id: appId,
    kind,
    source_type: 'action',
    source_id: actionId,
    source_external_id: actionId ?? `${action.type}:${title}`,
    title,
    hypothesis: actionHypothesis(action),
    change_summary: actionChangeSummary(action),
    expected_metrics: expectedMetricsForAction(action),
    countries: countriesForAction(action, country),
    changed_at: changedAt,
    baseline: { ...baseline, ...(await optional('figures of the ads before', {}, ads)) },
  });
}

/** A text is for the storefront of its language, everything else for the briefing's. */
function countriesForAction(action: ExternalAction, country: string | null | undefined): string[] {
  const language =
    ('locale' in action && action.locale) || ('language' in action && action.language);
  const region = language ? new Intl.Locale(language).maximize().region : country;
  // Some languages are for half a continent, under its number.
  return region && /^[a-z]{2}$/i.test(region) ? [region.toLowerCase()] : [];
}

/** As complete as it is known at that time. */
async function adsBaseline(
  ownerEmail: string,
  action: ExternalAction,
  changedAt: string,
): Promise<LooseRecord> {
  const { before } = windowsAround(changedAt);
  const figures = await readAdFigures(ownerEmail, action, before);
  if (!figures) return {};
  const bids = action.type === 'asa_keyword_bid_update' && {
    bidBefore: action.currentBid ?? null,
    bidAfter: action.proposedBid,
  };
  return { window: `${FOLLOW_UP_DAYS}d`, ...figures, ...bids };
}

export async function recordExperimentFromGithubRelease(release: {
  ownerEmail: string;
  appId: string;
  tagName: string;
  title: string;
  publishedAt: string;
  releaseUrl?: string | null;
  summary: string;
  metrics?: LooseRecord;
}): Promise<void> {
  const { tagName, releaseUrl } = release;
  await record({
    owner_email: release.ownerEmail,
    app_id: release.appId,
    kind: 'release',
    source_type: 'github_release',
    source_external_id: tagName,
    title: release.title,
    hypothesis: `Release ${tagName} may affect reviews, downloads, revenue, or conversion.`,
    change_summary: release.summary,
    expected_metrics: RELEASE_METRICS,
    countries: [],
    changed_at: release.publishedAt,
    baseline: release.metrics ?? {},
    evidence: releaseUrl
      ? [{ at: new Date().toISOString(), observation: `GitHub release: ${releaseUrl}` }]
      : [],
  });
}

export async function recordExperimentFromMetadataChange({
  ownerEmail,
  appId,
  country,
  changedAt,
  appVersion,
  changedFields,
  measuredImpact,
}: Pick<MetadataChangeSignal, 'changedAt' | 'appVersion' | 'changedFields' | 'measuredImpact'> & {
  ownerEmail: string;
  appId: string;
  country: string;
}): Promise<void> {
  if (changedFields.length === 0) return;
  const fields = changedFields.map(({ field }) => field).join(', ');
  await record({
    owner_email: ownerEmail,
    app_id: appId,
    kind: 'aso_metadata',
    source_type: 'metadata_snapshot',
    source_external_id: `metadata:${country}:${changedAt}:${fields}`,
    title: `Metadata change: ${fields}${appVersion ? ` (v${appVersion})` : ''}`,
    hypothesis:
      'This metadata change should affect impressions, page views, downloads, or conversion.',
    change_summary: changedFields
      .map(
        ({ field, before, after }) =>
          `${field}: "${cutText(before ?? '', 80)}" -> "${cutText(after ?? '', 120)}"`,
      )
      .join('; '),
    expected_metrics: LISTING_METRICS,
    countries: [country],
    status: measuredImpact ? 'measuring' : 'running',
    changed_at: changedAt,
    result: measuredImpact ?? {},
  });
}

export async function recordExperimentFromLocalizationMission(mission: {
  ownerEmail: string;
  appId: string;
  missionId: string;
  title: string;
  locales: string[];
  countries: string[];
  changedAt: string;
  changeSummary: string;
  /** The ranks of the keywords until then, by locale. */
  keywordBaseline?: Readonly<Record<string, { country: string; ranks: unknown }>>;
}): Promise<void> {
  const { locales, keywordBaseline } = mission;
  await record({
    owner_email: mission.ownerEmail,
    app_id: mission.appId,
    kind: 'localization',
    source_type: 'mission',
    source_external_id: mission.missionId,
    title: mission.title,
    hypothesis:
      'Localizing the App Store page for these markets should lift impressions, keyword rankings, and conversion in those storefronts.',
    change_summary: mission.changeSummary,
    expected_metrics: LISTING_METRICS,
    countries: mission.countries,
    changed_at: mission.changedAt,
    baseline: {
      locales,
      sentIntoVersionAt: mission.changedAt,
      ...(keywordBaseline && { keywordRanks: keywordBaseline }),
    },
  });
}

/** The newest change first. */
export async function getRecentExperimentsForContext(
  ownerEmail: string,
  appId: string,
  limit = 8,
): Promise<ExperimentContextRow[]> {
  const { data } = await supabase
    .from('cofounder_experiments')
    .select(
      'id, kind, source_type, source_external_id, title, hypothesis, change_summary, expected_metrics, countries, status, changed_at, next_check_at, result, evidence',
    )
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .order('changed_at', { ascending: false })
    .limit(limit)
    .overrideTypes<{
      title: string;
      change_summary: string;
      changed_at: string;
      result: LooseRecord | null;
      evidence: LooseRecord[] | null;
    }>();
  return data.map((row) => ({
    id: row.id,
    kind: row.kind,
    sourceType: row.source_type,
    sourceExternalId: row.source_external_id,
    title: row.title,
    hypothesis: row.hypothesis,
    changeSummary: row.change_summary,
    expectedMetrics: row.expected_metrics ?? [],
    countries: row.countries ?? [],
    status: row.status,
    changedAt: row.changed_at,
    nextCheckAt: row.next_check_at,
    result: row.result ?? {},
    evidence: row.evidence ?? [],
  }));
}

const MAX_LINE_CHARS = 240;

export function formatExperimentsForContext(rows: readonly ExperimentContextRow[]): string {
  if (rows.length === 0) return '';
  const lines = rows.flatMap((row) => {
    const { hypothesis, countries, expectedMetrics: metrics, nextCheckAt } = row;
    const places = countries.length > 0 ? ` · ${countries.join(', ')}` : '';
    const next = nextCheckAt ? ` · next check ${nextCheckAt.slice(0, 10)}` : '';
    return [
      `- [EXP-${row.id.slice(0, 6)}] ${row.status.toUpperCase()} ${row.kind}${places}${next}: ${row.title}`,
      `  Change: ${cutText(row.changeSummary, MAX_LINE_CHARS)}`,
      ...(hypothesis ? [`  Hypothesis: ${cutText(hypothesis, MAX_LINE_CHARS)}`] : []),
      ...(metrics.length > 0 ? [`  Expected metrics: ${metrics.join(', ')}`] : []),
    ];
  });
  return [
    '\n## Experiment memory (do not repeat losing tests blindly)',
    ...lines,
    'Before proposing a similar change, compare against these experiments. If a prior test lost in one market but won in another, say that explicitly.',
  ].join('\n');
}
