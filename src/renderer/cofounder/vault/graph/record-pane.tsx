/** The record behind a node, and what its owner can do with it. */

import type { ReactNode } from 'react';
import type { StoredEpisode, StoredFact } from '#common/api/memory.ts';
import { counted } from '#common/counted.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDateLong, formatPercent } from '#renderer/ui/formatters.ts';
import { Pane, Properties } from '#renderer/ui/layout/bar.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { useApproveMemoryFact, useSupersedeMemoryFact } from '../../data/memory.ts';
import { KIND_LABELS } from '../fact-kinds.ts';
import type { VaultGraph, VaultNode } from './build-graph.ts';

type RecordPaneProps = {
  node: VaultNode;
  graph: VaultGraph;
  onSelect: (nodeId: string) => void;
  onClose: () => void;
};

export function RecordPane({ node, graph, onSelect, onClose }: RecordPaneProps) {
  const { fact, episode } = node;
  return (
    <Pane
      side="right"
      title={episode ? 'Episode' : node.label}
      className="absolute inset-y-0 right-0 z-10"
      onClose={onClose}
    >
      <div className="grid gap-4 p-4">
        {fact ? (
          <FactRecord key={fact.id} fact={fact} />
        ) : episode ? (
          <EpisodeRecord episode={episode} />
        ) : (
          <AnchorRecord node={node} graph={graph} onSelect={onSelect} />
        )}
      </div>
    </Pane>
  );
}

const STATUS: Readonly<Record<StoredFact['status'], { label: string; tone: StatusTone }>> = {
  active: { label: 'In use', tone: 'success' },
  pending: { label: 'Waits for your approval', tone: 'warning' },
  superseded: { label: 'No longer used', tone: 'muted' },
};

function FactRecord({ fact }: { fact: StoredFact }) {
  const approve = useApproveMemoryFact();
  const supersede = useSupersedeMemoryFact();
  const { id, status } = fact;
  const state = <Status tone={STATUS[status].tone}>{STATUS[status].label}</Status>;
  const isBusy = approve.isPending || supersede.isPending;
  const error = approve.error ?? supersede.error;
  return (
    <>
      <Text>{fact.value}</Text>
      {status !== 'superseded' && (
        <div className="flex gap-2">
          {status === 'pending' && (
            <Button
              variant="soft"
              size="sm"
              disabled={isBusy}
              isBusy={approve.isPending}
              onClick={() => approve.mutate({ id })}
            >
              Approve
            </Button>
          )}
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            isBusy={supersede.isPending}
            onClick={() => supersede.mutate({ id })}
          >
            Supersede
          </Button>
        </div>
      )}
      <Failure error={error} />
      <Properties
        values={[
          ['Status', state],
          ['Kind', KIND_LABELS[fact.kind].label],
          ['From', fact.source === 'user' ? 'You' : 'Your co-founder'],
          ['Confidence', formatPercent(fact.confidence, 0)],
          ['Importance', formatPercent(fact.importance, 0)],
          ['Changed', formatDateLong(fact.updated_at)],
          ...(fact.expires_at ? [['Forgotten on', formatDateLong(fact.expires_at)] as const] : []),
        ]}
      />
      {fact.previous_value && <Text label="Before">{fact.previous_value}</Text>}
    </>
  );
}

type TextProps = { label?: string; children: ReactNode };

const Text = ({ label, children }: TextProps) => (
  <div>
    {label && <h3 className="text-label text-muted">{label}</h3>}
    <p className="wrap-anywhere whitespace-pre-wrap">{children}</p>
  </div>
);

function EpisodeRecord({ episode }: { episode: StoredEpisode }) {
  const { summary, observed_outcome, created_at, outcome_observed_at } = episode;
  return (
    <>
      <Text label="What was done">{summary}</Text>
      <Text label="What came of it">{observed_outcome || 'Not measured yet'}</Text>
      <Properties
        values={[
          ['Done', formatDateLong(created_at)],
          ['Measured', formatDateLong(outcome_observed_at)],
        ]}
      />
    </>
  );
}

type AnchorRecordProps = Pick<RecordPaneProps, 'node' | 'graph' | 'onSelect'>;

/** Leads to all that belongs to an app, also without a mouse. */
function AnchorRecord({ node, graph, onSelect }: AnchorRecordProps) {
  const owned = graph.nodes.filter(({ anchorId }) => anchorId === node.id);
  return (
    <>
      <p className="text-muted">
        {counted(owned.length, 'record')} {node.kind === 'app' ? 'about this app' : 'for all apps'}.
      </p>
      <ul className="-mx-2 grid">
        {owned.map(({ id, label }) => (
          <li key={id}>
            <button
              type="button"
              onClick={() => onSelect(id)}
              className="flex h-7 w-full items-center rounded-control px-2 text-left text-muted hover:bg-muted hover:text-foreground"
            >
              <span className="truncate">{label}</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
