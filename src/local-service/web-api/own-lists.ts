/**
 * The owner's apps with what belongs to each: competitors, tracked keywords, drafted versions, timelines,
 * saved reports. They are the rows that the pages show.
 */

import type { myAppRoutes } from '#common/api/my-apps.ts';
import { unlessRefused } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { trimmedText } from '#common/loose-values.ts';
import { addCompetitor, listedPlaces, trackKeyword } from '#integrations/store-data/followed.ts';
import type { Handlers } from '#server/api/area.ts';
import { appsOfSeat, missing, refuseMissing } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ok, type ServerContext } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { ownAppOf, ownAppsOf } from './requests.ts';

export const ownLists: Handlers<typeof myAppRoutes> = {
  listApps: async (c) => ok(c, await ownAppsOf(c)),
  updateApp: async (c, { appId, appName, subtitle, description, category, isLive }) => {
    const { id } = await ownAppOf(c, appId);
    const { data } = await supabase
      .from('user_apps')
      .update({
        ...textsOf({ app_name: appName, subtitle, description, category }),
        ...(typeof isLive === 'boolean' && { is_live: isLive }),
      })
      .eq('id', id)
      .select()
      .single();
    return ok(c, data);
  },

  listCompetitors: async (c, { appId }) => {
    const { id } = await ownAppOf(c, appId);
    const { data } = await supabase
      .from('user_app_competitors')
      .select()
      .eq('user_app_id', id)
      .order('created_at');
    return ok(c, data);
  },
  addCompetitor: async (c, given) => {
    const app = await ownAppOf(c, given.appId);
    const storeAppId = String(given.competitorStoreAppId ?? given.competitorAppId ?? '').trim();
    if (!storeAppId) return refuseMissing(c, 'competitorAppId is required');
    const name = trimmedText(given.competitorName);
    const added = await addCompetitor(app, { storeAppId, name, country: 'us' });
    if (added) void optional('a first look at a competitor', undefined, lookAt(added.id));
    return ok(c, added ?? { alreadyTracked: true, competitor_store_app_id: storeAppId });
  },
  removeCompetitor: async (c, { appId, competitorAppId }) => {
    const { id } = await ownAppOf(c, appId);
    const { data } = await supabase
      .from('user_app_competitors')
      .select('id, competitor_app_id, competitor_store_app_id')
      .eq('user_app_id', id);
    const { id: found } =
      data.find(
        (row) => (row.competitor_store_app_id ?? String(row.competitor_app_id)) === competitorAppId,
      ) ?? missing('Competitor');
    await supabase.from('user_app_competitors').delete().eq('id', found);
    return ok(c, { removed: true });
  },
  listCompetitorEvents: async (c, { appId, ...given }) => {
    const { id } = await ownAppOf(c, appId);
    const { country, since, limit } = windowOf(given);
    const { data } = await supabase
      .from('competitor_timeline_events')
      .select(`competitor_app_id, ${EVENT_COLUMNS}`)
      .eq('user_app_id', id)
      .eq('country', country)
      .gte('occurred_at', since)
      .order('occurred_at', { ascending: false })
      .limit(limit);
    return ok(c, data);
  },
  listReleaseEvents: async (c, { appId, ...given }) => {
    const { id } = await ownAppOf(c, appId);
    const { country, since, limit } = windowOf(given);
    const { data } = await supabase
      .from('app_timeline_events')
      .select(EVENT_COLUMNS)
      .eq('user_app_id', id)
      .eq('country', country)
      .gte('occurred_at', since)
      .order('occurred_at', { ascending: false })
      .limit(limit);
    return ok(c, data);
  },

  listKeywords: async (c, { appId }) => {
    const { id } = await ownAppOf(c, appId);
    const { data } = await supabase
      .from('user_tracked_keywords')
      .select('id, keyword, country, is_active, created_at')
      .eq('user_app_id', id)
      .order('created_at', { ascending: false });
    const { placeOf } = await listedPlaces([id]);
    return ok(
      c,
      data.map((row) => ({ ...row, ...placeOf(id, row) })),
    );
  },
  addKeyword: async (c, { appId, keyword, country }) => {
    const app = await ownAppOf(c, appId);
    const wanted = trimmedText(keyword);
    if (!wanted) return refuseMissing(c, 'keyword is required');
    const isNew = await trackKeyword(app, wanted, trimmedText(country) ?? 'us');
    return ok(c, { keyword: wanted, alreadyTracked: !isNew });
  },
  removeKeyword: async (c, { appId, keywordId }) => {
    const { id } = await ownAppOf(c, appId);
    const removal = supabase
      .from('user_tracked_keywords')
      .delete()
      .eq('user_app_id', id)
      .eq('id', String(keywordId))
      .select('id');
    const removed = await unlessRefused('no such value', removal);
    return removed?.data.length ? ok(c, { removed: true }) : missing('Keyword');
  },

  listVersions: async (c, { appId }) => ok(c, await versionsOf((await ownAppOf(c, appId)).id)),
  createVersion: async (c, { appId, ...given }) => {
    const { id, user_id } = await ownAppOf(c, appId);
    const [newest] = await versionsOf(id);
    const { data } = await supabase
      .from('app_versions')
      .insert({
        ...versionTexts(given),
        user_id,
        user_app_id: id,
        version_number: (newest?.version_number ?? 0) + 1,
        source: 'cofounder',
      })
      .select()
      .single();
    return ok(c, data);
  },
  updateVersion: async (c, { appId, versionId, ...given }) => {
    const { id } = await ownAppOf(c, appId);
    const change = supabase
      .from('app_versions')
      .update(versionTexts(given))
      .eq('user_app_id', id)
      .eq('id', String(versionId))
      .eq('status', 'draft')
      .select()
      .maybeSingle();
    return ok(c, (await unlessRefused('no such value', change))?.data ?? missing('Draft'));
  },

  listReports: async (c, { type, appId, limit }) => {
    const apps = appId ? [(await ownAppOf(c, appId)).id] : await rowsOfSeat(c);
    const reports = supabase
      .from('reports')
      .select('id, user_app_id, report_type, title, input_params, created_at')
      .eq('user_id', c.get('orvantaWebUser').id);
    if (type) reports.eq('report_type', String(type));
    if (apps) reports.in('user_app_id', apps);
    const newest = reports.order('created_at', { ascending: false });
    return ok(c, (await newest.limit(Number(limit) || 20)).data);
  },
  getReport: async (c, { reportId }) => {
    const apps = await rowsOfSeat(c);
    const report = supabase
      .from('reports')
      .select()
      .eq('user_id', c.get('orvantaWebUser').id)
      .eq('id', String(reportId));
    if (apps) report.in('user_app_id', apps);
    const found = await unlessRefused('no such value', report.maybeSingle());
    return ok(c, found?.data ?? missing('Report'));
  },
};

/** Null for who may see all, also what belongs to no app. */
const rowsOfSeat = async (c: ServerContext): Promise<string[] | null> =>
  appsOfSeat(c) && (await ownAppsOf(c)).map(({ id }) => id);

const EVENT_COLUMNS =
  'kind, field, significance, occurred_at, title, summary, before_value, after_value, country';

function windowOf({ country = 'us', sinceDays, limit }: Partial<Record<string, unknown>>) {
  return {
    country: String(country).toLowerCase(),
    since: isoDaysAgo(Number(sinceDays) || 120),
    limit: Number(limit) || 200,
  };
}

async function lookAt(competitorId: string): Promise<void> {
  const { trackOneCompetitor } = await import('#cofounder/agents/competitor-tracking/tracking.ts');
  await trackOneCompetitor(competitorId);
}

/** Newest first. */
async function versionsOf(userAppId: string) {
  const { data } = await supabase
    .from('app_versions')
    .select()
    .eq('user_app_id', userAppId)
    .order('version_number', { ascending: false });
  return data;
}

const versionTexts = ({ title, subtitle, description, keywords, notes }: VersionTexts) =>
  textsOf({ title, subtitle, description, keywords, notes });

type VersionTexts = Partial<
  Record<'title' | 'subtitle' | 'description' | 'keywords' | 'notes', unknown>
>;

/** Without what isn't a text. */
const textsOf = <Name extends string>(
  given: Record<Name, unknown>,
): Partial<Record<Name, string>> =>
  Object.fromEntries(
    Object.entries(given).filter(([, value]) => typeof value === 'string'),
  ) as Partial<Record<Name, string>>;
