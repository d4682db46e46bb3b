/** An approval without the outside service's own time, and what the decisions page reads of 2,000 actions. */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Hono } from 'hono';
import { reviewAction } from '#cofounder/actions/action-review.ts';
import { PROVIDER_MAP } from '#cofounder/actions/providers.ts';
import { registerCofounderRoutes } from '#cofounder/api/routes.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { createLocalSupabaseClient, setSupabaseClient } from '#server/database/client.ts';
import { LOCAL_CLOUD_ONLY_RPCS, LOCAL_CLOUD_ONLY_TABLES } from '#server/database/cloud-only.ts';
import { openEmbeddedDatabase } from '#server/database/local-database.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';
import type { ServerEnv } from '#server/http.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { setWebSupabaseClient } from '#server/web-database.ts';
import type { Figure } from '../scripts/bench.ts';

const OWNER = 'ida@example.com';
const ROUNDS = 12;

/** A hundred wait; the others were applied over the last month, each with its measured episode. */
const ACTIONS_SQL = `
insert into cofounder_integrations (owner_email, provider) values ('${OWNER}', 'linear');
insert into cofounder_actions
  (owner_email, app_id, fingerprint, action_type, payload, status, created_at, reviewed_at, applied_at)
select '${OWNER}', '1', n::text, 'linear_issue',
  jsonb_build_object('type', 'linear_issue', 'title', 'Issue ' || n, 'description', 'As reviews say.'),
  case when n <= 100 then 'proposed' else 'applied' end,
  now() - n % 30 * interval '1 day',
  case when n > 100 then now() - n % 30 * interval '1 day' end,
  case when n > 100 then now() - n % 30 * interval '1 day' end
from generate_series(1, 2000) n;
insert into cofounder_memory_episodes (owner_email, app_id, action_id, summary, metric_before, metric_after)
select owner_email, app_id, id, 'Applied: an issue', '{"downloads7d": 700}', '{"downloads7d": 770}'
from cofounder_actions where status = 'applied';
analyze;`;

/** The quickest is the one that nothing else on the machine slowed down. */
async function quickest(work: (round: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await work(round);
    times.push(performance.now() - start);
  }
  return Math.min(...times);
}

export default async function benchmark(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-bench-'));
  const { db } = await openEmbeddedDatabase(path.join(folder, 'data'), loadLocalSchema());
  try {
    const cloudOnly = { tables: LOCAL_CLOUD_ONLY_TABLES, rpcs: LOCAL_CLOUD_ONLY_RPCS };
    const client = createLocalSupabaseClient({ db, cloudOnly });
    setStoreAccountSource({ storeAccounts: async () => [], storeConnections: async () => [] });
    setSupabaseClient(client);
    setWebSupabaseClient(client);
    await db.exec(ACTIONS_SQL);
    const execute = async () => ({ success: true as const, externalId: 'ENG-7' });
    PROVIDER_MAP.set('linear', { execute });

    const { data: waiting } = await client
      .from('cofounder_actions')
      .select('id')
      .eq('status', 'proposed')
      .limit(ROUNDS);
    const approval = await quickest(async (round) => {
      const actionId = waiting?.[round]?.id ?? '';
      const review = await reviewAction({ ownerEmail: OWNER, actionId, decision: 'approved' });
      if (!review.ok || review.result.status !== 'applied') throw new Error(JSON.stringify(review));
    });

    const app = new Hono<ServerEnv>();
    registerCofounderRoutes(app, async (c, next) => {
      c.set('orvantaWebUser', { id: 'user', email: OWNER });
      c.set('workspace', { storeAppIds: null } as WorkspaceContext);
      await next();
    });
    const page = await quickest(async () => {
      const paths = ['/cofounder/decisions?appId=1', '/cofounder/scorecard?appId=1'];
      const replies = await Promise.all(paths.map((address) => app.request(address)));
      for (const reply of replies) if (!reply.ok) throw new Error(await reply.text());
    });
    return [
      { name: 'from Approve to applied', value: approval, unit: 'ms', limit: 40 },
      { name: 'scorecard and log of 2,000 actions', value: page, unit: 'ms', limit: 40 },
    ];
  } finally {
    await db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
