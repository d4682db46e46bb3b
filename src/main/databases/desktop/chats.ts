/** Chats with a local model: threads and their messages. */

import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import type { LocalChatMessage, LocalChatThread } from '#bridge/local-chat.ts';
import { parseRecord } from '#common/parse-record.ts';

type AppContext = LocalChatThread['appContext'];

const THREAD_COLUMNS = `id, title, model, app_context_json AS "appContext",
  created_at AS "createdAt", updated_at AS "updatedAt"`;
const MESSAGE_COLUMNS = `id, thread_id AS "threadId", role, content, model,
  created_at AS "createdAt"`;

export function chatRows(db: DatabaseSync) {
  const selectThreads = (rest: string, ...values: string[]): LocalChatThread[] =>
    db
      .prepare(`SELECT ${THREAD_COLUMNS} FROM local_chat_threads ${rest}`)
      .all(...values)
      .map(
        (row) => ({ ...row, appContext: parseRecord(String(row.appContext)) }) as LocalChatThread,
      );

  const getLocalChatThread = (threadId: string) =>
    selectThreads('WHERE id = ?', threadId)[0] ?? null;

  /** An absent app context stays as it is; null clears it. */
  function touchLocalChatThread(
    threadId: string,
    change: { model?: string | null; appContext?: AppContext } = {},
  ): LocalChatThread | null {
    const thread = getLocalChatThread(threadId);
    if (!thread) return null;
    const { appContext = thread.appContext } = change;
    db.prepare(
      'UPDATE local_chat_threads SET model = ?, app_context_json = ?, updated_at = ? WHERE id = ?',
    ).run(
      change.model?.trim() || thread.model,
      contextText(appContext),
      new Date().toISOString(),
      threadId,
    );
    return getLocalChatThread(threadId);
  }

  return {
    getLocalChatThread,
    touchLocalChatThread,

    listLocalChatThreads: () => selectThreads('ORDER BY updated_at DESC, rowid DESC'),

    createLocalChatThread(thread: {
      title: string;
      model?: string | null;
      appContext?: AppContext;
    }): LocalChatThread {
      const now = new Date().toISOString();
      const stored: LocalChatThread = {
        id: `chat_${randomUUID()}`,
        title: thread.title.trim() || 'New local chat',
        model: thread.model?.trim() || null,
        appContext: thread.appContext ?? null,
        createdAt: now,
        updatedAt: now,
      };
      db.prepare('INSERT INTO local_chat_threads VALUES (?, ?, ?, ?, ?5, ?5)').run(
        stored.id,
        stored.title,
        stored.model,
        contextText(stored.appContext),
        now,
      );
      return stored;
    },

    listLocalChatMessages(threadId: string, { offset = 0, limit = -1 } = {}): LocalChatMessage[] {
      return db
        .prepare(
          `SELECT ${MESSAGE_COLUMNS} FROM local_chat_messages
           WHERE thread_id = ? ORDER BY created_at, rowid LIMIT ? OFFSET ?`,
        )
        .all(threadId, limit, offset)
        .map((row) => ({ ...row }) as LocalChatMessage);
    },

    addLocalChatMessage(message: {
      threadId: string;
      role: LocalChatMessage['role'];
      content: string;
      model?: string | null;
    }): LocalChatMessage {
      const stored: LocalChatMessage = {
        id: `msg_${randomUUID()}`,
        ...message,
        model: message.model?.trim() || null,
        createdAt: new Date().toISOString(),
      };
      db.prepare('INSERT INTO local_chat_messages VALUES (?, ?, ?, ?, ?, ?)').run(
        stored.id,
        stored.threadId,
        stored.role,
        stored.content,
        stored.model,
        stored.createdAt,
      );
      touchLocalChatThread(stored.threadId, { model: stored.model });
      return stored;
    },

    deleteLocalChatMessage: (messageId: string): boolean =>
      db.prepare('DELETE FROM local_chat_messages WHERE id = ?').run(messageId).changes > 0,

    deleteLocalChatThread: (threadId: string): boolean =>
      db.prepare('DELETE FROM local_chat_threads WHERE id = ?').run(threadId).changes > 0,
  };
}

const contextText = (context: AppContext) => (context ? JSON.stringify(context) : null);
