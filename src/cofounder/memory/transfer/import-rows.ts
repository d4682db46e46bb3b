/** What of a file can become memory, and what it would change there. */

import {
  FACT_KINDS,
  type FactKind,
  type FactStatus,
  type ImportPreview,
} from '#common/api/memory.ts';
import { asRecord, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { storableText } from '#common/short-text.ts';

type ImportedFact = {
  /** Null holds for all of the owner's apps. */
  appId: string | null;
  key: string;
  value: string;
  /** Null when the file doesn't say. */
  kind: FactKind | null;
  importance: number;
};

type ImportedEpisode = {
  appId: string;
  summary: string;
  observedOutcome: string | null;
  metricBefore: LooseRecord | null;
  metricAfter: LooseRecord | null;
};

export type ImportedRows = { facts: ImportedFact[]; episodes: ImportedEpisode[] };

/** An agency remembers some 20,000 things after years. */
const MAX_IMPORT_ROWS = 100_000;
const MAX_KEY_CHARS = 128;
const MAX_TEXT_CHARS = 4000;

/** The rows, or what is wrong with the first bad one. */
export function validateImport(
  facts: readonly unknown[],
  episodes: readonly unknown[],
): ImportedRows | { error: string } {
  if (facts.length + episodes.length > MAX_IMPORT_ROWS) {
    return { error: `payload too large (>${MAX_IMPORT_ROWS} rows)` };
  }
  const rows: ImportedRows = { facts: [], episodes: [] };
  for (const [place, given] of facts.entries()) {
    const fact = factIn(given);
    if (typeof fact === 'string') return { error: `facts[${place}]${fact}` };
    rows.facts.push(fact);
  }
  for (const [place, given] of episodes.entries()) {
    const episode = episodeIn(given);
    if (typeof episode === 'string') return { error: `episodes[${place}]${episode}` };
    rows.episodes.push(episode);
  }
  return rows;
}

const textIn = (value: unknown) => storableText(trimmedText(value) ?? '').trim();
const idIn = (value: unknown) => textIn(typeof value === 'number' ? String(value) : value) || null;

function factIn(given: unknown): ImportedFact | string {
  const fact = asRecord(given);
  if (!fact) return ' is not an object';
  const [key, value] = [textIn(fact.key), textIn(fact.value)];
  if (!key) return '.key is empty';
  if (!value) return '.value is empty';
  if (key.length > MAX_KEY_CHARS) return '.key too long';
  if (value.length > MAX_TEXT_CHARS) return '.value too long';
  const kind = typeof fact.kind === 'string' ? fact.kind : null;
  const known = FACT_KINDS.find((one) => one === kind);
  if (kind !== null && !known) return `.kind invalid: ${kind}`;
  const { importance } = fact;
  return {
    appId: idIn(fact.app_id),
    key,
    value,
    kind: known ?? null,
    importance: typeof importance === 'number' ? Math.min(Math.max(importance, 0), 1) : 0.5,
  };
}

function episodeIn(given: unknown): ImportedEpisode | string {
  const episode = asRecord(given);
  if (!episode) return ' is not an object';
  const summary = textIn(episode.summary);
  if (!summary) return '.summary is empty';
  if (summary.length > MAX_TEXT_CHARS) return '.summary too long';
  const appId = idIn(episode.app_id);
  if (!appId) return '.app_id is required';
  const { observed_outcome: outcome } = episode;
  return {
    appId,
    summary,
    observedOutcome: typeof outcome === 'string' ? storableText(outcome) : null,
    metricBefore: asRecord(episode.metric_before),
    metricAfter: asRecord(episode.metric_after),
  };
}

/** What is there already under a key. */
type KnownFact = {
  app_id: string | null;
  key: string;
  value: string;
  status: FactStatus;
  kind: FactKind;
  /** Waits beside the active fact of the same place. */
  is_suggestion: boolean;
};

export type FactChange<Known extends KnownFact = KnownFact> = {
  fact: ImportedFact;
  /** What has held so far. */
  standing: Known | null;
  /** The row that is overwritten. */
  known: Known | null;
  isSuggestion: boolean;
  action: ImportPreview['preview'][number]['action'];
};

const placeOf = (appId: string | null, key: string) => JSON.stringify([appId, key]);

/**
 * One for each app and key: of two facts in the same place the later counts. What waits for approval leaves
 * an active fact as it is, and is kept beside it.
 */
export function changesBy<Known extends KnownFact>(
  facts: readonly ImportedFact[],
  known: readonly Known[],
  status: FactStatus,
): FactChange<Known>[] {
  const storedWhere = (isSuggestion: boolean) =>
    new Map(
      known
        .filter((one) => one.is_suggestion === isSuggestion)
        .map((one) => [placeOf(one.app_id, one.key), one]),
    );
  const [stored, suggested] = [storedWhere(false), storedWhere(true)];
  const wanted = new Map(facts.map((fact) => [placeOf(fact.appId, fact.key), fact]));
  return [...wanted].map(([place, fact]) => {
    const standing = stored.get(place) ?? null;
    const isSuggestion =
      status === 'pending' && standing?.status === 'active' && standing.value !== fact.value;
    const there = (isSuggestion ? suggested.get(place) : standing) ?? null;
    const isKept =
      there?.value === fact.value && (there.status === 'active' || there.status === status);
    const action = isKept ? 'noop' : standing ? 'update' : 'insert';
    return { fact, standing, known: there, isSuggestion, action };
  });
}
