/** Asks for the plan of a page that can rank for one keyword. */

import { Sparkles } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { BriefRequest } from '#common/api/seo-outreach.ts';
import type { PageType } from '#common/seo-outreach.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Field, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useCreatePageBrief } from '../data/pages.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoActionError } from '../workspace/notices.tsx';
import { guessPageType, PAGE_TYPE_LABELS } from './page-types.ts';

/** With what the dialog opens. Without a type the keyword tells it. */
export type PageBriefSeed = Omit<BriefRequest, 'projectId' | 'pageType' | 'notes'> & {
  pageType?: PageType;
};

const PAGE_TYPES = Object.entries(PAGE_TYPE_LABELS).map(([value, label]) => ({
  value: value as PageType,
  label,
}));

type PageBriefDialogProps = { projectId: string; seed: PageBriefSeed | null; onClose: () => void };

export function PageBriefDialog({ projectId, seed, onClose }: PageBriefDialogProps) {
  return (
    <Dialog open={seed !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Generate page brief</DialogTitle>
          <DialogDescription>
            Title, meta, answer-first opening, outline, honest competitor positioning, CTA and
            screenshot brief — grounded in your listing and who currently ranks.
          </DialogDescription>
        </DialogHeader>
        {seed && <BriefForm {...{ projectId, seed, onClose }} />}
      </DialogContent>
    </Dialog>
  );
}

type BriefFormProps = PageBriefDialogProps & { seed: PageBriefSeed };

function BriefForm({ projectId, seed, onClose }: BriefFormProps) {
  const { navigate } = useSeoProjectContext();
  const [keyword, setKeyword] = useState(seed.keyword);
  const [pageType, setPageType] = useState(seed.pageType ?? guessPageType(seed.keyword));
  const [notes, setNotes] = useState('');
  const creating = useCreatePageBrief();
  const created = creating.data?.brief.brief;
  const generate = (event: FormEvent) => {
    event.preventDefault();
    const wanted = { ...seed, projectId, keyword: keyword.trim(), pageType };
    creating.mutate({ ...wanted, ...(notes.trim() && { notes: notes.trim() }) });
  };
  if (created) {
    return (
      <>
        <Panel tone="success" className="grid gap-1">
          <p className="font-medium">{created.title}</p>
          <p className="text-muted">{created.metaDescription}</p>
        </Panel>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Close
          </Button>
          <Button
            onClick={() => {
              onClose();
              navigate('pages');
            }}
          >
            Open in Pages
          </Button>
        </DialogFooter>
      </>
    );
  }
  return (
    <form onSubmit={generate} className="grid gap-3">
      <TextField label="Target keyword" autoFocus value={keyword} onChange={setKeyword} />
      <Field label="Page type">
        {(described) => (
          <Choice {...described} options={PAGE_TYPES} value={pageType} onChange={setPageType} />
        )}
      </Field>
      <TextAreaField
        label="Notes (optional)"
        rows={3}
        placeholder="Anything the writer must know — a feature to lead with, a claim to avoid…"
        value={notes}
        onChange={setNotes}
      />
      {seed.complaintMineId && (
        <p className="text-label text-muted">
          Grounded in the reviewer quotes from this complaint cluster.
        </p>
      )}
      <SeoActionError error={creating.error} />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" disabled={keyword.trim() === ''} isBusy={creating.isPending}>
          <Sparkles aria-hidden />
          Generate
        </Button>
      </DialogFooter>
    </form>
  );
}
