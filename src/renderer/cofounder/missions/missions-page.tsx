/** Jobs of several steps that the co-founder does after one approval, such as bringing an app's page into new languages. */

import { Rocket } from 'lucide-react';
import { useState } from 'react';
import { OPEN_MISSION_STATUSES } from '#common/missions.ts';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, useProductApps, useUserApps } from '#renderer/data/user-apps.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { appsById } from '../briefings/briefing-entry.tsx';
import { useApproveMission, useCancelMission, useMissions } from '../data/missions.ts';
import { useCofounderBreadcrumb } from '../navigation.tsx';
import { MissionCard } from './mission-card.tsx';
import { NewMission } from './new-mission.tsx';

const ALL = 'all';

export function MissionsPage() {
  useCofounderBreadcrumb([{ label: 'Missions' }]);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  /** The row of an app. */
  const [chosen, setChosen] = useState(ALL);
  const app = apps.find(({ id }) => id === chosen);
  const appId = app && String(app.app_id);
  const missions = useMissions(appId);
  const open = missions.data?.missions.filter(({ status }) =>
    OPEN_MISSION_STATUSES.some((one) => one === status),
  );
  usePageHeaderExtension({
    extraActions: (
      <>
        {open && <span className="text-label text-muted tabular-nums">{open.length} open</span>}
        <HeaderAppSelect apps={apps} value={app ? chosen : ALL} onChange={setChosen} />
      </>
    ),
    onRefresh: async () => {
      await missions.refetch();
    },
    refreshing: missions.isFetching,
  });
  return (
    <DashboardPageContent maxWidth="5xl" className="content-start gap-4">
      <p className="text-muted">
        Multi-step jobs the ASO agent runs end-to-end — like localizing your App Store page for
        markets that already download it. Approve once; the agent translates, saves drafts,
        publishes to App Store Connect, verifies, and reports back.
      </p>
      <NewMission />
      <MissionsPanel appId={appId} />
    </DashboardPageContent>
  );
}

/** Of all apps without one. */
function MissionsPanel({ appId }: { appId: string | undefined }) {
  const { userId } = useSession();
  const ownApps = useUserApps(userId);
  const apps = appsById(ownApps.data ?? []);
  const missions = useMissions(appId);
  const approve = useApproveMission();
  const cancel = useCancelMission();
  const error = approve.error ?? cancel.error;
  const busyWith = (missionId: string) => {
    if (approve.isPending && approve.variables.missionId === missionId) return 'approve';
    return cancel.isPending && cancel.variables.missionId === missionId ? 'cancel' : null;
  };
  return (
    <>
      <QueryView
        query={missions}
        loading={['1', '2', '3'].map((key) => <Skeleton key={key} className="h-40" />)}
        failure="Couldn't load missions"
        isEmpty={(reply) => reply.missions.length === 0}
        empty={
          <EmptyState
            icon={Rocket}
            tone="plain"
            title="No missions yet"
            description="When the ASO agent spots a high-ROI multi-step job (like localizing your App Store page for markets already downloading it), it proposes a mission here. One approval and it runs the whole pipeline."
            action={ownApps.data?.length === 0 && <AddAppButton />}
          />
        }
      >
        {(reply) =>
          reply.missions.map((mission) => {
            const app = apps.get(mission.appId);
            const { id: missionId } = mission;
            return (
              <MissionCard
                key={missionId}
                mission={mission}
                appName={app && appTitle(app)}
                busy={busyWith(missionId)}
                onApprove={() => {
                  cancel.reset();
                  approve.mutate({ missionId });
                }}
                onCancel={() => {
                  approve.reset();
                  cancel.mutate({ missionId });
                }}
              />
            );
          })
        }
      </QueryView>
      <Failure error={error} />
    </>
  );
}
