/** The languages in which an app's store texts are kept. */

import { Trash2 } from 'lucide-react';
import type { StorePlatform } from '#common/store-platform.ts';
import { localeLabel } from '#renderer/data/countries.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { LocaleBadges, LocaleFlag } from './marks.tsx';
import { type AppLocalization, canDelete, type LocalizationFieldDef } from './store.ts';

type LocalizationsTableProps = {
  store: StorePlatform;
  /** What the store has in each language. */
  fields: readonly LocalizationFieldDef[];
  rows: readonly AppLocalization[];
  /** Whether texts of a language wait for the next version. */
  isWaiting: (row: AppLocalization) => boolean;
  onOpen: (locale: string) => void;
  /** Asks first. */
  onDelete: (row: AppLocalization) => void;
};

export function LocalizationsTable({
  store,
  fields,
  rows,
  isWaiting,
  onOpen,
  onDelete,
}: LocalizationsTableProps) {
  const keywords = fields.find(({ name }) => name === 'keywords');
  return (
    <Table
      aria-label="Localizations"
      className="ui-table-bleed min-w-160 table-fixed"
      containerClassName="-mx-6 w-auto border-t border-border"
    >
      <DataTable
        columns={[
          {
            title: 'Locale',
            className: 'w-[25%]',
            cell: (row) => (
              <span className="flex items-center gap-2">
                <LocaleFlag code={row.locale} />
                <span className="truncate font-medium" title={localeLabel(row.locale)}>
                  {localeLabel(row.locale)}
                </span>
                <span className="font-mono text-caption text-muted">{row.locale}</span>
              </span>
            ),
          },
          {
            title: 'Status',
            className: 'w-[22%]',
            cell: (row) => <LocaleBadges store={store} isWaiting={isWaiting(row)} {...row} />,
          },
          {
            title: 'Title',
            className: 'truncate',
            cell: (row) => row.title || <em className="text-muted">No title</em>,
          },
          keywords !== undefined && {
            title: 'Keywords',
            numeric: true,
            className: 'w-[11%]',
            cell: (row) => (
              <>
                {row.keywords?.length ?? 0}/{keywords.limit}
              </>
            ),
          },
          {
            title: 'Updated',
            className: 'w-28 whitespace-nowrap',
            cell: (row) => formatDateLong(row.updated_at ?? row.created_at),
          },
          {
            title: 'Actions',
            isTitleHidden: true,
            className: 'w-28',
            cell: (row) => (
              <span className="flex items-center justify-end gap-1">
                {canDelete(row) && (
                  <Button
                    variant="ghost"
                    size="icon-sm"
                    aria-label="Delete localization"
                    onClick={() => onDelete(row)}
                  >
                    <Trash2 aria-hidden />
                  </Button>
                )}
                <Button variant="outline" size="sm" onClick={() => onOpen(row.locale)}>
                  Open
                </Button>
              </span>
            ),
          },
        ]}
        rows={rows}
        keyOf={(row) => row.id}
        onOpen={(row) => onOpen(row.locale)}
      />
    </Table>
  );
}
