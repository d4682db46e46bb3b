import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setOrvantaApiTransport } from '#server/web-api.ts';
import { testApi } from '../api/test-api.ts';
import { publishToDiary } from './public-diary.ts';

const { client, clear } = await testDatabase('hosted');
const ownerEmail = 'maya@lanternrow.example';
const { call } = testApi(ownerEmail);

beforeEach(async () => {
  await clear();
  await client
    .from('cofounder_preferences')
    .insert({ owner_email: ownerEmail, public_diary_enabled: true, public_diary_slug: 'oak' });
});
afterEach(() => setOrvantaApiTransport(null));

const publish = (briefingMarkdown = '', headline = '') =>
  publishToDiary({
    ownerEmail,
    appId: '7',
    appName: 'Tidewatch',
    reportId: 'r',
    report: {
      headline,
      briefingMarkdown,
      health: { grade: 'B', revenueLast7d: 900, revenueLast7dDeltaPct: 4 },
    } as DailyReport,
  });

test('everybody reads the newest briefings, and no amount', async () => {
  await publish('Revenue: $1,234.50. Costs $ 40, or 40 USD.', '$4.5k in a week');
  expect(await publish('Quiet.')).toEqual({ slug: 'oak', published: true });
  const { slug, entries } = await call('GET', '/diary/oak?limit=500');
  expect(slug).toBe('oak');
  expect(entries).toMatchObject([
    { briefing: 'Quiet.' },
    { headline: '$▒ in a week', briefing: 'Revenue: $▒. Costs $▒, or 40 USD.' },
  ]);
  expect(entries[0].metricsSummary).toEqual({ grade: 'B', revenueDeltaPct: 4 });
});

test('a diary that is switched off is closed, and open again with it', async () => {
  await publish('Quiet.');
  const turn = (on: boolean) =>
    client
      .from('cofounder_preferences')
      .update({ public_diary_enabled: on })
      .eq('owner_email', ownerEmail);
  await turn(false);
  expect(await call('GET', '/diary/oak')).toMatchObject({ status: 404 });
  await turn(true);
  expect(await call('GET', '/diary/oak')).toMatchObject({ entries: [{ briefing: 'Quiet.' }] });
});

test('nothing is published unasked, or where nobody could read it', async () => {
  const silent = { slug: null, published: false };
  setOrvantaApiTransport({ baseUrl: '', headers: () => null, isLocal: true });
  expect(await publish()).toEqual(silent);
  setOrvantaApiTransport(null);
  await client
    .from('cofounder_preferences')
    .update({ public_diary_enabled: false })
    .eq('owner_email', ownerEmail);
  expect(await publish()).toEqual(silent);
  expect(await call('GET', '/diary/oak')).toMatchObject({ status: 404 });
});
