/**
 * The timeline of a run: its phases, what the models were asked and answered, and what went wrong.
 * A run never fails because its timeline couldn't be written.
 */

import type { NewRow } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { cutText, storableText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';

const STRING_CHARS = 8000;
/** Of what a model was asked, so that a briefing can be checked against the data it was written from. */
const AI_INPUT_STRING_CHARS = 60_000;
const LIST_ITEMS = 50;

const log = createLogger('run-logger');

type EventOptions = { metadata?: LooseRecord; parentId?: string | null | undefined };

type AiCall = {
  name: string;
  model: string;
  durationMs: number | null;
  tokensInput: number | null;
  tokensOutput: number | null;
  tokensTotal: number | null;
  finishReason: string | null;
  costUsd: number;
  functionId: string;
  input: unknown;
  output: unknown;
  parentId?: string | null | undefined;
};

type ToolCallEvent = {
  name: string;
  input: unknown;
  output: unknown;
  durationMs?: number;
  parentId?: string | null | undefined;
};

type Event = Omit<NewRow<'cofounder_run_events'>, 'run_id' | 'owner_email' | 'seq'>;

/** Each operation answers the event's id, under which others can hang, or null when it wasn't written. */
export class RunLogger {
  readonly #runId: string;
  readonly #ownerEmail: string;
  #lastSeq: number;

  /** `lastSeq` is the place of the newest event, where there are some already. */
  constructor(runId: string, ownerEmail: string, lastSeq = 0) {
    this.#runId = runId;
    this.#ownerEmail = ownerEmail;
    this.#lastSeq = lastSeq;
  }

  info(name: string, options: EventOptions = {}): Promise<string | null> {
    return this.#message('info', name, options);
  }

  warn(name: string, options: EventOptions = {}): Promise<string | null> {
    return this.#message('warn', name, options);
  }

  #message(level: string, name: string, { metadata, parentId }: EventOptions) {
    return this.#write({
      event_type: 'log',
      status: 'completed',
      name,
      metadata: { level, ...metadata },
      parent_id: parentId ?? null,
    });
  }

  errorEvent(
    name: string,
    error: string,
    { metadata = {}, parentId = null }: EventOptions = {},
  ): Promise<string | null> {
    const outcome = { event_type: 'error', status: 'failed', error };
    return this.#write({ ...outcome, name, metadata, parent_id: parentId });
  }

  /** `work` gets the phase's id; what it raises is raised on. */
  async phase<Result>(
    name: string,
    work: (phaseId: string | null) => Promise<Result>,
    { metadata, parentId }: EventOptions = {},
  ): Promise<Result> {
    const startedAt = Date.now();
    const id = await this.#write({
      event_type: 'phase',
      status: 'started',
      name,
      metadata: { phase: name, ...metadata },
      parent_id: parentId ?? null,
    });
    const end = (status: string, error: string | null) =>
      id === null ? null : updateEvent(id, { status, error, duration_ms: Date.now() - startedAt });
    try {
      const result = await work(id);
      await end('completed', null);
      return result;
    } catch (error) {
      await end('failed', errorMessage(error));
      throw error;
    }
  }

  aiCall({ name, durationMs, input, output, parentId, ...metadata }: AiCall) {
    return this.#write({
      event_type: 'ai_call',
      status: 'completed',
      name,
      duration_ms: durationMs,
      metadata,
      input: truncate(input, AI_INPUT_STRING_CHARS),
      output: truncate(output),
      parent_id: parentId ?? null,
    });
  }

  toolCall({ name, durationMs, input, output, parentId }: ToolCallEvent) {
    return this.#write({
      event_type: 'tool_call',
      status: 'completed',
      name,
      duration_ms: durationMs ?? null,
      metadata: { toolName: name },
      input: truncate(input),
      output: truncate(output),
      parent_id: parentId ?? null,
    });
  }

  async #write(event: Event): Promise<string | null> {
    // Taken before any waiting: events keep the order of the calls.
    this.#lastSeq += 1;
    const place = { run_id: this.#runId, owner_email: this.#ownerEmail, seq: this.#lastSeq };
    try {
      const { data } = await supabase
        .from('cofounder_run_events')
        .insert({ ...event, ...place })
        .select('id')
        .single();
      return data.id;
    } catch (error) {
      log.error('insert failed', error);
      return null;
    }
  }
}

async function updateEvent(
  id: string,
  changes: { status: string; error: string | null; duration_ms: number },
): Promise<void> {
  try {
    await supabase.from('cofounder_run_events').update(changes).eq('id', id);
  } catch (error) {
    log.error('update failed', error);
  }
}

/** A copy with long texts and lists cut, and a note of how much is missing. */
function truncate(value: unknown, maxChars = STRING_CHARS): unknown {
  if (typeof value === 'string') {
    const text = storableText(value);
    if (text.length <= maxChars) return text;
    return `${cutText(text, maxChars)}\n…[truncated ${text.length - maxChars} chars]`;
  }
  if (Array.isArray(value)) {
    const items = value.slice(0, LIST_ITEMS).map((item) => truncate(item, maxChars));
    const dropped = value.length - items.length;
    return dropped > 0 ? [...items, `…[${dropped} more items]`] : items;
  }
  const record = asRecord(value);
  if (!record) return value ?? null;
  return Object.fromEntries(
    Object.entries(record).map(([name, member]) => [name, truncate(member, maxChars)]),
  );
}
