/** The persona's clips: what is being made, what waits for its review, and what can be posted. */

import { CalendarClock, Check, Video, X } from 'lucide-react';
import { useState } from 'react';
import type { PublicClip, PublicPersona } from '#bridge/ugc.ts';
import type { ClipStatus } from '#common/ugc-clip.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { ApproveClipDialog } from '../clip-review/approve-clip-dialog.tsx';
import { RegenerateClipButton } from '../clip-review/regenerate-clip-button.tsx';
import { ScheduleClipDialog } from '../clip-review/schedule-clip-dialog.tsx';
import { useIsLocalUgc } from '../data/mode.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { usePersonaClips } from '../data/queries.ts';
import { LocalClipActions } from '../local-clip-actions.tsx';
import { NewClipDialog } from './new-clip-dialog.tsx';

const STATUS: Record<ClipStatus, { label: string; tone: StatusTone }> = {
  generating: { label: 'Being made', tone: 'info' },
  ready: { label: 'Waits for your review', tone: 'warning' },
  approved: { label: 'Approved', tone: 'success' },
  rejected: { label: 'Rejected', tone: 'muted' },
  failed: { label: 'Failed', tone: 'destructive' },
};

export function ClipsSection({ persona }: { persona: PublicPersona }) {
  const clips = usePersonaClips(persona.id);
  const isArchived = persona.status === 'archived';
  const [isNew, setNew] = useState(false);
  const [approved, setApproved] = useState<PublicClip | null>(null);
  const [scheduled, setScheduled] = useState<PublicClip | null>(null);
  return (
    <DashboardSection
      title={isArchived ? 'Clips' : '2. Clips'}
      description="Short videos in which the creator says your line. Check each one before it goes out."
      action={
        !isArchived && (
          <Button variant="outline" size="sm" onClick={() => setNew(true)}>
            <Video aria-hidden />
            New clip
          </Button>
        )
      }
    >
      <QueryView
        dense
        query={clips}
        failure="Couldn't load the clips"
        isEmpty={({ length }) => length === 0}
        empty={<p className="text-muted">No clips yet.</p>}
      >
        {(all) => (
          <ul className="divide-y divide-border border-t border-border">
            {all.map((clip) => (
              <ClipEntry
                key={clip.id}
                clip={clip}
                onApprove={() => setApproved(clip)}
                onSchedule={() => setScheduled(clip)}
              />
            ))}
          </ul>
        )}
      </QueryView>
      <NewClipDialog persona={persona} open={isNew} onOpenChange={setNew} />
      <ApproveClipDialog clip={approved} onClose={() => setApproved(null)} />
      <ScheduleClipDialog clip={scheduled} onClose={() => setScheduled(null)} />
    </DashboardSection>
  );
}

type ClipEntryProps = { clip: PublicClip; onApprove: () => void; onSchedule: () => void };

function ClipEntry({ clip, onApprove, onSchedule }: ClipEntryProps) {
  const { title, script, scene, caption, createdAt, scheduledFor, error } = clip;
  const { label, tone } = STATUS[clip.status];
  return (
    <li className="flex gap-5 py-5">
      <ClipPicture clip={clip} />
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div className="flex items-baseline justify-between gap-3">
          <h3 className="truncate font-medium">{title || script || 'Clip'}</h3>
          <Status tone={tone}>{label}</Status>
        </div>
        {script && title && <p className="line-clamp-4 max-w-prose">“{script}”</p>}
        {scene && <p className="line-clamp-2 max-w-prose text-label text-muted">{scene}</p>}
        {caption && (
          <p className="line-clamp-2 max-w-prose text-label text-muted">Caption: {caption}</p>
        )}
        <p className="text-caption text-faint">
          {formatDate(createdAt)} · {Math.round(clip.durationSec)} s
          {scheduledFor && ` · Planned for ${formatDate(scheduledFor)}`}
        </p>
        <Failure error={error} />
        <ClipActions clip={clip} onApprove={onApprove} onSchedule={onSchedule} />
      </div>
    </li>
  );
}

function ClipPicture({ clip: { status, videoUrl, stillUrl, title } }: { clip: PublicClip }) {
  return (
    <div className="grid aspect-9/16 w-36 shrink-0 place-items-center overflow-hidden rounded-panel bg-muted">
      {videoUrl ? (
        // biome-ignore lint/a11y/useMediaCaption: what is said is drawn into the picture or stands beside it.
        <video
          src={videoUrl}
          poster={stillUrl ?? undefined}
          aria-label={title || 'Clip'}
          controls
          playsInline
          preload="metadata"
          className="size-full object-cover"
        />
      ) : status === 'generating' ? (
        <Spinner />
      ) : (
        <Video aria-hidden className="size-5 text-muted" />
      )}
    </div>
  );
}

/** What can be done with a clip depends on its review. */
function ClipActions({ clip, onApprove, onSchedule }: ClipEntryProps) {
  const isLocal = useIsLocalUgc();
  const { updateClip } = useUgcMutations();
  const { status, videoAssetId, metadata, caption } = clip;
  if (status === 'generating' || status === 'failed') return null;
  const { isPending, error } = updateClip;
  return (
    <div className="mt-auto grid gap-2 pt-2">
      <div className="flex flex-wrap items-start gap-2">
        {status !== 'approved' && (
          <Button variant="soft" size="sm" onClick={onApprove}>
            <Check aria-hidden />
            Approve
          </Button>
        )}
        {status === 'approved' && !isLocal && (
          <Button variant="soft" size="sm" onClick={onSchedule}>
            <CalendarClock aria-hidden />
            Schedule
          </Button>
        )}
        {status !== 'rejected' && (
          <Button
            variant={status === 'approved' ? 'outline' : 'ghost'}
            size="sm"
            disabled={isPending}
            onClick={() => updateClip.mutate({ clip, status: 'rejected' })}
          >
            <X aria-hidden />
            Reject
          </Button>
        )}
        {typeof metadata.studioFileId === 'string' && <RegenerateClipButton clip={clip} />}
      </div>
      <Failure error={error} />
      {isLocal && videoAssetId && status === 'approved' && (
        <LocalClipActions assetId={videoAssetId} caption={caption} className="max-w-lg" />
      )}
    </div>
  );
}
