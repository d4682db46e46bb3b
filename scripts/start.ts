/** What `npm start` runs: the application, once the machine has what draws its windows and cuts its videos. */

import { FOR_OWNER, installPrograms } from './programs.ts';

installPrograms(FOR_OWNER);
await import('../src/main/app/start.ts');
