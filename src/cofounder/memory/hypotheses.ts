/** Claims that the agent isn't sure of yet: opened, tested over several runs, and closed with a verdict. */

import { camelCased } from '#common/camel-cased.ts';
import { type RowChanges, type TableRow, unlessRefused } from '#common/database.ts';
import { asArray } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

type Evidence = {
  at: string;
  observation: string;
  /** From −1 to 1. */
  deltaConfidence: number;
};

export type Hypothesis = {
  id: string;
  ownerEmail: string;
  appId: string;
  statement: string;
  originSummary: string;
  /** "open", then the verdict, such as "confirmed" or "abandoned". */
  status: string;
  /** From 0 to 1. */
  confidence: number;
  testStrategy: string | null;
  /** In the order in which it was found. */
  evidence: Evidence[];
  metricPath: string | null;
  openedAt: string;
  /** When a verdict is due. */
  dueAt: string;
  closedAt: string | null;
  closedReason: string | null;
  supersededBy: string | null;
  sourceSignalId: string | null;
  sourceRunId: string | null;
};

const MAX_CHARS = { statement: 500, originSummary: 1500, other: 1000 } as const;
const DAYS_TO_VERDICT = 14;

/** How much of an id the briefing's tools and texts show. */
const SHORT_ID_CHARS = 6;

const LABEL_WORDS = 8;
const EVIDENCE_IN_CONTEXT = 5;
const MAX_OPEN = 50;
const FULL_ID_CHARS = 36;

type NewHypothesis = {
  ownerEmail: string;
  appId: string;
  statement: string;
  originSummary: string;
  testStrategy?: string | null;
  metricPath?: string | null;
  confidence?: number;
  dueInDays?: number;
  sourceSignalId?: string | null;
  sourceRunId?: string | null;
};

export async function openHypothesis(given: NewHypothesis): Promise<Hypothesis> {
  const { confidence = 0.5, dueInDays = DAYS_TO_VERDICT, testStrategy } = given;
  const { data } = await supabase
    .from('cofounder_hypotheses')
    .insert({
      owner_email: given.ownerEmail,
      app_id: given.appId,
      statement: cutText(given.statement, MAX_CHARS.statement),
      origin_summary: cutText(given.originSummary, MAX_CHARS.originSummary),
      test_strategy: testStrategy ? cutText(testStrategy, MAX_CHARS.other) : null,
      metric_path: given.metricPath ?? null,
      confidence: Math.min(Math.max(confidence, 0), 1),
      due_at: new Date(Date.now() + dueInDays * DAY_MS).toISOString(),
      source_signal_id: given.sourceSignalId ?? null,
      source_run_id: given.sourceRunId ?? null,
    })
    .select()
    .single();
  return toHypothesis(data);
}

/** Moves the confidence too. */
export async function appendEvidence(
  { id, evidence, confidence }: Hypothesis,
  observation: string,
  deltaConfidence: number,
): Promise<Hypothesis> {
  const found: Evidence = {
    at: new Date().toISOString(),
    observation: cutText(observation, MAX_CHARS.other),
    deltaConfidence: Math.min(Math.max(deltaConfidence, -1), 1),
  };
  const moved = Math.min(Math.max(confidence + found.deltaConfidence, 0), 1);
  return change(id, { evidence: [...evidence, found], confidence: rounded(moved, 4) });
}

export function closeHypothesis(
  { id }: Hypothesis,
  status: string,
  closedReason: string,
  supersededBy: string | null = null,
): Promise<Hypothesis> {
  return change(id, {
    status,
    closed_at: new Date().toISOString(),
    closed_reason: cutText(closedReason, MAX_CHARS.other),
    superseded_by: supersededBy,
  });
}

async function change(id: string, columns: RowChanges<'cofounder_hypotheses'>) {
  const { data } = await supabase
    .from('cofounder_hypotheses')
    .update(columns)
    .eq('id', id)
    .select()
    .single();
  return toHypothesis(data);
}

/** Those whose verdict is due soonest first. */
export async function getOpenHypotheses(
  ownerEmail: string,
  appId: string,
  limit = 10,
): Promise<Hypothesis[]> {
  const { data } = await supabase
    .from('cofounder_hypotheses')
    .select()
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('status', 'open')
    .order('due_at')
    .limit(limit);
  return data.map(toHypothesis);
}

/**
 * By its whole id, or an open one by the beginning of it, as in "HYP-1a2b3c". Other owners' and other
 * apps' aren't found.
 */
export async function findHypothesis(
  ownerEmail: string,
  appId: string,
  reference: string,
): Promise<Hypothesis | null> {
  const id = reference.trim().replace(/^hyp-/i, '').toLowerCase();
  if (!id) return null;
  if (id.length < FULL_ID_CHARS) {
    const open = await getOpenHypotheses(ownerEmail, appId, MAX_OPEN);
    return open.find((one) => one.id.startsWith(id)) ?? null;
  }
  const found = await findOwnHypothesis(ownerEmail, id);
  return found?.appId === appId ? found : null;
}

/** Of any of the owner's apps, by its whole id. */
export async function findOwnHypothesis(
  ownerEmail: string,
  id: string,
): Promise<Hypothesis | null> {
  const query = supabase
    .from('cofounder_hypotheses')
    .select()
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .maybeSingle();
  const found = await unlessRefused('no such value', query);
  return found?.data ? toHypothesis(found.data) : null;
}

function toHypothesis(row: TableRow<'cofounder_hypotheses'>): Hypothesis {
  return {
    ...camelCased(row),
    originSummary: row.origin_summary ?? '',
    confidence: row.confidence ?? 0,
    evidence: asArray(row.evidence) as Evidence[],
  };
}

const shortIdOf = ({ id }: Hypothesis) => id.slice(0, SHORT_ID_CHARS).toLowerCase();

/** What each claims in a few words, by its short id: texts for the owner name it so. */
export function hypothesisLabels(hypotheses: readonly Hypothesis[]): Map<string, string> {
  return new Map(hypotheses.map((one) => [shortIdOf(one), labelOf(one.statement)]));
}

function labelOf(statement: string): string {
  const text = statement.replace(/["“”„]/g, '').trim();
  const words = text.replace(/[.!?]+$/, '').split(/\s+/);
  const label = words.slice(0, LABEL_WORDS).join(' ');
  return words.length > LABEL_WORDS ? `${label}…` : label;
}

/** The prompt's block; empty when none is open. */
export function formatHypothesesForContext(
  hypotheses: readonly Hypothesis[],
  now = new Date(),
): string {
  if (hypotheses.length === 0) return '';
  return [
    '',
    '## Open hypotheses (you opened these previously — visit them this run)',
    ...hypotheses.flatMap((one, index) => linesOf(one, index + 1, now)),
    '',
    INSTRUCTIONS,
  ].join('\n');
}

function linesOf(hypothesis: Hypothesis, place: number, now: Date): string[] {
  const { confidence, statement, originSummary, testStrategy, metricPath, evidence } = hypothesis;
  const days = Math.round((Date.parse(hypothesis.dueAt) - now.getTime()) / DAY_MS);
  const due = days < 0 ? `OVERDUE by ${-days}d` : `${Math.abs(days)}d remaining`;
  const found = evidence.slice(-EVIDENCE_IN_CONTEXT).map(({ at, observation, deltaConfidence }) => {
    const sign = deltaConfidence > 0 ? '+' : '';
    return `     • ${at.slice(0, 10)} — ${observation} (delta ${sign}${deltaConfidence})`;
  });
  return [
    `${place}. [HYP-${shortIdOf(hypothesis)}] (confidence ${confidence.toFixed(2)}, ${due}) "${statement}"`,
    `   - Origin: ${originSummary}`,
    ...(testStrategy ? [`   - Test: ${testStrategy}`] : []),
    ...(metricPath ? [`   - Metric: ${metricPath}`] : []),
    ...(found.length > 0 ? ['   - Evidence so far:', ...found] : []),
    ...(days < 0 ? ['   - REQUIRED: close this hypothesis with a verdict in this run.'] : []),
  ];
}

const INSTRUCTIONS = `When evidence supports a hypothesis, call \`update_hypothesis\` with a positive deltaConfidence and a concise observation (ideally one sentence, under 400 characters).
When evidence refutes one, call \`update_hypothesis\` with a negative deltaConfidence; if refuted with high certainty, call \`close_hypothesis\`.
When you spot a brand new pattern worth tracking — call \`open_hypothesis\`. Prefer opening a hypothesis over recommending a half-baked action.
The HYP ids are for tools only. In the briefing, name a hypothesis by what it claims in a few words ("the GB-listing hypothesis"), never by its id or as just "the hypothesis".`;
