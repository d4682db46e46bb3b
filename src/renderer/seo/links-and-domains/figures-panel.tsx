import type { ReactNode } from 'react';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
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
      <TableHeader>
        <TableRow>
          <TableHead>{name}</TableHead>
          <TableHead numeric>{first}</TableHead>
          <TableHead numeric>{second}</TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {entries.length === 0 && <TableEmpty colSpan={3}>{empty}</TableEmpty>}
        {entries.map((entry, place) => {
          const [one, other] = figuresOf(entry);
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a report doesn't change
            <TableRow key={place} onClick={onOpen && (() => onOpen(entry))}>
              <TableCell className="w-full max-w-0 truncate">{nameOf(entry)}</TableCell>
              <TableCell numeric>{one}</TableCell>
              <TableCell numeric>{other}</TableCell>
            </TableRow>
          );
        })}
      </TableBody>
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
