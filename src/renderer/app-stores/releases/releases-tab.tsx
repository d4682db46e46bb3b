/** Plans releases of an app's store texts beside what happened to the live app. */

import { Plus, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { StoreListing } from '#renderer/data/store-listings.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatCompact, formatDateLong } from '#renderer/ui/formatters.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { FrameHeading } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { LoadFailure, useLoadError } from '#renderer/ui/query-view.tsx';
import { ErrorState, getErrorMessage } from '#renderer/ui/states.tsx';
import { type AppVersion, openDraft } from '../app-versions-store.ts';
import { ReleaseCalendar } from '../release-calendar/release-calendar.tsx';
import { NewReleaseDialog } from './new-release-dialog.tsx';
import { useAppTimeline, useAppVersions, useCreateRelease, useRefreshHistory } from './queries.ts';
import { VersionEditor } from './version-editor.tsx';

const messageOf = (error: Error | null, otherwise: string) =>
  error && (getErrorMessage(error) ?? otherwise);

type ReleasesTabProps = {
  userId: string;
  /** The build whose texts are planned. */
  app: UserApp;
  listing: StoreListing | null;
  storeCountry: string;
};

export function ReleasesTab({ userId, app, listing, storeCountry }: ReleasesTabProps) {
  const platform = normalizePlatform(app.platform);
  const versionsQuery = useAppVersions(app.id);
  const timeline = useAppTimeline(userId, app.id, storeCountry);
  const loadError = useLoadError(versionsQuery);
  const create = useCreateRelease(app.id, storeCountry);
  const refresh = useRefreshHistory(app.id, storeCountry);
  const [isPlanning, setIsPlanning] = useState(false);
  const createError = messageOf(create.error, 'Failed to create release draft.');
  const actionError =
    messageOf(refresh.error, 'Failed to refresh release history.') ??
    (isPlanning ? null : createError);
  const [selected, setSelected] = useState<AppVersion | null>(null);

  const { data: versions = [] } = versionsQuery;
  const count = (status: AppVersion['status']) =>
    versionsQuery.data && versions.filter((version) => version.status === status).length;
  const { version = null, lastUpdateDate } = listing ?? {};
  usePageHeaderExtension({
    extraActions: (
      <>
        {app.is_live && (
          <Button
            variant="outline"
            size="sm"
            isBusy={refresh.isPending}
            onClick={() => refresh.mutate(undefined)}
          >
            <RefreshCw aria-hidden />
            {refresh.isPending ? 'Scanning…' : 'Refresh history'}
          </Button>
        )}
        <Button
          size="sm"
          isBusy={create.isPending}
          onClick={() => {
            create.reset();
            refresh.reset();
            setIsPlanning(true);
          }}
        >
          <Plus aria-hidden />
          {create.isPending ? 'Creating…' : 'New release'}
        </Button>
      </>
    ),
  });
  return (
    <div className="flex flex-col gap-4">
      <FrameHeading
        title="Release Intelligence"
        description="Plan metadata drafts, compare store releases and keep a timeline for this app."
      />
      <Failure error={actionError} />
      <MetricStrip>
        <KpiTile label="Drafts" value={formatCompact(count('draft'))} />
        <KpiTile label="Released" value={formatCompact(count('released'))} />
        <KpiTile label="Store latest" value={version ? `v${version}` : '—'} />
        <KpiTile label="Last update" value={formatDateLong(lastUpdateDate)} />
      </MetricStrip>
      {loadError ? (
        <ErrorState
          dense
          title="Couldn't load releases"
          description={null}
          error={loadError}
          onRetry={() => void versionsQuery.refetch()}
          retrying={versionsQuery.isFetching}
        />
      ) : (
        <>
          <LoadFailure query={timeline} what="the store history" />
          <ReleaseCalendar
            platform={platform}
            events={timeline.data ?? []}
            versions={versions}
            onOpenVersion={setSelected}
            loading={versionsQuery.isLoading || timeline.isLoading}
            scanning={refresh.isPending}
            storeLastRelease={lastUpdateDate ? { occurredAt: lastUpdateDate, version } : null}
          />
        </>
      )}
      <NewReleaseDialog
        open={isPlanning}
        onOpenChange={setIsPlanning}
        platform={platform}
        draft={openDraft(versions)}
        busy={create.isPending}
        error={createError}
        onSubmit={create.mutateAsync}
      />
      {selected && (
        <VersionEditor
          userAppId={app.id}
          platform={platform}
          liveAppId={app.is_live ? app.store_app_id : null}
          storeCountry={storeCountry}
          listing={listing}
          versions={versions}
          firstVersionId={selected.id}
          onClose={() => setSelected(null)}
        />
      )}
    </div>
  );
}
