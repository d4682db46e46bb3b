/** What assistants have answered: one answer in full, those to an intent's prompts, and the sites they cite. */

import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityAnswer,
  type AiVisibilityApp,
  type AiVisibilityIntentDetail,
  type AiVisibilityModel,
  type AiVisibilityOpportunities,
  type AiVisibilityOpportunity,
  type AiVisibilitySources,
  type AnswerStatus,
  type PromptStyle,
  type TrackedStatus,
  visibilityOf,
} from '#common/ai-visibility.ts';
import { unlessRefused } from '#common/database.ts';
import { domainMatches, normalizeDomain } from '#common/domains.ts';
import { meanOf } from '#common/figures.ts';
import { parseNumber } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { getIconUrlsForTrackIds } from './app-icons.ts';
import {
  type AppInCountry,
  assistantsOf,
  GIVEN_ANSWER_STATUSES,
  listIntents,
  type OfAssistant,
} from './data-model.ts';
import {
  appsInAnswers,
  citationsOf,
  type GivenAnswer,
  lastAnswersOf,
  mentionsOf,
} from './given-answers.ts';
import { labelsOfIntents, textsOfPrompts } from './reports.ts';

const LATEST_ANSWERS = 3;
const WINNERS = 4;

/** Beyond these are sites that one answer cites. */
const SOURCES_OF_APP = 12;

/** So visible an app is recommended as a matter of course. */
const WINNING_PCT = 40;

/** Null for an answer that isn't this app's. */
export async function getAnswer(
  app: Pick<AppInCountry, 'ownerEmail' | 'appId'>,
  answerId: string,
): Promise<AiVisibilityAnswer | null> {
  const found = await unlessRefused(
    'no such value',
    supabase
      .from('ai_visibility_answers')
      .select(
        'id, prompt_id, intent_id, model_slug, model_id, status, fetched_at, raw_text, citations',
      )
      .match({ owner_email: app.ownerEmail, app_id: app.appId, id: Number(answerId) })
      .overrideTypes<OfAssistant & { status: AnswerStatus }>()
      .maybeSingle(),
  );
  if (!found?.data) return null;
  const { data: answer } = found;
  const [prompts, intents, mentions] = await Promise.all([
    textsOfPrompts([answer.prompt_id]),
    labelsOfIntents([answer.intent_id]),
    mentionsOf([answer.id]),
  ]);
  return {
    answer: {
      promptText: prompts.get(answer.prompt_id) ?? '',
      intentLabel: intents.get(answer.intent_id) ?? '',
      modelSlug: answer.model_slug,
      modelId: answer.model_id,
      status: answer.status,
      fetchedAt: answer.fetched_at,
      rawText: answer.raw_text ?? '',
      citations: citationsOf(answer.citations),
    },
    mentions: mentions.map((mention) => ({
      name: mention.app_name_raw,
      trackId: mention.resolved_track_id,
      isOwnerApp: mention.is_owner_app,
      position: mention.position,
      sentiment: parseNumber(mention.sentiment),
      citationIndex: mention.citation_index,
    })),
  };
}

/** Null for an intent that isn't this app's, or was archived. */
export async function getIntentDetail(
  app: AppInCountry,
  intentId: string,
  model: AiVisibilityModel,
): Promise<AiVisibilityIntentDetail | null> {
  const intent = (await listIntents(app)).find(({ id }) => id === intentId);
  if (!intent) return null;
  const [{ data: prompts }, { data: answers }] = await Promise.all([
    supabase
      .from('ai_visibility_prompts')
      .select('id, text, style, source, status')
      .eq('intent_id', intentId)
      .neq('status', 'archived')
      .order('created_at')
      .order('id')
      .overrideTypes<{ style: PromptStyle; status: TrackedStatus }>(),
    supabase
      .from('ai_visibility_answers')
      .select('id, prompt_id')
      .match({ intent_id: intentId, model_slug: model })
      .in('status', GIVEN_ANSWER_STATUSES)
      .order('fetched_at', { ascending: false })
      .order('id')
      .limit(200),
  ]);
  const answersOf = Map.groupBy(answers, ({ prompt_id: id }) => id);
  const latest = (promptId: string) => (answersOf.get(promptId) ?? []).slice(0, LATEST_ANSWERS);
  const mentions = await mentionsOf(prompts.flatMap(({ id }) => latest(id)).map(({ id }) => id));
  const named = Map.groupBy(mentions, ({ answer_id: id }) => id);
  return {
    label: intent.label,
    prompts: prompts.map(({ id, ...prompt }) => ({
      ...prompt,
      promptId: id,
      latestAnswers: latest(id).map((answer) => ({
        answerId: String(answer.id),
        apps: (named.get(answer.id) ?? []).map(
          (mention): AiVisibilityApp => ({
            trackId: mention.resolved_track_id,
            name: mention.app_name_raw,
            isOwnerApp: mention.is_owner_app,
            iconUrl: null,
          }),
        ),
      })),
    })),
  };
}

/** Of all assistants that the scans ask. */
async function allLastAnswers(app: AppInCountry): Promise<GivenAnswer[]> {
  const models = await assistantsOf(app);
  return (await Promise.all(models.map((model) => lastAnswersOf(app, model)))).flat();
}

export async function getOpportunities(
  app: AppInCountry,
  ownerDomain: string | null,
): Promise<AiVisibilityOpportunities> {
  const [intents, answers] = await Promise.all([listIntents(app), allLastAnswers(app)]);
  const answersTo = Map.groupBy(answers, ({ intentId }) => intentId);
  const rated = intents
    .filter(({ status }) => status === 'active')
    .map(({ id, label }) => opportunityOf(id, label, answersTo.get(id) ?? []));
  const icons = await getIconUrlsForTrackIds(
    rated.flatMap(({ winners }) => winners.map(({ trackId }) => trackId)),
  );
  const cited = summariseSources(answers, ownerDomain);
  const shown = cited.sources.filter(
    ({ citesOwner }, place) => place < SOURCES_OF_APP || citesOwner,
  );
  const counted = (status: AiVisibilityOpportunity['status']) =>
    rated.filter((one) => one.status === status).length;
  return {
    summary: { missing: counted('missing'), weak: counted('weak'), winning: counted('winning') },
    intents: rated
      .map((one) => ({
        ...one,
        winners: one.winners.map((winner) => ({
          ...winner,
          iconUrl: winner.trackId ? (icons.get(winner.trackId) ?? null) : null,
        })),
      }))
      .sort((one, other) => (one.ownerVisibilityPct ?? 101) - (other.ownerVisibilityPct ?? 101)),
    sources: { ...cited, sources: shown },
  };
}

function opportunityOf(
  intentId: string,
  label: string,
  answers: readonly GivenAnswer[],
): AiVisibilityOpportunity {
  const byModel = [...Map.groupBy(answers, ({ model }) => model)].map(([model, own]) => ({
    model,
    visibilityPct: visibilityOf(ownerIn(own)?.places ?? [], own.length),
    promptsTotal: new Set(own.map(({ promptId }) => promptId)).size,
  }));
  const visibility = meanOf(byModel.map(({ visibilityPct }) => visibilityPct));
  return {
    intentId,
    label,
    status: statusOf(visibility),
    ownerVisibilityPct: visibility,
    byModel: Object.fromEntries(byModel.map(({ model, ...seen }) => [model, seen])),
    winners: appsInAnswers(answers)
      .filter(({ isOwnerApp }) => !isOwnerApp)
      .map(({ trackId, name, places }) => ({
        trackId,
        name,
        iconUrl: null,
        sharePct: visibilityOf(places, answers.length),
      }))
      .sort((one, other) => other.sharePct - one.sharePct)
      .slice(0, WINNERS),
  };
}

const ownerIn = (answers: readonly GivenAnswer[]) =>
  appsInAnswers(answers).find(({ isOwnerApp }) => isOwnerApp);

function statusOf(visibility: number | null): AiVisibilityOpportunity['status'] {
  if (visibility === null) return 'no_data';
  if (visibility === 0) return 'missing';
  return visibility < WINNING_PCT ? 'weak' : 'winning';
}

export async function getIntentSources(
  app: AppInCountry,
  intentId: string,
  ownerDomain: string | null,
): Promise<AiVisibilitySources> {
  const answers = await allLastAnswers(app);
  return summariseSources(
    answers.filter((answer) => answer.intentId === intentId),
    ownerDomain,
  );
}

/** One entry a site, with its page that is cited most. */
function summariseSources(
  answers: readonly GivenAnswer[],
  ownerDomain: string | null,
): AiVisibilitySources {
  const cited = answers.flatMap((answer) =>
    answer.citations.flatMap(({ url, title }) => {
      const domain = normalizeDomain(url);
      return domain ? [{ domain, url, title, answer }] : [];
    }),
  );
  const sites = [...Map.groupBy(cited, ({ domain }) => domain)].map(([domain, citations]) => {
    const [page = []] = [...Map.groupBy(citations, ({ url }) => url).values()].sort(
      (one, other) => other.length - one.length,
    );
    const models = new Set(citations.map(({ answer }) => answer.model));
    const apps = citations.flatMap(({ answer }) => answer.apps.map(({ name }) => name));
    return {
      domain,
      url: page[0]?.url ?? '',
      title: page.find(({ title }) => title)?.title ?? null,
      count: citations.length,
      citesOwner: ownerDomain !== null && domainMatches(domain, ownerDomain),
      models: AI_VISIBILITY_MODEL_SLUGS.filter((model) => models.has(model)),
      appsMentioned: [...Map.groupBy(apps, (name) => name)]
        .sort(([, one], [, other]) => other.length - one.length)
        .map(([name]) => name),
    };
  });
  return {
    answersTotal: answers.length,
    answersWithCitations: answers.filter(({ citations }) => citations.length > 0).length,
    ownerDomain,
    sources: sites.sort((one, other) => other.count - one.count),
  };
}
