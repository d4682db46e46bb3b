/**
 * The user's apps with what belongs to each: competitors, tracked keywords, drafted versions, timelines,
 * saved reports. They are the rows that the pages show.
 */

import { Hono } from 'hono';
import { unlessRefused } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { trimmedText } from '#common/loose-values.ts';
import { addCompetitor, listedPlaces, trackKeyword } from '#integrations/store-data/followed.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadAppsOfUser } from '#server/owner-apps.ts';
import { notFound, ofApp } from './requests.ts';

export const ownListRoutes = new Hono<ServerEnv>()
  .get('/apps', async (c) => ok(c, await loadAppsOfUser(c.get('orvantaWebUser').id)))
  .patch(
    '/apps/:app',
    ofApp(async (c, { id }) => {
      const { appName, subtitle, description, category, isLive } = c.get('body');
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
    }),
  )

  .get(
    '/apps/:app/competitors',
    ofApp(async (c, { id }) => {
      const { data } = await supabase
        .from('user_app_competitors')
        .select()
        .eq('user_app_id', id)
        .order('created_at');
      return ok(c, data);
    }),
  )
  .post(
    '/apps/:app/competitors',
    ofApp(async (c, app) => {
      const { competitorStoreAppId, competitorAppId, competitorName } = c.get('body');
      const storeAppId = String(competitorStoreAppId ?? competitorAppId ?? '').trim();
      if (!storeAppId) return error(c, 'MISSING_PARAM', 'competitorAppId is required', 400);
      const name = trimmedText(competitorName);
      const added = await addCompetitor(app, { storeAppId, name, country: 'us' });
      if (added) void optional('a first look at a competitor', undefined, lookAt(added.id));
      return ok(c, added ?? { alreadyTracked: true, competitor_store_app_id: storeAppId });
    }),
  )
  .delete(
    '/apps/:app/competitors/:competitor',
    ofApp(async (c, { id }) => {
      const { data } = await supabase
        .from('user_app_competitors')
        .select('id, competitor_app_id, competitor_store_app_id')
        .eq('user_app_id', id);
      const named = c.req.param('competitor');
      const found = data.find(
        (row) => (row.competitor_store_app_id ?? String(row.competitor_app_id)) === named,
      );
      if (!found) return notFound(c, 'Competitor');
      await supabase.from('user_app_competitors').delete().eq('id', found.id);
      return ok(c, { removed: true });
    }),
  )
  .get(
    '/apps/:app/competitors/timeline',
    ofApp(async (c, { id }) => {
      const { country, since, limit } = windowOf(c);
      const { data } = await supabase
        .from('competitor_timeline_events')
        .select(`competitor_app_id, ${EVENT_COLUMNS}`)
        .eq('user_app_id', id)
        .eq('country', country)
        .gte('occurred_at', since)
        .order('occurred_at', { ascending: false })
        .limit(limit);
      return ok(c, data);
    }),
  )
  .get(
    '/apps/:app/release/timeline',
    ofApp(async (c, { id }) => {
      const { country, since, limit } = windowOf(c);
      const { data } = await supabase
        .from('app_timeline_events')
        .select(EVENT_COLUMNS)
        .eq('user_app_id', id)
        .eq('country', country)
        .gte('occurred_at', since)
        .order('occurred_at', { ascending: false })
        .limit(limit);
      return ok(c, data);
    }),
  )

  .get(
    '/apps/:app/keywords',
    ofApp(async (c, { id }) => {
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
    }),
  )
  .post(
    '/apps/:app/keywords',
    ofApp(async (c, app) => {
      const { keyword, country } = c.get('body');
      const wanted = trimmedText(keyword);
      if (!wanted) return error(c, 'MISSING_PARAM', 'keyword is required', 400);
      const isNew = await trackKeyword(app, wanted, trimmedText(country) ?? 'us');
      return ok(c, { keyword: wanted, alreadyTracked: !isNew });
    }),
  )
  .delete(
    '/apps/:app/keywords/:keyword',
    ofApp(async (c, { id }) => {
      const removal = supabase
        .from('user_tracked_keywords')
        .delete()
        .eq('user_app_id', id)
        .eq('id', c.req.param('keyword') ?? '')
        .select('id');
      const removed = await unlessRefused('no such value', removal);
      return removed?.data.length ? ok(c, { removed: true }) : notFound(c, 'Keyword');
    }),
  )

  .get(
    '/apps/:app/versions',
    ofApp(async (c, { id }) => ok(c, await versionsOf(id))),
  )
  .post(
    '/apps/:app/versions',
    ofApp(async (c, { id, user_id }) => {
      const [newest] = await versionsOf(id);
      const { data } = await supabase
        .from('app_versions')
        .insert({
          ...(await versionTexts(c)),
          user_id,
          user_app_id: id,
          version_number: (newest?.version_number ?? 0) + 1,
          source: 'cofounder',
        })
        .select()
        .single();
      return ok(c, data);
    }),
  )
  .patch(
    '/apps/:app/versions/:version',
    ofApp(async (c, { id }) => {
      const change = supabase
        .from('app_versions')
        .update(await versionTexts(c))
        .eq('user_app_id', id)
        .eq('id', c.req.param('version') ?? '')
        .eq('status', 'draft')
        .select()
        .maybeSingle();
      const changed = await unlessRefused('no such value', change);
      return changed?.data ? ok(c, changed.data) : notFound(c, 'Draft');
    }),
  )

  .get('/reports', async (c) => {
    const { type, appId, limit } = c.req.query();
    const app = appId
      ? findOwnerApp(await loadAppsOfUser(c.get('orvantaWebUser').id), appId)
      : null;
    if (appId && !app) return notFound(c, 'App');
    const { data } = await supabase
      .from('reports')
      .select('id, user_app_id, report_type, title, input_params, created_at')
      .match({
        user_id: c.get('orvantaWebUser').id,
        ...(type && { report_type: type }),
        ...(app && { user_app_id: app.id }),
      })
      .order('created_at', { ascending: false })
      .limit(Number(limit) || 20);
    return ok(c, data);
  })
  .get('/reports/:report', async (c) => {
    const report = supabase
      .from('reports')
      .select()
      .eq('user_id', c.get('orvantaWebUser').id)
      .eq('id', c.req.param('report'))
      .maybeSingle();
    const found = await unlessRefused('no such value', report);
    return found?.data ? ok(c, found.data) : notFound(c, 'Report');
  });

const EVENT_COLUMNS =
  'kind, field, significance, occurred_at, title, summary, before_value, after_value, country';

function windowOf(c: ServerContext) {
  const { country = 'us', sinceDays, limit } = c.req.query();
  return {
    country: country.toLowerCase(),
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

async function versionTexts(c: ServerContext) {
  const { title, subtitle, description, keywords, notes } = c.get('body');
  return textsOf({ title, subtitle, description, keywords, notes });
}

/** Without what isn't a text. */
const textsOf = <Name extends string>(
  given: Record<Name, unknown>,
): Partial<Record<Name, string>> =>
  Object.fromEntries(
    Object.entries(given).filter(([, value]) => typeof value === 'string'),
  ) as Partial<Record<Name, string>>;
