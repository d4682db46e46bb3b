import type { DayWindow } from '#common/days.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { MAX_PAGE_ROWS, readPages } from './campaigns.ts';
import { findReportRows } from './report-rows.ts';
import type { ReportOptions } from './search-ads-reads.ts';
import type { V5ReportResponse } from './v5-shapes.ts';

export type AskReport = (options: ReportOptions) => Promise<V5ReportResponse>;

/** All rows of a report about the days of the window. */
export const readReport = (
  { from, to }: DayWindow,
  ask: AskReport,
  { limit = MAX_PAGE_ROWS, ...options }: Pick<ReportOptions, 'daily' | 'limit'> = {},
): Promise<LooseRecord[]> =>
  readPages(async (offset) => {
    const window = { startTime: from, endTime: to };
    const page = await ask({ window, ...options, limit, offset });
    return { rows: findReportRows(page), total: page.pagination.totalResults };
  });
