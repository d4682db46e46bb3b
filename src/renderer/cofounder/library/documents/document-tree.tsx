import { Ellipsis, FileText, Folder, FolderOpen, Pin } from 'lucide-react';
import { useState } from 'react';
import {
  type DocumentVisibility,
  fileOf,
  isProtectedPath,
  type ListedDocument,
} from '#common/api/documents.ts';
import { AppIcon, AppOptionLabel } from '#renderer/data/app-labels.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { VirtualList } from '#renderer/ui/layout/virtual-list.tsx';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { folderOf, groupByFolder } from './folders.ts';
import { appNameOf, COMPANY_SCOPE, scopeValue, VISIBILITY_OPTIONS } from './readers.ts';

type MetadataPatch =
  { alwaysInject: boolean } | { visibility: DocumentVisibility } | { appId: string | null };

type DocumentTreeProps = {
  documents: readonly ListedDocument[];
  apps: readonly UserApp[];
  selectedPath: string | null;
  isPending: (path: string) => boolean;
  onSelect: (path: string) => void;
  onUpdateMeta: (path: string, patch: MetadataPatch) => void;
  onRequestDelete: (path: string) => void;
};

/** With more of them the folders begin closed: the last ones would be out of reach. */
const ALL_IN_REACH = 200;

export function DocumentTree({
  documents,
  apps,
  selectedPath,
  isPending,
  onSelect,
  onUpdateMeta,
  onRequestDelete,
}: DocumentTreeProps) {
  const [chosen, setChosen] = useState<Readonly<Record<string, boolean>>>({});
  const isOpen = (folder: string) =>
    chosen[folder] ??
    (documents.length <= ALL_IN_REACH || folder === '' || folder === folderOf(selectedPath ?? ''));
  const entries = groupByFolder(documents).flatMap(({ folder, documents: inside }) => [
    folder,
    ...(isOpen(folder) ? inside : []),
  ]);
  return (
    <VirtualList
      aria-label="Documents"
      items={entries}
      keyOf={(entry) => (typeof entry === 'string' ? `folder ${entry}` : entry.path)}
      estimatedHeight={28}
    >
      {(entry, place) =>
        typeof entry === 'string' ? (
          <FolderRow
            folder={entry}
            isFirst={place === 0}
            isOpen={isOpen(entry)}
            onToggle={() => setChosen({ ...chosen, [entry]: !isOpen(entry) })}
          />
        ) : (
          <TreeRow
            document={entry}
            apps={apps}
            active={entry.path === selectedPath}
            pending={isPending(entry.path)}
            onSelect={onSelect}
            onUpdateMeta={(patch) => onUpdateMeta(entry.path, patch)}
            onRequestDelete={() => onRequestDelete(entry.path)}
          />
        )
      }
    </VirtualList>
  );
}

type FolderRowProps = {
  folder: string;
  isFirst: boolean;
  isOpen: boolean;
  onToggle: () => void;
};

function FolderRow({ folder, isFirst, isOpen, onToggle }: FolderRowProps) {
  const Icon = isOpen ? FolderOpen : Folder;
  return (
    <h3 className={cx('pb-1', !isFirst && 'pt-3')}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex w-full items-center gap-2 rounded-control px-2 text-left text-label text-muted hover:text-foreground"
      >
        <Icon aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate" title={folder || undefined}>
          {folder || 'Workspace root'}
        </span>
      </button>
    </h3>
  );
}

type RowActions = {
  document: ListedDocument;
  apps: readonly UserApp[];
  pending: boolean;
  onUpdateMeta: (patch: MetadataPatch) => void;
  onRequestDelete: () => void;
};

type TreeRowProps = RowActions & { active: boolean; onSelect: (path: string) => void };

function TreeRow({ active, onSelect, ...row }: TreeRowProps) {
  const { path, alwaysInject, visibility } = row.document;
  return (
    <div
      className={cx(
        'group flex h-7 items-center rounded-control pr-0.5 hover:bg-muted',
        active ? 'bg-muted' : 'text-muted',
      )}
    >
      <button
        type="button"
        aria-current={active}
        onClick={() => onSelect(path)}
        className="flex h-full min-w-0 flex-1 items-center gap-2 pl-2 text-left"
      >
        <FileText aria-hidden className="size-3.5 shrink-0 text-faint" />
        <span className="min-w-0 flex-1 truncate">{fileOf(path)}</span>
        <ScopeMark {...row} />
        {alwaysInject && <AlwaysInjected />}
        {visibility === 'private' && <Tag>private</Tag>}
      </button>
      <DocumentRowMenu {...row} />
    </div>
  );
}

const Tag = ({ children }: { children: string }) => (
  <span className="text-caption text-faint uppercase">{children}</span>
);

export const AlwaysInjected = () => (
  <Pin role="img" aria-label="Always injected" className="size-3.5 shrink-0 text-warning" />
);

function ScopeMark({ document: { appId }, apps }: Pick<RowActions, 'document' | 'apps'>) {
  if (!appId) return null;
  const app = apps.find(({ app_id }) => String(app_id) === appId);
  return (
    <span title={`Only ${appNameOf(appId, apps)} briefings`} className="shrink-0">
      {app?.app_icon_url ? <AppIcon size="sm" app={app} appId={appId} /> : <Tag>app</Tag>}
    </span>
  );
}

function DocumentRowMenu({ document, apps, pending, onUpdateMeta, onRequestDelete }: RowActions) {
  const { path, alwaysInject, visibility, appId } = document;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={`Actions for ${fileOf(path)}`}
          isBusy={pending}
          className="opacity-40 group-focus-within:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100"
        >
          <Ellipsis aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-72">
        <DropdownMenuLabel className="wrap-anywhere">{path}</DropdownMenuLabel>
        <DropdownMenuCheckboxItem
          checked={alwaysInject}
          onCheckedChange={(isInjected) => onUpdateMeta({ alwaysInject: isInjected })}
        >
          Inject into every briefing
        </DropdownMenuCheckboxItem>
        <DropdownMenuSub>
          <DropdownMenuSubTrigger>Visibility</DropdownMenuSubTrigger>
          <DropdownMenuSubContent className="max-w-72">
            <DropdownMenuRadioGroup
              value={visibility}
              onValueChange={(value) => onUpdateMeta({ visibility: value as DocumentVisibility })}
            >
              {VISIBILITY_OPTIONS.map(({ value, label, hint }) => (
                <DropdownMenuRadioItem key={value} value={value}>
                  <span className="grid">
                    {label}
                    <span className="text-label text-muted">{hint}</span>
                  </span>
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
        {apps.length > 0 && !isProtectedPath(path) && (
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>Read by</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuRadioGroup
                value={appId ?? COMPANY_SCOPE}
                onValueChange={(value) => onUpdateMeta({ appId: scopeValue(value) })}
              >
                <DropdownMenuRadioItem value={COMPANY_SCOPE}>Every app</DropdownMenuRadioItem>
                {apps.map((app) => (
                  <DropdownMenuRadioItem key={app.id} value={String(app.app_id)}>
                    <AppOptionLabel app={app} truncate={false} />
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
        )}
        <DropdownMenuSeparator />
        <DropdownMenuItem variant="destructive" onSelect={onRequestDelete}>
          Delete
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
