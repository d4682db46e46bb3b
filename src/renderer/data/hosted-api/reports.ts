/** Analyses that the user saved, and the store apps that the user looked at. */

import type { TableRow } from '#common/database.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { supabase } from '../session.ts';

/** What a list shows: an analysis is long, and hundreds may be saved. */
export type Report = Pick<
  TableRow<'reports'>,
  'id' | 'report_type' | 'user_app_id' | 'created_at'
> & {
  title: string;
  input_params: Record<string, unknown> | null;
  /** Which the analysis is about. */
  app: Record<string, unknown> | null;
};

export const REPORT_TYPE_LABELS: Readonly<Record<string, string>> = {
  aso_audit: 'ASO Audit',
  aso_opportunities: 'ASO Opportunities',
  keyword_inspector: 'Keyword Inspector',
  keyword_performance: 'Keyword Performance',
  competitor_aso: 'Competitor ASO',
  app_intelligence: 'App Intelligence',
};

export function reportDisplayTitle({
  report_type,
  title,
}: Pick<Report, 'report_type' | 'title'>): string {
  return report_type === 'app_intelligence' ? title.replace(/^App Intelligence:\s*/i, '') : title;
}

export async function saveReport(
  userId: string,
  reportType: string,
  title: string,
  inputParams: Record<string, unknown>,
  result: Record<string, unknown>,
  userAppId: string | null = null,
): Promise<void> {
  await supabase.from('reports').insert({
    user_id: userId,
    report_type: reportType,
    title,
    input_params: inputParams,
    result_json: result,
    user_app_id: userAppId,
  });
}

/** Types can't follow a path into a record whose members they don't know: for them it is the record. */
const APP = 'app:result_json->app' as string as 'app:result_json';

/** Newest first, of every type. */
export async function getReports(userId: string): Promise<Report[]> {
  const { data } = await supabase
    .from('reports')
    .select(`id, report_type, user_app_id, created_at, title, input_params, ${APP}`)
    .eq('user_id', userId)
    .order('created_at', { ascending: false })
    .overrideTypes<Report>();
  return data;
}

/** With all that the analysis has found; null for one that was deleted. */
export async function getReport(id: string) {
  const columns = 'created_at, title, result_json';
  const { data } = await supabase.from('reports').select(columns).eq('id', id).maybeSingle();
  return data;
}

export async function changeReport(
  id: string,
  changes: Partial<Pick<Report, 'title' | 'user_app_id'>>,
): Promise<void> {
  await supabase.from('reports').update(changes).eq('id', id);
}

export async function deleteReport(id: string): Promise<void> {
  await supabase.from('reports').delete().eq('id', id);
}

type ExplorerEntry = TableRow<'app_explorer_history'>;

export type ExplorerVisit = {
  appId: string;
  platform: StorePlatform;
  title: string;
  developer?: string | null;
  iconUrl?: string | null;
  country?: string;
};

export async function recordAppExplorerHistory(visit: ExplorerVisit): Promise<unknown> {
  const { data } = await supabase.rpc('record_app_explorer_history', {
    p_app_id: visit.appId,
    p_platform: visit.platform,
    p_title: visit.title,
    p_developer: visit.developer ?? null,
    p_icon_url: visit.iconUrl ?? null,
    p_country: visit.country ?? 'us',
  });
  return data;
}

/** The person's own history, whoever owns the workspace; last seen first. */
export async function getAppExplorerHistory(userId: string, limit = 50): Promise<ExplorerEntry[]> {
  const { data: signedIn } = await supabase.auth.getSession();
  const { data } = await supabase
    .from('app_explorer_history')
    .select('*')
    .eq('user_id', signedIn.session?.user.id ?? userId)
    .order('last_viewed_at', { ascending: false })
    .limit(limit);
  return data;
}

export async function deleteAppExplorerHistoryEntry(id: string): Promise<void> {
  await supabase.from('app_explorer_history').delete().eq('id', id);
}
