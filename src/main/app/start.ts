/** The application's own program: `npm start` runs it once the machine has what it needs. */

import { errorMessage } from '#common/error-message.ts';
import { giveIdleMemoryBack } from '#node/idle-memory.ts';
import { startApplication } from './application.ts';

try {
  await startApplication();
  giveIdleMemoryBack();
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}
