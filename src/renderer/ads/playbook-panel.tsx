/** The Apple Ads playbook under the ads table: what is set up, and what to change in the campaigns. */

import { ChevronDown, ChevronUp, CircleAlert, CircleCheck, Info } from 'lucide-react';
import { useId } from 'react';
import type { RoasWorkflowPayload } from '#bridge/revenue.ts';
import type { PlaybookRecommendation, PlaybookStep } from '#common/ads-playbook.ts';
import { counted } from '#common/counted.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { Pane } from '#renderer/ui/layout/bar.tsx';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, type BadgeVariant, LoadingState } from '#renderer/ui/states.tsx';
import { useRoasWorkflow } from './intelligence-data.ts';

type RoasWorkflowPanelProps = {
  appId: string | null;
  rangeDays: number;
  /** Opens the form for a provider's keys. */
  onConnect: (provider: string) => void;
};

export function RoasWorkflowPanel({ appId, rangeDays, onConnect }: RoasWorkflowPanelProps) {
  const [isMinimized, setIsMinimized] = useKeptChoice('ads playbook minimized', false);
  const body = useId();
  const query = useRoasWorkflow(appId, rangeDays);
  const { playbook } = query.data ?? {};
  const tips = tipsOf(query.data);
  const isReady = playbook?.ready ?? false;
  const pending = playbook?.steps.filter(({ status }) => status !== 'complete').length ?? 0;
  const missing = playbook && missingProvider(playbook);
  const Chevron = isMinimized ? ChevronUp : ChevronDown;
  return (
    <Pane
      side="bottom"
      title="Apple Ads Playbook"
      className="h-auto max-h-2/5"
      actions={
        <>
          <Badge variant={isReady ? 'success' : 'outline'} size="sm">
            {isReady ? 'Ready' : 'Setup'}
          </Badge>
          {isMinimized && pending > 0 && (
            <Badge variant="muted" size="sm">
              {pending} pending
            </Badge>
          )}
          {isMinimized && tips.length > 0 && (
            <Badge variant="muted" size="sm">
              {counted(tips.length, 'tip')}
            </Badge>
          )}
          {!isMinimized && missing && (
            <Button variant="outline" size="xs" onClick={() => onConnect(missing)}>
              Connect integrations
            </Button>
          )}
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={isMinimized ? 'Expand playbook' : 'Collapse playbook'}
            aria-expanded={!isMinimized}
            aria-controls={body}
            onClick={() => setIsMinimized(!isMinimized)}
          >
            <Chevron aria-hidden />
          </Button>
        </>
      }
    >
      <div
        id={body}
        hidden={isMinimized}
        aria-busy={query.isPlaceholderData}
        className="ui-reloading grid gap-4 px-6 py-4 [&[hidden]]:hidden"
      >
        <p className="text-label text-muted">
          ROAS loop: RevenueCat attribution, Apple Ads spend, scale/kill keywords, review gate by
          country.
        </p>
        <QueryView
          query={query}
          loading={<LoadingState size="sm" label="Loading playbook…" />}
          failure="Could not load playbook data."
          dense
        >
          {(workflow) => <Playbook {...workflow} />}
        </QueryView>
      </div>
    </Pane>
  );
}

/** The first that isn't connected. */
function missingProvider(playbook: RoasWorkflowPayload['playbook']): string | null {
  if (!playbook.revenueCatConnected) return 'revenuecat';
  return playbook.appleSearchAdsConnected ? null : 'apple_search_ads';
}

/** What is to be set up stands among the steps already. */
const tipsOf = (workflow: RoasWorkflowPayload | undefined): PlaybookRecommendation[] =>
  (workflow?.recommendations ?? []).filter(({ type }) => type !== 'setup');

const SHOWN_KEYWORDS = 5;

function Playbook(workflow: RoasWorkflowPayload) {
  const { playbook, attribution } = workflow;
  const tips = tipsOf(workflow);
  const steps = (
    <ul className="grid gap-x-6 gap-y-2 lg:grid-cols-2">
      {playbook.steps.map((step) => (
        <Step key={step.id} step={step} />
      ))}
    </ul>
  );
  return (
    <>
      {playbook.steps.every(({ status }) => status === 'complete') ? (
        <details className="grid gap-3">
          <summary className="w-fit text-muted">
            <CircleCheck aria-hidden className="mr-2 inline size-4 text-success" />
            Everything is set up
          </summary>
          <div className="pt-3">{steps}</div>
        </details>
      ) : (
        steps
      )}
      {tips.length > 0 && (
        <DashboardSection title="Recommendations">
          <ul className="divide-y divide-border">
            {tips.map((one) => (
              <Recommendation
                key={`${one.type} ${one.title} ${one.campaign}`}
                recommendation={one}
              />
            ))}
          </ul>
        </DashboardSection>
      )}
      {attribution && (
        <DashboardSection title="Attribution sample (keyword revenue)" className="max-w-md">
          <Table>
            <DataTable
              columns={[
                { title: 'Keyword', className: 'pl-0', cell: ({ keyword }) => keyword || '—' },
                {
                  title: 'Revenue',
                  numeric: true,
                  cell: ({ totalRevenue }) =>
                    formatCurrencyAmount(totalRevenue, attribution.currency),
                },
              ]}
              rows={attribution.rows.slice(0, SHOWN_KEYWORDS)}
              keyOf={({ keyword }) => keyword}
            />
          </Table>
        </DashboardSection>
      )}
    </>
  );
}

const STEP_ICONS: Readonly<Record<PlaybookStep['status'], { icon: Icon; colour: string }>> = {
  complete: { icon: CircleCheck, colour: 'text-success' },
  warning: { icon: Info, colour: 'text-warning' },
  incomplete: { icon: CircleAlert, colour: 'text-muted' },
};

function Step({ step: { title, status, detail } }: { step: PlaybookStep }) {
  const { icon: StepIcon, colour } = STEP_ICONS[status];
  return (
    <li className="flex items-start gap-2">
      <StepIcon aria-label={status} className={`mt-0.5 size-4 shrink-0 ${colour}`} />
      <div className="min-w-0">
        <p className="font-medium">{title}</p>
        <p className="text-label text-muted">{detail}</p>
      </div>
    </li>
  );
}

const TYPE_BADGE: Partial<Record<PlaybookRecommendation['type'], BadgeVariant>> = {
  scale: 'success',
  kill: 'destructive',
  review_gate: 'warning',
};

function Recommendation({
  recommendation: { type, title, detail, country, campaign },
}: {
  recommendation: PlaybookRecommendation;
}) {
  return (
    <li className="py-2">
      <p className="flex items-center gap-2">
        <span className="min-w-0 truncate font-medium" title={title}>
          {title}
        </span>
        <Badge variant={TYPE_BADGE[type] ?? 'outline'} size="sm" className="uppercase">
          {type.replace('_', ' ')}
        </Badge>
        {country && (
          <Badge variant="muted" size="sm">
            {country}
          </Badge>
        )}
        {campaign && (
          <span className="ml-auto max-w-80 truncate text-label text-muted" title={campaign}>
            {campaign}
          </span>
        )}
      </p>
      <p className="text-label text-muted">{detail}</p>
    </li>
  );
}
