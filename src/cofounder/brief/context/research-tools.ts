/** What the model can look up, and keep, before it writes a briefing. */

import { type ToolSet, tool } from 'ai';
import { z } from 'zod';
import { cutText } from '#common/short-text.ts';
import { HOUR_MS } from '#common/times.ts';
import { rights, toolsFor } from '../../chat/tool-rights.ts';
import { lookUpKeywordRank } from '../../figures/keyword-rank.ts';
import { checkAgentFact } from '../../memory/facts-and-episodes/agent-notes.ts';
import { searchEpisodes } from '../../memory/facts-and-episodes/episodes.ts';
import { isOwnersWord, searchFacts, upsertFact } from '../../memory/facts-and-episodes/facts.ts';
import {
  appendEvidence,
  closeHypothesis,
  findHypothesis,
  openHypothesis,
} from '../../memory/hypotheses.ts';
import { loadCompetitorDetail } from './competitor-moves.ts';

type ResearchContext = {
  ownerEmail: string;
  appId: string;
  country: string;
  runId: string;
  /** Not for runs that the owner never sees. */
  allowMemoryWrites: boolean;
};

const FACTS = 5;
const EPISODES = 4;
const MAX_KEY_CHARS = 100;
const MAX_VALUE_CHARS = 500;
const RULE_IMPORTANCE = 0.9;

/** What led to a hypothesis can't confirm it as well. */
const CONFIRMING_AGE_MS = 12 * HOUR_MS;
const UNCONFIRMED =
  "Cannot mark 'confirmed': no evidence recorded from an earlier run. The data that inspired a hypothesis cannot also confirm it. Call update_hypothesis with today's observation and revisit next run, or ask the owner to confirm.";

export function buildTools({
  ownerEmail,
  appId,
  country,
  runId,
  allowMemoryWrites,
}: ResearchContext): ToolSet {
  const refusal = (error: string) => ({ ok: false, error });
  const hypothesisId = z.string().describe('As the open hypotheses show it, such as HYP-1a2b3c.');
  const tools = {
    get_keyword_movement: tool({
      description:
        "Where the app stands in its store's search for one keyword, and how that has changed.",
      inputSchema: z.object({ keyword: z.string(), period: z.enum(['7d', '30d', '90d']) }),
      execute: ({ keyword, period }) =>
        lookUpKeywordRank({ ownerEmail, appId, country }, keyword, period),
    }),

    get_competitor_detail: tool({
      description:
        "What a watched competitor's store page says: its texts, version, rating and price, as they were last read.",
      inputSchema: z.object({
        competitorAppId: z.string().describe('As the list of competitors shows it.'),
      }),
      execute: async ({ competitorAppId: id }) =>
        (await loadCompetitorDetail({ ownerEmail, appId }, country, id)) ?? {
          error: `Competitor ${id} not found in tracked list`,
        },
    }),

    search_memory: tool({
      description:
        'Searches what you remember about this app and its owner: rules, preferences and what you noted in earlier runs. Use it before you recommend something that the owner may have ruled out.',
      inputSchema: z.object({ query: z.string().describe('What to look for, in plain words.') }),
      execute: async ({ query }) => {
        const facts = await searchFacts(ownerEmail, appId, query, FACTS);
        const results = facts.map(({ key, value, kind, source, confidence }) => ({
          key,
          value,
          kind,
          source,
          confidence,
        }));
        return results.length > 0 ? { results } : { note: 'No matching memory found', results };
      },
    }),

    search_past_actions: tool({
      description:
        'Searches what was done for this app before, with the figures before and after. Use it to see whether a change like the one you have in mind has worked.',
      inputSchema: z.object({ query: z.string().describe('The kind of change, in plain words.') }),
      execute: async ({ query }) => {
        const episodes = await searchEpisodes(ownerEmail, appId, query, EPISODES);
        const results = episodes.map((episode) => ({
          summary: episode.summary,
          outcome: episode.observedOutcome,
          metricBefore: episode.metricBefore,
          metricAfter: episode.metricAfter,
          outcomeMeasuredAt: episode.outcomeObservedAt,
        }));
        return results.length > 0 ? { results } : { note: 'No similar past action found', results };
      },
    }),

    write_memory_fact: tool({
      metadata: rights({ writes: 'memory' }),
      description:
        'Notes something that will still hold in a month, so that you know it in later runs. Not for figures that can be looked up, for what happened today, or for guesses at a cause.',
      inputSchema: z.object({
        key: z.string().describe('A short name in snake_case; an existing one is rewritten.'),
        value: z.string().describe('One sentence, at most 500 characters.'),
        scope: z.enum(['app', 'user']).describe('"user" holds for all of the owner\'s apps.'),
        kind: z
          .enum(['observation', 'owner_rule'])
          .optional()
          .describe('"owner_rule" for what the owner demanded or forbade.'),
      }),
      execute: async ({ key, value, scope, kind }) => {
        const note = { key: cutText(key, MAX_KEY_CHARS), value: cutText(value, MAX_VALUE_CHARS) };
        const check = checkAgentFact(note.key, note.value);
        if (!check.ok) return { stored: false, rejected: check.reason, error: check.message };
        const isRule = kind === 'owner_rule';
        // Reviews and pages demand things, too: what would be the owner's word waits for them.
        const isWaiting = isRule || (await isOwnersWord(ownerEmail, note.key));
        const stored = await upsertFact({
          ...note,
          ownerEmail,
          appId: scope === 'app' ? appId : null,
          source: 'agent',
          ...(isWaiting && { status: 'pending' }),
          ...(isRule && { kind: 'constraint', importance: RULE_IMPORTANCE }),
        });
        return {
          stored: true,
          key: stored.key,
          value: stored.value,
          truncated: value.length > MAX_VALUE_CHARS,
          ...(isWaiting && { note: 'It holds once the owner approves it.' }),
          ...(stored.key !== note.key && { mergedInto: stored.key }),
        };
      },
    }),

    open_hypothesis: tool({
      metadata: rights({ writes: 'memory' }),
      description:
        'Opens a claim that you want to test over the next runs, such as why a figure moved. For what you are not sure of yet.',
      inputSchema: z.object({
        statement: z.string().describe('The claim in one sentence, at most 500 characters.'),
        originSummary: z.string().describe('What made you think so, with the figures.'),
        testStrategy: z.string().nullable().describe('How later runs can tell whether it is true.'),
        metricPath: z.string().nullable().describe('The metric that it is about.'),
        confidence: z.number().min(0).max(1).optional(),
        dueInDays: z.number().int().min(1).max(90).optional().describe('14 when left out.'),
      }),
      execute: async (given) => {
        const { id, dueAt } = await openHypothesis({
          ...given,
          ownerEmail,
          appId,
          sourceRunId: runId,
        });
        return { ok: true, id, dueAt };
      },
    }),

    update_hypothesis: tool({
      metadata: rights({ writes: 'memory' }),
      description: 'Records what you found for or against an open hypothesis.',
      inputSchema: z.object({
        id: hypothesisId,
        observation: z.string().describe('One sentence, under 400 characters.'),
        deltaConfidence: z
          .number()
          .min(-1)
          .max(1)
          .describe('Above 0 for what supports it, below 0 for what speaks against it.'),
      }),
      execute: async ({ id, observation, deltaConfidence }) => {
        if (!observation.trim()) {
          return refusal(
            'observation is required: call again with the evidence note and deltaConfidence.',
          );
        }
        const known = await findHypothesis(ownerEmail, appId, id);
        if (!known) return refusal(`Hypothesis not found: ${id}`);
        const updated = await appendEvidence(known, observation, deltaConfidence);
        const { confidence, evidence } = updated;
        return { ok: true, id: updated.id, confidence, evidenceCount: evidence.length };
      },
    }),

    close_hypothesis: tool({
      metadata: rights({ writes: 'memory' }),
      description:
        'Closes a hypothesis with a verdict: "confirmed" only with evidence from an earlier run.',
      inputSchema: z.object({
        id: hypothesisId,
        status: z.enum(['confirmed', 'refuted', 'abandoned', 'superseded']),
        closedReason: z.string().describe('What decided it, in one sentence.'),
        supersededBy: hypothesisId.nullable().optional(),
      }),
      execute: async ({ id, status, closedReason, supersededBy }) => {
        const known = await findHypothesis(ownerEmail, appId, id);
        if (!known) return refusal(`Hypothesis not found: ${id}`);
        const isProven = known.evidence.some(
          ({ at }) => Date.parse(at) < Date.now() - CONFIRMING_AGE_MS,
        );
        if (status === 'confirmed' && !isProven) return refusal(UNCONFIRMED);
        const next = supersededBy ? await findHypothesis(ownerEmail, appId, supersededBy) : null;
        const closed = await closeHypothesis(known, status, closedReason, next?.id);
        return { ok: true, id: closed.id, status: closed.status, closedAt: closed.closedAt };
      },
    }),
  };
  return toolsFor({ mayWrite: false, isAutonomous: false, isDryRun: !allowMemoryWrites }, tools);
}
