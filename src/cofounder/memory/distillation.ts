/** What earlier changes have in common: few facts, each drawn from several measured episodes. */

import { z } from 'zod';
import { FACT_KINDS, type FactKind } from '#common/api/memory.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { askForRecord } from '../prompts/structured-call.ts';

export type ReflectedEpisode = {
  id: string;
  app_id: string;
  summary: string;
  observed_outcome: string | null;
  metric_before: LooseRecord | null;
  metric_after: LooseRecord | null;
  created_at: string;
};

export type DistilledFact = {
  key: string;
  value: string;
  kind: FactKind;
  /** Null holds for all of the owner's apps. */
  appId: string | null;
  derivedFromEpisodeIds: string[];
};

export type Distillation = { facts: DistilledFact[]; notes: string | null };

/** Below these a change in per cent is chance. */
const MIN_DOWNLOADS_PER_SIDE = 30;
const MIN_IMPRESSIONS_PER_SIDE = 1000;
const MIN_QUALIFYING_EPISODES = 2;

const OUTCOME_WINDOW_DAYS = 14;
const MAX_EPISODES = 40;
const MAX_FACTS = 8;
const MAX_KEY_CHARS = 80;
const MAX_VALUE_CHARS = 500;

/** Limits are told, not enforced: one long sentence would cost the whole answer. */
const OutputSchema = z.object({
  facts: z
    .array(
      z.object({
        key: z.string().describe('snake_case identifier — short, stable, reusable across runs'),
        value: z
          .string()
          .describe(
            'The fact in plain English. Concrete, actionable, citing the trend you observed.',
          ),
        kind: z
          .enum(FACT_KINDS)
          .describe(
            'anti_pattern = something that consistently failed (the agent should refuse to propose it). constraint = a rule the user clearly wants enforced. preference = a soft direction. observation = useful background pattern (most reflections produce these).',
          ),
        appScope: z
          .enum(['app', 'global'])
          .describe(
            "global = the pattern applies across multiple apps in the portfolio. Use sparingly — only when you can point to consistent outcomes on 2+ apps. Default to 'app'.",
          ),
        derivedFromEpisodeIds: z
          .array(z.string())
          .describe(
            'Episode ids that justified this fact. Required — facts without evidence are rejected.',
          ),
      }),
    )
    .describe(`At most ${MAX_FACTS}.`),
  notes: z.string().nullish().describe('One-sentence rationale, optional.'),
});

const INSTRUCTIONS = `You distill the recent measured outcomes of the co-founder agent of a company for mobile apps into stable facts that the agent should remember on every future run.

Hard rules:
- Only output facts that are supported by 2+ episodes. One outcome, however large, is an anecdote.
- Prefer few high-quality facts over many marginal ones (max 8, but 2-4 is usually right).
- Anti-patterns require clear evidence: the same kind of action failed on 2+ episodes.
- Write the lesson as a rule or pattern without dates or figures (not "+12%", not "on 3 May"): the episodes keep the numbers.
- Cite the episode IDs you used as evidence. Never fabricate citations.
- Use snake_case keys. Reuse existing well-known keys when possible, such as tr_localization_lifts_downloads or pricing_change_neutral.
- Never restate something obvious from the user's preferences (the agent already knows brand voice etc.).
- 'global' scope only when the same outcome repeated on 2+ different apps. Otherwise 'app'.`;

export async function distillReflection({
  ownerEmail,
  appId,
  episodes,
}: {
  ownerEmail: string;
  /** Null looks at all of the owner's apps. */
  appId: string | null;
  /** Newest first. */
  episodes: readonly ReflectedEpisode[];
}): Promise<Distillation> {
  const measured = episodes.filter((episode) => episode.observed_outcome !== null);
  if (measured.length === 0) {
    return { facts: [], notes: 'no episodes with measured outcomes yet' };
  }
  const qualifying = measured.filter(episodeHasSignal);
  if (qualifying.length < MIN_QUALIFYING_EPISODES) {
    const notes = `insufficient sample: ${qualifying.length} of ${measured.length} measured episodes have enough volume (need ${MIN_QUALIFYING_EPISODES})`;
    return { facts: [], notes };
  }
  const { facts, notes } = await askForRecord({
    ownerEmail,
    schema: OutputSchema,
    system: INSTRUCTIONS,
    prompt: [
      `Owner: ${ownerEmail}`,
      `Scope: ${appId ?? 'all apps'}`,
      `Episodes (${qualifying.length}):`,
      '',
      qualifying.slice(0, MAX_EPISODES).map(describeEpisode).join('\n\n'),
    ].join('\n'),
  });
  const appOf = new Map(qualifying.map((episode) => [episode.id, episode.app_id]));
  const supported = facts.flatMap(({ appScope, derivedFromEpisodeIds, ...fact }) => {
    const cited = [...new Set(derivedFromEpisodeIds)].filter((id) => appOf.has(id));
    if (cited.length < MIN_QUALIFYING_EPISODES) return [];
    return {
      kind: fact.kind,
      key: cutText(fact.key.trim(), MAX_KEY_CHARS),
      value: cutText(fact.value.trim(), MAX_VALUE_CHARS),
      appId: appScope === 'global' ? null : (appId ?? appOf.get(cited[0] ?? '') ?? null),
      derivedFromEpisodeIds: cited,
    };
  });
  return {
    facts: supported.filter(({ key, value }) => key && value).slice(0, MAX_FACTS),
    notes: notes || null,
  };
}

function describeEpisode(episode: ReflectedEpisode): string {
  const figures = (metrics: LooseRecord | null) => (metrics ? JSON.stringify(metrics) : 'n/a');
  return [
    `### Episode ${episode.id} (app ${episode.app_id})`,
    `Did: ${episode.summary}`,
    `Outcome: ${episode.observed_outcome}`,
    `Before: ${figures(episode.metric_before)}`,
    `After: ${figures(episode.metric_after)}`,
  ].join('\n');
}

type Measured = Pick<ReflectedEpisode, 'metric_before' | 'metric_after'>;

/** Whether so much was going on before and after that the difference means something. */
export function episodeHasSignal(episode: Measured): boolean {
  return (
    smallerSide(episode, 'downloads') >= MIN_DOWNLOADS_PER_SIDE ||
    smallerSide(episode, 'impressions') >= MIN_IMPRESSIONS_PER_SIDE
  );
}

/** 0 where it isn't known for both sides. */
function smallerSide({ metric_before, metric_after }: Measured, metric: string): number {
  const [before, after] = [fieldsOf(metric_before), fieldsOf(metric_after)];
  const perDay = [after[`${metric}BeforePerDay`], after[`${metric}AfterPerDay`]];
  if (perDay.every(Number.isFinite)) return Math.min(...perDay.map(Number)) * OUTCOME_WINDOW_DAYS;
  const weeks = [before[`${metric}7d`], after[`${metric}7d`]];
  return weeks.every(Number.isFinite) ? Math.min(...weeks.map(Number)) : 0;
}
