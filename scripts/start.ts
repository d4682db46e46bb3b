/** What `npm start` runs: the application, once the machine has what draws its windows. */

import { FOR_WINDOWS, installPrograms } from './programs.ts';

installPrograms(FOR_WINDOWS);
await import('../src/main/app/start.ts');
