import { Download } from 'lucide-react';
import {
  AI_VISIBILITY_MODEL_LABELS,
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityModel,
} from '#common/ai-visibility.ts';
import { isoDaysAgo } from '#common/days.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { downloadCsv } from '#renderer/ui/csv.ts';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import type { AiVisibilityDashboardData } from '../data/composite.ts';
import { buildIntentMatrixCsv, type IntentMatrixRow } from '../intent-matrix.ts';
import { ModelMark } from '../reference/marks.tsx';
import { Grade } from '../reference/pieces.tsx';

type AiVisibilityReportProps = Pick<AiVisibilityDashboardData, 'overviewsByModel'>;

/** The score that each assistant gives. */
export function AiVisibilityReport({ overviewsByModel }: AiVisibilityReportProps) {
  return (
    <MetricStrip>
      {AI_VISIBILITY_MODEL_SLUGS.map((model) => {
        const overview = overviewsByModel[model];
        if (!overview) return null;
        const { scoredAt, visibilityScore, intentsCovered, intentsTotal } = overview;
        return (
          <KpiTile
            key={model}
            label={
              <span className="flex items-center gap-1.5">
                <ModelMark model={model} />
                {AI_VISIBILITY_MODEL_LABELS[model]}
              </span>
            }
            value={scoredAt === null ? '—' : Math.round(visibilityScore.score)}
            footer={
              scoredAt === null ? (
                'Not scanned yet'
              ) : (
                <span className="flex justify-between">
                  <Grade score={visibilityScore.score} />
                  <span>
                    {intentsCovered}/{intentsTotal} intents
                  </span>
                </span>
              )
            }
          />
        );
      })}
    </MetricStrip>
  );
}

type ExportMatrixProps = {
  models: readonly AiVisibilityModel[];
  rows: readonly IntentMatrixRow[];
  appName: string;
  country: string;
};

export function ExportMatrix({ models, rows, appName, country }: ExportMatrixProps) {
  const name = `${appName} AI visibility ${country.toUpperCase()} ${isoDaysAgo(0)}.csv`;
  return (
    <Button
      variant="outline"
      size="sm"
      onClick={() => downloadCsv(name, [buildIntentMatrixCsv(rows, models)])}
    >
      <Download aria-hidden />
      Export CSV
    </Button>
  );
}
