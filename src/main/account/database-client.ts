/** The client of the hosted service's database and sign-in. */

import { setImmediate } from 'node:timers/promises';

/** What takes longest to load of it. */
const PARTS = ['postgrest-js', 'storage-js', 'realtime-js', 'auth-js'];

/** Loaded at once, it would hold up the window for 40 ms. */
export async function loadDatabaseClient() {
  for (const part of PARTS) {
    // One that is gone in another version is loaded with the rest.
    await import(`@supabase/${part}`).catch(() => undefined);
    await setImmediate();
  }
  return import('@supabase/supabase-js');
}
