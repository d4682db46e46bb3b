/** A saved audit of an app's store page: its marks, and what to do about them. */

import type { AsoAudit, AsoScores } from '#common/aso-audit.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { formatDateLong, formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { ScoreBar } from './score-bar.tsx';

const SCORES: Record<keyof AsoScores, string> = {
  titleScore: 'Title',
  subtitleScore: 'Subtitle',
  descriptionScore: 'Description',
  ratingScore: 'Rating',
  reviewsScore: 'Number of ratings',
  keywordCoverageScore: 'Keywords',
  visualAssetsScore: 'Screenshots',
  localizationScore: 'Languages',
  updateFrequencyScore: 'Updates',
};

const PRIORITY: Record<string, { tone: StatusTone; label: string }> = {
  high: { tone: 'destructive', label: 'High' },
  medium: { tone: 'warning', label: 'Medium' },
  low: { tone: 'muted', label: 'Low' },
};

export function AsoAuditReport({ writtenAt, audit }: { writtenAt: string; audit: AsoAudit }) {
  const { app, asoScore, gradeLabel, keywords, recommendations, scoreBreakdown } = audit;
  const { bestKeyword, keywordDiscoveryPending: isEarly } = { ...keywords, ...audit };
  return (
    <DashboardPageContent maxWidth="3xl" className="gap-6 py-8">
      <header className="grid gap-2">
        <p className="text-label text-muted">
          {[app.title, countryDisplayName(audit.country), formatDateLong(writtenAt)].join(' · ')}
        </p>
        <h2 className="text-headline text-balance">
          {asoScore} of 100: {gradeLabel}
        </h2>
      </header>
      <MetricStrip>
        <KpiTile label="Keywords" value={isEarly ? '—' : keywords.tracked} />
        <KpiTile label="In the top 10" value={isEarly ? '—' : keywords.top10Count} />
        <KpiTile
          label="Best keyword"
          value={bestKeyword ? `#${bestKeyword.rank}` : '—'}
          meta={bestKeyword?.keyword}
        />
        <KpiTile label="Rating" value={app.rating > 0 ? formatNumber(app.rating, 1) : '—'} />
      </MetricStrip>
      {isEarly && (
        <p className="text-label text-muted">
          No keyword was known when this was written: they were being looked for.
        </p>
      )}
      <DashboardSection title="What to do">
        {recommendations.length === 0 && (
          <p className="text-muted">
            No blocking issues found — your store listing is in solid shape.
          </p>
        )}
        <ul className="divide-y divide-border">
          {recommendations.map(({ category, priority, issue, suggestion }) => (
            <li key={category} className="grid grid-cols-[5rem_1fr] items-baseline gap-3 py-3">
              <Status tone={PRIORITY[priority]?.tone}>{PRIORITY[priority]?.label}</Status>
              <span className="grid gap-1">
                <span className="font-medium">{issue}</span>
                <span className="text-muted">{suggestion}</span>
              </span>
            </li>
          ))}
        </ul>
      </DashboardSection>
      <DashboardSection title="Marks">
        <dl className="grid gap-2">
          {Object.entries(SCORES).map(([name, label]) => (
            <div key={name} className="flex items-center gap-4">
              <dt className="w-36 shrink-0 text-muted">{label}</dt>
              <dd className="flex-1">
                <ScoreBar value={scoreBreakdown[name as keyof AsoScores]} />
              </dd>
            </div>
          ))}
        </dl>
      </DashboardSection>
    </DashboardPageContent>
  );
}
