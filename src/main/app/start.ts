/** The application's own program: `npm start` runs it once the machine has what it needs. */

import { errorMessage } from '#common/error-message.ts';
import { userDataFolder } from '#node/folders.ts';
import { loadEnvironmentFiles } from '#server/config/environment-files.ts';
import { startEarlyBrowser } from './early-browser.ts';

try {
  const userEnvironment = { ...process.env };
  loadEnvironmentFiles(process.cwd(), process.env);
  const early = await startEarlyBrowser(userDataFolder());
  const { startApplication } = await import('./application.ts');
  await startApplication({ userEnvironment, early });
  const { giveIdleMemoryBack } = await import('#node/idle-memory.ts');
  giveIdleMemoryBack();
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}
