/** The application's own program: `npm start` runs it once the machine has what it needs. */

import { startApplication } from './application.ts';

try {
  await startApplication();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
