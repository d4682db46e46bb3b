/** The flows that one can begin with, and the user's own files. */

import { Clapperboard, LayoutGrid, List, Plus, Search } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { LibraryTemplate, StudioFileSummary, TemplateCategory } from '#common/ugc.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { Button, Input, SegmentedControl, type SegmentedOption } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { CREATOR_TEMPLATES, templatePreviewUrl } from '../creator-templates.ts';
import { UgcBalance, UgcModeSwitch } from '../data/mode.tsx';
import { useStudioFiles, useStudioTemplates } from '../data/queries.ts';
import { useStudioMutations } from '../data/studio-files.ts';
import { studioFileHref, useUgcNav } from '../navigation.tsx';
import { PersonaPickerDialog, RenameDialog } from './dialogs.tsx';
import { type FileActions, FileCard, FileRow } from './files.tsx';
import { TemplateCard } from './template-card.tsx';

const BLANK = 'blank';

export function StudioGallery() {
  const { createFile } = useStudioMutations();
  const { navigateHref } = useUgcNav();
  const [picked, setPicked] = useState<LibraryTemplate | null>(null);
  const create = (templateId = BLANK, personaId?: string) =>
    createFile.mutate(
      { templateId, ...(personaId && { personaId }) },
      { onSuccess: (file) => navigateHref(studioFileHref(file.id)) },
    );
  useStudioCrumb();
  usePageHeaderExtension({
    extraActions: (
      <>
        <UgcModeSwitch />
        <UgcBalance />
        <Button size="sm" disabled={createFile.isPending} onClick={() => create()}>
          <Plus aria-hidden />
          Create new file
        </Button>
      </>
    ),
  });
  return (
    <>
      <Failure error={!picked && createFile.error} />
      <FlowLibrary
        disabled={createFile.isPending}
        onPick={(template) => (template.id === BLANK ? create() : setPicked(template))}
      />
      <MyFiles />
      <PersonaPickerDialog
        template={picked}
        pending={createFile.isPending}
        error={createFile.error}
        onClose={() => {
          setPicked(null);
          createFile.reset();
        }}
        onCreate={(personaId) => create(picked?.id, personaId)}
      />
    </>
  );
}

function useStudioCrumb(): void {
  const setBreadcrumb = useSetBreadcrumb();
  const workspace = useWorkspaceStore(({ active }) => active?.name);
  useEffect(() => {
    setBreadcrumb([{ label: workspace ? `${workspace} · Studio` : 'Studio' }]);
    return () => setBreadcrumb(null);
  }, [setBreadcrumb, workspace]);
}

const FLOW_CATEGORIES: readonly SegmentedOption<TemplateCategory | 'all'>[] = [
  { value: 'all', label: 'All' },
  { value: 'talking', label: 'Talking' },
  { value: 'tutorial', label: 'Tutorials' },
  { value: 'story', label: 'Stories' },
  { value: 'stills', label: 'Photos' },
];

/** Those whom the flow suits best or second best. */
const creatorsFor = (templateId: string) =>
  CREATOR_TEMPLATES.filter(({ flows }) => flows.slice(0, 2).includes(templateId)).map(
    ({ id, name, preview }) => ({ id, name, previewUrl: templatePreviewUrl(preview) }),
  );

const CARD = 'w-68 shrink-0';

type FlowLibraryProps = { disabled: boolean; onPick: (template: LibraryTemplate) => void };

function FlowLibrary({ disabled, onPick }: FlowLibraryProps) {
  const templates = useStudioTemplates();
  const [category, setCategory] = useState<TemplateCategory | 'all'>('all');
  return (
    <DashboardSection
      title="Flow library"
      description="Proven UGC formats. Pick one, choose a creator, and the file opens ready to run."
      action={
        <SegmentedControl
          aria-label="Flow category"
          value={category}
          onValueChange={setCategory}
          options={FLOW_CATEGORIES}
        />
      }
    >
      <QueryView
        dense
        query={templates}
        failure="Couldn't load the flows"
        loading={
          <div className="flex gap-3 overflow-hidden">
            {['a', 'b', 'c', 'd'].map((key) => (
              <Skeleton key={key} className={`h-72 ${CARD}`} />
            ))}
          </div>
        }
      >
        {(all) => (
          <div className="-mx-6 flex scroll-px-6 snap-x gap-3 overflow-x-auto px-6 pb-1 [scrollbar-width:none]">
            {all
              .filter(
                (template) =>
                  category === 'all' || template.category === category || template.id === BLANK,
              )
              .map((template) => (
                <TemplateCard
                  key={template.id}
                  template={template}
                  creators={creatorsFor(template.id)}
                  price={
                    template.estimatedUsd === undefined
                      ? null
                      : `≈ ${formatUsd(template.estimatedUsd)}`
                  }
                  disabled={disabled}
                  onPick={() => onPick(template)}
                  className={`snap-start ${CARD}`}
                />
              ))}
          </div>
        )}
      </QueryView>
    </DashboardSection>
  );
}

type FilesView = 'grid' | 'list';

const VIEW_OPTIONS: readonly SegmentedOption<FilesView>[] = [
  { value: 'grid', icon: LayoutGrid, 'aria-label': 'Grid' },
  { value: 'list', icon: List, 'aria-label': 'List' },
];

const GRID = 'grid grid-cols-2 gap-3 md:grid-cols-3 lg:grid-cols-4';

function MyFiles() {
  const files = useStudioFiles();
  const { renameFile, duplicateFile, deleteFile } = useStudioMutations();
  const [search, setSearch] = useState('');
  const [view, setView] = useState<FilesView>('grid');
  const [renamed, setRenamed] = useState<StudioFileSummary | null>(null);
  const [deleted, setDeleted] = useState<StudioFileSummary | null>(null);
  const wanted = search.trim().toLowerCase();
  const actionsOf = (file: StudioFileSummary): FileActions => ({
    onRename: () => setRenamed(file),
    onDuplicate: () => duplicateFile.mutate(file.id),
    onDelete: () => setDeleted(file),
  });
  return (
    <DashboardSection
      title="My files"
      action={
        <>
          <span className="relative">
            <Search
              aria-hidden
              className="pointer-events-none absolute top-2 left-2.5 size-3.5 text-muted"
            />
            <Input
              type="search"
              aria-label="Search files"
              placeholder="Search"
              className="h-7 w-48 pl-8 text-label"
              value={search}
              onChange={(event) => setSearch(event.target.value)}
            />
          </span>
          <SegmentedControl
            aria-label="View"
            value={view}
            onValueChange={setView}
            options={VIEW_OPTIONS}
          />
        </>
      }
    >
      <Failure error={duplicateFile.error} />
      <QueryView
        dense
        query={files}
        failure="Couldn't load your files"
        loading={
          <div className={GRID}>
            {['a', 'b', 'c', 'd'].map((key) => (
              <Skeleton key={key} className="h-52" />
            ))}
          </div>
        }
      >
        {(all) => {
          const shown = all.filter(({ name }) => name.toLowerCase().includes(wanted));
          if (shown.length === 0) {
            return <NoFiles isSearch={wanted !== ''} onClear={() => setSearch('')} />;
          }
          return view === 'grid' ? (
            <div className={GRID}>
              {shown.map((file) => (
                <FileCard key={file.id} file={file} {...actionsOf(file)} />
              ))}
            </div>
          ) : (
            <ul className="divide-y divide-border overflow-hidden rounded-panel border border-border">
              {shown.map((file) => (
                <FileRow key={file.id} file={file} {...actionsOf(file)} />
              ))}
            </ul>
          );
        }}
      </QueryView>
      <RenameDialog
        file={renamed}
        pending={renameFile.isPending}
        error={renameFile.error}
        onClose={() => {
          setRenamed(null);
          renameFile.reset();
        }}
        onSave={(name) =>
          renamed &&
          renameFile.mutate({ fileId: renamed.id, name }, { onSuccess: () => setRenamed(null) })
        }
      />
      <ConfirmDialog
        isOpen={deleted !== null}
        onClose={() => setDeleted(null)}
        title="Delete file?"
        description={`“${deleted?.name}” and its canvas will be deleted. Generated media stays in your Library.`}
        run={() => deleted && deleteFile.mutateAsync(deleted.id)}
      />
    </DashboardSection>
  );
}

const NoFiles = ({ isSearch, onClear }: { isSearch: boolean; onClear: () => void }) =>
  isSearch ? (
    <EmptyState
      dense
      tone="dashed"
      icon={Search}
      title="No files match"
      description="Try another name."
      action={
        <Button variant="outline" size="sm" onClick={onClear}>
          Clear search
        </Button>
      }
    />
  ) : (
    <EmptyState
      dense
      tone="dashed"
      icon={Clapperboard}
      title="No files yet"
      description="Start from a workflow above or create a blank file."
    />
  );
