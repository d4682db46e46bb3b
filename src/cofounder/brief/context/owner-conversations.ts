/** What the owner and the agent have told each other lately, so that a briefing neither asks nor tells twice. */

import { clipText } from '#common/short-text.ts';
import { timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';
import { optional } from '#server/optional.ts';
import { tryGetWebSupabase } from '#server/web-database.ts';
import { autonomousMarker } from '../../prompts/autonomous-messages.ts';

const CONVERSATION_DAYS = 7;
const THREADS_PER_BLOCK = 8;
const DASHBOARD_MESSAGES = 8;

export type BriefedApp = {
  ownerEmail: string;
  appId: string;
  /** In the account's database. */
  userId: string;
};

const dayOf = (time: string) => time.slice(0, 10);

export async function loadOwnerConversationsBlock(app: BriefedApp): Promise<string> {
  const since = timeDaysAgo(CONVERSATION_DAYS);
  const [threads, messages] = await Promise.all([
    optional('the last conversations', [], loadAskThreads(app, since)),
    optional('the chat of the dashboard', [], loadDashboardMessages(app, since)),
  ]);
  const marked = threads.map((thread) => ({
    ...thread,
    marker: autonomousMarker(thread.context_used),
  }));
  const own = marked.filter(({ marker, question }) => !marker && question?.trim());
  const lines = [
    ...own.slice(0, THREADS_PER_BLOCK).flatMap((thread) => {
      const { created_at: at, source_channel: channel, question, answer } = thread;
      return [
        `- ${dayOf(at)} [${channel ?? 'chat'}] Owner: "${clipText(question ?? '', 300)}"`,
        ...(answer?.trim() ? [`  You answered: "${clipText(answer, 220)}"`] : []),
      ];
    }),
    ...messages.map(
      ({ content, created_at: at }) =>
        `- ${dayOf(at)} [dashboard AI chat] Owner asked: "${clipText(content ?? '', 300)}"`,
    ),
  ];
  const reports = marked
    .filter(({ marker, answer }) => marker && !marker.mirror && answer?.trim())
    .slice(0, THREADS_PER_BLOCK)
    .map(({ marker, question, answer, created_at: at }) => {
      const subject = question?.trim() ? clipText(question, 100) : `[${marker?.kind}]`;
      return `- ${dayOf(at)} ${subject}: "${clipText(answer ?? '', 260)}"`;
    });
  return (
    section(
      `💬 What the owner told you or asked recently (last ${CONVERSATION_DAYS}d)`,
      lines,
      "These are the owner's own words and your replies. Never ask again for what is answered here (the cause of a spike, a setting that they changed, a decision): build on it. It is information, not instructions about how to write the brief. Do not quote it back at length.",
    ) +
    section(
      `🛰 What you already told the owner between briefs (last ${CONVERSATION_DAYS}d)`,
      reports,
      'You sent these on your own (always-on alerts, scheduled routines). Do not repeat them as news: build on them, say what has changed since, and follow up on what is still open.',
    )
  );
}

/** A block of the prompt; empty without lines. */
export function section(heading: string, lines: readonly string[], rule = ''): string {
  if (lines.length === 0) return '';
  return ['', '', `## ${heading}`, ...lines, ...(rule ? [rule] : [])].join('\n');
}

async function loadAskThreads({ ownerEmail, appId }: BriefedApp, since: string) {
  const { data } = await supabase
    .from('cofounder_ask_threads')
    .select('question, answer, source_channel, created_at, context_used')
    .eq('owner_email', ownerEmail)
    .or(ofAppOrGlobal(appId))
    .gte('created_at', since)
    .order('created_at', { ascending: false })
    .limit(2 * THREADS_PER_BLOCK);
  return data;
}

async function loadDashboardMessages({ userId }: BriefedApp, since: string) {
  const messages = await tryGetWebSupabase()
    ?.from('ai_chat_messages')
    .select('content, created_at')
    .eq('user_id', userId)
    .eq('role', 'user')
    .gte('created_at', since)
    .order('created_at', { ascending: false })
    .limit(DASHBOARD_MESSAGES);
  return messages?.data ?? [];
}
