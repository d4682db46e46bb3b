import { useQueryClient } from '@tanstack/react-query';
import { Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { LocalChatThread } from '#bridge/local-chat.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { LOCAL_CHAT_THREADS_KEY, useLocalChatThreads } from '#renderer/local-chat/chats.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { SIDEBAR_ROW } from '#renderer/ui/layout/sidebar-row.ts';
import type { Shell } from '../shell.ts';

const SHOWN_AT_ONCE = 24;

export function localChatThreadLabel({ appContext, model }: LocalChatThread): string {
  return appContext?.appName || model || 'Local chat';
}

/** They stand last, where a small window ends. */
const showWhole = (list: HTMLElement | null) => list?.scrollIntoView({ block: 'nearest' });

export function SidebarChats({ shell }: { shell: Shell }) {
  const queryClient = useQueryClient();
  const { data: threads = [] } = useLocalChatThreads();
  const { threadId } = shell.places['local-chat'];
  const [shown, setShown] = useState(SHOWN_AT_ONCE);
  const select = (id: string | null) => shell.goTo('local-chat', { threadId: id });

  async function remove(id: string) {
    await desktop().deleteLocalChatThread(id);
    if (id === threadId) select(null);
    await queryClient.invalidateQueries({ queryKey: LOCAL_CHAT_THREADS_KEY });
  }

  return (
    <ul ref={showWhole} aria-label="Chats" className="my-0.5 ml-4 border-l border-border pl-1.5">
      <li>
        <button
          type="button"
          aria-current={threadId === null ? 'page' : undefined}
          onClick={() => select(null)}
          className={SIDEBAR_ROW}
        >
          <Plus aria-hidden className="size-3.5 shrink-0" />
          <span className="text-label">New chat</span>
        </button>
      </li>
      {threads.slice(0, shown).map((thread) => (
        <li key={thread.id} className="group relative">
          <button
            type="button"
            title={thread.title}
            aria-current={thread.id === threadId ? 'page' : undefined}
            onClick={() => select(thread.id)}
            className={cx(SIDEBAR_ROW, 'group-focus-within:pr-8 group-hover:pr-8')}
          >
            <span className="truncate text-label">{thread.title}</span>
            <span className="ml-auto hidden max-w-20 shrink-0 truncate text-caption text-faint group-hover:block">
              {localChatThreadLabel(thread)}
            </span>
          </button>
          <Button
            variant="ghost"
            size="icon-xs"
            title="Delete"
            aria-label="Delete chat"
            onClick={() => remove(thread.id)}
            className="absolute top-0.5 right-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
          >
            <Trash2 aria-hidden />
          </Button>
        </li>
      ))}
      {threads.length > shown && (
        <li>
          <button
            type="button"
            onClick={() => setShown(shown + SHOWN_AT_ONCE)}
            className={SIDEBAR_ROW}
          >
            <span className="text-label text-muted">Older chats</span>
          </button>
        </li>
      )}
    </ul>
  );
}
