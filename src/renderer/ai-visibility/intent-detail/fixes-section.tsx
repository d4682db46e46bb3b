import { Check, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { AiVisibilityFix, FixMeasure } from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure, latestError } from '#renderer/ui/failure.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge, EmptyState, LoadingState, Status, type StatusTone } from '#renderer/ui/states.tsx';
import {
  useDismissAiVisibilityFix,
  useGenerateAiVisibilityFixes,
  useShipAiVisibilityFix,
} from '../data/changes.ts';
import { wholePct } from '../reference/pieces.tsx';
import { TwoStepButton } from '../two-step-button.tsx';
import { useIntentSources } from './sources-section.tsx';

const KIND_LABELS: Readonly<Record<AiVisibilityFix['kind'], string>> = {
  publish_page: 'Publish page',
  get_listed: 'Get listed',
  answer_prompt: 'Answer prompt',
};

const STATUSES: Readonly<Record<AiVisibilityFix['status'], { label: string; tone: StatusTone }>> = {
  open: { label: 'open', tone: 'muted' },
  shipped: { label: 're-measuring', tone: 'info' },
  verified: { label: 'verified', tone: 'success' },
  no_change: { label: 'no change', tone: 'warning' },
  dismissed: { label: 'dismissed', tone: 'muted' },
};

type IntentFixesSectionProps = { appId: string; intentId: string; country: string };

/** What the owner can do about one intent, and whether it has helped. */
export function IntentFixesSection({ appId, intentId, country }: IntentFixesSectionProps) {
  const query = useApiQuery(
    aiVisibilityRoutes.listFixes,
    { appId, country, intentId },
    { staleTime: MINUTE_MS / 2, select: ({ fixes }) => fixes },
  );
  const generate = useGenerateAiVisibilityFixes();
  /** There is nothing to advise on before somebody was asked. */
  const hasAnswers = useIntentSources({ appId, intentId, country }).data?.answersTotal !== 0;
  const count = query.data?.length ?? 0;
  return (
    <DashboardSection
      title={query.data ? `Fixes (${count})` : 'Fixes'}
      action={
        hasAnswers && (
          <Button
            variant="outline"
            size="sm"
            isBusy={generate.isPending}
            onClick={() => generate.mutate({ appId, intentId, country })}
          >
            <Sparkles aria-hidden />
            {count > 0 ? 'Generate more' : 'Generate fixes'}
          </Button>
        )
      }
    >
      <Failure error={generate.error} />
      <QueryView
        dense
        query={query}
        loading={<LoadingState size="sm" label="Loading fixes…" />}
        failure="Couldn't load fixes"
        isEmpty={({ length }) => length === 0}
        empty={
          <EmptyState
            dense
            tone="dashed"
            title="No fixes yet"
            description={
              hasAnswers
                ? 'Generate fixes to turn the sources and competitors above into 2–4 concrete actions, then ship one and we re-measure this intent once it has had about a week to be indexed.'
                : 'They can be generated once the assistants were asked, with the next scan.'
            }
          />
        }
      >
        {(fixes) => (
          <ul className="divide-y divide-border">
            {fixes.map((fix) => (
              <FixCard key={fix.id} {...{ fix, appId, country }} />
            ))}
          </ul>
        )}
      </QueryView>
    </DashboardSection>
  );
}

type FixCardProps = { fix: AiVisibilityFix; appId: string; country: string };

function FixCard({ fix, appId, country }: FixCardProps) {
  const { kind, status, title, rationale, targetPrompt, targetUrl, baseline, result } = fix;
  return (
    <li className="grid gap-2 py-3">
      <div className="flex items-center gap-2">
        <Badge size="sm" variant="muted">
          {KIND_LABELS[kind]}
        </Badge>
        <Status tone={STATUSES[status].tone}>{STATUSES[status].label}</Status>
      </div>
      <div className="grid gap-0.5">
        <p className="font-medium">{title}</p>
        <p className="text-label text-muted">{rationale}</p>
        {targetPrompt && <p className="text-label text-muted">Prompt: “{targetPrompt}”</p>}
        {kind === 'get_listed' && targetUrl && (
          <a
            href={targetUrl}
            target="_blank"
            rel="noreferrer"
            title={targetUrl}
            className="truncate text-label text-info hover:underline"
          >
            {targetUrl}
          </a>
        )}
      </div>
      {baseline && (
        <dl className="grid grid-cols-2 gap-3 text-label">
          <Measured name="Baseline" measure={baseline} />
          <Measured name="After re-measure" measure={result} isVerified={status === 'verified'} />
        </dl>
      )}
      {status === 'open' && <FixActions {...{ fix, appId, country }} />}
    </li>
  );
}

type MeasuredProps = { name: string; measure: FixMeasure | null; isVerified?: boolean };

function Measured({ name, measure, isVerified = false }: MeasuredProps) {
  return (
    <div>
      <dt className="text-faint">{name}</dt>
      <dd className={cx('flex items-center gap-1 tabular-nums', isVerified && 'text-success')}>
        {measure ? (
          <>
            {isVerified && <Check aria-hidden className="size-3.5" />}
            {wholePct(measure.visibilityPct)} · pos {formatNumber(measure.avgPosition, 1)}
          </>
        ) : (
          <>
            <Spinner /> waiting for scan
          </>
        )}
      </dd>
    </div>
  );
}

function FixActions({ fix, appId, country }: FixCardProps) {
  const [address, setAddress] = useState(fix.targetUrl ?? '');
  const ship = useShipAiVisibilityFix();
  const dismiss = useDismissAiVisibilityFix();
  const isPage = fix.kind !== 'get_listed';
  return (
    <>
      {isPage && (
        <Input
          type="url"
          aria-label="Published URL"
          placeholder="Published URL (optional)"
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
      )}
      <div className="flex items-center gap-1">
        <Button
          variant="soft"
          size="sm"
          isBusy={ship.isPending}
          onClick={() =>
            ship.mutate({
              appId,
              fixId: fix.id,
              country,
              ...(isPage && { targetUrl: address.trim() || null }),
            })
          }
        >
          Shipped — re-measure
        </Button>
        <TwoStepButton
          confirmLabel="Confirm dismiss"
          isPending={dismiss.isPending}
          onConfirm={() => dismiss.mutate({ appId, fixId: fix.id, status: 'dismissed' })}
        >
          Dismiss
        </TwoStepButton>
      </div>
      <Failure what="Couldn't change the fix" error={latestError(ship, dismiss)} />
    </>
  );
}
