/** The latest briefing as background of a question. */

import { unlessRefused } from '#common/database.ts';
import { grouped } from '#common/figures.ts';
import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';

const BRIEFING_EXCERPT_CHARS = 800;
const COLUMNS = 'id, report, period_from, period_to, country';

type ReportRow = {
  id: string;
  report: unknown;
  period_from: string | null;
  period_to: string | null;
  country: string | null;
};

/** The briefing that was asked about, or else the app's latest; null when there is none. */
export async function loadReportRow(
  ownerEmail: string,
  appId: string,
  reportId?: string,
  appIds?: readonly string[] | null,
): Promise<ReportRow | null> {
  const reports = () => {
    const rows = supabase.from('cofounder_reports').select(COLUMNS).eq('owner_email', ownerEmail);
    return appIds ? rows.in('app_id', appIds) : rows;
  };
  const asked = reportId
    ? await unlessRefused('no such value', reports().eq('id', reportId).maybeSingle())
    : null;
  if (asked?.data) return asked.data;
  const latest = await reports()
    .eq('app_id', appId)
    .order('created_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  return latest.data;
}

export function buildReportContext({
  report,
  period_from: from,
  period_to: to,
}: Omit<ReportRow, 'id' | 'country'>): string {
  const { briefingMarkdown } = fieldsOf(report);
  const briefing = typeof briefingMarkdown === 'string' ? briefingMarkdown.trim() : '';
  const excerpt = cutText(briefing, BRIEFING_EXCERPT_CHARS);
  const numbers = headlineNumbers(fieldsOf(report));
  return [
    `\n\n---\n## Context: latest briefing (${from && to ? `${from} → ${to}` : 'recent'})`,
    'The owner saw this in the morning already. It is background only: never recap it, and never list its actions again unless asked.',
    ...(briefing
      ? ['\n### Briefing (already delivered)', excerpt, ...(excerpt === briefing ? [] : ['…'])]
      : []),
    ...(numbers.length > 0
      ? ['\n### Headline numbers', ...numbers.map((line) => `- ${line}`)]
      : []),
    '\n_For current figures, keywords and competitors call your tools._',
  ].join('\n');
}

function headlineNumbers(report: LooseRecord): string[] {
  const first = (...places: readonly [section: string, name: string][]) =>
    places
      .map(([section, name]) => asRecord(report[section])?.[name])
      .find((value) => typeof value === 'number');
  const score = first(['aso', 'visibilityScore'], ['meta', 'visibilityScore']);
  const ranks = [
    first(['aso', 'topThreeCount'], ['aso', 'top3']),
    first(['aso', 'topTenCount'], ['aso', 'top10']),
    first(['aso', 'topThirtyCount'], ['aso', 'top30']),
  ];
  const [top3, top10, top30] = ranks.map((count) => count ?? '?');
  const downloads = first(['analytics', 'downloads'], ['analytics', 'totalDownloads']);
  const revenue = first(['analytics', 'revenue'], ['analytics', 'totalRevenue']);
  return [
    score !== undefined && `Visibility score: ${score}`,
    ranks.some((count) => count !== undefined) &&
      `Keyword rankings: top-3=${top3} / top-10=${top10} / top-30=${top30}`,
    downloads !== undefined && `Downloads (period): ${grouped(downloads)}`,
    revenue !== undefined && `Revenue (period): $${grouped(revenue)}`,
  ].filter((line) => line !== false);
}
