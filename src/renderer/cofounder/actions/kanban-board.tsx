/**
 * Cards that are dragged from column to column, by mouse, finger or keyboard. The move stays here until
 * the card is let go: what it sets off can't be taken back.
 */

import {
  type Announcements,
  type CollisionDetection,
  closestCenter,
  DndContext,
  DragOverlay,
  type KeyboardCoordinateGetter,
  KeyboardSensor,
  MeasuringStrategy,
  MouseSensor,
  TouchSensor,
  useDraggable,
  useDroppable,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import { createContext, type ReactNode, use, useMemo, useState } from 'react';
import { createPortal } from 'react-dom';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { columnAt, type KanbanColumn, type KanbanItem, moveCard } from './move-card.ts';

type Kanban = {
  /** Where the copy of the dragged card goes that follows the pointer. */
  overlay: HTMLElement | null;
  /** The column that the card is held over. */
  target: string | null;
};

const KanbanContext = createContext<Kanban>({ overlay: null, target: null });

type KanbanProviderProps<Item extends KanbanItem> = {
  columns: readonly KanbanColumn[];
  /** Those of all columns. */
  data: readonly Item[];
  /** Gets the new order and columns once a card was let go somewhere else. */
  onDataChange: (next: readonly Item[]) => void;
  className?: string;
  children: (column: KanbanColumn, items: readonly Item[]) => ReactNode;
};

export function KanbanProvider<Item extends KanbanItem>({
  columns,
  data,
  onDataChange,
  className,
  children,
}: KanbanProviderProps<Item>) {
  const [drag, setDrag] = useState<{ id: string; items: readonly Item[] } | null>(null);
  const [overlay, setOverlay] = useState<HTMLElement | null>(null);
  const items = drag?.items ?? data;
  const target = drag ? (items.find(({ id }) => id === drag.id)?.column ?? null) : null;
  const context = useMemo(() => ({ overlay, target }), [overlay, target]);
  const sensors = useSensors(
    useSensor(MouseSensor, { activationConstraint: { distance: 8 } }),
    useSensor(TouchSensor, { activationConstraint: { delay: 200, tolerance: 8 } }),
    useSensor(KeyboardSensor, { coordinateGetter: nextPlace, keyboardCodes: KEYS }),
  );
  return (
    <KanbanContext value={context}>
      <DndContext
        sensors={sensors}
        collisionDetection={nearestPlace}
        measuring={{ droppable: { strategy: MeasuringStrategy.Always } }}
        accessibility={{ announcements: announcementsOf(columns, items) }}
        onDragStart={({ active }) => setDrag({ id: String(active.id), items: data })}
        onDragOver={({ over }) =>
          setDrag((now) => {
            if (!now) return now;
            const moved = over ? moveCard(now.items, now.id, String(over.id), columns) : data;
            return { ...now, items: moved };
          })
        }
        onDragEnd={({ over }) => {
          setDrag(null);
          if (over && drag && drag.items !== data) onDataChange(drag.items);
        }}
        onDragCancel={() => setDrag(null)}
      >
        <div
          className={className}
          // Not of a held card's columns: they would move away from under it.
          style={{ gridTemplateColumns: columns.map(widthIn(data)).join(' ') }}
        >
          {columns.map((column) =>
            children(
              column,
              items.filter((item) => item.column === column.id),
            ),
          )}
        </div>
        {createPortal(<DragOverlay>{drag && <div ref={setOverlay} />}</DragOverlay>, document.body)}
      </DndContext>
    </KanbanContext>
  );
}

/** An empty column leaves its room to the others. */
const widthIn =
  (items: readonly KanbanItem[]) =>
  ({ id }: KanbanColumn) =>
    items.some(({ column }) => column === id) ? 'minmax(11.5rem, 1fr)' : '7rem';

const COLUMN = { isColumn: true };

/** Enter opens a card, so only the space bar picks it up. */
const KEYS = { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] };

/** First the column, then the card of it that lies nearest; below the last one and elsewhere none. */
const nearestPlace: CollisionDetection = (given) => {
  const { droppableContainers: places, droppableRects: rects, collisionRect: held, active } = given;
  const pointer = given.pointerCoordinates;
  const x = pointer?.x ?? held.left + held.width / 2;
  const [column] = places
    .filter(
      ({ id, data }) => data.current?.isColumn && (!pointer || isWithin(rects.get(id), pointer)),
    )
    .toSorted((one, other) => distance(rects.get(one.id), x) - distance(rects.get(other.id), x));
  if (!column) return [];
  const cards = places.filter(({ data }) => data.current?.columnId === column.id);
  const end = Math.max(...cards.map(({ id }) => rects.get(id)?.bottom ?? 0));
  const isBelow = held.top + held.height / 2 > end && !cards.some(({ id }) => id === active.id);
  return cards.length === 0 || isBelow
    ? [{ id: column.id }]
    : closestCenter({ ...given, droppableContainers: cards });
};

type Rect = { left: number; right: number; top: number; bottom: number; width: number };

const isWithin = (rect: Rect | undefined, { x, y }: { x: number; y: number }) =>
  rect !== undefined && x >= rect.left && x <= rect.right && y >= rect.top && y <= rect.bottom;

const distance = (rect: Rect | undefined, x: number) =>
  rect ? Math.abs(rect.left + rect.width / 2 - x) : Number.POSITIVE_INFINITY;

/** The arrow keys go to the column beside, or up and down by a card's height. */
const nextPlace: KeyboardCoordinateGetter = (event, { currentCoordinates: { x, y }, context }) => {
  const held = context.collisionRect;
  if (!held) return undefined;
  event.preventDefault();
  if (event.code === 'ArrowUp') return { x, y: y - held.height };
  if (event.code === 'ArrowDown') return { x, y: y + held.height };
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.code];
  const lefts = context.droppableContainers
    .getEnabled()
    .filter(({ data }) => data.current?.isColumn)
    .map(({ id }) => context.droppableRects.get(id)?.left ?? 0)
    .toSorted((one, other) => one - other);
  const now = lefts.findLastIndex((left) => left <= held.left + held.width / 2);
  const left = step && lefts[now + step];
  return left === undefined ? undefined : { x: x + left - (lefts[now] ?? 0), y };
};

function announcementsOf(
  columns: readonly KanbanColumn[],
  items: readonly KanbanItem[],
): Announcements {
  const nameOf = (id: unknown) => items.find((item) => item.id === id)?.name ?? '';
  const columnOf = (id: unknown) => columnAt({ over: String(id), columns, items })?.name ?? '';
  return {
    onDragStart: ({ active: { id } }) =>
      `Picked up the card "${nameOf(id)}" from the "${columnOf(id)}" column`,
    onDragOver: ({ active, over }) =>
      over
        ? `Dragged the card "${nameOf(active.id)}" over the "${columnOf(over.id)}" column`
        : undefined,
    onDragEnd: ({ active, over }) =>
      over
        ? `Dropped the card "${nameOf(active.id)}" into the "${columnOf(over.id)}" column`
        : `The card "${nameOf(active.id)}" went back`,
    onDragCancel: ({ active }) => `Cancelled dragging the card "${nameOf(active.id)}"`,
  };
}

type KanbanBoardProps = {
  column: KanbanColumn;
  count: number;
  /** How many more there are than cards. */
  older: number;
  /** The end of the sentence that tells so. */
  whereOlder: string;
  /** Before the name. */
  control?: ReactNode;
  /** At the right end. */
  action?: ReactNode;
  /** The column's cards. */
  children: ReactNode;
};

export function KanbanBoard(props: KanbanBoardProps) {
  const { column, count, older, whereOlder, control, action, children } = props;
  const { setNodeRef } = useDroppable({ id: column.id, data: COLUMN });
  const isTarget = use(KanbanContext).target === column.id;
  return (
    <section
      ref={setNodeRef}
      aria-label={column.name}
      className={cx(
        'flex min-h-0 min-w-0 flex-col border-r border-border last:border-r-0',
        isTarget && 'bg-card/60 outline -outline-offset-1 outline-primary/40',
      )}
    >
      <header className="flex h-10 shrink-0 items-center gap-2 px-4.5">
        {control}
        <h2 className="font-semibold">{column.name}</h2>
        <span className="text-label text-faint tabular-nums">{formatNumber(count + older)}</span>
        {action && <div className="-mr-2 ml-auto">{action}</div>}
      </header>
      <ul className="grid min-h-0 flex-1 auto-rows-max grid-cols-[repeat(auto-fill,minmax(min(15rem,100%),1fr))] items-start gap-2 overflow-y-auto px-2 pb-4">
        {children}
        {older > 0 && (
          <li className="px-2.5 py-1 text-label text-muted">
            {formatNumber(older)} older {older === 1 ? 'one' : 'ones'} {whereOlder}
          </li>
        )}
      </ul>
    </section>
  );
}

type KanbanCardProps = {
  item: KanbanItem;
  /** Can't be dragged. */
  disabled?: boolean;
  isOpen?: boolean;
  onOpen: () => void;
  /** Over the name. */
  heading: ReactNode;
  children: ReactNode;
};

export function KanbanCard({
  item,
  disabled = false,
  isOpen = false,
  onOpen,
  heading,
  children,
}: KanbanCardProps) {
  const { overlay } = use(KanbanContext);
  const place = { id: item.id, data: { columnId: item.column } };
  const { setNodeRef: setPlace } = useDroppable(place);
  const { attributes, listeners, setNodeRef, setActivatorNodeRef, isDragging } = useDraggable({
    ...place,
    disabled,
  });
  return (
    <li
      ref={(element) => {
        setPlace(element);
        setNodeRef(element);
      }}
      tabIndex={-1}
      data-open={isOpen ? '' : undefined}
      className={cx(
        CARD,
        !disabled && 'cursor-grab',
        isDragging && 'pointer-events-none opacity-30',
      )}
      {...listeners}
    >
      {heading}
      {/* The whole card opens it; what can be pressed inside stands above that. */}
      <button
        ref={setActivatorNodeRef}
        type="button"
        onClick={onOpen}
        aria-describedby={disabled ? undefined : attributes['aria-describedby']}
        className={cx(TITLE, 'after:absolute after:inset-0')}
      >
        {item.name}
      </button>
      {children}
      {isDragging &&
        overlay &&
        createPortal(
          <div className={cx(CARD, 'cursor-grabbing bg-raised outline outline-primary/60')}>
            {heading}
            <span className={TITLE}>{item.name}</span>
            {children}
          </div>,
          overlay,
        )}
    </li>
  );
}

const TITLE = 'text-left font-medium wrap-anywhere';

const CARD =
  'relative grid shrink-0 grid-cols-1 gap-2 rounded-control border border-border bg-card p-2.5 transition-colors hover:border-strong data-open:border-strong data-open:bg-raised';
