/** All briefings, newest first. */

import { useState } from 'react';
import { useSession } from '#renderer/data/session.ts';
import { useProductApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useReports } from '../data/runs.ts';
import { CofounderLink, cofounderPath, useCofounderBreadcrumb } from '../navigation.tsx';
import { appsById } from './briefing-entry.tsx';
import { BriefingList, BriefingsView } from './briefings-view.tsx';

const PAGE_SIZE = 20;
const ALL = 'all';

export function ReportsPage() {
  useCofounderBreadcrumb([{ label: 'Reports' }]);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  /** The row of an app. */
  const [chosen, setChosen] = useState(ALL);
  const [page, setPage] = useState(0);
  const app = apps.find(({ id }) => id === chosen);
  const offset = page * PAGE_SIZE;
  const reports = useReports({
    appId: app && String(app.app_id),
    limit: PAGE_SIZE,
    offset,
  });
  const { data, isFetching } = reports;
  const total = data?.total ?? 0;
  const pages = Math.max(1, Math.ceil(total / PAGE_SIZE));
  const lastShown = Math.min(offset + (data?.reports.length ?? 0), total);
  usePageHeaderExtension({
    extraActions: (
      <>
        {data && (
          <span className="text-label text-muted tabular-nums">
            {total > 0
              ? `${formatNumber(offset + 1)}–${formatNumber(lastShown)} of ${formatNumber(total)}`
              : '0 total'}
          </span>
        )}
        {app?.is_live === false && (
          <Badge size="sm" variant="warning">
            dev
          </Badge>
        )}
        <HeaderAppSelect
          apps={apps}
          value={app ? chosen : ALL}
          onChange={(id) => {
            setChosen(id);
            setPage(0);
          }}
        />
      </>
    ),
    onRefresh: async () => {
      await reports.refetch();
    },
    refreshing: isFetching,
  });
  return (
    <DashboardPageContent maxWidth="5xl" className="content-start gap-4">
      <BriefingsView
        reports={reports}
        advice="Each run produces a briefing. Trigger your first run to see one here."
        action={
          <Button asChild variant="outline" size="sm">
            <CofounderLink href={cofounderPath({ section: 'overview' })}>
              Open the overview
            </CofounderLink>
          </Button>
        }
      >
        {(briefings) => (
          <div className={cx(isFetching && 'opacity-60')}>
            <BriefingList briefings={briefings} apps={appsById(apps)} />
          </div>
        )}
      </BriefingsView>
      {pages > 1 && (
        <nav aria-label="Pages" className="flex items-center justify-center gap-3">
          <Button
            variant="outline"
            size="sm"
            disabled={page === 0 || isFetching}
            onClick={() => setPage(page - 1)}
          >
            Previous
          </Button>
          <span className="text-label text-muted tabular-nums">
            Page {page + 1} of {pages}
          </span>
          <Button
            variant="outline"
            size="sm"
            disabled={page + 1 >= pages || isFetching}
            onClick={() => setPage(page + 1)}
          >
            Next
          </Button>
        </nav>
      )}
    </DashboardPageContent>
  );
}
