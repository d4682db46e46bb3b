/** One clip of a persona, and what can be done with it. */

import { CalendarClock, Check, Video } from 'lucide-react';
import { useState } from 'react';
import type { PublicClip } from '#common/ugc.ts';
import { type ClipStatus, postCaptionOf } from '#common/ugc-clip.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { ClipPost, isPostOpen, useClipPost } from '../clip-review/clip-post.tsx';
import { RegenerateClipButton } from '../clip-review/regenerate-clip-button.tsx';
import { RejectClipButton } from '../clip-review/reject-clip-button.tsx';
import { useIsLocalUgc } from '../data/mode.tsx';
import { LocalClipActions } from '../local-clip-actions.tsx';

const STATUS: Record<ClipStatus, { label: string; tone: StatusTone }> = {
  generating: { label: 'Being made', tone: 'info' },
  ready: { label: 'Waits for your review', tone: 'warning' },
  approved: { label: 'Approved', tone: 'success' },
  rejected: { label: 'Rejected', tone: 'muted' },
  failed: { label: 'Failed', tone: 'destructive' },
};

type ClipEntryProps = { clip: PublicClip; onApprove: () => void; onSchedule: () => void };

export function ClipEntry({ clip, onApprove, onSchedule }: ClipEntryProps) {
  const { title, script, scene, caption, createdAt, error } = clip;
  const { label, tone } = STATUS[clip.status];
  /** The video's own, once it is known: what was asked for is only near it. */
  const [seconds, setSeconds] = useState(clip.durationSec);
  return (
    <li className="flex gap-5 py-5">
      <ClipPicture clip={clip} onLength={setSeconds} />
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
          {formatDate(createdAt)} · {Math.round(seconds)} s
        </p>
        <Failure error={error} />
        <ClipActions clip={clip} onApprove={onApprove} onSchedule={onSchedule} />
      </div>
    </li>
  );
}

type ClipPictureProps = { clip: PublicClip; onLength: (seconds: number) => void };

function ClipPicture({ clip, onLength }: ClipPictureProps) {
  const { status, videoUrl, stillUrl, title } = clip;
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
          onLoadedMetadata={({ currentTarget }) => onLength(currentTarget.duration)}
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

/** What can be done with a clip depends on its review, and on its post. */
function ClipActions({ clip, onApprove, onSchedule }: ClipEntryProps) {
  const isLocal = useIsLocalUgc();
  const { post, isUnknown, error } = useClipPost(clip);
  const { status, videoAssetId } = clip;
  if (status === 'generating') return null;
  if (status === 'failed') return <RegenerateClipButton clip={clip} />;
  const isWaiting = post !== null && isPostOpen(post);
  return (
    <div className="mt-auto grid gap-2 pt-2">
      {post && <ClipPost post={post} />}
      <div className="flex flex-wrap items-start gap-2">
        {status !== 'approved' && (
          <Button variant="soft" size="sm" onClick={onApprove}>
            <Check aria-hidden />
            Approve
          </Button>
        )}
        {status === 'approved' && !isLocal && !post && (
          <Button variant="soft" size="sm" disabled={isUnknown} onClick={onSchedule}>
            <CalendarClock aria-hidden />
            Schedule
          </Button>
        )}
        {(status !== 'rejected' || isWaiting) && (
          <RejectClipButton clip={clip} post={isWaiting ? post : null} disabled={isUnknown} />
        )}
        {!isWaiting && <RegenerateClipButton clip={clip} />}
      </div>
      <Failure error={error} />
      {isLocal && videoAssetId && status === 'approved' && (
        <LocalClipActions
          assetId={videoAssetId}
          caption={postCaptionOf(clip)}
          className="max-w-lg"
        />
      )}
    </div>
  );
}
