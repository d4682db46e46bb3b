/**
 * The client library of the hosted service. Loading it takes as long as half of all else that a process
 * loads at its start, and where a local database answers nobody needs it.
 */

import { createRequire } from 'node:module';

type Library = typeof import('@supabase/supabase-js');

const load = createRequire(import.meta.url);

export const createHostedClient: Library['createClient'] = (...given) =>
  (load('@supabase/supabase-js') as Library).createClient(...given);
