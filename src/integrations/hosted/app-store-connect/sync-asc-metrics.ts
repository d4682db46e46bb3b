/** The hosted service's command that syncs the sales of all its owners: the newest days, or with `--full` a year. */

import { createLogger } from '#node/logger.ts';
import { connectRedis, getRedis } from '#server/redis.ts';
import { runSyncAscMetrics } from './cloud-fanout.ts';

const isFull = process.argv.includes('--full');

try {
  await connectRedis();
  await runSyncAscMetrics({ mode: isFull ? 'full' : 'incremental' });
} catch (error) {
  createLogger('asc-sync').error('runSyncAscMetrics failed', error);
  process.exitCode = 1;
}
await getRedis()?.quit();
