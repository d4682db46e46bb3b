/** Smaller blocks of the prompt: what else the agent knows of an app and needn't ask the owner. */

import { allRows } from '#common/all-rows.ts';
import { isoDaysAgo } from '#common/days.ts';
import { moneyText, sumOf } from '#common/figures.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { clipText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { rankLabel } from './blocks.ts';
import { type BriefedApp, section } from './owner-conversations.ts';

const TIMELINE_DAYS = 30;
const TIMELINE_LINES = 15;
const ALERT_DAYS = 3;
const TRANSACTION_DAYS = 30;

/** Changes of these from or to nothing are gaps in what was read. */
const OFTEN_UNREAD = new Set(['subtitle', 'keywords', 'promotional_text', 'version']);

export async function loadOwnListingTimelineBlock({ appId, userId }: BriefedApp): Promise<string> {
  const events = await tryGetWebSupabase()
    ?.from('app_timeline_events')
    .select('field, occurred_at, summary, title, before_value, after_value')
    .eq('user_id', userId)
    .eq('app_id', Number(appId))
    .gte('occurred_at', isoDaysAgo(TIMELINE_DAYS))
    .order('occurred_at', { ascending: false })
    .limit(40);
  const lines = (events?.data ?? [])
    .filter(({ field, before_value: before, after_value: after }) => {
      const isWhole = before?.trim() && after?.trim();
      return isWhole || !OFTEN_UNREAD.has(field ?? '');
    })
    .flatMap(({ occurred_at: at, summary, title }) => {
      const text = trimmedText(summary) ?? trimmedText(title);
      return text ? `- ${at.slice(0, 10)} ${clipText(text, 160)}` : [];
    });
  return section(
    `🗓 This app's live store changes (last ${TIMELINE_DAYS}d, detected by Orvanta on the store)`,
    [...new Set(lines)].slice(0, TIMELINE_LINES),
    'These are facts read from the live listing. Date changes of metadata, version, screenshots and price by them; never ask the owner whether something went live, or when.',
  );
}

/** One that can't be read is left out. */
export async function loadSecondTierContext(app: BriefedApp): Promise<string> {
  const blocks = await Promise.all([
    optional('ai visibility fixes', '', loadAiVisibilityFixes(app)),
    optional('sync health', '', loadSyncHealth(app)),
    optional('seo outreach', '', loadSeoOutreach(app)),
    optional('recent alerts', '', loadRecentAlerts(app)),
    optional('revenuecat transactions', '', loadRevenueCatTransactions(app)),
  ]);
  return blocks.join('');
}

async function loadAiVisibilityFixes({ ownerEmail, appId }: BriefedApp): Promise<string> {
  const { data } = await supabase
    .from('ai_visibility_fixes')
    .select('title, status')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .neq('status', 'dismissed')
    .order('created_at', { ascending: false })
    .limit(40);
  const titlesOf = (wanted: string) =>
    data.filter(({ status }) => status === wanted).map(({ title }) => `"${clipText(title, 80)}"`);
  const listed = (what: string, titles: string[], shown: number) => {
    const more = titles.length > shown ? ` (+${titles.length - shown} more)` : '';
    return titles.length > 0 ? [`- ${what}: ${titles.slice(0, shown).join('; ')}${more}`] : [];
  };
  const unchanged = titlesOf('no_change').length;
  return section('🤖 AI visibility fixes (this app)', [
    ...listed('Open (suggested, not shipped)', titlesOf('open'), 4),
    ...listed('Shipped and verified to move AI answers', titlesOf('verified'), 3),
    ...(unchanged > 0
      ? [
          `- Shipped but no measurable change: ${unchanged} (do not re-suggest the same kind without a new angle)`,
        ]
      : []),
  ]);
}

async function loadSyncHealth({ ownerEmail }: BriefedApp): Promise<string> {
  const { data } = await supabase
    .from('integration_sync_health')
    .select('provider, stream, status, error_class, first_failed_at, caught_up_through')
    .eq('owner_email', ownerEmail)
    .neq('status', 'ok');
  const lines = data.map((row) => {
    const { error_class: kind, first_failed_at: since, caught_up_through: through } = row;
    return [
      `- ${row.provider}/${row.stream}: ${row.status}`,
      kind ? ` (${kind})` : '',
      since ? ` since ${since.slice(0, 10)}` : '',
      through ? `; data through ${through}` : '',
    ].join('');
  });
  return section(
    "🔧 Sync health (Orvanta's data pipeline)",
    lines,
    "Use this to explain missing or old data in one clause. Owner fixes, if any, are listed once under Connection health; everything else here is Orvanta's to fix — never an owner task.",
  );
}

async function loadSeoOutreach({ ownerEmail }: BriefedApp): Promise<string> {
  const { data } = await supabase
    .from('seo_outreach_threads')
    .select('status, replied_at, won_at')
    .eq('owner_email', ownerEmail);
  if (data.length === 0) return '';
  const counts = [...Map.groupBy(data, ({ status }) => status)]
    .map(([status, rows]) => ({ status, count: rows.length }))
    .sort((one, other) => other.count - one.count);
  const replied = data.filter(({ replied_at: at }) => at).length;
  const won = data.filter(({ won_at: at }) => at).length;
  const drafts = counts.find(({ status }) => status === 'draft')?.count ?? 0;
  return section('✉️ SEO backlink outreach', [
    `- Pitches: ${counts.map(({ status, count }) => `${count} ${status}`).join(', ')}; ${replied} replied, ${won} won.`,
    ...(drafts > 0
      ? [
          `- ${drafts} drafted pitches are waiting for the owner to review and send (SEO → Outreach).`,
        ]
      : []),
  ]);
}

async function loadRecentAlerts({ userId }: BriefedApp): Promise<string> {
  const alerts = await tryGetWebSupabase()
    ?.from('user_alert_deliveries')
    .select('payload, sent_at')
    .eq('user_id', userId)
    .eq('status', 'sent')
    .gte('sent_at', timeDaysAgo(ALERT_DAYS))
    .order('sent_at', { ascending: false })
    .limit(10);
  const lines = (alerts?.data ?? []).flatMap(({ payload, sent_at: at }) => {
    const text = alertInWords(fieldsOf(payload));
    return text ? `- ${at?.slice(0, 10)} ${text}` : [];
  });
  return section(
    `🔔 Alerts the owner already got (last ${ALERT_DAYS * 24}h)`,
    lines.slice(0, 6),
    'The owner has seen these. Do not present them as news; refer to them only to add what changed or why.',
  );
}

function alertInWords({ events, event }: Record<string, unknown>): string | null {
  const summaries = asArray(events).flatMap((one) => trimmedText(fieldsOf(one).summaryLine) ?? []);
  if (summaries.length > 0) {
    const shown = summaries.slice(0, 2).map((line) => clipText(line, 120));
    const rest = summaries.length - shown.length;
    return shown.join('; ') + (rest > 0 ? ` (+${rest})` : '');
  }
  const { keyword, country, newRank } = fieldsOf(event);
  if (!trimmedText(keyword)) return null;
  return `"${keyword}" (${String(country ?? '').toUpperCase()}) now ${rankLabel(newRank)}`;
}

/** Transactions tell the owner, not the app: whose they are is only certain of a single one. */
async function loadRevenueCatTransactions({ ownerEmail }: BriefedApp): Promise<string> {
  const apps = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  if (apps.length !== 1) return '';
  const data = await allRows((from, to) =>
    supabase
      .from('revenuecat_transactions')
      .select('kind, type, store, product_name, product_id, country, revenue, currency')
      .eq('owner_email', ownerEmail)
      .gte('purchased_date', isoDaysAgo(TRANSACTION_DAYS))
      .order('purchased_date')
      .order('id')
      .range(from, to),
  );
  if (data.length === 0) return '';
  const count = (kind: string, type: string) =>
    data.filter((row) => row.kind === kind && row.type === type).length;
  const currency = data.find((row) => row.currency)?.currency ?? 'USD';
  const topBy = (what: string, keyOf: (row: (typeof data)[number]) => string | null) => {
    const sums = [...Map.groupBy(data, keyOf)]
      .flatMap(([key, rows]) =>
        key ? { key, sum: sumOf(rows.map(({ revenue }) => revenue ?? 0)) } : [],
      )
      .sort((one, other) => other.sum - one.sum)
      .slice(0, 3);
    const items = sums.map(({ key, sum }) => `${clipText(key, 40)} ${moneyText(sum, currency)}`);
    return items.length > 0 ? [`- ${what}: ${items.join(', ')}`] : [];
  };
  return section(
    `🧾 RevenueCat transactions (last ${TRANSACTION_DAYS}d, purchase level)`,
    [
      `- ${count('subscription', 'new')} new subscriptions, ${count('subscription', 'trial')} trial starts, ${count('subscription', 'renewal')} renewals, ${count('purchase', 'purchase')} one-time purchases`,
      ...topBy('Top products by revenue', (row) => row.product_name || row.product_id),
      ...topBy('Top countries', (row) => row.country?.toUpperCase() ?? null),
      ...topBy('By store', (row) => row.store),
    ],
    'Only of the customers whom RevenueCat saw last: use it for shares, never tell it as all purchases. Gross revenue as RevenueCat reports it; MRR and totals elsewhere stay authoritative.',
  );
}
