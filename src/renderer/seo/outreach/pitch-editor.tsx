import { useState } from 'react';
import type { ThreadAction } from '#common/api/seo-outreach.ts';
import type { SeoThreadDetail } from '#common/seo-outreach.ts';
import { Button, Input, Textarea } from '#renderer/ui/controls.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useThreadAction, useUpdateThread } from '../data/link-building.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';

type PitchEditorProps = { detail: SeoThreadDetail; onClose: () => void };

/** A letter can be changed until it is sent; then what came of it is told here. */
export function PitchEditor({ detail, onClose }: PitchEditorProps) {
  const { thread, opportunity, messages } = detail;
  const { id, status, contactEmail, personalizationNotes } = thread;
  const [subject, setSubject] = useState(thread.subject);
  const [body, setBody] = useState(thread.pitchBody);
  const saving = useUpdateThread();
  const acting = useThreadAction();
  const isEditable = status === 'draft' || status === 'queued';
  const isEdited = subject !== thread.subject || body !== thread.pitchBody;
  const replies = messages.filter(({ direction }) => direction === 'inbound');
  const host = opportunity && URL.parse(opportunity.url)?.host;
  const act = (action: ThreadAction, sourceUrl?: string) =>
    acting.mutate({ id, action, sourceUrl });
  return (
    <>
      <DialogHeader>
        <DialogTitle>{thread.subject}</DialogTitle>
        <DialogDescription>
          {[contactEmail ?? 'No email found — send via their contact form.', host]
            .filter(Boolean)
            .join(' · ')}
        </DialogDescription>
      </DialogHeader>
      <Input
        aria-label="Subject"
        placeholder="Subject"
        readOnly={!isEditable}
        value={subject}
        onChange={(event) => setSubject(event.target.value)}
      />
      <Textarea
        aria-label="Pitch"
        rows={12}
        readOnly={!isEditable}
        value={body}
        onChange={(event) => setBody(event.target.value)}
        className="shrink-0"
      />
      {personalizationNotes.length > 0 && (
        <Panel tone="muted" padding="sm">
          <h3 className="font-semibold">Why this page</h3>
          <ul className="list-disc pl-5 text-muted">
            {personalizationNotes.map((note) => (
              <li key={note}>{note}</li>
            ))}
          </ul>
        </Panel>
      )}
      {replies.length > 0 && (
        <section className="grid gap-2">
          <h3 className="font-semibold">Replies</h3>
          {replies.map((reply) => (
            <Panel key={reply.id} padding="sm">
              <p className="text-caption text-faint">{formatCheckTime(reply.sentAt)}</p>
              <p className="whitespace-pre-wrap">{reply.body}</p>
            </Panel>
          ))}
        </section>
      )}
      <SeoActionError error={saving.error ?? acting.error} />
      <DialogFooter>
        <Button variant="ghost" onClick={onClose} className="sm:mr-auto">
          Close
        </Button>
        {isEditable && isEdited && (
          <Button
            isBusy={saving.isPending}
            onClick={() => saving.mutate({ id, subject, pitchBody: body })}
          >
            Save changes
          </Button>
        )}
        {isEditable && (
          <>
            <Button
              variant="outline"
              disabled={acting.isPending || isEdited}
              onClick={() => act('queue')}
            >
              Queue
            </Button>
            <Button
              variant={isEdited ? 'soft' : 'default'}
              disabled={isEdited}
              isBusy={acting.isPending}
              onClick={() => act('send')}
            >
              Send now
            </Button>
          </>
        )}
        {(status === 'sent' || status === 'replied') && (
          <>
            <Button variant="outline" disabled={acting.isPending} onClick={() => act('stop')}>
              Stop follow-ups
            </Button>
            <Button disabled={acting.isPending} onClick={() => act('won', opportunity?.url)}>
              Mark as linked
            </Button>
          </>
        )}
      </DialogFooter>
    </>
  );
}
