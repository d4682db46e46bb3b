/** Which app a message is about when it names none. */

import { dedupeUserAppsByProduct } from '#common/products.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';

/** The live product of the newest briefing, else the first live one, else that of the newest run. */
export async function pickCurrentApp(ownerEmail: string): Promise<string | null> {
  const apps = await loadOwnerApps(ownerEmail);
  const products = dedupeUserAppsByProduct(apps.filter(({ is_live }) => is_live));
  const live = products.map(({ app_id }) => app_id);
  if (live.length > 0) {
    const { data } = await supabase
      .from('cofounder_reports')
      .select('app_id')
      .eq('owner_email', ownerEmail)
      .gte('created_at', timeDaysAgo(7))
      .order('created_at', { ascending: false })
      .limit(50);
    const briefed = data.find(({ app_id }) => app_id && live.includes(app_id));
    return briefed?.app_id ?? live[0] ?? null;
  }
  const { data } = await supabase
    .from('cofounder_runs')
    .select('app_id')
    .eq('owner_email', ownerEmail)
    .eq('internal', false)
    .order('started_at', { ascending: false })
    .limit(1);
  return data[0]?.app_id ?? null;
}
