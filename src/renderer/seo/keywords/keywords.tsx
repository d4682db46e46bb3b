/** The rank tracker: which searches find the project, and where it stands in them. */

import { Download, Pause, Play, Plus, Trash2 } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { counted } from '#common/counted.ts';
import type { KeywordBand, KeywordSort, SeoProject } from '#common/seo.ts';
import { Button, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import type { Sorting } from '#renderer/ui/layout/sort-head.tsx';
import { TableEmpty } from '#renderer/ui/layout/table.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { useRemoveKeywords, useSeoKeywords, useSetKeywordsActive } from '../data/keywords.ts';
import { useBootstrapSeoProject, useIsImporting } from '../data/projects.ts';
import { useIsLocalSeo } from '../mode.ts';
import { usePrice } from '../prices.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoActionError } from '../workspace/notices.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { AddKeywordsDialog } from './add-keywords.tsx';
import { KeywordPane } from './keyword-pane.tsx';
import { KeywordTable, type Selection } from './keyword-table.tsx';
import { NoKeywords } from './no-keywords.tsx';
import { SeedKeywordsButton } from './seed-keywords.tsx';

const BANDS = [
  { value: 'all', label: 'All' },
  { value: 'top3', label: 'Top 3' },
  { value: 'top10', label: 'Top 10' },
  { value: 'top100', label: 'Top 100' },
  { value: 'not_ranking', label: 'Not ranking' },
] as const;

const ROWS_AT_ONCE = 100;
/** More are never told at once. */
const MOST_ROWS = 500;

export const SeoKeywordsPanel = () => (
  <SeoProjectGate>{(project) => <Keywords project={project} />}</SeoProjectGate>
);

function Keywords({ project }: { project: SeoProject }) {
  const [band, setBand] = useState<KeywordBand | 'all'>('all');
  const [typed, setTyped] = useState(useSeoProjectContext().search);
  const search = useDeferredValue(typed.trim());
  const [sorting, setSorting] = useState<Sorting<KeywordSort>>({
    key: 'position',
    isDescending: false,
  });
  const [limit, setLimit] = useState(ROWS_AT_ONCE);
  const [selection, setSelection] = useState<Selection>(new Set());
  const [openId, setOpenId] = useState<string | null>(null);
  const [isAdding, setIsAdding] = useState(false);
  const isLocal = useIsLocalSeo();
  const importing = useBootstrapSeoProject();
  const isImporting = useIsImporting(project.id);
  const price = usePrice('import');
  const query = useSeoKeywords({
    project: project.id,
    band: band === 'all' ? undefined : band,
    sort: sorting.key,
    direction: sorting.isDescending ? 'desc' : 'asc',
    search: search || undefined,
    limit,
  });
  const isFiltered = band !== 'all' || search !== '';
  return (
    <QueryView
      query={query}
      loading={<LoadingState size="page" />}
      failure="Couldn't load your keywords"
      className="m-6"
      isEmpty={({ total }) => total === 0 && !isFiltered}
      empty={<NoKeywords project={project} />}
    >
      {({ keywords, total }) => {
        const open = keywords.find(({ id }) => id === openId);
        // What is out of sight is neither paused nor removed.
        const chosen = keywords.flatMap(({ id }) => (selection.has(id) ? id : []));
        return (
          <div className="ui-fill">
            <PageBar
              actions={
                chosen.length > 0 ? (
                  <SelectionActions ids={chosen} onDone={() => setSelection(new Set())} />
                ) : (
                  <>
                    {!isLocal && <SeedKeywordsButton project={project} />}
                    {project.websiteDomain && (
                      <Button
                        variant="outline"
                        size="sm"
                        title={`The searches for which ${project.websiteDomain} already ranks. ${price}`}
                        isBusy={isImporting}
                        onClick={() => importing.mutate({ id: project.id })}
                      >
                        <Download aria-hidden />
                        {isLocal ? 'Import from your site' : 'Import'}
                      </Button>
                    )}
                    <Button size="sm" onClick={() => setIsAdding(true)}>
                      <Plus aria-hidden />
                      Add keywords
                    </Button>
                  </>
                )
              }
            >
              <SegmentedControl
                aria-label="Position"
                options={BANDS}
                value={band}
                onValueChange={setBand}
              />
              <Input
                type="search"
                aria-label="Search keywords"
                placeholder="Search…"
                value={typed}
                onChange={(event) => setTyped(event.target.value)}
                className="h-7 w-36"
              />
            </PageBar>
            <SeoActionError error={importing.error} className="mx-6 my-3" />
            {importing.data && (
              <FeedbackBanner
                tone={importing.data.bootstrap.skipped ? 'warning' : 'success'}
                className="mx-6 my-3"
              >
                {importing.data.bootstrap.message}
              </FeedbackBanner>
            )}
            <div className="flex min-h-0 flex-1">
              <KeywordTable
                {...{ keywords, sorting, selection, openId }}
                hasApp={project.appStoreUrl !== null}
                onSort={setSorting}
                onSelect={setSelection}
                onOpen={setOpenId}
                footer={
                  total > keywords.length && (
                    <TableEmpty colSpan={11} className="py-3">
                      {limit < MOST_ROWS ? (
                        <Button
                          variant="ghost"
                          size="sm"
                          onClick={() => setLimit(limit + ROWS_AT_ONCE)}
                        >
                          Show more of {formatNumber(total)}
                        </Button>
                      ) : (
                        `These are ${MOST_ROWS} of ${formatNumber(total)}: search for the others.`
                      )}
                    </TableEmpty>
                  )
                }
              />
              {open && (
                <KeywordPane keyword={open} project={project} onClose={() => setOpenId(null)} />
              )}
            </div>
            <AddKeywordsDialog projectId={project.id} open={isAdding} onOpenChange={setIsAdding} />
          </div>
        );
      }}
    </QueryView>
  );
}

/** Paused keywords cost nothing and keep their history. */
function SelectionActions({ ids, onDone }: { ids: readonly string[]; onDone: () => void }) {
  const changing = useSetKeywordsActive();
  const removing = useRemoveKeywords();
  const { error, isPending: isBusy } = changing;
  const setActive = (isActive: boolean) =>
    changing.mutate({ ids, isActive }, { onSuccess: onDone });
  return (
    <>
      <span className={error ? 'text-label text-destructive' : 'text-label text-muted'}>
        {error ? error.message : `${ids.length} selected`}
      </span>
      <Button variant="outline" size="sm" disabled={isBusy} onClick={() => setActive(false)}>
        <Pause aria-hidden />
        Pause
      </Button>
      <Button variant="outline" size="sm" disabled={isBusy} onClick={() => setActive(true)}>
        <Play aria-hidden />
        Resume
      </Button>
      <ConfirmDialog
        trigger={
          <Button variant="destructive" size="sm">
            <Trash2 aria-hidden />
            Remove
          </Button>
        }
        title={`Remove ${counted(ids.length, 'keyword')}?`}
        description="Their positions are forgotten. Paused keywords keep them."
        confirmLabel="Remove"
        run={() => removing.mutateAsync({ ids }).then(onDone)}
      />
    </>
  );
}
