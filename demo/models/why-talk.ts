/** What a good model says of a figure that moved: what came out or was written around that day. */

import { sumOf } from '#common/figures.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import type { Answer, Conversation } from './conversation.ts';

const WEEK = 7;

export function whyTalk({
  schema,
  system,
  question,
  tools,
  results,
}: Conversation): Answer | undefined {
  if (!system.includes('root cause of a move')) return undefined;
  if (schema) return { text: JSON.stringify(reportFrom(question)) };
  const [, from = ''] = /^Window: (\S+)/m.exec(question) ?? [];
  const isResearch = tools.length > 0 && !question.includes('## Research findings');
  if (!isResearch) return { text: 'The findings speak for themselves.' };
  if (results.length > 0)
    return { text: findingsIn(results.map(({ output }) => fieldsOf(output))) };
  const weekBefore = new Date(Date.parse(from) - WEEK * DAY_MS).toISOString();
  const window = { from: weekBefore, to: new Date().toISOString() };
  return {
    calls: [
      { name: 'get_metric_history', input: { days: 30 } },
      { name: 'list_changes_in_window', input: window },
    ],
  };
}

function findingsIn([history = {}, changes = {}]: readonly LooseRecord[]): string {
  const values = asArray(history.points).map((point) => Number(fieldsOf(point).value));
  const told = (days: readonly number[]) => Math.round(sumOf(days)).toLocaleString('en-US');
  const [now, before] = [values.slice(-WEEK), values.slice(-2 * WEEK, -WEEK)];
  const dated = asArray(changes.items)
    .map(fieldsOf)
    .map(({ at, type, summary }) => `- ${type} on ${String(at).slice(0, 10)}: ${summary}`);
  return [`The last 7 days came to ${told(now)}, the 7 before to ${told(before)}.`, ...dated].join(
    '\n',
  );
}

function reportFrom(findings: string): LooseRecord {
  const of = (type: string) =>
    Array.from(findings.matchAll(new RegExp(`^- ${type} (on .+)$`, 'gm')), ([, told = '']) => told);
  const [release] = of('release');
  const reviews = of('review');
  const review = reviews.at(-1);
  const observation = /^The last 7 days came to (.+?), the 7 before to (.+)\.$/m.exec(findings);
  const [now = 0, before = 0] = (observation ?? [])
    .slice(1)
    .map((text) => +text.replaceAll(',', ''));
  const hasFallen = now < before;
  const isKnown = hasFallen && release !== undefined && review !== undefined;
  const unexplained = hasFallen ? 'Nothing that is dated explains it.' : 'It has not fallen.';
  const summary = isKnown ? 'The newest version drives people away.' : unexplained;
  return {
    schemaVersion: 1,
    metricPath: 'as asked',
    observation: observation?.[0] ?? 'There are no figures yet.',
    candidateCauses: [
      {
        summary,
        evidenceFor: isKnown
          ? [`Released ${release}`, `${reviews.length} bad reviews, such as ${review}`].map(
              (text) => text.slice(0, 200),
            )
          : [],
        likelihood: isKnown ? 'very_likely' : 'unlikely',
      },
    ],
    topPick: {
      summary,
      confidence: isKnown ? 0.85 : 0.2,
      nextStep: isKnown
        ? 'Mend what the reviews name, and release it.'
        : 'Look again when another week is known.',
    },
  };
}
