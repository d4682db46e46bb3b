/** Pages and channels that change: once a day they are read again, and taken in anew when they did. */

import type {
  KnowledgeSource,
  KnowledgeSyncSource,
  SyncKind,
} from '#common/api/knowledge-sources.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { timeDaysAgo } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { requestJson } from '#node/request.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';
import { supabase } from '#server/database/client.ts';
import { quotedValue } from '#server/database/filter-text.ts';
import { optional } from '#server/optional.ts';
import { notionToken, readNotionPage } from '../notion-pages.ts';
import type { IngestInput } from './sources.ts';
import { readWebPage } from './web-page.ts';

const log = createLogger('cofounder:sync-sources');

const COLUMNS =
  'id, ownerEmail:owner_email, appId:app_id, kind, externalId:external_id, title, enabled, lastContentHash:last_content_hash, lastSourceId:last_source_id, lastSyncedAt:last_synced_at, lastError:last_error';

const READ_MESSAGES = 100;

const subscriptions = () => supabase.from('cofounder_knowledge_sync_sources');

export async function subscribeSyncSource(
  ownerEmail: string,
  appId: string | null,
  kind: SyncKind,
  externalId: string,
  title: string | null,
): Promise<KnowledgeSyncSource | null> {
  const { data } = await subscriptions()
    .upsert(
      {
        owner_email: ownerEmail,
        app_id: appId,
        kind,
        external_id: externalId,
        title,
        enabled: true,
        updated_at: new Date().toISOString(),
      },
      { onConflict: 'owner_email,kind,external_id' },
    )
    .select(COLUMNS)
    .overrideTypes<KnowledgeSyncSource>()
    .maybeSingle();
  return data;
}

export async function setSyncEnabled(
  ownerEmail: string,
  id: string,
  enabled: boolean,
): Promise<void> {
  await subscriptions().update({ enabled }).eq('owner_email', ownerEmail).eq('id', id);
}

/** For a source that its owner takes back. */
export async function endSyncOf({ ownerEmail, id, url }: KnowledgeSource): Promise<void> {
  const ends = [`last_source_id.eq.${id}`, ...(url ? [`external_id.eq.${quotedValue(url)}`] : [])];
  await subscriptions().update({ enabled: false }).eq('owner_email', ownerEmail).or(ends.join(','));
}

/** How many were taken in anew. Never raises: each subscription keeps its own failure. */
export async function syncKnowledgeSources(ownerEmail: string): Promise<number> {
  const due = await optional('the subscribed sources', [], takeUpDue(ownerEmail));
  let count = 0;
  for (const subscription of due) {
    try {
      if (await sync(subscription)) count += 1;
    } catch (error) {
      log.warn('a subscribed source could not be read', { id: subscription.id, error });
      const message = errorMessage(error);
      await optional('a failure', undefined, keep(subscription, { last_error: message }));
    }
  }
  return count;
}

/** Marked as read at once, so that the next pass doesn't read them a second time. */
async function takeUpDue(ownerEmail: string): Promise<KnowledgeSyncSource[]> {
  const dayAgo = timeDaysAgo(1);
  const { data } = await subscriptions()
    .update({ last_synced_at: new Date().toISOString() })
    .eq('owner_email', ownerEmail)
    .eq('enabled', true)
    .or(`last_synced_at.is.null,last_synced_at.lt."${dayAgo}"`)
    .select(COLUMNS)
    .overrideTypes<KnowledgeSyncSource>();
  return data;
}

type Outcome = { last_error: string | null; last_content_hash?: string; last_source_id?: string };

async function keep({ id }: KnowledgeSyncSource, outcome: Outcome): Promise<void> {
  await subscriptions().update(outcome).eq('id', id);
}

async function sync(subscription: KnowledgeSyncSource): Promise<boolean> {
  const { deleteSource, hashOf, ingestKnowledge } = await import('./sources.ts');
  const { ownerEmail, appId, kind, lastContentHash, lastSourceId } = subscription;
  const { text, ...told } = await READERS[kind](subscription);
  const hash = hashOf(text);
  if (hash === lastContentHash) {
    await keep(subscription, { last_error: null });
    return false;
  }
  const title = subscription.title ?? told.title;
  const { source, alreadyIngested } = await ingestKnowledge({
    ...told,
    ownerEmail,
    appId,
    title,
    text,
    trust: 'owner',
  });
  await keep(subscription, {
    last_error: null,
    last_content_hash: hash,
    last_source_id: source.id,
  });
  // What a page said before no longer holds; a channel only goes on.
  if (kind !== 'slack_channel' && lastSourceId && lastSourceId !== source.id) {
    await deleteSource(ownerEmail, lastSourceId);
  }
  return !alreadyIngested;
}

type Read = Pick<IngestInput, 'kind' | 'url' | 'isForeign'> & {
  title: string | null;
  text: string;
};

const READERS: Readonly<Record<SyncKind, (subscription: KnowledgeSyncSource) => Promise<Read>>> = {
  async url({ externalId }) {
    const { title, text } = await readWebPage(externalId.trim());
    return { kind: 'url', url: externalId.trim(), title, text };
  },
  async notion({ ownerEmail, externalId }) {
    const { title, url, text } = await readNotionPage(await notionToken(ownerEmail), externalId);
    return { kind: 'note', url, title: title || null, text };
  },
  async slack_channel({ ownerEmail, externalId }) {
    const text = await readChannel(await slackToken(ownerEmail), externalId);
    return { kind: 'note', isForeign: true, title: null, text };
  },
};

async function slackToken(ownerEmail: string): Promise<string> {
  const account = await loadConnectedAccount(ownerEmail, 'slack');
  if (!account?.credentials.botToken) throw new Error("Slack isn't connected with a bot token.");
  return String(account.credentials.botToken);
}

/** The newest messages of people, as they were written one after another. */
async function readChannel(botToken: string, channel: string): Promise<string> {
  const { ok, error, messages } = await requestJson('slack', '/conversations.history', {
    headers: { Authorization: `Bearer ${botToken}` },
    query: { channel, limit: READ_MESSAGES },
  });
  if (!ok) throw new Error(`Slack API error: ${error}`);
  return asArray(messages)
    .map(fieldsOf)
    .filter(({ text, subtype, bot_id }) => text && !subtype && !bot_id)
    .map(({ text }) => String(text))
    .reverse()
    .join('\n');
}
