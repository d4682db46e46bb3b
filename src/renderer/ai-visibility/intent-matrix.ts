/** How often each assistant recommends the app for each intent. */

import {
  AI_VISIBILITY_MODEL_LABELS,
  type AiVisibilityIntent,
  type AiVisibilityModel,
} from '#common/ai-visibility.ts';
import { meanOfKnown } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { escapeCsvField } from '#renderer/ui/csv.ts';
import type { Sorting } from '#renderer/ui/layout/sort-head.tsx';

export type IntentMatrixRow = {
  intentId: string;
  label: string;
  description: string | null;
  /** Null where the assistant was never asked. */
  byModel: Partial<Record<AiVisibilityModel, number | null>>;
  avg: number | null;
};

export type MatrixSort = Sorting<'label' | 'avg' | AiVisibilityModel>;

/** Active intents, the best known first. */
export function buildIntentMatrix(
  intentsByModel: Readonly<Partial<Record<AiVisibilityModel, readonly AiVisibilityIntent[]>>>,
  models: readonly AiVisibilityModel[],
): IntentMatrixRow[] {
  const rows = new Map<string, Omit<IntentMatrixRow, 'avg'>>();
  for (const model of models) {
    for (const intent of intentsByModel[model] ?? []) {
      if (intent.status !== 'active') continue;
      const { intentId, label, description } = intent;
      const row = rows.getOrInsertComputed(intentId, () => ({
        intentId,
        label,
        description,
        byModel: {},
      }));
      row.byModel[model] = intent.visibilityPct;
    }
  }
  const averaged = [...rows.values()].map((row) => ({
    ...row,
    avg: meanOfKnown(models.map((model) => row.byModel[model] ?? null)),
  }));
  return sortIntentMatrix(averaged, { key: 'avg', isDescending: true });
}

/** Rows without a value stay last, whichever way. */
export function sortIntentMatrix(
  rows: readonly IntentMatrixRow[],
  { key, isDescending }: MatrixSort,
): IntentMatrixRow[] {
  const sign = isDescending ? -1 : 1;
  const byLabel = (one: IntentMatrixRow, other: IntentMatrixRow) =>
    one.label.localeCompare(other.label);
  if (key === 'label') return rows.toSorted((one, other) => sign * byLabel(one, other));
  const figureOf = (row: IntentMatrixRow) => (key === 'avg' ? row.avg : (row.byModel[key] ?? null));
  return rows.toSorted((one, other) => {
    const [a, b] = [figureOf(one), figureOf(other)];
    if (a === b) return byLabel(one, other);
    if (a === null) return 1;
    return b === null ? -1 : sign * (a - b);
  });
}

export function buildIntentMatrixCsv(
  rows: readonly IntentMatrixRow[],
  models: readonly AiVisibilityModel[],
): string {
  const heads = models.map((model) => `${AI_VISIBILITY_MODEL_LABELS[model]} visibility %`);
  const figure = (value: number | null | undefined) => escapeCsvField(value && rounded(value, 1));
  return [
    ['Intent', ...heads, 'Average visibility %'].map(escapeCsvField),
    ...rows.map(({ label, byModel, avg }) => [
      escapeCsvField(label),
      ...models.map((model) => figure(byModel[model])),
      figure(avg),
    ]),
  ]
    .map((fields) => `${fields.join(',')}\r\n`)
    .join('');
}
