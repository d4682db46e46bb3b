import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { formatSignalsForContext, listSignalsForContext } from './signal-context.ts';
import { extendEpisodeSignal, findOpenEpisodeSignal } from './signal-episodes.ts';
import {
  dismissSignal,
  expireOldSignals,
  getSignalsByIds,
  listOpenSignals,
  recordSignal,
  reopenSignalsForRun,
  resolveSignal,
  type SignalInput,
  takeUpSignals,
} from './signals.ts';

const { db, client, clear } = await testDatabase();
beforeEach(clear);

const app = { ownerEmail: 'ida@example.com', appId: '7' };
const record = (more: Partial<SignalInput> = {}) =>
  recordSignal({
    ...app,
    kind: 'churn_spike',
    severity: 'medium',
    fingerprint: crypto.randomUUID(),
    summary: 'More people leave.',
    ...more,
  });
const statusOf = async (id: string) => (await getSignalsByIds([id]))[0]?.status;

test('an event is recorded once for as long as its signal stands', async () => {
  const first = await record({ fingerprint: 'a' });
  expect(first).toMatchObject({ status: 'open', payload: {}, magnitude: null });
  const again = await record({ fingerprint: 'a', severity: 'critical' });
  expect(again).toEqual(first);
  await resolveSignal(first.id, 'We raised the price.');
  expect((await record({ fingerprint: 'a' })).id).not.toBe(first.id);
});

test('the most severe come first, and those below the least are left out', async () => {
  for (const severity of ['medium', 'critical', 'high', 'low'] as const) await record({ severity });
  await record({ ownerEmail: 'bo@example.com', severity: 'critical' });
  const open = await listOpenSignals({ ...app, minSeverity: 'medium' });
  expect(open.map(({ severity }) => severity)).toEqual(['critical', 'high', 'medium']);
  expect(await listOpenSignals({ minSeverity: 'critical' })).toHaveLength(2);
});

test('a run that came to nothing hands its signals back, but not for ever', async () => {
  const { id } = await record({ payload: { churnRatePct: 4 } });
  for (const status of ['open', 'open', 'triggered']) {
    const runId = crypto.randomUUID();
    await takeUpSignals([id], runId);
    await reopenSignalsForRun(crypto.randomUUID());
    expect(await statusOf(id)).toBe('triggered');
    await reopenSignalsForRun(runId);
    expect(await statusOf(id)).toBe(status);
  }
  const [signal] = await getSignalsByIds([id]);
  expect(signal?.payload).toMatchObject({ churnRatePct: 4 });
});

test('also a signal that a run took up expires, and then its event counts as new', async () => {
  const old = await record({ fingerprint: 'runway' });
  const taken = await record({ fingerprint: 'payback' });
  const fresh = await record({ expiresInDays: 1 });
  await takeUpSignals([taken.id], 'run');
  await db.exec(
    `update cofounder_signals set expires_at = now() - interval '1 hour' where fingerprint in ('runway', 'payback')`,
  );
  await expireOldSignals();
  expect(await Promise.all([old, taken, fresh].map(({ id }) => statusOf(id)))).toEqual([
    'expired',
    'expired',
    'open',
  ]);
  expect((await record({ fingerprint: 'payback' })).id).not.toBe(taken.id);
});

test('an anomaly that lasts grows, and says since when', async () => {
  const point = { date: isoDaysAgo(1) };
  const of = { ...app, metricPath: 'asc.downloads', direction: 'down' };
  const { id } = await record({
    kind: 'anomaly',
    severity: 'high',
    metricPath: of.metricPath,
    magnitude: 25,
    payload: { direction: 'down', point },
  });
  expect(await findOpenEpisodeSignal({ ...of, direction: 'up' })).toBeNull();
  const day = { severity: 'medium', magnitude: -40, summary: 'Down again.' } as const;
  const extend = async () => {
    const signal = await findOpenEpisodeSignal(of);
    if (!signal) throw new Error('The episode is gone.');
    await extendEpisodeSignal(signal, {
      ...day,
      point: { date: isoDaysAgo(0) },
      pctChangeVsMedian: -40,
    });
  };
  await extend();
  await dismissSignal(id, 'A holiday.');
  await extend();
  const [signal] = await getSignalsByIds([id]);
  expect(signal).toMatchObject({
    severity: 'high',
    magnitude: 40,
    status: 'dismissed',
    summary: `Down again. Sustained 3 days since ${point.date}.`,
    payload: { episodeId: id, episodeDays: 3, latestPoint: { date: isoDaysAgo(0) } },
  });
});

test('the agent reads what is explained and what is not, as far as the owner wants it', async () => {
  const read = async (more: object = {}) => {
    const wanted = { proactiveMode: 'mixed', minSignalSeverity: 'medium', ...more } as const;
    return formatSignalsForContext(await listSignalsForContext(app.ownerEmail, app.appId, wanted));
  };
  expect(await read()).toBe('');
  const explained = await record({ summary: 'x'.repeat(200) });
  await resolveSignal(explained.id, 'We were on television.');
  const old = await record({ metricPath: 'asc.churn' });
  await record({ kind: 'anomaly', payload: { episodeDays: 3, episodeStart: '2026-01-02' } });
  const created_at = new Date(Date.now() - 5.5 * 86_400_000).toISOString();
  await client.from('cofounder_signals').update({ created_at }).eq('id', old.id);
  const text = await read();
  for (const narrower of [{ proactiveMode: 'off' }, { minSignalSeverity: 'high' }]) {
    expect(await read(narrower)).toContain('We were on television.');
    expect(await read(narrower)).not.toContain('Still unresolved');
  }
  const today = isoDaysAgo(0);
  expect(text.split('\n').slice(1, -2)).toEqual([
    '## Signals (alerts the system raised for this app)',
    'Explained / resolved — treat these causes as KNOWN facts, never call them undiagnosed:',
    `- ${today} churn_spike: ${'x'.repeat(140)} → We were on television.`,
    expect.stringMatching(/^Still unresolved/),
    `- [medium] ${today} (0d, recent — describe it, do not call it undiagnosed yet) anomaly [sustained 3 days since 2026-01-02]: More people leave.`,
    `- [medium] ${created_at.slice(0, 10)} (5d, unexplained for 5d) churn_spike (asc.churn): More people leave.`,
  ]);
});
