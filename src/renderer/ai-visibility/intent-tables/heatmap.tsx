/** Each intent with each assistant: the stronger the colour, the more often it recommends the app. */

import { type ReactNode, useState } from 'react';
import { AI_VISIBILITY_MODEL_LABELS, type AiVisibilityModel } from '#common/ai-visibility.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { SortHead } from '#renderer/ui/layout/sort-head.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { type IntentMatrixRow, type MatrixSort, sortIntentMatrix } from '../intent-matrix.ts';
import { ModelMark } from '../reference/marks.tsx';
import { wholePct } from '../reference/pieces.tsx';
import { visibilityHeatMix } from '../reference/tints.ts';

type IntentModelHeatmapProps = {
  models: readonly AiVisibilityModel[];
  rows: readonly IntentMatrixRow[];
  action?: ReactNode;
  onIntentClick: (intentId: string, model: AiVisibilityModel) => void;
};

export function IntentModelHeatmap(props: IntentModelHeatmapProps) {
  const { models, rows, action, onIntentClick } = props;
  const [sorting, setSorting] = useState<MatrixSort>({ key: 'avg', isDescending: true });
  const [firstModel] = models;
  if (rows.length === 0 || !firstModel) return null;
  const { key } = sorting;
  const primaryModel = key === 'label' || key === 'avg' ? firstModel : key;
  const head = { sorting, onSort: setSorting };
  return (
    <DashboardTablePanel
      title="Intent × model"
      description="Latest visibility per intent on each AI model. Click a cell to open the intent."
      action={action}
    >
      <TableHeader>
        <TableRow>
          <SortHead {...head} label="Intent" column="label" />
          {models.map((model) => (
            <SortHead
              key={model}
              {...head}
              numeric
              startsDescending
              icon={<ModelMark model={model} />}
              label={AI_VISIBILITY_MODEL_LABELS[model]}
              column={model}
              className="w-30"
            />
          ))}
          <SortHead
            {...head}
            numeric
            startsDescending
            label="Avg"
            column="avg"
            className="w-22 border-l border-border"
          />
        </TableRow>
      </TableHeader>
      <TableBody>
        {sortIntentMatrix(rows, sorting).map((row) => (
          <TableRow key={row.intentId} onClick={() => onIntentClick(row.intentId, primaryModel)}>
            <TableCell className="max-w-80">
              <Tooltip>
                <TooltipTrigger asChild>
                  <span className="block truncate font-medium">{row.label}</span>
                </TooltipTrigger>
                <TooltipContent className="max-w-80">
                  <span className="font-medium">{row.label}</span>
                  {row.description && <span className="block text-muted">{row.description}</span>}
                </TooltipContent>
              </Tooltip>
            </TableCell>
            {models.map((model) => {
              const value = row.byModel[model] ?? null;
              const label = AI_VISIBILITY_MODEL_LABELS[model];
              return (
                <HeatCell
                  key={model}
                  value={value}
                  title={
                    value === null
                      ? `No ${label} data yet`
                      : `${label}: visibility ${formatPercent(value / 100, 1)}`
                  }
                  onClick={() => onIntentClick(row.intentId, model)}
                />
              );
            })}
            <HeatCell value={row.avg} className="border-l border-border font-semibold" />
          </TableRow>
        ))}
      </TableBody>
    </DashboardTablePanel>
  );
}

type HeatCellProps = {
  value: number | null;
  title?: string;
  className?: string;
  /** Otherwise the press is the row's. */
  onClick?: () => void;
};

function HeatCell({ value, title, className, onClick }: HeatCellProps) {
  return (
    <TableCell
      numeric
      title={title}
      className={cx(value ? 'font-medium' : 'text-muted', className)}
      style={{ background: visibilityHeatMix(value) }}
      onClick={
        onClick &&
        ((event) => {
          event.stopPropagation();
          onClick();
        })
      }
    >
      {value === null ? '—' : wholePct(value)}
    </TableCell>
  );
}
