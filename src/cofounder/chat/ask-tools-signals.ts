/** What the owner tells the chat of its alerts, and of the business behind the figures. */

import { tool } from 'ai';
import { z } from 'zod';
import { normalizeIntentText } from '#common/intent-text.ts';
import { cutText } from '#common/short-text.ts';
import {
  type CofounderSignal,
  listUnresolvedSignals,
  resolveSignal,
} from '../automation/signals.ts';
import { upsertFact } from '../memory/facts-and-episodes/facts.ts';
import { rights, WORD_FOR_WORD } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };

const LISTED = 15;
const EXPLAINABLE = 25;
const MAX_NOTE_CHARS = 500;
const MAX_KEY_CHARS = 120;

/** The same label always gives the same key. */
function slugKey(label: string): string {
  return cutText(normalizeIntentText(label).replaceAll(' ', '_'), MAX_KEY_CHARS) || 'fact';
}

export function buildSignalTools({ ownerEmail, appId }: Context) {
  return {
    list_open_signals: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The app's anomalies and alerts that nobody has explained yet: spikes and drops of revenue or downloads, churn, missed forecasts. Call it before explain_signal when the owner names no alert.",
      inputSchema: z.object({}),
      execute: async () => {
        const signals = await listUnresolvedSignals(ownerEmail, appId, LISTED);
        return {
          signals: signals.map(({ id, kind, severity, metricPath, createdAt, summary }) => ({
            id,
            kind,
            severity,
            metricPath,
            createdAt: createdAt.slice(0, 10),
            summary,
          })),
        };
      },
    }),

    explain_signal: tool({
      metadata: rights({ writes: 'word', title: 'Settle an alert', typed: ['explanation'] }),
      description:
        'Settles an alert with the cause that the owner gave, and remembers it. Call it whenever the owner says what caused an event in the figures, never for a guess of your own.',
      inputSchema: z.object({
        explanation: z.string().describe(`The cause, in one or two sentences. ${WORD_FOR_WORD}`),
        signalId: z
          .string()
          .optional()
          .describe('From list_open_signals; the newest unexplained anomaly when left out.'),
        appliesToAllSimilar: z
          .boolean()
          .default(true)
          .describe(
            'Whether it also explains the other open alerts on the same figure, as of a spike of several days.',
          ),
      }),
      execute: async ({ explanation, signalId, appliesToAllSimilar }) => {
        const signals = await listUnresolvedSignals(ownerEmail, appId, EXPLAINABLE);
        const target = explainedOf(signals, signalId, explanation);
        const isSimilar = ({ kind, metricPath }: CofounderSignal) =>
          appliesToAllSimilar && kind === target?.kind && metricPath === target.metricPath;
        const explained = signals.filter((signal) => signal === target || isSimilar(signal));
        const note = cutText(`Owner explanation: ${explanation}`, MAX_NOTE_CHARS);
        for (const { id } of explained) await resolveSignal(id, note);

        const { kind, metricPath, createdAt } = target ?? {
          kind: 'event',
          metricPath: null,
          createdAt: new Date().toISOString(),
        };
        const [metric, day] = [metricPath ?? 'metric', createdAt.slice(0, 10)];
        const event = target ? `${kind} on ${metric}, ${day}` : 'a recent metric event';
        const { key } = await upsertFact({
          ownerEmail,
          appId,
          key: slugKey(`explained_${kind}_${metric}_${day}`),
          value: `${explanation} (owner-stated cause for ${event}). Treat this as diagnosed — do not call it undiagnosed or unexplained.`,
          source: 'user',
          kind: 'observation',
          importance: 0.85,
          confidence: 0.95,
        });
        return {
          resolvedSignalIds: explained.map(({ id }) => id),
          resolvedSummary: target?.summary ?? null,
          rememberedAs: key,
          ...(!target && {
            note: 'No unresolved signal matched; the explanation was saved to memory so future briefs use it.',
          }),
        };
      },
    }),

    remember_fact: tool({
      metadata: rights({ writes: 'word', title: 'Remember a fact', typed: ['key', 'value'] }),
      description:
        'Remembers a fact that the owner tells of the business, the app, its audience, prices or plans, for every later briefing and chat. Promises belong to record_commitment, causes of alerts to explain_signal.',
      inputSchema: z.object({
        key: z.string().describe('A short label in snake_case, of words of the value.'),
        value: z.string().describe(`The fact, in one or two sentences. ${WORD_FOR_WORD}`),
        general: z
          .boolean()
          .default(false)
          .describe('True unless it concerns the current app alone.'),
      }),
      execute: async ({ key, value, general }) => {
        const fact = await upsertFact({
          ownerEmail,
          appId: general ? null : appId,
          key: slugKey(key),
          value,
          source: 'user',
          kind: 'observation',
          importance: 0.8,
          confidence: 0.95,
        });
        return { saved: true, key: fact.key };
      },
    }),
  };
}

/** What the owner calls a figure, and how its path ends. */
const FIGURES: readonly [RegExp, RegExp][] = [
  [/\b(?:downloads?|installs?)\b/i, /\.(?:downloads|installs)$/],
  [/\b(?:revenue|proceeds|sales|income)\b/i, /\.revenue$/],
  [/\b(?:churn|subscribers?)\b/i, /\.churn$/],
];

/** The named one; an id that isn't open any more means the newest on the figure that the owner speaks of. */
function explainedOf(
  signals: readonly CofounderSignal[],
  signalId: string | undefined,
  explanation: string,
): CofounderSignal | undefined {
  const [, path] = FIGURES.find(([words]) => words.test(explanation)) ?? [];
  const meant = signals.filter(({ metricPath }) => path?.test(metricPath ?? ''));
  const among = meant.length > 0 ? meant : signals;
  return (
    signals.find(({ id }) => id === signalId) ??
    among.find(({ kind }) => kind === 'anomaly') ??
    among[0]
  );
}
