/** All that the co-founder remembers, as a graph. */

import { BookOpenText, FileUp, Info, Plus } from 'lucide-react';
import { Suspense, useEffect, useMemo, useState } from 'react';
import { useSession } from '#renderer/data/session.ts';
import { type UserApp, useProductApps, useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Label, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { lazyScreen } from '#renderer/ui/screen.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { EmptyState, ErrorState, LoadingState } from '#renderer/ui/states.tsx';
import {
  MOST_MEMORIES,
  useMemoryEpisodes,
  useMemoryFacts,
  useMemoryLinks,
  useTriggerReflection,
} from '../../data/memory.ts';
import { useCofounderBreadcrumb } from '../../navigation.tsx';
import { AppChoice } from '../../settings/app-choice.tsx';
import { AddFactDialog } from '../actions/add-fact-dialog.tsx';
import {
  ExportButton,
  ReflectButton,
  reflectionFailure,
  TooltipButton,
} from '../actions/bar-buttons.tsx';
import { ImportDialog } from '../actions/import-dialog.tsx';
import { IngestDialog } from '../actions/ingest-dialog.tsx';
import { buildGraph, type VaultGraph } from './build-graph.ts';
import type { GraphCanvasProps } from './graph-canvas.tsx';
import { VaultInfoDialog } from './info-dialog.tsx';
import { VaultLegend } from './legend.tsx';
import { RecordPane } from './record-pane.tsx';

const GraphCanvas = lazyScreen(
  async () => (await import('./graph-canvas.tsx')).GraphCanvas,
  (props: GraphCanvasProps) => props,
);

type OpenDialog = 'add' | 'import' | 'ingest' | 'info' | null;

export function VaultPage() {
  useCofounderBreadcrumb([{ label: 'Vault' }]);
  // While the memory is being read.
  useEffect(() => void GraphCanvas.preload(), []);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? NO_APPS;
  const builds = useUserApps(userId).data ?? NO_APPS;
  const [appId, setAppId] = useState<string | null>(null);
  const [hasSuperseded, setSuperseded] = useState(false);
  const [dialog, setDialog] = useState<OpenDialog>(null);
  const [search, setSearch] = useState('');
  const memory = useMemory({ apps: builds, appId, search, hasSuperseded });
  usePageHeaderExtension({
    extraActions: (
      <AppChoice
        apps={apps}
        value={appId}
        onChange={setAppId}
        none={['All apps', 'All apps']}
        size="sm"
      />
    ),
  });
  const reflection = useTriggerReflection();
  const failure = reflectionFailure(reflection);
  const close = () => setDialog(null);
  return (
    <div className="ui-fill">
      <PageBar
        actions={
          <>
            <TooltipButton
              icon={Plus}
              label="Add fact"
              tip="Teach your co-founder something that it should always remember."
              onClick={() => setDialog('add')}
            />
            <TooltipButton
              icon={FileUp}
              label="Import"
              tip="Bring in facts and episodes from a JSON export."
              onClick={() => setDialog('import')}
            />
            <TooltipButton
              icon={BookOpenText}
              label="Teach"
              tip="Let your co-founder learn from a text, a web page, a file or a Notion page."
              onClick={() => setDialog('ingest')}
            />
            <ReflectButton appId={appId} reflection={reflection} />
            <ExportButton appId={appId} />
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label="About the vault"
              title="About the vault"
              onClick={() => setDialog('info')}
            >
              <Info aria-hidden />
            </Button>
          </>
        }
      >
        <SearchInput
          aria-label="Search the memory"
          placeholder="Search the memory"
          onSearch={setSearch}
          className="h-7 w-44"
        />
      </PageBar>
      <Failure error={failure} what="Nothing was learned" className="m-4" />
      <div className="relative flex min-h-0 flex-1 flex-col">
        {memory.graph ? (
          <>
            <VaultGraphView graph={memory.graph} />
            <div className="absolute bottom-4 left-6 flex items-center gap-4 text-label text-muted">
              <SupersededSwitch checked={hasSuperseded} onChange={setSuperseded} />
              {memory.isCut && (
                <span>
                  {search
                    ? `The best ${formatNumber(MOST_MEMORIES)} finds`
                    : `The newest ${formatNumber(MOST_MEMORIES)}: search for the others`}
                </span>
              )}
            </div>
          </>
        ) : memory.error ? (
          <ErrorState
            title="Couldn't load the memory"
            description={null}
            error={memory.error}
            onRetry={memory.reload}
            retrying={memory.isLoading}
            className="m-6"
          />
        ) : memory.isEmpty && search ? (
          <EmptyState tone="plain" title={`Nothing in the memory about “${search}”`} />
        ) : memory.isEmpty ? (
          <VaultEmptyState
            hasFilter={appId !== null}
            onAddFact={() => setDialog('add')}
            onImport={() => setDialog('import')}
          />
        ) : (
          <LoadingState className="flex-1" />
        )}
      </div>
      {memory.graph && <VaultLegend />}
      {dialog === 'add' && <AddFactDialog apps={apps} defaultAppId={appId} onClose={close} />}
      {dialog === 'import' && <ImportDialog apps={apps} onClose={close} />}
      {dialog === 'ingest' && <IngestDialog apps={apps} defaultAppId={appId} onClose={close} />}
      <VaultInfoDialog open={dialog === 'info'} onOpenChange={close} />
    </div>
  );
}

/** The same one each time: a new list would be a new graph. */
const NO_APPS: readonly UserApp[] = [];

type Shown = {
  apps: readonly UserApp[];
  appId: string | null;
  search: string;
  hasSuperseded: boolean;
};

function useMemory({ apps, appId, search, hasSuperseded }: Shown) {
  const filter = { ...(appId && { appId }), ...(search && { search }) };
  const factsQuery = useMemoryFacts(filter);
  const episodesQuery = useMemoryEpisodes(filter);
  const linksQuery = useMemoryLinks();
  const queries = [factsQuery, episodesQuery, linksQuery];
  const errors = [useLoadError(factsQuery), useLoadError(episodesQuery), useLoadError(linksQuery)];
  const facts = factsQuery.data?.facts;
  const episodes = episodesQuery.data?.episodes;
  const links = linksQuery.data?.links;
  const graph = useMemo(() => {
    if (!facts || !episodes || !links) return undefined;
    const shown = facts.filter(({ status }) => hasSuperseded || status !== 'superseded');
    if (shown.length + episodes.length === 0) return null;
    return buildGraph({ apps, facts: shown, episodes, links });
  }, [apps, facts, episodes, links, hasSuperseded]);
  return {
    graph,
    isEmpty: graph === null,
    isCut: [facts, episodes].some((listed) => listed?.length === MOST_MEMORIES),
    error: errors.find(Boolean),
    isLoading: queries.some(({ isFetching }) => isFetching),
    reload: () => {
      for (const { refetch } of queries) void refetch();
    },
  };
}

function VaultGraphView({ graph }: { graph: VaultGraph }) {
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const selected = graph.nodes.find(({ id }) => id === selectedId);
  return (
    <>
      <Suspense fallback={<LoadingState label="Loading graph…" className="flex-1" />}>
        <GraphCanvas
          data={graph}
          selectedId={selectedId}
          onNodeClick={({ id }) => setSelectedId(id)}
        />
      </Suspense>
      {/* The keyboard's way into the picture. */}
      {graph.nodes
        .filter(({ anchorId }) => !anchorId)
        .map(({ id, label }) => (
          <Button
            key={id}
            variant="secondary"
            size="sm"
            onClick={() => setSelectedId(id)}
            className="absolute top-4 left-6 z-10 not-focus:sr-only"
          >
            Open {label}
          </Button>
        ))}
      {selected && (
        <RecordPane
          node={selected}
          graph={graph}
          onSelect={setSelectedId}
          onClose={() => setSelectedId(null)}
        />
      )}
    </>
  );
}

type SupersededSwitchProps = { checked: boolean; onChange: (isOn: boolean) => void };

const SupersededSwitch = ({ checked, onChange }: SupersededSwitchProps) => (
  <Label className="text-muted">
    <Switch size="sm" checked={checked} onCheckedChange={onChange} />
    Superseded facts too
  </Label>
);

const EXAMPLES = [
  ['Brand voice', 'Minimal, premium, no exclamation marks'],
  ['Target audience', 'Indie iOS developers 25-34'],
  ['Never localize to', "ja, ko (we don't support CJK)"],
  ['Pricing constraint', "Don't propose changing the $9.99 tier"],
];

type VaultEmptyStateProps = { hasFilter: boolean; onAddFact: () => void; onImport: () => void };

function VaultEmptyState({ hasFilter, onAddFact, onImport }: VaultEmptyStateProps) {
  return (
    <EmptyState
      tone="plain"
      title={hasFilter ? 'No memory for this app yet' : 'The vault is empty'}
      description="The agent fills this automatically as it runs (it records an episode every time it proposes an action and a fact whenever it observes something stable). You can also seed it manually now to make the very first run smarter."
      action={
        <>
          <Button size="sm" onClick={onAddFact}>
            Add your first fact
          </Button>
          <Button variant="outline" size="sm" onClick={onImport}>
            Import a JSON pack
          </Button>
        </>
      }
      footer={
        <details>
          <summary className="cursor-pointer">Examples to seed quickly</summary>
          <ul className="mt-2 grid gap-1 text-left">
            {EXAMPLES.map(([key, value]) => (
              <li key={key}>
                {key} → “{value}”
              </li>
            ))}
          </ul>
        </details>
      }
    />
  );
}
