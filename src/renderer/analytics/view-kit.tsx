/** What the analytics screens are put together from: sections, strips of figures, switches. */

import { Children, type ReactNode } from 'react';
import { SegmentedControl, type SegmentedOption } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Panel, panelVariants } from '#renderer/ui/layout/panel.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';

type Heading = { title?: ReactNode; description?: ReactNode; actions?: ReactNode };

export function SectionHeading({
  title,
  description,
  actions,
  as: Title = 'h3',
}: Heading & { as?: 'h2' | 'h3' }) {
  return (
    <header className="flex min-w-0 flex-wrap items-start justify-between gap-x-4 gap-y-2">
      <div className="min-w-0 flex-1 basis-48">
        {title && <Title className="font-semibold">{title}</Title>}
        {description && <p className="text-label text-muted">{description}</p>}
      </div>
      {actions && <div className="flex shrink-0 flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
}

type SectionProps = Heading & {
  /** Scrolls sideways under the heading. */
  toolbar?: ReactNode;
  /** Without a panel around it. */
  plain?: boolean;
  className?: string;
  bodyClassName?: string;
  children?: ReactNode;
};

export function Section({
  title,
  description,
  actions,
  toolbar,
  plain = false,
  className,
  bodyClassName,
  children,
}: SectionProps) {
  const heading = (title || description || actions) && (
    <SectionHeading {...{ title, description, actions }} as={plain ? 'h2' : 'h3'} />
  );
  if (plain) {
    return (
      <section className={cx('flex min-w-0 flex-col gap-3', className)}>
        {heading}
        {children}
      </section>
    );
  }
  return (
    <Panel
      tone="default"
      padding="none"
      className={cx('@container flex h-full min-w-0 flex-col overflow-hidden', className)}
    >
      {heading && <div className={cx('px-4 pt-3', toolbar ? 'pb-3' : 'pb-2')}>{heading}</div>}
      {toolbar && <div className="overflow-x-auto border-b border-border px-4 pb-3">{toolbar}</div>}
      <div className={cx('min-h-0 flex-1', bodyClassName)}>{children}</div>
    </Panel>
  );
}

export function EmptyNote({
  title,
  description,
  className,
}: {
  title: ReactNode;
  description?: ReactNode;
  className?: string;
}) {
  return (
    <div className={cx('px-4 py-8 text-center text-muted', className)}>
      <p>{title}</p>
      {description && <p className="mt-1 text-label">{description}</p>}
    </div>
  );
}

/** What stays of another choice while its own figures load. */
export const DIMMED = 'opacity-60';

type TableSectionProps = Heading & {
  toolbar?: ReactNode;
  footer?: ReactNode;
  className?: string;
  tableClassName?: string;
  /** The table's header and body. */
  children: ReactNode;
};

/** The margin of the section lies in the outer cells. */
export const SECTION_TABLE = '[&_:is(th,td):first-child]:pl-4 [&_:is(th,td):last-child]:pr-4';

export function TableSection({ footer, tableClassName, children, ...section }: TableSectionProps) {
  return (
    <Section {...section}>
      <Table
        aria-label={typeof section.title === 'string' ? section.title : undefined}
        className={cx(SECTION_TABLE, tableClassName)}
      >
        {children}
      </Table>
      {footer && <div className="border-t border-border px-4 py-3">{footer}</div>}
    </Section>
  );
}

type StatStripProps = {
  children: ReactNode;
  footer?: ReactNode;
  /** Of a section, which has a frame already. */
  isInside?: boolean;
};

/** As many cells side by side as there is room for, all of them on a wide window. */
export function StatStrip({ children, footer, isInside = false }: StatStripProps) {
  const cells = Children.toArray(children).length;
  return (
    <div
      className={cx(
        '@container overflow-hidden',
        isInside ? 'border-y border-border' : panelVariants({ tone: 'default', padding: 'none' }),
      )}
    >
      <div className={cx('overflow-hidden', Boolean(footer) && 'border-b border-border')}>
        {/* Each cell has its rules at the right and below: the outermost ones are cut off. */}
        <div
          className={cx(
            '-mr-px -mb-px grid grid-cols-2 @min-[55rem]:grid-cols-(--cells)',
            cells === 4 ? '@xl:grid-cols-4' : '@xl:grid-cols-3',
          )}
          style={{ '--cells': `repeat(${cells}, minmax(0, 1fr))` } as object}
        >
          {children}
        </div>
      </div>
      {footer}
    </div>
  );
}

type StatCellProps = {
  label: string;
  value: ReactNode;
  /** An empty one keeps its line. */
  sub?: ReactNode;
  selected?: boolean;
  onSelect?: () => void;
};

export function StatCell({ label, value, sub, selected = false, onSelect }: StatCellProps) {
  const content = (
    <>
      <span className="flex min-w-0 items-center gap-1.5 text-label text-muted">
        {selected && <span aria-hidden className="size-2 shrink-0 rounded-[2px] bg-series-1" />}
        <span className="truncate" title={label}>
          {label}
        </span>
      </span>
      <span
        className="truncate text-figure tabular-nums"
        title={typeof value === 'string' ? value : undefined}
      >
        {value}
      </span>
      {sub !== undefined && (
        <span className="flex min-h-4 min-w-0 flex-wrap items-center gap-x-1.5 text-label text-muted">
          {sub}
        </span>
      )}
      {selected && <span aria-hidden className="absolute inset-x-0 bottom-0 h-0.5 bg-series-1" />}
    </>
  );
  const look = cx(
    'relative flex min-w-0 flex-col gap-0.5 border-r border-b border-border px-4 py-3 text-left',
    selected && 'bg-muted',
  );
  if (!onSelect) return <div className={look}>{content}</div>;
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={() => onSelect()}
      className={cx(look, '-outline-offset-2 hover:bg-muted focus-visible:bg-muted')}
    >
      {content}
    </button>
  );
}

type ViewTabsProps<Value extends string> = {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SegmentedOption<Value>[];
  className?: string;
  'aria-label': string;
};

/** The one switch between views inside the analytics screens. */
export const ViewTabs = <Value extends string>({ options, ...rest }: ViewTabsProps<Value>) => (
  <SegmentedControl
    size="xs"
    options={options.map((option) => ({ ...option, label: option.label ?? option['aria-label'] }))}
    {...rest}
  />
);
