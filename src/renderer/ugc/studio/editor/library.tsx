import { Search } from 'lucide-react';
import { type ComponentProps, useRef, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import { Popover, PopoverAnchor, PopoverContent } from '#renderer/ui/overlays/popover.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { NodeChip } from '../node-chip.tsx';
import {
  CATALOG_ITEMS,
  type CatalogItem,
  GROUP_ICON,
  PALETTE_GROUPS,
  type PaletteGroup,
  STUDIO_DRAG_TYPE,
} from './catalog.ts';

type RailButtonProps = { label: string; icon: Icon; active: boolean; onClick: () => void };

const RailButton = ({ label, icon: Mark, active, onClick }: RailButtonProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <Button
        variant="ghost"
        size="icon"
        aria-label={label}
        aria-pressed={active}
        onClick={onClick}
      >
        <Mark aria-hidden />
      </Button>
    </TooltipTrigger>
    <TooltipContent side="right">{label}</TooltipContent>
  </Tooltip>
);

type CatalogRowProps = Omit<ComponentProps<typeof CommandItem>, 'value'> & { item: CatalogItem };

export function CatalogRow({ item, ...rest }: CatalogRowProps) {
  const { label, hint, icon, tone } = item;
  return (
    <CommandItem
      value={`${label} ${hint}`}
      title={`${label}: ${hint}`}
      className="py-1.5"
      {...rest}
    >
      <NodeChip tone={tone} icon={icon} />
      <span className="grid min-w-0">
        <span className="truncate font-medium">{label}</span>
        <span className="truncate text-label text-muted">{hint}</span>
      </span>
    </CommandItem>
  );
}

type Panel = PaletteGroup | 'search';

/** A rail of groups; the one that is pressed lists its nodes over the canvas. */
export function NodeLibrary({ onAdd }: { onAdd: (item: CatalogItem) => void }) {
  const [panel, setPanel] = useState<Panel | null>(null);
  const rail = useRef<HTMLElement>(null);
  const toggle = (next: Panel) => setPanel(panel === next ? null : next);
  return (
    <Popover open={panel !== null} onOpenChange={(isOpen) => !isOpen && setPanel(null)}>
      <PopoverAnchor asChild>
        <nav
          ref={rail}
          aria-label="Node library"
          className="flex shrink-0 flex-col items-center gap-1 border-r border-border bg-card p-1.5"
        >
          <RailButton
            label="Search nodes"
            icon={Search}
            active={panel === 'search'}
            onClick={() => toggle('search')}
          />
          <span aria-hidden className="my-1 h-px w-5 bg-border" />
          {PALETTE_GROUPS.map((group) => (
            <RailButton
              key={group}
              label={group}
              icon={GROUP_ICON[group]}
              active={panel === group}
              onClick={() => toggle(group)}
            />
          ))}
        </nav>
      </PopoverAnchor>
      {panel && (
        <PopoverContent
          side="right"
          sideOffset={8}
          aria-label="Nodes"
          className="w-72 p-0"
          onOpenAutoFocus={(event) => {
            if (panel !== 'search') event.preventDefault();
          }}
          onInteractOutside={(event) => {
            // Its own button closes the panel.
            if (rail.current?.contains(event.target as Element)) event.preventDefault();
          }}
        >
          <LibraryList
            key={panel}
            groups={panel === 'search' ? PALETTE_GROUPS : [panel]}
            onChoose={(item) => {
              onAdd(item);
              setPanel(null);
            }}
          />
        </PopoverContent>
      )}
    </Popover>
  );
}

type LibraryListProps = {
  groups: readonly PaletteGroup[];
  onChoose: (item: CatalogItem) => void;
};

function LibraryList({ groups, onChoose }: LibraryListProps) {
  const [typed, setTyped] = useState('');
  const rowsOf = (group: PaletteGroup) =>
    CATALOG_ITEMS.filter((item) => item.group === group).map((item) => (
      <CatalogRow
        key={item.key}
        item={item}
        draggable
        onDragStart={({ dataTransfer }) => {
          dataTransfer.setData(STUDIO_DRAG_TYPE, item.key);
          dataTransfer.effectAllowed = 'move';
        }}
        onSelect={() => onChoose(item)}
      />
    ));
  return (
    <Command label="Nodes">
      <CommandInput placeholder="Search nodes…" value={typed} onValueChange={setTyped} />
      <CommandList className="max-h-120">
        <CommandEmpty>No node matches.</CommandEmpty>
        {/* The best match comes first, whatever its group. */}
        {typed
          ? groups.flatMap(rowsOf)
          : groups.map((group) => (
              <CommandGroup key={group} heading={group}>
                {rowsOf(group)}
              </CommandGroup>
            ))}
      </CommandList>
      <p className="border-t border-border p-3 text-label text-muted">
        Click to add, or drag onto the canvas. Double-click the canvas or press / to add at a spot.
      </p>
    </Command>
  );
}
