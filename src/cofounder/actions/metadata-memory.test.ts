import { beforeEach, expect, test } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import {
  formatExperimentsForContext,
  getRecentExperimentsForContext,
  recordExperimentFromGithubRelease,
  recordExperimentFromMetadataChange,
} from './experiments.ts';
import {
  filterMetadataCooldownActions,
  formatMetadataExperimentState,
  getMetadataExperimentState,
} from './metadata-cooldown.ts';
import {
  detectMetadataChange,
  formatMeasuredImpact,
  formatMetadataChange,
  loadCurrentMetadata,
  onMetadataActionApplied,
} from './metadata-memory.ts';

const { client, db, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const appId = '100';
const userId = '00000000-0000-4000-8000-000000000001';
const user_app_id = '00000000-0000-4000-8000-000000000002';
const place = [ownerEmail, appId, 'us'] as const;

beforeEach(async () => {
  await clear();
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: appId });
  await client
    .from('user_apps')
    .insert({ id: user_app_id, user_id: userId, app_id: Number(appId), platform: 'ios' });
  await client.from('asc_daily_metrics').insert(
    daysBetween(isoDaysAgo(60), isoDaysAgo(1)).map((metric_date) => ({
      user_id: userId,
      app_apple_id: appId,
      metric_date,
      downloads: metric_date > isoDaysAgo(20) ? 12 : 10,
    })),
  );
  const texts = { user_id: userId, user_app_id, title: 'Tides', keywords: 'sea' };
  await client.from('app_localizations').insert([
    { ...texts, locale: 'de-DE', status: 'published', title: 'Gezeiten' },
    { ...texts, locale: 'en-US', status: 'published' },
    { ...texts, locale: 'fr-FR', status: 'draft' },
  ]);
});

const current = () => loadCurrentMetadata(ownerEmail, appId);
const rename = (title: string) =>
  client.from('app_localizations').update({ title }).eq('locale', 'en-US');
/** As if the readings so far were so many days older. */
const daysPass = (days: number) =>
  db.query(`update cofounder_metadata_snapshots set snapshot_date = snapshot_date - ${days}`);

test('a change is seen against the last earlier day, and measured once it is old enough', async () => {
  expect(await detectMetadataChange(...place, null)).toBeNull();
  expect(await detectMetadataChange(...place, await current())).toBeNull();
  await rename('Tide times');
  expect(await detectMetadataChange(...place, await current())).toBeNull();
  await rename('Tides');
  await detectMetadataChange(...place, await current());
  await daysPass(3);
  await rename('Tide times');
  const young = await detectMetadataChange(...place, await current());
  expect(young).toMatchObject({
    changedAt: isoDaysAgo(3),
    changedFields: [{ field: 'title', before: 'Tides', after: 'Tide times' }],
    scheduleFollowUp: true,
    measuredImpact: null,
  });
  expect(formatMetadataChange(young)).toBe(`## 🧪 Metadata Change Detected (3d ago)
  • title: "Tides" → "Tide times"

(Scheduled 14-day follow-up to measure impact.)`);

  await db.query(`delete from cofounder_metadata_snapshots where title = 'Tide times'`);
  await daysPass(17);
  const old = await detectMetadataChange(...place, await current());
  expect(old).toMatchObject({ daysSinceChange: 20, scheduleFollowUp: false });
  const impact = old?.measuredImpact;
  expect(impact && formatMeasuredImpact(impact)).toBe('14d window: downloads/day 10→12 (+2)');
  if (old) await recordExperimentFromMetadataChange({ ownerEmail, appId, country: 'us', ...old });
  const memory = formatExperimentsForContext(
    await getRecentExperimentsForContext(ownerEmail, appId),
  );
  expect(memory).toContain(
    `] MEASURING aso_metadata · us · next check ${isoDaysAgo(13)}: Metadata`,
  );
  expect(memory).toContain('  Change: title: "Tides" -> "Tide times"\n');
});

const update = (change: object): ExternalAction =>
  ({
    type: 'asc_metadata_update',
    field: 'keywords',
    locale: 'en-US',
    proposedValue: 'tide',
    rationale: 'Few search for the sea.',
    ...change,
  }) as ExternalAction;

test('while a change is measured no further one is proposed', async () => {
  const state = () => getMetadataExperimentState(...place);
  const proposals = [update({}), update({ field: 'subtitle' }), update({ type: 'notion_page' })];
  expect(formatMetadataExperimentState(await state())).toBe('');
  expect(filterMetadataCooldownActions(proposals, await state()).skipped).toEqual([]);

  await detectMetadataChange(...place, await current());
  await daysPass(2);
  await rename('Tide times');
  await detectMetadataChange(...place, await current());
  await daysPass(2);
  expect(await state()).toMatchObject({ cooldownDaysRemaining: 12, lastField: null });

  const applied = {
    owner_email: ownerEmail,
    app_id: appId,
    action_type: 'asc_metadata_update',
    status: 'applied',
  };
  const onlyKept = { payload: update({ field: 'subtitle' }), external_id: 'draft:en-US:subtitle' };
  await client.from('cofounder_actions').insert([
    {
      ...applied,
      fingerprint: 'a',
      payload: update({}),
      applied_at: new Date(Date.now() - 3.5 * 86_400_000).toISOString(),
    },
    { ...applied, fingerprint: 'b', ...onlyKept, applied_at: new Date().toISOString() },
  ]);
  const { kept, skipped } = filterMetadataCooldownActions(proposals, await state());
  expect(kept).toEqual(proposals.slice(2));
  expect(skipped.map(({ reason }) => reason)).toEqual([
    'Metadata experiment in progress (keywords, 11d until measurement window closes) — do not change the same field again yet.',
    'Recent metadata change (keywords, 3d ago) — wait 11d for ASC data before another metadata write.',
  ]);
  expect(formatMetadataExperimentState(await state())).toContain('(~11d left)');
});

test('the agent’s own text is no news the day after, unless a release has yet to bring it', async () => {
  const applied = { ownerEmail, appId, country: 'us' };
  const proposedValue = 'Now on your wrist';
  const newest = async () =>
    (await client.from('cofounder_metadata_snapshots').select('promotional_text')).data;
  await onMetadataActionApplied({ ...applied, action: update({}) });
  expect(await newest()).toEqual([]);
  const action = update({ field: 'promotional_text', proposedValue });
  await onMetadataActionApplied({ ...applied, action });
  expect(await newest()).toEqual([{ promotional_text: proposedValue }]);
  await daysPass(1);
  await client
    .from('app_localizations')
    .update({ promotional_text: proposedValue })
    .eq('locale', 'en-US');
  expect(await detectMetadataChange(...place, await current())).toBeNull();
});

test('a release that every briefing records again keeps its verdict', async () => {
  const release = {
    ownerEmail,
    appId,
    tagName: 'v2.1',
    title: 'v2.1',
    publishedAt: '2026-01-05T10:00:00Z',
    summary: 'Faster start',
  };
  await recordExperimentFromGithubRelease(release);
  await client.from('cofounder_experiments').update({ status: 'won', next_check_at: null });
  await recordExperimentFromGithubRelease({ ...release, summary: 'Much faster start' });
  const [known] = await getRecentExperimentsForContext(ownerEmail, appId);
  expect(known).toMatchObject({ status: 'won', changeSummary: 'Much faster start' });
  await recordExperimentFromGithubRelease({ ...release, publishedAt: '2026-02-01T10:00:00Z' });
  const [moved] = await getRecentExperimentsForContext(ownerEmail, appId);
  expect(moved).toMatchObject({
    status: 'running',
    nextCheckAt: expect.stringMatching(/^2026-02-08/),
  });
});
