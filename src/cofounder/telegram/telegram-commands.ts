/** What the bot does at a slash command. Every reply is a text for the chat. */

import type { FactKind } from '#common/api/memory.ts';
import { supabase } from '#server/database/client.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import { searchEpisodes } from '../memory/facts-and-episodes/episodes.ts';
import { searchFacts, upsertFact } from '../memory/facts-and-episodes/facts.ts';
import {
  ownerForChat,
  pairChat,
  type TelegramChat,
  unpairChat,
} from '../messaging/telegram-chats.ts';
import { redeemLinkCode } from '../messaging/telegram-pairing.ts';
import { pickCurrentApp } from './telegram-apps.ts';
import { auditNewestSource, reflectNow, type Say, saveSource } from './telegram-learning.ts';

type CommandReply = { text: string; isRich?: boolean };

type Command = (owner: string, argument: string, say: Say) => Promise<CommandReply | string>;

const NOT_PAIRED = "This chat isn't paired. Send /start.";

/** Null for a text that is no command. What takes a while says so first. */
export async function answerCommand(
  text: string,
  chat: TelegramChat,
  say: Say,
): Promise<CommandReply | null> {
  const [, name = '', argument = ''] = /^\/(\w+)(?:\s+(.*))?$/s.exec(text) ?? [];
  const reply = await run(name, argument.trim(), chat, say);
  return typeof reply === 'string' ? { text: reply } : reply;
}

async function run(name: string, argument: string, chat: TelegramChat, say: Say) {
  const chatId = String(chat.id);
  if (name === 'start') return argument ? startWithCode(argument, chat) : greeting();
  if (name === 'help') return HELP;
  if (name === 'disconnect') return disconnect(chatId);
  const command = COMMANDS[name];
  if (!command) return null;
  const owner = await ownerForChat(chatId);
  return owner ? command(owner, argument, say) : NOT_PAIRED;
}

function greeting(): string {
  const place = EMAIL_BRAND.cofounderIntegrationsUrl ? 'on the web' : 'in Orvanta Desktop';
  return `Hi! I'm Launchmate. To connect this chat to your Orvanta account, open the integrations page ${place} and click 'Connect Telegram' — it will give you a link that finishes the pairing here.`;
}

async function startWithCode(code: string, chat: TelegramChat): Promise<string> {
  const link = await redeemLinkCode(code);
  if (!link) {
    return 'That link is invalid or already used. Generate a fresh one from your Orvanta dashboard.';
  }
  if (link.isExpired) {
    return "That link expired. Click 'Connect Telegram' in your dashboard again to get a new one.";
  }
  await pairChat(link.ownerEmail, chat);
  return [
    `✅ Connected to ${link.ownerEmail}.`,
    "You can now ask me anything about your apps — MRR, reviews, churn, keyword movers, competitors. I'll answer here using your latest briefing as context.",
    'Try: "Which app has the worst churn this week?"',
  ].join('\n\n');
}

async function disconnect(chatId: string): Promise<string> {
  return (await unpairChat(chatId))
    ? 'Disconnected. To re-pair, generate a new link from the Orvanta dashboard.'
    : "This chat wasn't paired with any account.";
}

const HELP = [
  'Ask me about your apps (MRR, reviews, ASO, competitors). I answer with your latest briefing and what I remember.',
  '',
  'Commands:',
  '/memory <query>  — semantic search over what I remember',
  '/remember <key>: <value>  — teach me a fact (high confidence)',
  '/pending  — show imported facts waiting for your approval',
  '/reflect  — distill recent outcomes into stable facts now',
  '/ingest <url or text>  — save an article/note into your second brain',
  '/audit  — check your latest saved source against your playbook',
  '/disconnect  — unpair this chat',
  '',
  'Natural-language shortcuts:',
  '"approve this" / "reject this"',
  '"ignore this forever"',
  '"why did revenue drop?" / "why did downloads drop?"',
  '"create a linear issue: <summary>"',
].join('\n');

const MARKS: Readonly<Record<FactKind, string>> = {
  anti_pattern: '⛔',
  constraint: '🛡',
  preference: '💜',
  observation: '•',
};

const COMMANDS: Readonly<Record<string, Command>> = {
  memory: async (owner, query) => {
    if (!query) {
      return 'Usage: /memory <what you want to recall>\nExample: /memory pricing experiments';
    }
    const appId = await pickCurrentApp(owner);
    if (!appId) return 'No app context yet — let your first briefing finish first.';
    const [facts, episodes] = await Promise.all([
      searchFacts(owner, appId, query, 5),
      searchEpisodes(owner, appId, query, 4),
    ]);
    const sections = [
      ['📌 Facts:', facts.map(({ kind, key, value }) => `${MARKS[kind]} ${key}: ${value}`)],
      [
        '🕰 Past actions:',
        episodes.map(({ summary, observedOutcome }) =>
          observedOutcome ? `• ${summary} → ${observedOutcome}` : `• ${summary} (outcome pending)`,
        ),
      ],
    ] as const;
    const found = sections.filter(([, lines]) => lines.length > 0);
    return found.length > 0
      ? found.map(([title, lines]) => [title, ...lines].join('\n')).join('\n\n')
      : `I don't have anything matching "${query}".`;
  },

  remember: async (owner, given) => {
    const separator = given.search(/[:=]/);
    if (separator < 1) {
      return 'Usage: /remember <key>: <value>\nExample: /remember brand voice: warm, slightly nerdy, never corporate';
    }
    const key = factKey(given.slice(0, separator));
    const value = given.slice(separator + 1).trim();
    if (!key || !value) return 'Both key and value are required.';
    const appId = await pickCurrentApp(owner);
    await upsertFact({
      ownerEmail: owner,
      appId,
      key,
      value,
      source: 'user',
      kind: 'preference',
      importance: 0.75,
      status: 'active',
    });
    return {
      text: `✅ Saved as \`${key}\`. I'll remember this on every future run for app ${appId ?? 'all'}.`,
      isRich: true,
    };
  },

  pending: async (owner) => {
    const { data } = await supabase
      .from('cofounder_memory_facts')
      .select('key, value')
      .eq('owner_email', owner)
      .eq('status', 'pending')
      .order('created_at', { ascending: false })
      .limit(10);
    if (data.length === 0) return 'No pending facts. 🎉';
    const lines = data.map(({ key, value }) => `• ${key}: ${value}`);
    return ['⏳ Pending facts (approve in dashboard → Vault):', ...lines].join('\n');
  },

  reflect: (owner, _argument, say) => reflectNow(owner, say),
  ingest: saveSource,
  audit: (owner, _argument, say) => auditNewestSource(owner, say),
};

const factKey = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 80);
