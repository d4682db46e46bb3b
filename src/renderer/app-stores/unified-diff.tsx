/** How one text changed, as a card named after it. Nothing where it didn't. */

import { FileText } from 'lucide-react';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { buildUnifiedDiff, type DiffLine } from './line-diff.ts';

const ROW_KIND = { context: '', add: 'bg-success/15', del: 'bg-destructive/15' };
const GUTTER_KIND = { context: '', add: 'bg-success/25', del: 'bg-destructive/25' };
const SIGN = { context: '', add: '+', del: '−' };

type UnifiedDiffProps = {
  fileName: string;
  oldText: string | null | undefined;
  newText: string | null | undefined;
  /** In place of the new text. */
  copyValue?: string;
  className?: string;
};

export function UnifiedDiff({
  fileName,
  oldText,
  newText,
  copyValue,
  className,
}: UnifiedDiffProps) {
  const diff = buildUnifiedDiff(oldText, newText, fileName);
  if (!diff) return null;
  return (
    <figure className={cx('overflow-hidden rounded-panel border border-border', className)}>
      <figcaption className="flex h-8 items-center gap-2 border-b border-border bg-muted/50 pr-1 pl-3">
        <FileText aria-hidden className="size-3.5 shrink-0 text-muted" />
        <span className="min-w-0 truncate font-mono text-label" title={fileName}>
          {fileName}
        </span>
        <span className="ml-auto font-mono text-caption tabular-nums">
          <span className="text-success">+{diff.additions}</span>{' '}
          <span className="text-destructive">−{diff.deletions}</span>
        </span>
        <CopyButton text={copyValue ?? newText ?? oldText ?? fileName} label={fileName} />
      </figcaption>
      <div className="overflow-x-auto">
        <table className="w-full border-collapse font-mono text-label">
          {diff.hunks.map((hunk) => (
            <tbody key={hunk.header}>
              <tr className="bg-muted/50 text-caption text-muted">
                <td colSpan={4} className="px-3 py-0.5">
                  {hunk.header}
                </td>
              </tr>
              {hunk.lines.map((line) => (
                <DiffRow key={`${line.oldNo} ${line.newNo}`} line={line} />
              ))}
            </tbody>
          ))}
        </table>
      </div>
    </figure>
  );
}

function DiffRow({ line: { kind, oldNo, newNo, text } }: { line: DiffLine }) {
  const gutter = cx(
    'w-12 min-w-12 px-2 text-right text-caption text-muted tabular-nums select-none',
    GUTTER_KIND[kind],
  );
  return (
    <tr className={cx('align-top', ROW_KIND[kind])}>
      <td className={gutter}>{oldNo}</td>
      <td className={gutter}>{newNo}</td>
      <td className="w-5 min-w-5 text-center select-none">{SIGN[kind]}</td>
      <td className="pr-3 break-all whitespace-pre-wrap">{text || '\u00a0'}</td>
    </tr>
  );
}
