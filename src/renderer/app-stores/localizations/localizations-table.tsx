/** The languages in which an app's store texts are kept. */

import { Trash2 } from 'lucide-react';
import type { StorePlatform } from '#common/store-platform.ts';
import { localeLabel } from '#renderer/data/countries.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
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
      <TableHeader>
        <TableRow>
          <TableHead className="w-[25%]">Locale</TableHead>
          <TableHead className="w-[22%]">Status</TableHead>
          <TableHead>Title</TableHead>
          {keywords && (
            <TableHead numeric className="w-[11%]">
              Keywords
            </TableHead>
          )}
          <TableHead className="w-28">Updated</TableHead>
          <TableHead className="w-28">
            <span className="sr-only">Actions</span>
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {rows.map((row) => (
          <TableRow key={row.id} onClick={() => onOpen(row.locale)}>
            <TableCell>
              <span className="flex items-center gap-2">
                <LocaleFlag code={row.locale} />
                <span className="truncate font-medium" title={localeLabel(row.locale)}>
                  {localeLabel(row.locale)}
                </span>
                <span className="font-mono text-caption text-muted">{row.locale}</span>
              </span>
            </TableCell>
            <TableCell>
              <LocaleBadges store={store} isWaiting={isWaiting(row)} {...row} />
            </TableCell>
            <TableCell className="truncate">
              {row.title || <em className="text-muted">No title</em>}
            </TableCell>
            {keywords && (
              <TableCell numeric>
                {row.keywords?.length ?? 0}/{keywords.limit}
              </TableCell>
            )}
            <TableCell className="whitespace-nowrap">
              {formatDateLong(row.updated_at ?? row.created_at)}
            </TableCell>
            <TableCell>
              <span className="flex items-center justify-end gap-1">
                {canDelete(row) && (
                  <Button
                    type="button"
                    variant="ghost"
                    size="icon-sm"
                    aria-label="Delete localization"
                    onClick={(event) => {
                      event.stopPropagation();
                      onDelete(row);
                    }}
                  >
                    <Trash2 aria-hidden />
                  </Button>
                )}
                <Button
                  type="button"
                  variant="outline"
                  size="sm"
                  onClick={(event) => {
                    event.stopPropagation();
                    onOpen(row.locale);
                  }}
                >
                  Open
                </Button>
              </span>
            </TableCell>
          </TableRow>
        ))}
      </TableBody>
    </Table>
  );
}
