/** What the stores' figures and reviews did around the releases of an app's GitHub repository. */

import { addDays, type DayWindow, isoDay } from '#common/days.ts';
import { meanOf, percentChange } from '#common/figures.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { dailyRows } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import { askGithub } from '#integrations/github.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { recordExperimentFromGithubRelease } from '../../actions/experiments.ts';
import { githubTokenOf } from '../../actions/github-app/access-token.ts';
import { resolveGithubExecution } from '../../actions/github-app/execution.ts';
import { readStoreHistory } from '../../figures/store-history.ts';
import { loadIntegrations } from '../run/actor/integrations.ts';
import type { BriefedApp } from './owner-conversations.ts';

type ReleasedApp = BriefedApp & { userId: string; platform: StorePlatform; storeAppId: string };

type GithubRelease = {
  tag_name: string;
  name: string | null;
  html_url: string;
  target_commitish: string;
  published_at: string | null;
  draft: boolean;
  body: string | null;
};

/** A day's figure; percentages for what is a rate. */
type DayFigure = { day: string; measure: Measure; value: number };

type Measure = 'downloads' | 'revenue' | 'impressions' | 'crash rate' | 'ANR rate';

type ReviewAt = { at: string; rating: number | null; text: string };

type Change = { before: number | null; after: number | null; deltaPct: number | null };

type ReleaseReport = {
  tagName: string;
  publishedAt: string;
  repo: string;
  summary: string;
  whatsNewDraft: string | null;
};

const WINDOW_DAYS = 7;
/** Of fewer days since a release nobody can tell anything. */
const MIN_DAYS = 3;
const MAX_AGE_DAYS = 120;
const MAX_RELEASES = 5;
const SHOWN_RELEASES = 4;
const MAX_DRAFT_CHARS = 260;
const MIN_CHANGE_PCT = 20;
const MIN_RATE_CHANGE_PCT = 25;
/** In percentage points. */
const MIN_RATE_CHANGE = 0.1;

export async function collectReleaseReports(app: ReleasedApp): Promise<ReleaseReport[]> {
  const { ownerEmail, appId } = app;
  const [integration] = await loadIntegrations(ownerEmail, ['github']);
  if (!integration?.enabled) return [];
  const { credentials, config } = integration;
  const target = await resolveGithubExecution(fieldsOf(credentials), config, appId, { ownerEmail });
  if (!target.ok) return [];
  const { owner, repo, credentials: keys } = target.execution;
  const path = `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}/releases`;
  const releases = await askGithub<GithubRelease[]>(await githubTokenOf(keys), path, {
    query: { per_page: '10' },
  });
  const reports: ReleaseReport[] = [];
  for (const release of recentReleases(releases, Date.now())) {
    reports.push(await reportOn(app, { owner, repo }, release));
  }
  return reports;
}

type Published = GithubRelease & { published_at: string };

export const recentReleases = (releases: readonly GithubRelease[], now: number): Published[] =>
  releases
    .filter((release): release is Published => !release.draft && release.published_at !== null)
    .filter(({ published_at: at }) => now - Date.parse(at) < MAX_AGE_DAYS * DAY_MS)
    .slice(0, MAX_RELEASES);

async function reportOn(
  app: ReleasedApp,
  { owner, repo }: { owner: string; repo: string },
  release: Published,
): Promise<ReleaseReport> {
  const { ownerEmail, appId } = app;
  const { tag_name: tagName, published_at: publishedAt, html_url: releaseUrl } = release;
  const day = isoDay(Date.parse(publishedAt));
  const window = { from: addDays(day, -WINDOW_DAYS), to: addDays(day, WINDOW_DAYS - 1) };
  const [figures, written] = await Promise.all([
    readFigures(app, window),
    readReviews(app, publishedAt),
  ]);
  const metrics = changesAround(figures, day);
  const reviews = reviewsAround(written, publishedAt);
  const summary = summarizeRelease(tagName, metrics, reviews);
  const notes = notesFrom(release.body);
  await supabase.from('cofounder_release_intelligence').upsert(
    {
      owner_email: ownerEmail,
      app_id: appId,
      github_owner: owner,
      github_repo: repo,
      tag_name: tagName,
      release_name: release.name,
      release_url: releaseUrl,
      target_commitish: release.target_commitish,
      published_at: publishedAt,
      body: release.body,
      window_days: WINDOW_DAYS,
      metrics,
      review_signals: reviews,
      correlation_summary: summary,
      release_notes_draft: notes,
      whats_new_draft: notes,
    },
    { onConflict: 'owner_email,app_id,github_owner,github_repo,tag_name' },
  );
  const experiment = recordExperimentFromGithubRelease({
    ownerEmail,
    appId,
    tagName,
    title: trimmedText(release.name) ?? tagName,
    publishedAt,
    releaseUrl,
    summary: notes ?? `GitHub release ${tagName}`,
    metrics: metrics as LooseRecord,
  });
  await optional('the experiment of a release', undefined, experiment);
  return { tagName, publishedAt, repo: `${owner}/${repo}`, summary, whatsNewDraft: notes };
}

const figuresOf = (day: string, values: Partial<Record<Measure, number | null>>): DayFigure[] =>
  Object.entries(values).flatMap(([measure, value]) =>
    value === null ? [] : [{ day, measure: measure as Measure, value }],
  );

async function readFigures(app: ReleasedApp, window: DayWindow): Promise<DayFigure[]> {
  const [history, vitals] = await Promise.all([
    readStoreHistory(app, window),
    app.platform === 'google' ? readVitals(app, window) : [],
  ]);
  const sales = dailyRows(history).flatMap(({ date, downloads, revenue, impressions }) =>
    figuresOf(date, { downloads, revenue, impressions }),
  );
  return [...sales, ...vitals];
}

async function readVitals(
  { ownerEmail, storeAppId }: ReleasedApp,
  { from, to }: DayWindow,
): Promise<DayFigure[]> {
  const { data } = await supabase
    .from('google_play_vitals_daily')
    .select('metric_date, crash_rate, user_perceived_crash_rate, anr_rate, user_perceived_anr_rate')
    .match({ owner_email: ownerEmail, package_name: storeAppId })
    .gte('metric_date', from)
    .lte('metric_date', to);
  const percent = (rate: number | null) => (rate === null ? null : rate * 100);
  return data.flatMap((row) =>
    figuresOf(row.metric_date, {
      'crash rate': percent(row.user_perceived_crash_rate ?? row.crash_rate),
      'ANR rate': percent(row.user_perceived_anr_rate ?? row.anr_rate),
    }),
  );
}

async function readReviews(app: ReleasedApp, publishedAt: string): Promise<ReviewAt[]> {
  const at = (days: number) => new Date(Date.parse(publishedAt) + days * DAY_MS).toISOString();
  const [from, to] = [at(-WINDOW_DAYS), at(WINDOW_DAYS)];
  if (app.platform === 'google') {
    const { data } = await supabase
      .from('google_play_reviews')
      .select('star_rating, review_text, review_last_modified_at')
      .match({ owner_email: app.ownerEmail, package_name: app.storeAppId })
      .gte('review_last_modified_at', from)
      .lte('review_last_modified_at', to);
    return data.map((row) => ({
      at: row.review_last_modified_at ?? from,
      rating: row.star_rating,
      text: row.review_text ?? '',
    }));
  }
  const { data } = await supabase
    .from('asc_reviews')
    .select('rating, title, body, review_created_at')
    .match({ user_id: app.userId, app_apple_id: app.storeAppId })
    .gte('review_created_at', from)
    .lte('review_created_at', to);
  return data.map((row) => ({
    at: row.review_created_at ?? from,
    rating: row.rating,
    text: `${row.title ?? ''} ${row.body ?? ''}`,
  }));
}

/** Averages of the known days: right after a release there are fewer than before it. */
export function changesAround(
  figures: readonly DayFigure[],
  day: string,
): Partial<Record<Measure, Change>> {
  const byMeasure = Map.groupBy(figures, ({ measure }) => measure);
  const changes = [...byMeasure].map(([measure, own]) => {
    const values = (isAfter: boolean) =>
      own.filter((figure) => figure.day >= day === isAfter).map(({ value }) => value);
    const [before, after] = [meanOf(values(false)), meanOf(values(true))];
    const isKnown = Math.min(values(false).length, values(true).length) >= MIN_DAYS;
    const deltaPct = isKnown && before && after !== null ? percentChange(before, after) : null;
    const short = (value: number | null) => (value === null ? null : rounded(value, 2));
    return [measure, { before: short(before), after: short(after), deltaPct }] as const;
  });
  return Object.fromEntries(changes);
}

const CRASH = /\b(?:crash\w*|freez\w*|frozen|won.?t open|keeps closing|force close[sd]?)\b/i;

export function reviewsAround(reviews: readonly ReviewAt[], publishedAt: string) {
  const released = Date.parse(publishedAt);
  const countsOf = (isAfter: boolean) => {
    const own = reviews.filter(({ at }) => Date.parse(at) >= released === isAfter);
    return {
      reviews: own.length,
      rating: meanOf(own.flatMap(({ rating }) => rating ?? [])),
      crashRelated: own.filter(({ text }) => CRASH.test(text)).length,
      oneStar: own.filter(({ rating }) => rating === 1).length,
    };
  };
  return { before: countsOf(false), after: countsOf(true) };
}

export function summarizeRelease(
  tagName: string,
  metrics: ReturnType<typeof changesAround>,
  { before, after }: ReturnType<typeof reviewsAround>,
): string {
  const signed = (delta: number) => `${delta > 0 ? '+' : ''}${delta}%`;
  const window = `in the ${WINDOW_DAYS}d post-release window`;
  const sales = (['downloads', 'revenue', 'impressions'] as const).flatMap((measure) => {
    const delta = metrics[measure]?.deltaPct ?? 0;
    return Math.abs(delta) >= MIN_CHANGE_PCT ? [`${measure} ${signed(delta)} ${window}`] : [];
  });
  const complaints = [
    ['crash-related reviews', before.crashRelated, after.crashRelated] as const,
    ['1-star reviews', before.oneStar, after.oneStar] as const,
  ].flatMap(([what, earlier, later]) => (later > earlier ? [`${what} ${earlier}->${later}`] : []));
  const stability = (['crash rate', 'ANR rate'] as const).flatMap((measure) => {
    const { before: earlier, after: later, deltaPct } = metrics[measure] ?? {};
    if (earlier == null || later == null || deltaPct == null) return [];
    const isNoise = Math.abs(later - earlier) < MIN_RATE_CHANGE;
    if (isNoise || Math.abs(deltaPct) < MIN_RATE_CHANGE_PCT) return [];
    const rates = `${earlier}% -> ${later}% (${signed(deltaPct)})`;
    return later > earlier
      ? [`${measure} ${rates} ${window} — check the new build's vitals`]
      : [`${measure} improved ${rates}`];
  });
  const parts = [...sales, ...complaints, ...stability];
  return parts.length > 0
    ? `Release window overlaps: ${parts.join('; ')}.`
    : `No strong metric/review anomaly overlaps the ${WINDOW_DAYS}d window after ${tagName}.`;
}

/** As customers may read them: without links, names and headings. */
export function notesFrom(body: string | null): string | null {
  const lines = (body ?? '')
    .split(/\r?\n/)
    .filter((line) => !/^\s*#|full changelog|new contributors|made their first/i.test(line))
    .map((line) =>
      line
        .replace(/\s+by @\S+ in \S+$/, '')
        .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
        .replace(/^\s*[*-]\s+/, '• ')
        .trim(),
    );
  return lines.filter(Boolean).join('\n') || null;
}

export function formatReleaseReports(
  releases: readonly ReleaseReport[],
  platform: StorePlatform,
): string {
  if (releases.length === 0) return '';
  const draft =
    platform === 'google' ? 'Google Play release notes draft' : "App Store What's New draft";
  return [
    '## GitHub Release Intelligence',
    ...releases
      .slice(0, SHOWN_RELEASES)
      .flatMap(({ tagName, publishedAt, repo, summary, whatsNewDraft: text }) => [
        `- ${tagName} (${publishedAt.slice(0, 10)}, ${repo}): ${summary}`,
        ...(text ? [`  ${draft}: ${text.slice(0, MAX_DRAFT_CHARS)}`] : []),
      ]),
    'Important: phrase this as release-window overlap/correlation, not proof that a PR caused a metric change.',
  ].join('\n');
}
