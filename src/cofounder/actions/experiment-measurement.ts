/** Judges what was changed: the days after it against those before. */

import type { ExternalAction } from '#common/action-schemas.ts';
import { actionClaim, proposedTextOf, resolveProviderId } from '#common/action-types.ts';
import type { ExperimentOutcome } from '#common/api/actions.ts';
import type { RowChanges, TableRow } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { rounded } from '#common/rounded.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import { lookupApp } from '#integrations/store-data/app-store-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { storeIdOf } from '#server/store-builds.ts';
import { recordEpisodeOutcome } from '../memory/facts-and-episodes/episodes.ts';
import { OUTCOME_WORD } from './action-outcomes.ts';
import { type AdFigures, readAdFigures } from './ad-figures.ts';
import { judgedBy } from './experiment-texts.ts';
import { checksAfter } from './experiments.ts';
import { comesWithRelease } from './metadata-memory.ts';
import { type AdsBefore, NO_VERDICT, verdictOn, verdictOnAds } from './outcome-verdict.ts';
import {
  type FiguresAround,
  FOLLOW_UP_DAYS,
  outcomeOf,
  perDay,
  readFiguresAround,
  windowsAround,
} from './outcome-window.ts';

type Experiment = Pick<
  TableRow<'cofounder_experiments'>,
  'id' | 'app_id' | 'source_type' | 'source_id' | 'countries' | 'baseline'
> & { changed_at: string; due_at: string };

type Action = { id: string; payload: ExternalAction; applied_at: string };

type Observation = {
  outcome: ExperimentOutcome;
  summary: string;
  metric_after?: LooseRecord;
};

const MAX_AT_ONCE = 100;
const CONCURRENCY = 4;

/** Figures may be synced at any time, while the store is asked once a day. */
const FIGURES_WAIT_MS = 6 * HOUR_MS;
const RELEASE_WAIT_MS = DAY_MS;
/** No store tells of more. */
const OLDEST_FIGURES_MS = 365 * DAY_MS;

const running = new Map<string, Promise<void>>();

/** Without an app those of all. Whoever comes meanwhile waits, and finds the same measured. */
export async function measureDueExperiments(
  ownerEmail: string,
  appId: string | null = null,
): Promise<void> {
  const earlier = running.get(ownerEmail)?.catch(() => undefined) ?? Promise.resolve();
  const own = earlier.then(() => measureDue(ownerEmail, appId));
  running.set(ownerEmail, own);
  try {
    await own;
  } finally {
    if (running.get(ownerEmail) === own) running.delete(ownerEmail);
  }
}

async function measureDue(ownerEmail: string, appId: string | null): Promise<void> {
  const due = supabase
    .from('cofounder_experiments')
    .select('id, app_id, source_type, source_id, countries, baseline, changed_at, due_at')
    .eq('owner_email', ownerEmail)
    .in('status', ['running', 'measuring'])
    .lte('next_check_at', new Date().toISOString());
  const { data: experiments } = await (appId ? due.eq('app_id', appId) : due)
    .order('next_check_at')
    .limit(MAX_AT_ONCE)
    .overrideTypes<{ changed_at: string; due_at: string }>();
  if (experiments.length === 0) return;
  const { data: actions } = await supabase
    .from('cofounder_actions')
    .select('id, payload, applied_at')
    .in(
      'id',
      experiments.flatMap(({ source_id }) => source_id ?? []),
    )
    .overrideTypes<Action>();
  await pMap(experiments, CONCURRENCY, (experiment) =>
    measure(ownerEmail, experiment, actions.find(({ id }) => id === experiment.source_id) ?? null),
  );
}

async function measure(
  ownerEmail: string,
  recorded: Experiment,
  action: Action | null,
): Promise<void> {
  const metric = action ? judgedBy(action.payload) : 'downloads';
  if (!metric) return update(recorded, { status: 'closed', next_check_at: null });
  const sentAt = sentIntoVersionAt(recorded, action);
  const experiment = sentAt ? await sinceRelease(ownerEmail, recorded, sentAt) : recorded;
  if (!experiment) return;

  const { changed_at, due_at } = experiment;
  // One for the next release can be replaced until that comes.
  const until = Date.parse(changed_at) + (sentAt ? 0 : FOLLOW_UP_DAYS * DAY_MS);
  if (action && (await wasReplaced(ownerEmail, recorded, action, until))) {
    const outcome = 'inconclusive';
    const summary = 'It was changed again before it could be measured.';
    await observe(ownerEmail, experiment, { outcome, summary });
    return update(experiment, { status: outcome, next_check_at: null });
  }
  const appId = await measuredApp(ownerEmail, experiment, action);
  const figures = await readFiguresAround(ownerEmail, appId, changed_at);
  const ads = action && metric === 'cost' ? await adsAfter(ownerEmail, experiment, action) : null;
  const isComplete = metric === 'cost' ? ads !== null : figures?.isComplete;
  if (!isComplete && Date.parse(due_at) > Date.now()) {
    const summary = `The figures of the ${FOLLOW_UP_DAYS} days after it aren't complete yet.`;
    await observe(ownerEmail, experiment, { outcome: 'too_early', summary });
    const end = Date.parse(changed_at) + (FOLLOW_UP_DAYS + 1) * DAY_MS;
    return checkAgain(experiment, Math.max(end, Date.now() + FIGURES_WAIT_MS));
  }
  const { outcome, summary, deltaPct, isOpen } =
    metric === 'cost'
      ? verdictOnAds(adsBefore(experiment), ads, { isRaise: action !== null && isRaise(action) })
      : figures
        ? verdictOn(figures, metric)
        : NO_VERDICT;
  const result = { ...(figures && outcomeOf(figures)), ...(ads && { ads }) };
  const metric_after = { metric, deltaPct, ...result };
  await observe(ownerEmail, experiment, { outcome, summary, metric_after });
  if (action && figures && outcome !== 'inconclusive') {
    await recordEpisodeOutcome({
      ownerEmail,
      actionId: action.id,
      outcome: `${OUTCOME_WORD[outcome]}: ${summary}`,
      ...weeksOf(figures),
    });
  }
  // The account may be connected, or its first sync end, long after the change.
  if (isOpen && Date.now() - Date.parse(changed_at) < OLDEST_FIGURES_MS) {
    return checkAgain(experiment, Date.now() + FIGURES_WAIT_MS);
  }
  await update(experiment, { status: outcome, result, next_check_at: null });
}

/** What adds to the others that are there replaces none. */
async function wasReplaced(
  ownerEmail: string,
  { app_id }: Experiment,
  { payload, applied_at }: Action,
  until: number,
): Promise<boolean> {
  if (payload.type === 'asa_add_negative_keywords') return false;
  const { data } = await supabase
    .from('cofounder_actions')
    .select('payload')
    .match({ owner_email: ownerEmail, app_id, action_type: payload.type, status: 'applied' })
    .gt('applied_at', applied_at)
    .lte('applied_at', new Date(until).toISOString())
    .overrideTypes<{ payload: ExternalAction }>();
  return data.some((later) => actionClaim(later.payload) === actionClaim(payload));
}

/** Of a budget or a bid. */
function isRaise({ payload }: Action): boolean {
  const { before, after = '' } = proposedTextOf(payload) ?? {};
  const amountIn = (text: string) => Number(text.replace(/[^\d.]/g, ''));
  return Boolean(before) && amountIn(after) > amountIn(before ?? '');
}

function adsBefore({ baseline }: Experiment): AdsBefore {
  const { spend, installs } = fieldsOf(baseline);
  return { spend: Number(spend ?? 0), installs: Number(installs ?? 0) };
}

/** Null while the time isn't over, and while nothing is known of it. */
async function adsAfter(
  ownerEmail: string,
  { changed_at }: Experiment,
  { payload }: Action,
): Promise<AdFigures | null> {
  const { after } = windowsAround(changed_at);
  if (after.to >= isoDaysAgo(0)) return null;
  return optional('figures of the ads after', null, readAdFigures(ownerEmail, payload, after));
}

async function update(
  { id }: Experiment,
  changes: RowChanges<'cofounder_experiments'>,
): Promise<void> {
  await supabase.from('cofounder_experiments').update(changes).eq('id', id);
}

const checkAgain = (experiment: Experiment, time: number) =>
  update(experiment, { next_check_at: new Date(time).toISOString(), status: 'measuring' });

/** Null for what the store shows without a release. */
function sentIntoVersionAt({ baseline }: Experiment, action: Action | null): string | null {
  if (action) return comesWithRelease(action.payload) ? action.applied_at : null;
  return trimmedText(fieldsOf(baseline).sentIntoVersionAt);
}

/** From the release on that brought the change to the store; null while there is none. */
async function sinceRelease(
  ownerEmail: string,
  experiment: Experiment,
  sentAt: string,
): Promise<Experiment | null> {
  if (Date.parse(experiment.changed_at) > Date.parse(sentAt)) return experiment;
  const storeId = await storeIdOf(ownerEmail, experiment.app_id, 'apple');
  const listing = await lookupApp(storeId, experiment.countries?.[0]);
  const released = listing?.currentVersionReleaseDate ?? '';
  if (Date.parse(released) > Date.parse(sentAt)) {
    const checks = checksAfter(released);
    await update(experiment, { changed_at: released, ...checks });
    return { ...experiment, changed_at: released, due_at: checks.due_at };
  }
  // The store may just not have answered.
  if (listing) {
    const summary = "It isn't in the store yet: it comes with the app's next release.";
    await observe(ownerEmail, experiment, { outcome: 'too_early', summary });
  }
  await checkAgain(experiment, Date.now() + RELEASE_WAIT_MS);
  return null;
}

/** A change in one store may have been proposed for the product's build in the other. */
async function measuredApp(
  ownerEmail: string,
  { app_id }: Experiment,
  action: Action | null,
): Promise<string> {
  const provider = action && resolveProviderId(action.payload);
  if (provider === 'google_play_write') return storeIdOf(ownerEmail, app_id, 'google');
  return provider === 'asc_write' ? storeIdOf(ownerEmail, app_id, 'apple') : app_id;
}

/** Says nothing twice. */
async function observe(
  ownerEmail: string,
  { id, app_id }: Experiment,
  observation: Observation,
): Promise<void> {
  const { data: newest } = await supabase
    .from('cofounder_experiment_observations')
    .select('outcome, summary')
    .eq('experiment_id', id)
    .order('observed_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  const { outcome, summary } = observation;
  if (newest?.outcome === outcome && newest.summary === summary) return;
  await supabase
    .from('cofounder_experiment_observations')
    .insert({ experiment_id: id, owner_email: ownerEmail, app_id, ...observation });
}

/** As the scorecard and the reflection read them. */
function weeksOf(figures: FiguresAround): { before: LooseRecord; after: LooseRecord } {
  const downloads = perDay(figures, 'downloads');
  const revenue = perDay(figures, 'revenue');
  const impressions = perDay(figures, 'impressions');
  const week = (daily: number | null, digits = 0) => daily && rounded(daily * 7, digits);
  const weekOf = (side: 'before' | 'after') => ({
    downloads7d: week(downloads[side]),
    revenue7d: week(revenue[side], 2),
    impressions7d: week(impressions[side]),
  });
  return { before: weekOf('before'), after: { ...weekOf('after'), ...outcomeOf(figures) } };
}
