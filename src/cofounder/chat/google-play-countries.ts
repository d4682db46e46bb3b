/** Where an app's installs on Google Play come from, from the worker's copies. */

import type { DayWindow } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { supabase } from '#server/database/client.ts';

const COUNTRIES = 10;

/** Most installs first. */
export async function readGooglePlayCountries({
  ownerEmail,
  packageName,
  from,
  to,
}: { ownerEmail: string; packageName: string } & DayWindow): Promise<
  { country: string; installs: number }[]
> {
  const { data } = await supabase
    .from('google_play_country_metrics')
    .select('country, installs, device_acquisitions')
    .match({ owner_email: ownerEmail, package_name: packageName })
    .neq('country', '')
    .gte('metric_date', from)
    .lte('metric_date', to);
  return [...Map.groupBy(data, ({ country }) => country)]
    .map(([country, days]) => ({
      country,
      installs: sumOf(days.map((day) => day.installs ?? day.device_acquisitions ?? 0)),
    }))
    .sort((one, other) => other.installs - one.installs)
    .slice(0, COUNTRIES);
}
