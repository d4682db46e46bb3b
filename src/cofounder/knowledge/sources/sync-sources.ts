/** Pages and channels that change: once a day they are read again, and taken in anew when they did. */

import type {
  KnowledgeSource,
  KnowledgeSyncSource,
  ListedSource,
  SyncKind,
} from '#common/api/knowledge-sources.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { timeDaysAgo } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { requestJson } from '#node/request.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { notionToken, readNotionPage } from '../notion-pages.ts';
import type { IngestInput } from './sources.ts';
import { readWebPage } from './web-page.ts';

const log = createLogger('cofounder:sync-sources');

const COLUMNS =
  'id, ownerEmail:owner_email, appId:app_id, kind, externalId:external_id, title, enabled, lastContentHash:last_content_hash, lastSourceId:last_source_id, lastSyncedAt:last_synced_at, lastError:last_error';

const READ_MESSAGES = 100;

const subscriptions = () => supabase.from('cofounder_knowledge_sync_sources');

type Subscription = Pick<
  KnowledgeSyncSource,
  'ownerEmail' | 'appId' | 'kind' | 'externalId' | 'title'
> & {
  /** What was just read there: the next time is tomorrow. Null reads it at once. */
  sourceId: string | null;
};

export async function subscribeSyncSource({
  ownerEmail,
  appId,
  kind,
  externalId,
  title,
  sourceId,
}: Subscription): Promise<KnowledgeSyncSource | null> {
  const place = { owner_email: ownerEmail, kind, external_id: externalId };
  const { data: known } = await subscriptions().select('last_source_id').match(place).maybeSingle();
  const now = new Date().toISOString();
  const { data } = await subscriptions()
    .upsert(
      {
        ...place,
        app_id: appId,
        title,
        enabled: true,
        updated_at: now,
        ...(sourceId && { last_source_id: sourceId, last_synced_at: now, last_error: null }),
      },
      { onConflict: 'owner_email,kind,external_id' },
    )
    .select(COLUMNS)
    .overrideTypes<KnowledgeSyncSource>()
    .maybeSingle();
  if (sourceId) await forgetFormer(ownerEmail, kind, known?.last_source_id ?? null, sourceId);
  return data;
}

/** What a page said before no longer holds; a channel only goes on. */
async function forgetFormer(
  ownerEmail: string,
  kind: SyncKind,
  formerId: string | null,
  sourceId: string,
): Promise<void> {
  if (kind === 'slack_channel' || !formerId || formerId === sourceId) return;
  const { deleteSource } = await import('./sources.ts');
  await deleteSource(ownerEmail, formerId);
}

/** By the id of the source that each has read last. */
export async function syncsOfSources(
  ownerEmail: string,
): Promise<ReadonlyMap<string | null, NonNullable<ListedSource['sync']>>> {
  const { data } = await subscriptions()
    .select(
      'id, enabled, lastSyncedAt:last_synced_at, lastError:last_error, sourceId:last_source_id',
    )
    .eq('owner_email', ownerEmail);
  return new Map(data.map(({ sourceId, ...sync }) => [sourceId, sync]));
}

export async function setSyncEnabled(
  ownerEmail: string,
  id: string,
  enabled: boolean,
): Promise<void> {
  await subscriptions().update({ enabled }).eq('owner_email', ownerEmail).eq('id', id);
}

/** For a source that its owner takes back. */
export async function endSyncOf({ ownerEmail, id }: KnowledgeSource): Promise<void> {
  await subscriptions().delete().eq('owner_email', ownerEmail).eq('last_source_id', id);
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
  const { hashOf, ingestKnowledge } = await import('./sources.ts');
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
  await forgetFormer(ownerEmail, kind, lastSourceId, source.id);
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
