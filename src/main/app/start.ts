/** The application's own program: `npm start` runs it once the machine has what it needs. */

import { errorMessage } from '#common/error-message.ts';
import { startApplication } from './application.ts';

try {
  await startApplication();
  const { giveIdleMemoryBack } = await import('#node/idle-memory.ts');
  giveIdleMemoryBack();
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}
