/** How the assistants recommend one app against its competitors in one storefront. */

import { Radar } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  AI_VISIBILITY_MODEL_LABELS,
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityModel,
  assistantLabel,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { QueryView, useLoadError } from '#renderer/ui/query-view.tsx';
import { Delta, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import type { DashboardCompetitor, DashboardKpis } from '../dashboard-data.ts';
import { useAiVisibilityDashboard, useAiVisibilityIntentMatrix } from '../data/composite.ts';
import { useAiVisibilityStatus } from '../data/queries.ts';
import { IntentModelHeatmap } from '../intent-tables/heatmap.tsx';
import { IntentTable } from '../intent-tables/intent-table.tsx';
import { ModelMark } from '../reference/marks.tsx';
import { AppTile, Grade, wholePct, YouBadge } from '../reference/pieces.tsx';
import { heatGrayMix } from '../reference/tints.ts';
import { CitedSourcesPanel } from './cited-sources.tsx';
import { OpportunitiesPanel } from './opportunities.tsx';
import { AiVisibilityReport, ExportMatrix } from './report.tsx';

const OVERVIEW_ROWS = 10;
const TOP_INTENTS = 5;

type AiVisibilityDashboardProps = {
  appId: string;
  country: string;
  ownerTrackId: string | null;
  appName: string;
  onViewIntents: () => void;
  onIntentClick: (intentId: string, model: AiVisibilityModel) => void;
};

export function AiVisibilityDashboard(props: AiVisibilityDashboardProps) {
  const { appId, country, ownerTrackId, appName, onViewIntents, onIntentClick } = props;
  const { figures, intents, intentsModel } = useAiVisibilityDashboard(appId, country, ownerTrackId);
  const opportunities = useApiQuery(
    aiVisibilityRoutes.getOpportunities,
    { appId, country },
    { staleTime: MINUTE_MS },
  );
  const { models, matrix } = useAiVisibilityIntentMatrix(appId, country);
  const { data } = figures;
  const isScored =
    data && Object.values(data.overviewsByModel).some(({ scoredAt }) => scoredAt !== null);
  // The rest of the page stays where only the figures did not load.
  const hasMore = useLoadError(figures) !== null || isScored;
  const viewAll = (
    <Button variant="link" size="sm" onClick={onViewIntents}>
      View all
    </Button>
  );
  return (
    <>
      <QueryView
        query={figures}
        loading={<AiVisibilityDashboardSkeleton />}
        failure="Couldn't load the figures"
      >
        {({ kpis, overviewsByModel }) =>
          isScored ? (
            <>
              <Kpis kpis={kpis} />
              <AiVisibilityReport overviewsByModel={overviewsByModel} />
            </>
          ) : (
            <NoScoreYet {...{ appId, country, appName }} />
          )
        }
      </QueryView>
      {hasMore && (
        <>
          <QueryView
            dense
            query={opportunities}
            loading={<Skeleton className="h-55" />}
            failure="Couldn't load AI recommendation gaps"
          >
            {(found) => (
              <>
                <OpportunitiesPanel
                  {...{ appId, country, appName }}
                  overallScore={data?.kpis.yourVisibilityScore ?? null}
                  data={found}
                />
                <CitedSourcesPanel sources={found.sources} />
              </>
            )}
          </QueryView>
          {data && (
            <div className="grid items-start gap-6 xl:grid-cols-[minmax(0,2fr)_minmax(0,3fr)]">
              <CompetitorOverview competitors={data.competitors} action={viewAll} />
              <CompetitorLeaderboard leaderboard={data.leaderboard} />
            </div>
          )}
          <QueryView
            dense
            query={matrix}
            loading={<Skeleton className="h-55" />}
            failure="Couldn't load the intents of each assistant"
          >
            {(rows) => (
              <IntentModelHeatmap
                {...{ models, rows, onIntentClick }}
                action={<ExportMatrix {...{ models, rows, appName, country }} />}
              />
            )}
          </QueryView>
          <IntentTable
            title="Top intents"
            description={`What ${assistantLabel(intentsModel)} says. Drill into prompts and latest AI answers per intent.`}
            action={viewAll}
            {...{ appId, country, ownerTrackId }}
            model={intentsModel}
            intents={intents?.slice(0, TOP_INTENTS)}
          />
        </>
      )}
    </>
  );
}

type NoScoreYetProps = Pick<AiVisibilityDashboardProps, 'appId' | 'country' | 'appName'>;

/** The answers are scored when all of them are there. */
function NoScoreYet({ appId, country, appName }: NoScoreYetProps) {
  const { data: status } = useAiVisibilityStatus(appId, country);
  const isRunning = status?.latestRun?.status === 'running';
  return (
    <EmptyState
      tone="plain"
      icon={Radar}
      title={isRunning ? 'The first scan is under way' : 'No scan has finished yet'}
      description={
        isRunning
          ? `The assistants are being asked whom they recommend. Within about five minutes you see here how ${appName} does.`
          : `Run a scan, and you see here how the assistants recommend ${appName}.`
      }
      className="m-auto py-16"
    />
  );
}

export const AiVisibilityDashboardSkeleton = () => (
  <>
    <Skeleton className="h-22" />
    <Skeleton className="h-70" />
    <Skeleton className="h-70" />
  </>
);

function Kpis({ kpis }: { kpis: DashboardKpis }) {
  const { yourVisibilityScore: score, yourRank, rankTotal } = kpis;
  return (
    <MetricStrip>
      <KpiTile label="Total competitors" value={kpis.totalCompetitors} />
      <KpiTile
        label="Your visibility score"
        value={score}
        footer={
          <span className="flex items-center justify-between">
            <Grade score={score} />
            {kpis.visibilityScoreDelta !== null && (
              <Delta value={kpis.visibilityScoreDelta} unit=" pt" />
            )}
          </span>
        }
      />
      <KpiTile
        label="Your rank"
        value={yourRank === null ? '—' : String(yourRank)}
        suffix={rankTotal > 0 ? `/ ${rankTotal}` : undefined}
      />
      <KpiTile label="Shared prompts" value={formatNumber(kpis.sharedPrompts)} />
    </MetricStrip>
  );
}

const Competitor = ({ app }: { app: DashboardCompetitor }) => (
  <span className="flex min-w-0 items-center gap-2">
    <AppTile app={app} isOwner={app.isOwner} />
    <span className="truncate font-medium" title={app.name}>
      {app.name}
    </span>
    {app.isOwner && <YouBadge />}
  </span>
);

type CompetitorOverviewProps = { competitors: readonly DashboardCompetitor[]; action: ReactNode };

function CompetitorOverview({ competitors, action }: CompetitorOverviewProps) {
  return (
    <DashboardTablePanel
      title="Competitor overview"
      description="How visible each app was at the last scan, as your own score counts it."
      action={action}
    >
      <DataTable
        columns={[
          { title: 'Name', className: 'w-full max-w-0', cell: (app) => <Competitor app={app} /> },
          { title: 'Visibility', numeric: true, cell: (app) => wholePct(app.visibilityPct) },
          { title: 'Rank', numeric: true, className: 'w-18 text-muted', cell: (app) => app.rank },
        ]}
        rows={competitors.slice(0, OVERVIEW_ROWS)}
        keyOf={(app) => app.key}
        empty="No app was recommended at the last scan."
      />
    </DashboardTablePanel>
  );
}

function CompetitorLeaderboard({ leaderboard }: { leaderboard: readonly DashboardCompetitor[] }) {
  const counts = leaderboard.flatMap((app) => Object.values(app.appearancesByModel));
  const largest = Math.max(1, ...counts);
  return (
    <DashboardTablePanel
      title="Competitor leaderboard"
      description="In how many answers of the last scan each assistant named an app."
    >
      <TableHeader>
        <TableRow>
          <TableHead>Competitor</TableHead>
          {AI_VISIBILITY_MODEL_SLUGS.map((model) => (
            <TableHead key={model} numeric>
              <span className="inline-flex items-center gap-1.5">
                <ModelMark model={model} />
                {AI_VISIBILITY_MODEL_LABELS[model]}
              </span>
            </TableHead>
          ))}
        </TableRow>
      </TableHeader>
      <TableBody>
        {leaderboard.length === 0 && (
          <TableEmpty colSpan={5}>No app was recommended at the last scan.</TableEmpty>
        )}
        {leaderboard.map((app) => (
          <TableRow key={app.key}>
            <TableCell className="w-full max-w-0">
              <Competitor app={app} />
            </TableCell>
            {AI_VISIBILITY_MODEL_SLUGS.map((model) => {
              const count = app.appearancesByModel[model];
              return (
                <TableCell
                  key={model}
                  numeric
                  className="w-24"
                  style={{ background: heatGrayMix(count, largest) }}
                >
                  {count > 0 ? formatNumber(count) : '—'}
                </TableCell>
              );
            })}
          </TableRow>
        ))}
      </TableBody>
    </DashboardTablePanel>
  );
}
