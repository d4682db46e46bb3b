/** The images and videos that posts use, in folders. */

import { useMutation, useQuery } from '@tanstack/react-query';
import { ChevronLeft, Ellipsis, Film, FolderPlus, Images, Upload } from 'lucide-react';
import { type ReactNode, useCallback, useRef, useState } from 'react';
import { socialMediaRoutes } from '#common/api/social.ts';
import { counted } from '#common/counted.ts';
import type { SocialFolderCrumb, SocialMediaAsset, SocialMediaFolder } from '#common/social.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey } from '#renderer/data/api/hooks.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatBytes } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { LoadFailure, QueryView } from '#renderer/ui/query-view.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import {
  assetDisplayUrl,
  assetLabel,
  isVideo,
  uploadSocialMedia,
  useCreateSocialMediaFolder,
  useDeleteSocialMediaAsset,
  useDeleteSocialMediaFolder,
  useLibraryChanged,
  useSocialMediaFolders,
  useSocialMediaLibrary,
  useUpdateSocialMediaAsset,
  useUpdateSocialMediaFolder,
} from './api/media.ts';
import { descendantFolderIds, folderPath } from './media-folders.ts';
import { MediaPicture } from './media-picker.tsx';
import { Pages, SocialEmptyState, showFromTop } from './posts-list.tsx';

const PAGE_SIZE = 48;

type Item =
  { kind: 'folder'; folder: SocialMediaFolder } | { kind: 'file'; asset: SocialMediaAsset };

/** What is being done with an item, or the making of a folder. */
type Task = { what: 'create' } | { what: 'rename' | 'move' | 'delete'; item: Item };

export function SocialMediaLibraryTab() {
  const [folderId, setFolderId] = useState<string | null>(null);
  const [{ page, search }, setShown] = useState({ page: 1, search: '' });
  const setPage = (next: number) => setShown((now) => ({ ...now, page: next }));
  const [task, setTask] = useState<Task | null>(null);
  const [preview, setPreview] = useState<SocialMediaAsset | null>(null);
  const fileInput = useRef<HTMLInputElement>(null);
  const folders = useSocialMediaFolders(folderId);
  const files = useSocialMediaLibrary({
    // A name is looked for in all folders.
    ...(search ? { search } : { folderId }),
    page,
    limit: PAGE_SIZE,
  });
  const searchFiles = useCallback(
    (text: string) => setShown((now) => (now.search === text ? now : { page: 1, search: text })),
    [],
  );
  const libraryChanged = useLibraryChanged();
  const openFolder = (id: string | null) => {
    setFolderId(id);
    setPage(1);
  };
  const upload = useMutation({
    mutationFn: (file: File) => uploadSocialMedia(file, { folderId }),
    onSuccess: () => {
      setPage(1);
      libraryChanged();
    },
  });
  const uploadButton = (
    <Button size="sm" isBusy={upload.isPending} onClick={() => fileInput.current?.click()}>
      <Upload aria-hidden />
      Upload
    </Button>
  );
  const shownFolders = page === 1 && !search ? (folders.data?.folders ?? []) : [];
  const hasFolders = folders.data?.folders.length !== 0;
  const isEmpty = page === 1 && (search !== '' || !hasFolders) && files.data?.data.length === 0;
  const isLong = search !== '' || hasFolders || (files.data?.meta.total ?? 0) > PAGE_SIZE;
  return (
    <>
      <PageBar
        actions={
          <>
            {isLong && (
              <SearchInput
                aria-label="Search the library"
                placeholder="Search…"
                onSearch={searchFiles}
                className="h-7 w-36"
              />
            )}
            {!search && (
              <Button size="sm" variant="ghost" onClick={() => setTask({ what: 'create' })}>
                <FolderPlus aria-hidden />
                New folder
              </Button>
            )}
            {!search && !isEmpty && uploadButton}
          </>
        }
      >
        {search ? (
          <span className="text-muted">In all folders</span>
        ) : (
          <LibraryBreadcrumb breadcrumbs={folders.data?.breadcrumbs ?? []} onOpen={openFolder} />
        )}
      </PageBar>
      <input
        ref={fileInput}
        type="file"
        accept="image/*,video/*"
        aria-label="File"
        className="hidden"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) upload.mutate(file);
          target.value = '';
        }}
      />
      <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-6">
        <Failure error={upload.error} otherwise="Upload failed" />
        <LoadFailure query={folders} what="the folders" />
        <QueryView
          query={files}
          failure="Couldn't load the library"
          isEmpty={() => isEmpty}
          empty={
            search ? (
              <EmptyState tone="plain" title="No files match" />
            ) : (
              <SocialEmptyState
                icon={Images}
                title={folderId ? 'Nothing in this folder yet' : 'No media yet'}
                description="Upload images and videos once, and use them in any post."
                action={uploadButton}
              />
            )
          }
        >
          {({ data, meta }) => (
            <>
              <ul
                key={`${folderId} ${page}`}
                ref={showFromTop}
                className="grid grid-cols-[repeat(auto-fill,minmax(7.5rem,1fr))] gap-x-2 gap-y-4"
              >
                {shownFolders.map((folder) => (
                  <LibraryItem
                    key={folder.id}
                    label={folder.name}
                    meta={counted(folder.assetCount + folder.folderCount, 'item')}
                    onOpen={() => openFolder(folder.id)}
                    onTask={(what) => setTask({ what, item: { kind: 'folder', folder } })}
                  >
                    <FinderFolderIcon />
                  </LibraryItem>
                ))}
                {data.map((asset) => (
                  <LibraryItem
                    key={asset.id}
                    label={assetLabel(asset)}
                    meta={formatBytes(asset.sizeBytes)}
                    onOpen={() => setPreview(asset)}
                    onTask={(what) => setTask({ what, item: { kind: 'file', asset } })}
                  >
                    <MediaPicture asset={asset} className={`${PICTURE} rounded-control bg-muted`} />
                    {isVideo(asset) && (
                      <Film aria-hidden className="absolute top-1 left-1 size-4" />
                    )}
                  </LibraryItem>
                ))}
              </ul>
              <Pages
                page={page}
                pages={Math.max(1, Math.ceil(meta.total / PAGE_SIZE))}
                onPageChange={setPage}
              />
            </>
          )}
        </QueryView>
      </div>
      {(task?.what === 'create' || task?.what === 'rename') && (
        <NameDialog task={task} parentId={folderId} onClose={() => setTask(null)} />
      )}
      {task?.what === 'move' && <MoveDialog item={task.item} onClose={() => setTask(null)} />}
      {task?.what === 'delete' && (
        <DeleteDialog
          item={task.item}
          onDeleted={() => {
            if (task.item.kind === 'file' && files.data?.data.length === 1 && page > 1) {
              setPage(page - 1);
            }
          }}
          onClose={() => setTask(null)}
        />
      )}
      {preview && <PreviewDialog asset={preview} onClose={() => setPreview(null)} />}
    </>
  );
}

type LibraryBreadcrumbProps = {
  breadcrumbs: readonly SocialFolderCrumb[];
  onOpen: (folderId: string | null) => void;
};

function LibraryBreadcrumb({ breadcrumbs, onOpen }: LibraryBreadcrumbProps) {
  const crumb = 'max-w-40 truncate rounded-control px-1 py-0.5 hover:bg-muted';
  return (
    <nav aria-label="Folders" className="flex min-w-0 items-center gap-1 text-muted">
      {breadcrumbs.length > 0 && (
        <Button
          size="icon-sm"
          variant="ghost"
          aria-label="Back"
          onClick={() => onOpen(breadcrumbs.at(-2)?.id ?? null)}
        >
          <ChevronLeft aria-hidden />
        </Button>
      )}
      <button type="button" className={crumb} onClick={() => onOpen(null)}>
        Library
      </button>
      {breadcrumbs.map(({ id, name }, index) => (
        <span key={id} className="flex min-w-0 items-center gap-1">
          /
          <button
            type="button"
            title={name}
            onClick={() => onOpen(id)}
            className={cx(crumb, index === breadcrumbs.length - 1 && 'font-medium text-foreground')}
          >
            {name}
          </button>
        </span>
      ))}
    </nav>
  );
}

const PICTURE = 'size-20 sm:size-24';

type LibraryItemProps = {
  label: string;
  meta: string;
  /** The picture. */
  children: ReactNode;
  onOpen: () => void;
  onTask: (what: 'rename' | 'move' | 'delete') => void;
};

function LibraryItem({ label, meta, children, onOpen, onTask }: LibraryItemProps) {
  return (
    <li className="group relative">
      <button
        type="button"
        title={`${label} · ${meta}`}
        onClick={onOpen}
        className="flex w-full flex-col items-center gap-2 rounded-control p-2 transition-colors hover:bg-muted"
      >
        <span className="relative">{children}</span>
        <span className="line-clamp-2 w-full text-center text-label break-words">{label}</span>
      </button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            size="icon-xs"
            variant="secondary"
            aria-label="Item actions"
            className="absolute top-1 right-1 group-focus-within:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100 sm:opacity-0"
          >
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => onTask('rename')}>Rename</DropdownMenuItem>
          <DropdownMenuItem onSelect={() => onTask('move')}>Move</DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onSelect={() => onTask('delete')}>
            Delete
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </li>
  );
}

const FinderFolderIcon = () => (
  <svg viewBox="0 0 96 96" aria-hidden className={`${PICTURE} drop-shadow-md`}>
    <path d="M8 24a6 6 0 0 1 6-6h20l8 8h40a6 6 0 0 1 6 6v40H8z" fill="#92DCFF" />
    <rect x="8" y="34" width="80" height="46" rx="6" fill="#65CAF8" />
    <path d="M16 70h64M16 74h64" stroke="#92DCFF" strokeWidth="1" />
  </svg>
);

const nameOf = (item: Item) => (item.kind === 'folder' ? item.folder.name : assetLabel(item.asset));

type NameDialogProps = {
  task: Extract<Task, { what: 'create' }> | { what: 'rename' | 'move' | 'delete'; item: Item };
  /** Where a new folder goes. */
  parentId: string | null;
  onClose: () => void;
};

function NameDialog({ task, parentId, onClose }: NameDialogProps) {
  const item = task.what === 'create' ? null : task.item;
  const [value, setValue] = useState(item ? nameOf(item) : '');
  const createFolder = useCreateSocialMediaFolder();
  const updateFolder = useUpdateSocialMediaFolder();
  const updateAsset = useUpdateSocialMediaAsset();
  const save = useMutation({
    mutationFn: (name: string): Promise<unknown> => {
      if (!item) return createFolder.mutateAsync({ name, parentId });
      return item.kind === 'folder'
        ? updateFolder.mutateAsync({ id: item.folder.id, name })
        : updateAsset.mutateAsync({ id: item.asset.id, name });
    },
    onSuccess: onClose,
  });
  const title = item ? `Rename ${item.kind}` : 'New folder';
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-sm" aria-describedby={undefined}>
        <form
          className="grid gap-4"
          onSubmit={(event) => {
            event.preventDefault();
            if (value.trim() && !save.isPending) save.mutate(value.trim());
          }}
        >
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
          </DialogHeader>
          <Input
            autoFocus
            aria-label="Name"
            value={value}
            onChange={({ target }) => setValue(target.value)}
          />
          <Failure error={save.error} otherwise="Could not save" />
          <DialogAnswers isPending={save.isPending} disabled={!value.trim()}>
            {item ? 'Rename' : 'Create'}
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}

/** A listing has one level; the places that one can move to are on all of them. */
async function readAllFolders(parentId: string | null = null): Promise<SocialMediaFolder[]> {
  const { folders } = await callApi(socialMediaRoutes.listFolders, {
    parentId: parentId ?? 'root',
  });
  const below = folders.filter(({ folderCount }) => folderCount > 0);
  const deeper = await Promise.all(below.map(({ id }) => readAllFolders(id)));
  return [...folders, ...deeper.flat()];
}

function MoveDialog({ item, onClose }: { item: Item; onClose: () => void }) {
  const folders = useQuery({
    queryKey: [...apiKey(socialMediaRoutes.listFolders), 'whole'],
    queryFn: () => readAllFolders(),
  });
  const updateFolder = useUpdateSocialMediaFolder();
  const updateAsset = useUpdateSocialMediaAsset();
  const move = useMutation({
    mutationFn: (next: string | null) =>
      item.kind === 'folder'
        ? updateFolder.mutateAsync({ id: item.folder.id, parentId: next })
        : updateAsset.mutateAsync({ id: item.asset.id, folderId: next }),
    onSuccess: onClose,
  });
  const all = folders.data ?? [];
  const own = item.kind === 'folder' ? item.folder.id : null;
  const below = own ? descendantFolderIds(all, own) : new Set<string>();
  const places = [
    { id: null, path: 'Library' },
    ...all
      .filter(({ id }) => id !== own && !below.has(id))
      .map(({ id }) => ({ id, path: folderPath(all, id) }))
      .sort((one, other) => one.path.localeCompare(other.path)),
  ];
  const now = item.kind === 'folder' ? item.folder.parentId : item.asset.folderId;
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-sm" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>Move "{nameOf(item)}" to</DialogTitle>
        </DialogHeader>
        {folders.isLoading ? (
          <LoadingState size="sm" />
        ) : (
          <ul className="-mx-2 max-h-72 overflow-y-auto">
            {places.map(({ id, path }) => (
              <li key={id}>
                <button
                  type="button"
                  title={path}
                  disabled={id === now || move.isPending}
                  onClick={() => move.mutate(id)}
                  className="w-full truncate rounded-control px-2 py-1.5 text-left transition-colors not-disabled:hover:bg-muted disabled:text-faint"
                >
                  {path}
                </button>
              </li>
            ))}
          </ul>
        )}
        <Failure error={folders.error ?? move.error} otherwise="Could not move" />
      </DialogContent>
    </Dialog>
  );
}

type DeleteDialogProps = { item: Item; onDeleted: () => void; onClose: () => void };

function DeleteDialog({ item, onDeleted, onClose }: DeleteDialogProps) {
  const deleteFolder = useDeleteSocialMediaFolder();
  const deleteAsset = useDeleteSocialMediaAsset();
  return (
    <ConfirmDialog
      isOpen
      onClose={onClose}
      title={`Delete "${nameOf(item)}"?`}
      description={
        item.kind === 'folder'
          ? 'What lies in it moves up to the folder above.'
          : 'Posts that still need this file can no longer be published.'
      }
      run={async () => {
        if (item.kind === 'folder') await deleteFolder.mutateAsync({ id: item.folder.id });
        else await deleteAsset.mutateAsync({ id: item.asset.id });
        onDeleted();
      }}
    />
  );
}

function PreviewDialog({ asset, onClose }: { asset: SocialMediaAsset; onClose: () => void }) {
  const look = 'mx-auto max-h-[72vh] max-w-full rounded-control object-contain';
  const address = assetDisplayUrl(asset);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-3xl" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate pr-8">{assetLabel(asset)}</DialogTitle>
        </DialogHeader>
        {isVideo(asset) ? (
          // biome-ignore lint/a11y/useMediaCaption: nobody has written any
          <video src={address} controls autoPlay playsInline className={look} />
        ) : (
          <img src={address} alt={assetLabel(asset)} className={look} />
        )}
      </DialogContent>
    </Dialog>
  );
}
