/** What the agent said without being asked: alerts and routines, which the owner may answer later. */

import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { clipText } from '#common/short-text.ts';
import { shortSpan } from '#common/time-ago.ts';
import { MINUTE_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';

const AUTONOMOUS_ASK_CHANNELS = ['routine', 'alert'] as const;
const CHAT_WINDOW_HOURS = 48;
const CHAT_LIMIT = 3;

type AutonomousMessage = {
  question: string | null;
  answer: string | null;
  source_channel: string | null;
  created_at: string;
};

/** The latest first. */
export async function loadRecentAutonomousMessages(
  ownerEmail: string,
  appId: string | null,
  now: Date = new Date(),
): Promise<AutonomousMessage[]> {
  const since = new Date(now.getTime() - CHAT_WINDOW_HOURS * 60 * MINUTE_MS);
  const messages = supabase
    .from('cofounder_ask_threads')
    .select('question, answer, source_channel, created_at')
    .eq('owner_email', ownerEmail)
    .in('source_channel', AUTONOMOUS_ASK_CHANNELS)
    .gte('created_at', since.toISOString());
  const { data } = await (appId ? messages.or(ofAppOrGlobal(appId)) : messages.is('app_id', null))
    .order('created_at', { ascending: false })
    .limit(CHAT_LIMIT);
  return data;
}

export function formatRecentAutonomousMessages(
  messages: readonly AutonomousMessage[],
  now: Date = new Date(),
): string {
  const lines = messages
    .filter(({ answer }) => answer?.trim())
    .map(({ question, answer, source_channel: channel, created_at: createdAt }) => {
      const age = shortSpan(Math.max(MINUTE_MS, now.getTime() - Date.parse(createdAt)));
      const asked = clipText(question ?? '', 90);
      return `- ${age} ago [${channel ?? 'alert'}] ${asked}: "${clipText(answer ?? '', 280)}"`;
    });
  if (lines.length === 0) return '';
  return `

## What you told the owner on your own recently
${lines.join('\n')}
You sent these unprompted (always-on alerts, scheduled routines). The owner may be replying to one of them: answer such a follow-up directly, and do not repeat the messages.`;
}

/** The channels whose turns count as one conversation; none has no history. */
export function askHistoryChannels(sourceChannel: string): string[] {
  if (sourceChannel === 'web' || sourceChannel === 'desktop') return ['web', 'desktop'];
  return ['telegram', 'slack', 'email'].includes(sourceChannel) ? [sourceChannel] : [];
}

type StoredAutonomousMarker = LooseRecord & { kind: 'routine' | 'alert' };

/** Marks a turn that no owner started; null for the owner's own. */
export function autonomousMarker(contextUsed: unknown): StoredAutonomousMarker | null {
  const marker = asRecord(asRecord(contextUsed)?.autonomous);
  const kind = AUTONOMOUS_ASK_CHANNELS.find((channel) => channel === marker?.kind);
  return marker && kind ? { ...marker, kind } : null;
}
