/** The newest briefings, wherever some of them are shown. */

import type { ReactNode } from 'react';
import type { BriefingSummary } from '#common/api/runs.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import type { useReports } from '../data/runs.ts';
import { BriefingEntry } from './briefing-entry.tsx';

type BriefingsViewProps = {
  reports: ReturnType<typeof useReports>;
  /** How the first one comes about. */
  advice: string;
  action?: ReactNode;
  children: (briefings: readonly BriefingSummary[]) => ReactNode;
};

export const BriefingsView = ({ reports, advice, action, children }: BriefingsViewProps) => (
  <QueryView
    query={reports}
    loading={<BriefingPlaceholders />}
    failure="Couldn't load briefings"
    isEmpty={(reply) => reply.reports.length === 0}
    empty={
      <EmptyState tone="plain" title="No briefings yet" description={advice} action={action} />
    }
  >
    {(reply) => children(reply.reports)}
  </QueryView>
);

type BriefingListProps = {
  briefings: readonly BriefingSummary[];
  apps: ReadonlyMap<string, UserApp>;
};

export const BriefingList = ({ briefings, apps }: BriefingListProps) => (
  <ul aria-label="Briefings" className="divide-y divide-border">
    {briefings.map((briefing) => (
      <BriefingEntry key={briefing.id} briefing={briefing} app={apps.get(briefing.app_id ?? '')} />
    ))}
  </ul>
);

const PLACEHOLDERS = ['a', 'b', 'c', 'd', 'e', 'f'];

const BriefingPlaceholders = () => (
  <div className="grid gap-3">
    {PLACEHOLDERS.map((name) => (
      <Skeleton key={name} className="h-12" />
    ))}
  </div>
);
