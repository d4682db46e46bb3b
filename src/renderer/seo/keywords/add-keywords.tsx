import { useState } from 'react';
import { counted } from '#common/counted.ts';
import { Textarea } from '#renderer/ui/controls.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { useAddSeoKeywords } from '../data/keywords.ts';
import { useTrackingPrice } from '../prices.ts';
import { SeoActionError } from '../workspace/notices.tsx';

/** What SEO tools and the Search Console call the column. */
const HEAD = /^\W*(keywords?|(top )?quer(y|ies)|search terms?)\W*$/i;
const FIGURE = /^\W*\d[\d.,\s]*\W*$/;

/** One a line, or with commas between them; of a pasted table the first column, without marks around it. */
export function listedIn(text: string): string[] {
  const lines = text.split('\n');
  /** Their exported tables have commas, too, and figures behind each keyword. */
  const isExported = lines.filter(hasFigures).length > 1;
  const pieces = lines.flatMap((line, index) => {
    const isTabbed = line.includes('\t');
    const cells = line.split(isTabbed ? '\t' : ',');
    if (!isTabbed && !(isExported && (index === 0 || hasFigures(line)))) return cells;
    const [first = ''] = cells;
    return cells.length > 1 && HEAD.test(first) ? [] : first;
  });
  const keywords = pieces.flatMap(
    (piece) => piece.replace(/^["“[\s]+|["”\]\s]+$/g, '').replace(/\s+/g, ' ') || [],
  );
  return [...new Set(keywords)];
}

function hasFigures(line: string): boolean {
  const [, ...others] = line.split(',');
  return others.some((cell) => FIGURE.test(cell));
}

type AddKeywordsDialogProps = {
  projectId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

export function AddKeywordsDialog({ projectId, open, onOpenChange }: AddKeywordsDialogProps) {
  const [text, setText] = useState('');
  const adding = useAddSeoKeywords();
  const keywords = listedIn(text);
  const price = useTrackingPrice(keywords.length);
  const add = () =>
    adding.mutate(
      { projectId, keywords },
      {
        onSuccess: () => {
          setText('');
          onOpenChange(false);
        },
      },
    );
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Add keywords</DialogTitle>
          <DialogDescription>
            One per line, or comma separated. Duplicates are ignored, so pasting a list twice is
            safe.
          </DialogDescription>
        </DialogHeader>
        <Textarea
          autoFocus
          aria-label="Keywords"
          rows={10}
          placeholder={'tide times app\nbest surf forecast\nfishing calendar'}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && (event.metaKey || event.ctrlKey) && keywords.length > 0)
              add();
          }}
        />
        {price && <p className="text-label text-muted tabular-nums">{price}</p>}
        <SeoActionError error={adding.error} />
        <DialogAnswers
          isPending={adding.isPending}
          disabled={keywords.length === 0}
          onConfirm={add}
        >
          Add {keywords.length > 0 ? counted(keywords.length, 'keyword') : 'keywords'}
        </DialogAnswers>
      </DialogContent>
    </Dialog>
  );
}
