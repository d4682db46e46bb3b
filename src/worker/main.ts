/** The program of the co-founder's own process. */

import { enableCompileCache } from 'node:module';

process.title = 'orvanta-cofounder';
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { serveMainProcess } = await import('./main-process.ts');
serveMainProcess();
