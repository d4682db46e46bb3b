/** What the application itself adds to a question, beside the time that the model takes. */

import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import type { Rule } from '../demo/models/rules.ts';
import type { Figure } from '../scripts/bench.ts';

const ROUNDS = 15;
const WARM_UP_ROUNDS = 4;

const user = { id: '00000000-0000-4000-8000-000000000001', email: 'ida@example.com' };

/** The model has a process of its own, as in real life. */
export default async function benchmark(): Promise<Figure[]> {
  const { startModelProviders } = await import('../demo/model-providers.ts');
  const models = await startModelProviders();
  models.rules.push(threeCalls);
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  try {
    const { stdout } = await promisify(execFile)(process.execPath, [import.meta.filename, folder], {
      env: {
        ...process.env,
        ...models.variables,
        OPENAI_API_KEY: '',
        DEEPSEEK_API_KEY: models.apiKey,
        LOG_LEVEL: 'error',
      },
    });
    const value = Number(stdout);
    return [{ name: 'a turn with three tool calls', value, unit: 'ms', limit: 60 }];
  } finally {
    await models.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

const threeCalls: Rule = ({ results }) =>
  results.length === 3
    ? { text: 'Downloads rose by a fifth, most of it in Germany.' }
    : {
        calls: ['get_daily_downloads', 'get_country_breakdown', 'get_subscription_metrics'].map(
          (name) => ({ name, input: { days: 30 } }),
        ),
      };

/** Three apps with a year of days in sixty countries. */
const FIGURES = `
insert into user_apps (user_id, app_id, store_app_id, app_name, is_live)
  select '${user.id}', app, app::text, 'App ' || app, true from generate_series(1, 3) app;
insert into asc_daily_metrics (user_id, app_apple_id, metric_date, downloads, revenue)
  select '${user.id}', app, current_date - day, 900 + day, 70.5
  from generate_series(1, 3) app, generate_series(1, 365) day;
insert into asc_analytics_daily_metrics (user_id, app_apple_id, metric_date, impressions_total, page_views_total)
  select '${user.id}', app, current_date - day, 20000, 3000
  from generate_series(1, 3) app, generate_series(1, 365) day;
insert into asc_subscription_metrics_daily (user_id, app_apple_id, metric_date, mrr_usd, new_subscriptions)
  select '${user.id}', app, current_date - day, 5000, 12
  from generate_series(1, 3) app, generate_series(1, 365) day;
insert into asc_country_metrics (user_id, app_apple_id, metric_date, country, downloads, revenue)
  select '${user.id}', app, current_date - day, chr(65 + country / 26) || chr(65 + country % 26), 15, 1.1
  from generate_series(1, 3) app, generate_series(1, 365) day, generate_series(0, 59) country`;

async function measure(folder: string): Promise<number> {
  // The account's own service, where nothing is stored yet.
  const account = createServer((_, response) => response.end('[]')).listen(0, '127.0.0.1');
  await once(account, 'listening');
  const databaseUrl = `http://127.0.0.1:${(account.address() as AddressInfo).port}`;
  const { loadLocalSchema } = await import('#server/database/migrations.ts');
  const { startLocalCofounder } = await import('#worker/runtime/start.ts');
  const cofounder = await startLocalCofounder({
    storage: { kind: 'embedded', dataDir: path.join(folder, 'data') },
    migrations: loadLocalSchema(),
    user,
    account: { databaseUrl, databaseKey: '', isLocal: true, accessToken: async () => '' },
    orvanta: { baseUrl: 'http://127.0.0.1', headers: () => null },
    onJob: () => undefined,
    onScheduler: () => undefined,
    connectorDbPaths: [],
    syncConnectors: async () => ({ results: [] }),
  });
  await cofounder.seedOwner({ fullName: 'Ida', apps: [] });
  await cofounder.db.exec(FIGURES);

  const plainFetch = globalThis.fetch;
  let modelMs = 0;
  globalThis.fetch = async (...request) => {
    const start = performance.now();
    const response = await plainFetch(...request);
    const body = await response.arrayBuffer();
    modelMs += performance.now() - start;
    return new Response(body, response);
  };
  const times: number[] = [];
  for (let round = 0; round < WARM_UP_ROUNDS + ROUNDS; round += 1) {
    modelMs = 0;
    const start = performance.now();
    const reply = await plainFetch(`${cofounder.url}/cofounder/ask`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', [cofounder.tokenHeader]: cofounder.token },
      body: JSON.stringify({ appId: '1', question: 'How was my week?', sourceChannel: 'desktop' }),
    });
    const answer = await reply.text();
    const ms = performance.now() - start - modelMs;
    if (!answer.includes('most of it in Germany')) throw new Error(`The turn failed: ${answer}`);
    if (round >= WARM_UP_ROUNDS) times.push(ms);
  }
  await cofounder.close();
  return times.sort((one, other) => one - other)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

if (import.meta.main) {
  console.log(await measure(process.argv[2] ?? ''));
  process.exit();
}
