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
  type Citation,
  type PromptStyle,
  type TrackedStatus,
} from '#common/ai-visibility.ts';
import { allRows } from '#common/all-rows.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { domainMatches, normalizeDomain } from '#common/domains.ts';
import { asArray, asText, fieldsOf, parseNumber } from '#common/loose-values.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { getIconUrlsForTrackIds } from './app-icons.ts';
import {
  type AppInCountry,
  GIVEN_ANSWER_STATUSES,
  listIntents,
  type OfAssistant,
  scopeOf,
} from './data-model.ts';
import { labelsOfIntents, textsOfPrompts } from './reports.ts';

const LATEST_ANSWERS = 3;
const WINNERS = 4;

/** Beyond these are sites that one answer cites. */
const SOURCES_OF_APP = 12;

/** From this share of answers on, the assistants recommend the app as a matter of course. */
const WINNING_PCT = 40;

const citationsOf = (value: unknown): Citation[] =>
  asArray(value)
    .map(fieldsOf)
    .map(({ url, title }) => ({ url: asText(url) ?? '', title: asText(title) }));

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

/** In the order in which the answers name the apps. */
export async function mentionsOf(
  answerIds: readonly number[],
): Promise<TableRow<'ai_visibility_app_mentions'>[]> {
  if (answerIds.length === 0) return [];
  return allRows((from, to) =>
    supabase
      .from('ai_visibility_app_mentions')
      .select()
      .in('answer_id', answerIds)
      .order('id')
      .range(from, to),
  );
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

type GivenAnswer = {
  intentId: string | null;
  promptId: string | null;
  model: AiVisibilityModel;
  citations: Citation[];
  apps: { trackId: string | null; name: string; isOwnerApp: boolean }[];
};

async function answersSince(app: AppInCountry, days: number): Promise<GivenAnswer[]> {
  const since = timeDaysAgo(days);
  const [answers, mentions] = await Promise.all([
    allRows((from, to) =>
      supabase
        .from('ai_visibility_answers')
        .select('id, intent_id, prompt_id, model_slug, citations')
        .match(scopeOf(app))
        .gte('fetched_at', since)
        .in('status', GIVEN_ANSWER_STATUSES)
        .order('id')
        .range(from, to)
        .overrideTypes<OfAssistant>(),
    ),
    allRows((from, to) =>
      supabase
        .from('ai_visibility_app_mentions')
        .select('answer_id, app_name_raw, resolved_track_id, is_owner_app')
        .match(scopeOf(app))
        .gte('fetched_at', since)
        .order('id')
        .range(from, to),
    ),
  ]);
  const named = Map.groupBy(mentions, ({ answer_id: id }) => id);
  return answers.map((answer) => ({
    intentId: answer.intent_id,
    promptId: answer.prompt_id,
    model: answer.model_slug,
    citations: citationsOf(answer.citations),
    apps: (named.get(answer.id) ?? []).map((mention) => ({
      trackId: mention.resolved_track_id,
      name: mention.app_name_raw,
      isOwnerApp: mention.is_owner_app,
    })),
  }));
}

export async function getOpportunities(
  app: AppInCountry,
  days: number,
  ownerDomain: string | null,
): Promise<AiVisibilityOpportunities> {
  const [intents, answers] = await Promise.all([listIntents(app), answersSince(app, days)]);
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
    days,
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

const isOwnerNamed = ({ apps }: GivenAnswer) => apps.some(({ isOwnerApp }) => isOwnerApp);

const shareOf = (part: number, all: number) => (100 * part) / Math.max(all, 1);

function opportunityOf(
  intentId: string,
  label: string,
  answers: readonly GivenAnswer[],
): AiVisibilityOpportunity {
  const named = answers.filter(isOwnerNamed).length;
  const share = answers.length > 0 ? shareOf(named, answers.length) : null;
  const byModel = Map.groupBy(answers, ({ model }) => model);
  return {
    intentId,
    label,
    status:
      share === null
        ? 'no_data'
        : share === 0
          ? 'missing'
          : share < WINNING_PCT
            ? 'weak'
            : 'winning',
    ownerVisibilityPct: share,
    byModel: Object.fromEntries(
      [...byModel].map(([model, own]) => [
        model,
        {
          visibilityPct: shareOf(own.filter(isOwnerNamed).length, own.length),
          promptsTotal: new Set(own.map(({ promptId }) => promptId)).size,
        },
      ]),
    ),
    winners: winnersOf(answers),
  };
}

/** Other apps, by the number of answers that name each. */
function winnersOf(answers: readonly GivenAnswer[]): AiVisibilityOpportunity['winners'] {
  const found = new Map<string, { trackId: string | null; name: string; answers: Set<object> }>();
  for (const answer of answers) {
    for (const { trackId, name, isOwnerApp } of answer.apps) {
      if (isOwnerApp) continue;
      found
        .getOrInsertComputed(trackId ?? name.toLowerCase(), () => ({
          trackId,
          name,
          answers: new Set(),
        }))
        .answers.add(answer);
    }
  }
  return [...found.values()]
    .sort((one, other) => other.answers.size - one.answers.size)
    .slice(0, WINNERS)
    .map(({ trackId, name, answers: naming }) => ({
      trackId,
      name,
      iconUrl: null,
      sharePct: shareOf(naming.size, answers.length),
    }));
}

export async function getIntentSources(
  app: AppInCountry,
  intentId: string,
  days: number,
  ownerDomain: string | null,
): Promise<AiVisibilitySources> {
  const answers = await answersSince(app, days);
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
