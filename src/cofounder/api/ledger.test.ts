import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { testApi } from './test-api.ts';

const { clear } = await testDatabase();
const { call, caller } = testApi('maya@lanternrow.example');
beforeEach(async () => {
  await clear();
  caller.seat = null;
});

const goal = { appId: '1', metric: 'mrr', targetValue: '5000', deadline: '2099-01-01T10:00:00Z' };

test('goals are aimed at, corrected and archived', async () => {
  const created = (await call('POST', '/goals', goal)).goal;
  expect(created).toMatchObject({ scope: 'app', targetValue: 5000, deadline: '2099-01-01' });
  expect(await call('POST', '/goals', goal)).toMatchObject({ status: 409 });
  const changes = { targetValue: 'many', currentValue: 'much', deadline: 'soon', label: ' Rent ' };
  expect((await call('PATCH', `/goals/${created.id}`, changes)).goal).toMatchObject({
    targetValue: 5000,
    currentValue: null,
    deadline: '2099-01-01',
    label: 'Rent',
  });
  const { goals } = await call('GET', '/goals?status=anything');
  expect(goals).toMatchObject([{ pace: { progressFraction: 0, onTrack: true } }]);
  await call('DELETE', `/goals/${created.id}`);
  expect((await call('GET', '/goals?status=archived')).goals).toHaveLength(1);
  expect(await call('PATCH', '/goals/no-id', {})).toMatchObject({ status: 404 });
});

test.each([
  ['/goals', { ...goal, appId: ' ' }, 'appId is required for app-scoped goals'],
  ['/goals', { ...goal, metric: 'fame' }, 'metric must be one of downloads, mrr, revenue, ltv_cac'],
  ['/goals', { ...goal, targetValue: 'x' }, 'targetValue must be a number'],
  ['/goals', { ...goal, deadline: '2026-02-30' }, 'deadline must be a valid date (YYYY-MM-DD)'],
  ['/commitments', { body: ' ' }, 'body is required'],
  ['/commitments', { body: 'x', dueAt: 'Friday' }, 'dueAt must be a valid date (YYYY-MM-DD)'],
  ['/finance/costs', { label: '', monthlyAmount: 1 }, 'label is required'],
  ['/finance/costs', { label: 'x', monthlyAmount: 'x' }, 'monthlyAmount must be a number'],
])('%s refuses %j', async (path, body, message) => {
  expect(await call('POST', path, body)).toMatchObject({ status: 400, message });
});

test('commitments are made, kept and cancelled', async () => {
  const { commitment } = await call('POST', '/commitments', { body: 'Ship', source: 'chat' });
  expect(commitment).toMatchObject({ source: 'manual', status: 'open', appId: null });
  const path = `/commitments/${commitment.id}`;
  expect((await call('PATCH', path, { status: 'done' })).commitment.resolvedAt).not.toBeNull();
  await call('DELETE', path);
  const { commitments } = await call('GET', '/commitments?status=cancelled');
  expect(commitments).toHaveLength(1);
});

test('the company’s money is no matter of a member of some apps', async () => {
  const change = { cashOnHand: '42000.5', currency: 'EUR' };
  expect((await call('PUT', '/finance', change)).finance).toMatchObject({ cashOnHand: 42_000.5 });
  expect(await call('PUT', '/finance', { cashOnHand: '42k' })).toMatchObject({ status: 400 });
  const { cost } = await call('POST', '/finance/costs', { label: 'Servers', monthlyAmount: 80 });
  await call('PATCH', `/finance/costs/${cost.id}`, { active: false });
  expect(await call('GET', '/finance')).toMatchObject({
    finance: { cashOnHand: 42_000.5, currency: 'EUR' },
    costs: [{ label: 'Servers', active: false }],
  });
  caller.seat = ['1'];
  expect(await call('GET', '/finance')).toMatchObject({ status: 403 });
  caller.seat = null;
  await call('DELETE', `/finance/costs/${cost.id}`);
  expect((await call('GET', '/finance')).costs).toEqual([]);
});
