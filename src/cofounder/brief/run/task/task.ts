/** One briefing, from the newest figures of the stores to the actions that it leaves for the owner. */

import { daysBriefed } from '#common/briefed-week.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { isoDay } from '#common/days.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { knownTimeZone } from '#common/time-zones.ts';
import { DAY_MS } from '#common/times.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { getPreRunDataRefresher, type JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import { hasStoreAccountSource } from '#server/store-accounts.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { ensureUgcIntegration } from '../../../actions/creator-story.ts';
import { measureDueExperiments } from '../../../actions/experiment-measurement.ts';
import { recordExperimentFromMetadataChange } from '../../../actions/experiments.ts';
import {
  detectMetadataChange,
  loadCurrentMetadata,
  type MetadataChangeSignal,
} from '../../../actions/metadata-memory.ts';
import { ensureStoreIntegrations } from '../../../actions/store-integrations.ts';
import { trackDueCompetitors } from '../../../agents/competitor-tracking/tracking.ts';
import { loadRunsOfToday } from '../../../automation/runs-of-today.ts';
import {
  listSettledMetrics,
  reopenSignalsForRun,
  takeUpSignals,
} from '../../../automation/signals.ts';
import { hypothesisLabels } from '../../../memory/hypotheses.ts';
import { getDownProviders } from '../../../models/down-providers.ts';
import { resolveLlmChain, withoutModels } from '../../../models/llm-providers.ts';
import { ensureCofounderPreferences } from '../../../preferences/preferences.ts';
import { buildSystemPrompt } from '../../../prompts/system-prompt.ts';
import { alertsOf } from '../../context/alerts.ts';
import { unchangedSince } from '../../context/continuity.ts';
import { loadEconomics } from '../../context/loaders/economics.ts';
import { buildMonetizationFacts } from '../../context/monetization-facts.ts';
import { recordNoticed } from '../../context/noticed-signals.ts';
import { productWeek } from '../../context/product-week.ts';
import { buildTools } from '../../context/research-tools.ts';
import { computeRetention, evaluateChurnSignal } from '../../context/retention.ts';
import { recordReviewCrisis } from '../../context/review-crisis.ts';
import { evaluateMoneySignals, moneyWarnings } from '../../context/unit-economics.ts';
import { usableIntegrations } from '../actor/actor.ts';
import { loadIntegrations } from '../actor/integrations.ts';
import { loadFirstName } from '../actor/owner-name.ts';
import { reason } from '../reasoner/reasoner.ts';
import type { ReasonInput } from '../reasoner/thinking.ts';
import { resolveRunCountry } from '../run-country.ts';
import { RunLogger } from '../run-event-log.ts';
import { askSpecialists } from '../specialists/specialists.ts';
import {
  type BriefedListing,
  type Collected,
  collect,
  collected,
  isEmpty,
  readMoney,
} from './collect.ts';
import { type Known, queueRefsOf, writeContext } from './context-text.ts';
import { handOver } from './hand-over.ts';
import { type RunForApp, RunForAppPayload } from './payload.ts';
import { recall } from './recall.ts';
import { completeRun, digestsOf, failRun, getLastRunAt, openRun } from './run-rows.ts';
import { mainTextsOf, staleFiguresOf } from './store-blocks.ts';

const RUN_MS = 900_000;

/** How far back a briefing looks for what is new: to the last one, within these. */
const LOOK_BACK = { least: DAY_MS, most: 7 * DAY_MS };

type Run = {
  id: string;
  order: RunForApp;
  logger: RunLogger;
  signal: AbortSignal;
  endsAt: number;
};

/** `closing` ends it with its process; what is left of it then is dealt with at the next start. */
export async function executeCofounderRun(
  payload: JobPayload,
  taskRunId: string,
  closing: AbortSignal,
): Promise<void> {
  const order = RunForAppPayload.parse(payload);
  const endsAt = Date.now() + RUN_MS;
  const timeout = AbortSignal.timeout(RUN_MS);
  const id = await openRun(order, taskRunId);
  const logger = new RunLogger(id, order.ownerEmail);
  try {
    await logger.info('Looking at your settings…');
    await takeUpSignals(order.signalIds ?? [], id);
    const signal = AbortSignal.any([closing, timeout]);
    await brief({ id, order, logger, signal, endsAt });
  } catch (error) {
    if (closing.aborted) throw error;
    const cause = timeout.aborted ? new Error(TOO_LONG, { cause: error }) : error;
    await failRun(id, order, cause);
    await reopenSignalsForRun(id);
    throw cause;
  }
}

const TOO_LONG = `The briefing wasn't finished within ${RUN_MS / 60_000} minutes.`;

async function brief(run: Run): Promise<void> {
  const { id: runId, order, logger, signal } = run;
  const { ownerEmail, internal } = order;
  await optional('the connected stores', undefined, ensureStoreIntegrations(ownerEmail));
  await optional('the creators', false, ensureUgcIntegration(ownerEmail));
  const prefs = await preferencesFor(order);
  // Before anything is fetched: without a key there is no briefing.
  const chain = resolveLlmChain(prefs, { downProviders: await getDownProviders() });
  const app = await findListing(order);

  await logger.phase("Fetching the stores' newest figures…", (parentId) =>
    refreshFigures(app, logger, parentId),
  );
  const since = await lookBack(app);
  const { store, memory, listingChange } = await logger.phase(
    'Reading what is known of the app…',
    async () => {
      if (!internal) await catchUp(app);
      const [figures, recalled] = await Promise.all([collect(app, since), recall(app)]);
      const change = findListingChange(app, figures, { internal });
      return {
        store: figures,
        memory: recalled,
        listingChange: await optional('a change of the listing', null, change),
      };
    },
  );
  if (isEmpty(store)) throw new Error(`${NOTHING_KNOWN} ${app.appName}. ${howToConnect()}`);

  const { own, sibling, subscriptions, revenueCat, revenueCatHealth, superwall } = store;
  const stores = sibling ? [own, sibling] : [own];
  const week = productWeek(stores, revenueCat);
  const facts = buildMonetizationFacts({
    subscriptionMetrics: subscriptions,
    ascMetrics: own.platform === 'apple' || own.metrics?.revenueTracked ? own.metrics : null,
    pricing: store.pricing,
    revenueCat,
    superwall,
    siblingPlatform: sibling,
    revenueCatHealth,
  });
  const economics = await collected(
    'the costs and the cash',
    null,
    readMoney(app, store).then((money) => loadEconomics(app, money)),
  );
  const retention = computeRetention(subscriptions, revenueCat);
  if (!internal) {
    if (store.crisis) await recordReviewCrisis(ownerEmail, app.appId, store.crisis);
    if (economics) await evaluateMoneySignals({ ownerEmail, appId: app.appId, economics }, prefs);
    if (retention) await evaluateChurnSignal({ ownerEmail, appId: app.appId, retention });
    await recordNoticed({ ownerEmail, appId: app.appId }, store.series, memory.hypotheses);
  }
  const connections = await loadIntegrations(ownerEmail);
  const integrations = connections.filter(({ provider }) =>
    prefs.enabledIntegrations.includes(provider),
  );
  const feasible = {
    ...prefs,
    enabledIntegrations: usableIntegrations(integrations).map(({ provider }) => provider),
  };
  const specialistReports = await askSpecialists({
    app,
    since,
    store,
    facts,
    memory,
    integrations: feasible.enabledIntegrations,
    internal,
    runId,
    preferences: prefs,
    chain,
    logger,
    signal,
  });
  const known = {
    app,
    preferences: feasible,
    order,
    since,
    store,
    week,
    facts,
    economics,
    retention,
    listingChange,
    memory,
    specialistReports,
  };
  const { report, llm, degraded } = await logger.phase('Writing the briefing…', async (parentId) =>
    reason({
      ...(await materialOf(run, known)),
      specialistReports,
      connected: connections.flatMap(({ provider, enabled }) => (enabled ? provider : [])),
      chain,
      parentId,
    }),
  );
  const outcome = { country: app.country, metrics: { ...report.metrics, llm, degraded } };
  if (internal) return completeRun(runId, order, { ...outcome, report });

  // At once: whatever happens from here on, the owner has the briefing.
  const reportId = await storeReport(run, since, report);
  const result = await handOver(
    {
      ...app,
      runId,
      reportId,
      report,
      prefs,
      integrations,
      listing: store.pages.latest,
      logger,
    },
    digestsOf(order),
  );
  await completeRun(runId, order, { ...outcome, result });
}

/** All that the briefing is written from. */
async function materialOf(
  { id: runId, order, logger, signal, endsAt }: Run,
  known: Known & { preferences: CofounderPreferences },
): Promise<Omit<ReasonInput, 'connected' | 'chain' | 'parentId' | 'specialistReports'>> {
  const { app, preferences, store, memory, week, economics, retention } = known;
  const { own, sibling, crisis, aso, forecasts } = store;
  return {
    ownerEmail: app.ownerEmail,
    appId: app.appId,
    runId,
    country: app.country,
    cadence: order.cadence,
    preferences,
    logger,
    signal,
    endsAt,
    systemPrompt: buildSystemPrompt(
      preferences,
      memory.facts,
      await loadFirstName(app.ownerEmail, app.appName),
      memory.staleActions,
      order.cadence,
      app.platform,
      sibling !== null,
    ),
    context: await writeContext(known),
    tools: buildTools({ ...app, runId, allowMemoryWrites: !order.internal }),
    week,
    alerts: alertsOf({
      crisis,
      retention,
      economics,
      ...(economics && {
        warnings: await optional(
          'what the owner was warned of',
          new Set<string>(),
          moneyWarnings({ ...app, economics }, preferences),
        ),
      }),
      stores: sibling ? [own, sibling] : [own],
      staleFigures: staleFiguresOf(store),
      settled: await optional(
        'what the owner explained',
        new Set<string>(),
        listSettledMetrics(app.ownerEmail, app.appId),
      ),
      unchangedSince: unchangedSince(memory.lastBriefing, week),
    }),
    // Without keywords the score is one of half the listing.
    aso: aso?.keywordDiscoveryPending ? null : aso,
    economics,
    retention,
    forecasts,
    calibration: memory.calibration,
    memoryFacts: memory.facts,
    hypothesisLabels: hypothesisLabels(memory.hypotheses),
    queueRefs: queueRefsOf(memory),
    approvedTitles: memory.queue
      .filter(({ status }) => status === 'approved')
      .map(({ displayTitle }) => displayTitle),
  };
}

const NOTHING_KNOWN = 'There are no figures yet of';
const howToConnect = () =>
  hasStoreAccountSource()
    ? 'Connect its store under Settings → Connections and sync it, then run the analysis again.'
    : 'Connect its store under Settings → Connections and let Launchmate use the key in the cloud, then run the analysis again in some minutes.';

async function preferencesFor({
  ownerEmail,
  analysisDepth,
  internal,
  modelOverride,
}: RunForApp): Promise<CofounderPreferences> {
  const prefs = await ensureCofounderPreferences(ownerEmail);
  const asked = { ...prefs, analysisDepth: analysisDepth ?? prefs.analysisDepth };
  if (!internal || !modelOverride) {
    const today = await loadRunsOfToday(ownerEmail, knownTimeZone(prefs.timezone), new Date());
    return withoutModels(
      asked,
      today.flatMap(({ marks }) => marks.unusableModel ?? []),
    );
  }
  const { provider, model } = modelOverride;
  return {
    ...asked,
    llmProvider: provider,
    researchModel: model,
    synthesisModel: model,
    // The owner's key is one of their own provider.
    llmApiKeyEncrypted: provider === prefs.llmProvider ? prefs.llmApiKeyEncrypted : null,
  };
}

async function findListing(order: RunForApp): Promise<BriefedListing> {
  const { ownerEmail, appId } = order;
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) throw new Error(`Nobody here is known as ${ownerEmail}.`);
  const listing = await resolveAppListing(ownerEmail, appId);
  const platform = order.platform ?? listing.platform;
  const country =
    order.country ?? (await resolveRunCountry({ ownerEmail, appId, platform })).country;
  return {
    ownerEmail,
    appId,
    userId,
    platform,
    storeAppId: order.storeAppId ?? listing.storeAppId,
    appName: listing.appName ?? `App ${appId}`,
    country,
  };
}

async function refreshFigures(
  { ownerEmail, appId, platform }: BriefedListing,
  logger: RunLogger,
  parentId: string | null,
): Promise<void> {
  const refresh = getPreRunDataRefresher();
  if (!refresh) return;
  const builds = buildsOf(await loadOwnerApps(ownerEmail), appId);
  const platforms = new Set([
    platform,
    ...builds.map((build) => parseStorePlatform(build.platform)),
  ]);
  const results = await Promise.all([...platforms].map((store) => refresh(store, ownerEmail)));
  for (const { detail, ...metadata } of results) {
    if (detail) await logger.info(detail, { metadata, parentId });
  }
}

/** With what has come of earlier changes, and with the newest moves of competitors. */
async function catchUp({ ownerEmail, appId, country }: BriefedListing): Promise<void> {
  const none = undefined;
  await Promise.all([
    collected('the outcomes of changes', none, measureDueExperiments(ownerEmail, appId)),
    collected('the moves of competitors', none, trackDueCompetitors(ownerEmail, appId, country)),
  ]);
}

async function lookBack({ ownerEmail, appId }: BriefedListing): Promise<Date> {
  const builds = buildsOf(await loadOwnerApps(ownerEmail), appId);
  const appIds = [appId, ...builds.map((build) => build.app_id)];
  const last = await getLastRunAt(ownerEmail, appIds);
  const age = last ? Date.now() - last.getTime() : LOOK_BACK.most;
  return new Date(Date.now() - Math.min(Math.max(age, LOOK_BACK.least), LOOK_BACK.most));
}

/** Which is measured from then on. */
async function findListingChange(
  { ownerEmail, appId, country }: BriefedListing,
  { pages }: Collected,
  { internal }: Pick<RunForApp, 'internal'>,
): Promise<MetadataChangeSignal | null> {
  const live = mainTextsOf(pages.live);
  const current = live
    ? { ...live, appVersion: null }
    : await loadCurrentMetadata(ownerEmail, appId);
  const change = await detectMetadataChange(ownerEmail, appId, country, current);
  if (change && !internal) {
    await recordExperimentFromMetadataChange({ ownerEmail, appId, country, ...change });
  }
  return change;
}

async function storeReport({ order }: Run, since: Date, report: DailyReport): Promise<string> {
  const { from, to } = daysBriefed(report.health) ?? {
    from: isoDay(since),
    to: isoDay(Date.now()),
  };
  const { data } = await supabase
    .from('cofounder_reports')
    .insert({
      owner_email: order.ownerEmail,
      app_id: order.appId,
      cadence: order.cadence,
      report,
      period_from: from,
      period_to: to,
    })
    .select('id')
    .single();
  return data.id;
}
