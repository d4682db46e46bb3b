import { beforeEach, expect, test } from 'vitest';
import { spanInWords } from '#common/day-span.ts';
import { addDays } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import type { Hypothesis } from '../../memory/hypotheses.ts';
import { recordNoticed, unusualDays } from './noticed-signals.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const app = { ownerEmail: 'maya@lanternrow.example', appId: '1600204000' };
const lastDay = '2026-12-30';
const daysOf = (values: readonly number[]) =>
  values.map((value, place) => ({ date: addDays(lastDay, place + 1 - values.length), value }));
const month = (...newest: number[]) => daysOf([...Array(30 - newest.length).fill(100), ...newest]);
const slowSundays = daysOf(Array.from({ length: 30 }, (_, day) => (day % 7 === 1 ? 20 : 100)));

test.each([
  ['an ordinary month', month(110, 80, 95), []],
  ['a rush', month(100, 420, 100), ['up']],
  ['a fall that lasts', month(45, 40, 48), ['down', 'down', 'down']],
  ['one that began a week ago', month(45, 45, 60, 60, 45, 45, 40), Array(7).fill('down')],
  ['a fall of long ago', month(45, 45, 100, 100, 100, 100, 100), []],
  ['slow Sundays', slowSundays, []],
  ['two weeks of which little is known', month(0, 0).slice(-10), []],
])('%s: %j', (_, series, directions) => {
  expect(unusualDays(series).map(({ direction }) => direction)).toEqual(directions);
});

test('a fall is one signal that grows, a broken forecast and a due verdict are one each', async () => {
  const series = (...newest: number[]) => ({
    metricPath: 'asc.downloads',
    label: 'Downloads',
    isMoney: false,
    values: month(...newest),
  });
  const due = { id: 'a1', statement: 'Ratings drive rank', dueAt: '2026-01-01' } as Hypothesis;
  const fallen = series(45, 45, 45, 45, 45, 45, 40);
  await recordNoticed(app, [fallen], [due]);
  await recordNoticed(app, [fallen], [due]);
  const { data } = await client.from('cofounder_signals').select().order('kind');
  expect(data).toMatchObject([
    {
      kind: 'anomaly',
      severity: 'high',
      metric_path: 'asc.downloads',
      summary:
        'Downloads on 2026-12-30: 40, where 100 are usual. Sustained 7 days since 2026-12-24.',
      payload: { direction: 'down', episodeDays: 7 },
    },
    {
      kind: 'forecast_breach',
      summary: `Downloads came to 44 a day in ${spanInWords({ from: '2026-12-24', to: '2026-12-30' })}; 100 were foretold.`,
    },
    { kind: 'hypothesis_due', summary: 'A verdict is due: Ratings drive rank' },
  ]);
});
