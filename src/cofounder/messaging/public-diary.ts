/** An owner's public diary: briefings that everybody may read who knows its name. */

import type { DiaryEntry } from '#common/api/public-diary.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { supabase } from '#server/database/client.ts';
import { isWebApiHosted } from '#server/web-api.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';

const ENTRIES = 20;
const MAX_ENTRIES = 100;

const AMOUNT = /\$ ?\d(?:[\d.,]*\d)?(?: ?[kmb]\b)?/gi;

const withoutAmounts = (text: string) => text.replace(AMOUNT, '$▒');

export async function publishToDiary({
  ownerEmail,
  appId,
  appName,
  reportId,
  report,
}: {
  ownerEmail: string;
  appId: string;
  appName: string;
  reportId: string;
  report: DailyReport;
}): Promise<{ slug: string | null; published: boolean }> {
  const prefs = await loadCofounderPreferences(ownerEmail);
  const slug = prefs?.publicDiaryEnabled ? prefs.publicDiarySlug : null;
  // On a machine of its own nobody else could read it.
  if (!slug || !isWebApiHosted()) return { slug: null, published: false };
  const { asoScore, grade, asoScoreDelta, ...health } = report.health;
  const conversionRate = report.ascSignals?.conversionRate;
  await supabase.from('cofounder_public_diary').insert({
    diary_slug: slug,
    owner_email: ownerEmail,
    app_id: appId,
    app_name: appName,
    report_id: reportId,
    headline: withoutAmounts(report.headline),
    briefing: withoutAmounts(report.briefingMarkdown ?? ''),
    metrics_summary: {
      asoScore,
      grade,
      asoScoreDelta,
      downloadsDeltaPct: health.downloadsLast7dDeltaPct,
      revenueDeltaPct: health.revenueLast7dDeltaPct,
      ...(conversionRate !== undefined && { conversionRate }),
    } satisfies DiaryEntry['metricsSummary'],
    is_public: true,
  });
  return { slug, published: true };
}

/** The newest first; none of a diary that its owner has switched off. */
export async function fetchDiaryEntries(slug: string, limit = ENTRIES): Promise<DiaryEntry[]> {
  const { count } = await supabase
    .from('cofounder_preferences')
    .select('id', { count: 'exact', head: true })
    .eq('public_diary_slug', slug)
    .eq('public_diary_enabled', true);
  if (!count) return [];
  const { data } = await supabase
    .from('cofounder_public_diary')
    .select('id, app_name, headline, briefing, metrics_summary, published_at')
    .eq('diary_slug', slug)
    .eq('is_public', true)
    .order('published_at', { ascending: false })
    .limit(Math.min(Math.max(Math.trunc(limit) || ENTRIES, 1), MAX_ENTRIES));
  return data.map((row) => ({
    id: row.id,
    appName: row.app_name,
    headline: row.headline ?? '',
    briefing: row.briefing ?? '',
    metricsSummary: (row.metrics_summary ?? {}) as DiaryEntry['metricsSummary'],
    publishedAt: row.published_at,
  }));
}
