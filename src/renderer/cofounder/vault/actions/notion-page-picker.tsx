import { useState } from 'react';
import { Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { useSettled } from '#renderer/ui/settled.ts';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useNotionPages } from '../../data/knowledge-sources.ts';

type NotionPagePickerProps = { value: string | null; onChange: (pageId: string) => void };

export function NotionPagePicker({ value, onChange }: NotionPagePickerProps) {
  const [typed, setTyped] = useState('');
  const pages = useNotionPages(useSettled(typed.trim()));
  return (
    <div className="grid gap-2">
      <Input
        aria-label="Search your Notion pages"
        placeholder="Search your Notion pages"
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      <QueryView
        query={pages}
        loading={<Skeleton className="h-40" />}
        failure="Couldn't list your Notion pages"
        dense
        isEmpty={(reply) => reply.pages.length === 0}
        empty={
          <p className="py-4 text-center text-muted">No page that you share has this title.</p>
        }
      >
        {(reply) => (
          <ul className="max-h-40 overflow-y-auto rounded-control border border-border p-1">
            {reply.pages.map(({ id, title, lastEditedAt }) => (
              <li key={id}>
                <button
                  type="button"
                  aria-pressed={id === value}
                  onClick={() => onChange(id)}
                  className={cx(
                    'flex h-8 w-full items-center gap-4 rounded-control px-2 text-left',
                    id === value ? 'bg-selected' : 'hover:bg-muted',
                  )}
                >
                  <span className="min-w-0 flex-1 truncate">{title}</span>
                  <span className="text-label text-muted">{formatRelativeTime(lastEditedAt)}</span>
                </button>
              </li>
            ))}
          </ul>
        )}
      </QueryView>
    </div>
  );
}
