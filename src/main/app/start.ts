/** The program behind `npm start`. */

import { enableCompileCache } from 'node:module';

// Must come before the modules that it makes faster to load.
enableCompileCache();
const { startApplication } = await import('./application.ts');
try {
  await startApplication();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
