/** The latest briefing as background of a question. */

import { type HeadlineFigure, weekOfDownloads, weekOfRevenue } from '#common/briefed-week.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { unlessRefused } from '#common/database.ts';
import { grouped, moneyText } from '#common/figures.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import type { PortfolioApp } from '../app-context.ts';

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

/** A question such as "What should I do first?" may mean any app, whichever the chat is about. */
export async function loadUrgentElsewhere(
  ownerEmail: string,
  appId: string,
  apps: readonly Pick<PortfolioApp, 'appId' | 'appName'>[],
): Promise<string> {
  const others = new Map(apps.map((app) => [app.appId, app.appName]));
  others.delete(appId);
  const { data } = await supabase
    .from('cofounder_reports')
    // Of each its alerts alone: the briefings of dozens of apps are megabytes.
    .select('app_id, report:report->alerts' as 'app_id, report')
    .eq('owner_email', ownerEmail)
    .in('app_id', [...others.keys()])
    .gte('created_at', timeDaysAgo(1))
    .order('created_at', { ascending: false })
    .overrideTypes<{ report: DailyReport['alerts'] | null }>();
  const lines = [...Map.groupBy(data, (row) => row.app_id)].flatMap(([id, [newest]]) => {
    const urgent = newest?.report?.filter(({ isUrgent }) => isUrgent) ?? [];
    const told = urgent.map(({ title }) => title).join('; ');
    return told ? `- ${others.get(id ?? '') ?? id}: ${told}` : [];
  });
  if (lines.length === 0) return '';
  const rule = 'Name it first when the owner asks what matters or what to do, and names no app.';
  return ['\n\n## Urgent in other apps', rule, ...lines].join('\n');
}

export function buildReportContext({
  report,
  period_from: from,
  period_to: to,
}: Omit<ReportRow, 'id' | 'country'>): string {
  const { headline, alerts = [], briefingMarkdown }: Partial<DailyReport> = fieldsOf(report);
  const briefing = typeof briefingMarkdown === 'string' ? briefingMarkdown.trim() : '';
  const excerpt = cutText(briefing, BRIEFING_EXCERPT_CHARS);
  const numbers = headlineNumbers(fieldsOf(report));
  return [
    `\n\n---\n## Context: latest briefing (${from && to ? `${from} → ${to}` : 'recent'})${headline ? `: ${headline}` : ''}`,
    'The owner saw this in the morning already. It is background only: never recap it, and never list its actions again unless asked.',
    ...(alerts.length > 0
      ? ['\n### First of all', ...alerts.map(({ title, detail }) => `- ${title}: ${detail}`)]
      : []),
    ...(briefing
      ? ['\n### Briefing (already delivered)', excerpt, ...(excerpt === briefing ? [] : ['…'])]
      : []),
    ...(numbers.length > 0
      ? ['\n### Headline numbers', ...numbers.map((line) => `- ${line}`)]
      : []),
    '\n_For current figures, keywords and competitors call your tools._',
  ].join('\n');
}

function headlineNumbers({ health }: LooseRecord): string[] {
  const known: DailyReport['health'] = fieldsOf(health);
  const { asoScore, grade } = known;
  const week = (
    { label, value, days, coverage }: HeadlineFigure,
    text: (value: number) => string,
  ) =>
    typeof value === 'number' &&
    `${label} (${coverage ?? '7 days'}${days ? `, ${days.from} to ${days.to}` : ''}): ${text(value)}`;
  return [
    typeof asoScore === 'number' && `ASO score: ${asoScore}/100${grade ? ` (${grade})` : ''}`,
    week(weekOfDownloads(known), grouped),
    week(weekOfRevenue(known), moneyText),
  ].filter((line) => line !== false);
}
