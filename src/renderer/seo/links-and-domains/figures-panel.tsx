import type { ReactNode } from 'react';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { DomainIcon } from '../overview/domain-icon.tsx';

type FiguresPanelProps<Entry> = {
  title: string;
  heads: readonly [name: string, first: string, second: string];
  entries: readonly Entry[];
  empty: string;
  nameOf: (entry: Entry) => ReactNode;
  figuresOf: (entry: Entry) => readonly [ReactNode, ReactNode];
  onOpen?: (entry: Entry) => void;
};

/** What a report counts by: each with two figures. */
export function FiguresPanel<Entry>({
  title,
  heads: [name, first, second],
  entries,
  empty,
  nameOf,
  figuresOf,
  onOpen,
}: FiguresPanelProps<Entry>) {
  return (
    <DashboardTablePanel title={title}>
      <DataTable
        columns={[
          { title: name, className: 'w-full max-w-0 truncate', cell: nameOf },
          { title: first, numeric: true, cell: (entry) => figuresOf(entry)[0] },
          { title: second, numeric: true, cell: (entry) => figuresOf(entry)[1] },
        ]}
        rows={entries}
        // A report doesn't change.
        keyOf={(entry) => String(entries.indexOf(entry))}
        onOpen={onOpen}
        empty={empty}
      />
    </DashboardTablePanel>
  );
}

type DomainsPanelProps<Entry> = Omit<FiguresPanelProps<Entry>, 'nameOf' | 'onOpen'> & {
  onOpenDomain: (domain: string) => void;
};

export const DomainsPanel = <Entry extends { domain: string }>({
  onOpenDomain,
  ...panel
}: DomainsPanelProps<Entry>) => (
  <FiguresPanel
    {...panel}
    nameOf={({ domain }) => (
      <span className="flex items-center gap-2 font-medium">
        <DomainIcon domain={domain} />
        <span className="truncate">{domain}</span>
      </span>
    )}
    onOpen={({ domain }) => onOpenDomain(domain)}
  />
);
