/** What reviewers of chosen apps complain of: each theme is a page that people search for. */

import { MessageSquareWarning, Plus, X } from 'lucide-react';
import { useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import { counted } from '#common/counted.ts';
import type { SeoProject } from '#common/seo.ts';
import type { MinedApp, SeoComplaintMine } from '#common/seo-outreach.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { StoreAppFinder, type StorePlace } from '#renderer/data/store-app-finder.tsx';
import { type StoreHit, StoreHitRow, storeIdOf } from '#renderer/data/store-hits.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { PageBar, Pane } from '#renderer/ui/layout/bar.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState, Status, type StatusTone } from '#renderer/ui/states.tsx';
import { useComplaintMines, useStartComplaintMine } from '../data/pages.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { MineDetail } from './mine-detail.tsx';

export const SeoComplaintsPanel = () => (
  <SeoProjectGate>{(project) => <Complaints project={project} />}</SeoProjectGate>
);

type PickedApp = Omit<MinedApp, 'lowRatingCount'>;

const NOBODY: readonly PickedApp[] = [];

function Complaints({ project }: { project: SeoProject }) {
  const [apps, setApps] = useKeptChoice(`seo complaints ${project.id}`, NOBODY);
  const [isPicking, setIsPicking] = useState(false);
  const [chosenId, setChosenId] = useState<string | null>(null);
  const query = useComplaintMines(project.id);
  const starting = useStartComplaintMine();
  const start = () =>
    starting.mutate(
      { projectId: project.id, apps: [...apps] },
      { onSuccess: ({ mine }) => setChosenId(mine.id) },
    );
  return (
    <>
      <PageBar
        actions={
          <Button
            size="sm"
            disabled={apps.length === 0}
            isBusy={starting.isPending}
            onClick={start}
          >
            <MessageSquareWarning aria-hidden />
            Read their reviews
          </Button>
        }
      >
        {apps.map((app) => (
          <Button
            key={`${app.platform} ${app.appId}`}
            variant="secondary"
            size="sm"
            title={`Leave out ${app.name}`}
            onClick={() => setApps(apps.filter((one) => one !== app))}
          >
            {app.iconUrl && <img src={app.iconUrl} alt="" className="size-4 rounded-[4px]" />}
            <span className="max-w-36 truncate">{app.name}</span>
            <X aria-hidden className="text-muted" />
          </Button>
        ))}
        <Button
          variant={apps.length > 0 ? 'outline' : 'default'}
          size="sm"
          onClick={() => setIsPicking(true)}
        >
          <Plus aria-hidden />
          Add app
        </Button>
      </PageBar>
      <SeoActionError error={starting.error} className="mx-6 my-3" />
      <QueryView
        query={query}
        loading={<LoadingState size="page" />}
        failure="Couldn't load the runs"
        className="m-6"
        isEmpty={({ length }) => length === 0}
        empty={
          <EmptyState
            tone="plain"
            icon={MessageSquareWarning}
            title="What do their users miss?"
            description="Add competing apps: their low-rated reviews become themes, each with the searches that it stands for and a page to write."
          />
        }
      >
        {(mines) => {
          const shownId = chosenId ?? mines[0]?.id;
          return (
            <div className="flex min-h-0 flex-1">
              <Pane side="left" title="Runs">
                <MineList mines={mines} activeId={shownId} onSelect={setChosenId} />
              </Pane>
              <div className="min-w-0 flex-1 overflow-y-auto">
                {shownId && <MineDetail key={shownId} mineId={shownId} projectId={project.id} />}
              </div>
            </div>
          );
        }}
      </QueryView>
      <AppPicker
        apps={apps}
        open={isPicking}
        onOpenChange={setIsPicking}
        onPick={(app) => setApps([...apps, app])}
      />
    </>
  );
}

type MineListProps = {
  mines: readonly SeoComplaintMine[];
  activeId: string | undefined;
  onSelect: (id: string) => void;
};

const MineList = ({ mines, activeId, onSelect }: MineListProps) => (
  <ul className="grid grid-cols-1 gap-px p-2 pl-4">
    {mines.map((mine) => (
      <li key={mine.id}>
        <button
          type="button"
          aria-pressed={mine.id === activeId}
          onClick={() => onSelect(mine.id)}
          className={cx(
            'grid w-full rounded-control px-2 py-1.5 text-left transition-colors hover:bg-muted',
            mine.id === activeId && 'bg-selected',
          )}
        >
          <span className="flex items-center justify-between gap-2">
            {counted(mine.apps.length, 'app')}
            <MineStatus status={mine.status} />
          </span>
          <span className="text-caption text-faint">
            {mine.status === 'done'
              ? `${counted(mine.clusters.length, 'theme')} · ${counted(mine.reviewCount, 'review')}`
              : formatCheckTime(mine.createdAt)}
          </span>
        </button>
      </li>
    ))}
  </ul>
);

const TONES: Readonly<Record<SeoComplaintMine['status'], StatusTone>> = {
  queued: 'info',
  running: 'info',
  done: 'success',
  failed: 'destructive',
};

const MineStatus = ({ status }: Pick<SeoComplaintMine, 'status'>) => (
  <Status tone={TONES[status]}>{capitalized(status)}</Status>
);

type AppPickerProps = {
  apps: readonly PickedApp[];
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onPick: (app: PickedApp) => void;
};

function AppPicker({ apps, open, onOpenChange, onPick }: AppPickerProps) {
  const [place, setPlace] = useState<StorePlace>({ platform: 'apple', country: 'us' });
  const rowOf = (hit: StoreHit) => {
    const appId = storeIdOf(hit);
    const isPicked = apps.some((app) => app.platform === place.platform && app.appId === appId);
    const app = { platform: place.platform, appId, name: hit.title, iconUrl: hit.iconUrl ?? null };
    return (
      <StoreHitRow
        key={appId}
        hit={hit}
        action={
          <Button variant="soft" size="sm" disabled={isPicked} onClick={() => onPick(app)}>
            {isPicked ? 'Added' : 'Add'}
          </Button>
        }
      />
    );
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Whose reviews?</DialogTitle>
          <DialogDescription>
            Apps that solve the same problem as yours tell the most.
          </DialogDescription>
        </DialogHeader>
        <StoreAppFinder place={place} onPlaceChange={setPlace} rowOf={rowOf} />
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Done
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
