import { afterAll, expect, test, vi } from 'vitest';
import { usdRate } from '../../../demo/company.ts';
import { startExchangeRates } from '../../../demo/exchange-rates.ts';
import { readPlaySales } from './sales.ts';

const service = await startExchangeRates();
for (const [name, address] of Object.entries(service.variables)) vi.stubEnv(name, address);
afterAll(() => service.close());

test('a month without exchange rates costs no other its sales, and comes with the next reading', async () => {
  const text = `Order Charged Date,Product ID,Charged Amount,Currency of Sale,Financial Status
2024-03-07,a.b,9,EUR,Charged
2024-04-01,a.b,9,EUR,Charged
2024-04-01,a.b,4,USD,Charged`;
  const read = () => readPlaySales(text, 'maya@lanternrow.example', 'salesreport.zip');
  service.fail({ on: '..2024-04-30', status: 404 });
  const first = await read();
  expect(first.failure).toMatchObject({ code: 'FX_FAILED' });
  expect(first.daily).toMatchObject([
    {
      metric_date: '2024-03-07',
      estimated_revenue: expect.closeTo(9 / (usdRate('EUR', '2024-03-07') ?? 0), 2),
    },
  ]);
  const second = await read();
  expect(second.failure).toBeNull();
  expect(second.daily.map((row) => row.metric_date)).toEqual(['2024-03-07', '2024-04-01']);
});
