/** Who else ranks for the project's searches, and for which others the project could. */

import { Plus, Radar } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { counted } from '#common/counted.ts';
import type { SeoProject } from '#common/seo.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Pane } from '#renderer/ui/layout/bar.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { useAddSeoCompetitor, useSeoCompetitors } from '../data/competitors.ts';
import { DomainIcon } from '../overview/domain-icon.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { KeywordGaps } from './keyword-gaps.tsx';

export const SeoCompetitorsPanel = () => (
  <SeoProjectGate>{(project) => <Competitors project={project} />}</SeoProjectGate>
);

function Competitors({ project }: { project: SeoProject }) {
  const query = useSeoCompetitors(project.id);
  const [chosenId, setChosenId] = useState<string | null>(null);
  return (
    <QueryView
      query={query}
      loading={<LoadingState size="page" />}
      failure="Couldn't load your competitors"
      className="m-6"
    >
      {(competitors) => {
        const chosen = competitors.find(({ id }) => id === chosenId) ?? null;
        return (
          <div className="flex min-h-0 flex-1">
            <Pane side="left" title="Competitors">
              <AddCompetitor projectId={project.id} onAdded={setChosenId} />
              {competitors.length > 0 && (
                <ul className="grid grid-cols-1 gap-px p-2 pl-4">
                  <Entry isChosen={!chosen} onChoose={() => setChosenId(null)}>
                    All competitors
                  </Entry>
                  {competitors.map((one) => (
                    <Entry
                      key={one.id}
                      isChosen={one === chosen}
                      onChoose={() => setChosenId(one.id)}
                    >
                      <DomainIcon domain={one.domain} />
                      <span className="truncate" title={one.domain}>
                        {one.label ?? one.domain}
                      </span>
                      <span
                        className="ml-auto text-caption text-faint tabular-nums"
                        title={`Ranks for ${counted(one.overlapKeywords, 'keyword')}${one.lastAnalyzedAt ? '' : ' of yours'}`}
                      >
                        {one.overlapKeywords}
                      </span>
                    </Entry>
                  ))}
                </ul>
              )}
            </Pane>
            {competitors.length === 0 ? (
              <EmptyState
                tone="plain"
                icon={Radar}
                title="No competitors yet"
                description="Scans find those that rank for your keywords. Add the domain of one to see for which searches it ranks and you don't."
              />
            ) : (
              <KeywordGaps key={chosen?.id} {...{ project, competitors, chosen }} />
            )}
          </div>
        );
      }}
    </QueryView>
  );
}

type EntryProps = { isChosen: boolean; onChoose: () => void; children: React.ReactNode };

const Entry = ({ isChosen, onChoose, children }: EntryProps) => (
  <li>
    <button
      type="button"
      aria-pressed={isChosen}
      onClick={onChoose}
      className={cx(
        'flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-muted',
        isChosen && 'bg-selected',
      )}
    >
      {children}
    </button>
  </li>
);

type AddCompetitorProps = { projectId: string; onAdded: (id: string) => void };

function AddCompetitor({ projectId, onAdded }: AddCompetitorProps) {
  const [domain, setDomain] = useState('');
  const adding = useAddSeoCompetitor();
  const add = (event: FormEvent) => {
    event.preventDefault();
    adding.mutate(
      { projectId, domain: domain.trim() },
      {
        onSuccess: ({ competitor }) => {
          setDomain('');
          onAdded(competitor.id);
        },
      },
    );
  };
  return (
    <form onSubmit={add} className="grid gap-2 border-b border-border p-3 pl-4">
      <div className="flex items-center gap-2">
        <Input
          aria-label="Domain"
          inputMode="url"
          placeholder="competitor.com"
          value={domain}
          onChange={(event) => setDomain(event.target.value)}
          className="h-7"
        />
        <Button
          type="submit"
          variant="soft"
          size="icon-sm"
          aria-label="Add competitor"
          disabled={domain.trim() === ''}
          isBusy={adding.isPending}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      <Failure error={adding.error} />
    </form>
  );
}
