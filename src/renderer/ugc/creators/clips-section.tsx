/** The persona's clips: what is being made, what waits for its review, and what can be posted. */

import { Video } from 'lucide-react';
import { useState } from 'react';
import type { PublicClip, PublicPersona } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ApproveClipDialog } from '../clip-review/approve-clip-dialog.tsx';
import { ScheduleClipDialog } from '../clip-review/schedule-clip-dialog.tsx';
import { usePersonaClips } from '../data/queries.ts';
import { ClipEntry } from './clip-entry.tsx';
import { NewClipDialog } from './new-clip-dialog.tsx';

const PAGE = 20;

export function ClipsSection({ persona }: { persona: PublicPersona }) {
  const [limit, setLimit] = useState(PAGE);
  const clips = usePersonaClips(persona.id, limit);
  const isArchived = persona.status === 'archived';
  const [isNew, setNew] = useState(false);
  const [approved, setApproved] = useState<PublicClip | null>(null);
  const [scheduled, setScheduled] = useState<PublicClip | null>(null);
  return (
    <DashboardSection
      title="Clips"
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
          <>
            <ul className="divide-y divide-border border-t border-border">
              {all.slice(0, limit).map((clip) => (
                <ClipEntry
                  key={clip.id}
                  clip={clip}
                  onApprove={() => setApproved(clip)}
                  onSchedule={() => setScheduled(clip)}
                />
              ))}
            </ul>
            {all.length > limit && (
              <Button
                variant="outline"
                size="sm"
                className="justify-self-center"
                isBusy={clips.isPlaceholderData}
                onClick={() => setLimit(limit + PAGE)}
              >
                Show more
              </Button>
            )}
          </>
        )}
      </QueryView>
      <NewClipDialog persona={persona} open={isNew} onOpenChange={setNew} />
      <ApproveClipDialog clip={approved} onClose={() => setApproved(null)} />
      <ScheduleClipDialog clip={scheduled} onClose={() => setScheduled(null)} />
    </DashboardSection>
  );
}
