import { Clapperboard, Ellipsis } from 'lucide-react';
import type { StudioFileSummary } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { studioFileHref, UgcLink } from '../navigation.tsx';

export type FileActions = { onRename: () => void; onDuplicate: () => void; onDelete: () => void };

type FileProps = FileActions & { file: StudioFileSummary };

function Thumb({ file, className }: { file: StudioFileSummary; className: string }) {
  const { thumbnailUrl, thumbnailKind } = file;
  const fill = 'size-full object-cover';
  return (
    <span
      className={cx(
        'grid grid-rows-1 place-items-center overflow-hidden bg-muted/60 text-faint',
        className,
      )}
    >
      {!thumbnailUrl && <Clapperboard aria-hidden className="size-5" />}
      {thumbnailUrl && thumbnailKind === 'video' && (
        <video src={thumbnailUrl} muted playsInline preload="metadata" className={fill} />
      )}
      {thumbnailUrl && thumbnailKind !== 'video' && (
        <img src={thumbnailUrl} alt="" loading="lazy" className={fill} />
      )}
    </span>
  );
}

const editedAgo = ({ updatedAt }: StudioFileSummary): string =>
  `Edited ${formatRelativeTime(updatedAt)}`;

const FileMenu = ({ onRename, onDuplicate, onDelete }: FileActions) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button variant="ghost" size="icon-sm" aria-label="File actions">
        <Ellipsis aria-hidden />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <DropdownMenuItem onSelect={onRename}>Rename</DropdownMenuItem>
      <DropdownMenuItem onSelect={onDuplicate}>Duplicate</DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" onSelect={onDelete}>
        Delete
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
);

export function FileCard({ file, ...actions }: FileProps) {
  const href = studioFileHref(file.id);
  return (
    <article
      aria-label={file.name}
      className="group min-w-0 overflow-hidden rounded-panel border border-border bg-card"
    >
      <UgcLink href={href} tabIndex={-1} aria-hidden className="block w-full">
        <Thumb file={file} className="aspect-4/3 w-full" />
      </UgcLink>
      <div className="flex items-center gap-2 py-2 pr-2 pl-3">
        <UgcLink href={href} className="min-w-0 flex-1 text-left">
          <span title={file.name} className="block truncate font-medium">
            {file.name}
          </span>
          <span className="block truncate text-label text-muted">{editedAgo(file)}</span>
        </UgcLink>
        <FileMenu {...actions} />
      </div>
    </article>
  );
}

export const FileRow = ({ file, ...actions }: FileProps) => (
  <li className="flex items-center gap-4 px-3 py-2 transition-colors hover:bg-muted/50">
    <UgcLink
      href={studioFileHref(file.id)}
      className="flex min-w-0 flex-1 items-center gap-3 text-left"
    >
      <Thumb file={file} className="size-9 shrink-0 rounded-control" />
      <span title={file.name} className="truncate font-medium">
        {file.name}
      </span>
    </UgcLink>
    <span className="hidden text-label text-muted sm:block">{editedAgo(file)}</span>
    <FileMenu {...actions} />
  </li>
);
