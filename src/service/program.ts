/** The local service's process: starts when the main process says where, and ends with it. */

import { errorMessage } from '#common/error-message.ts';
import { onNotice, takeNotices } from '#node/notices.ts';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import type { FromLocalService, ToLocalService } from './protocol.ts';
import { type LocalService, startLocalService } from './server.ts';

const tell = (message: FromLocalService) => sendToParent(message);
onNotice(() => {
  for (const sentence of takeNotices()) tell({ type: 'notice', sentence });
});
const secret = Promise.withResolvers<string>();
let service: LocalService | null = null;

async function end(): Promise<never> {
  await service?.close();
  process.exit();
}

listenToParent<ToLocalService>(async (message) => {
  if (message.type === 'secret') return secret.resolve(message.secret);
  try {
    service = await startLocalService({ ...message, secret: secret.promise });
    tell({ type: 'listening', address: service.address });
  } catch (error) {
    tell({ type: 'failed', message: errorMessage(error) });
  }
}, end);
process.on('SIGTERM', end);
tell({ type: 'ready' });
