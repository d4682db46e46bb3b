import { Undo2 } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { useDeletedDocuments, useRestoreDocument } from '../../data/documents.ts';
import { openTab } from './tabs.ts';

/** At the foot of the list, folded: what can be brought back. */
export function DeletedDocuments() {
  const deleted = useDeletedDocuments().data?.documents ?? [];
  const { mutate, isPending, error } = useRestoreDocument();
  if (deleted.length === 0) return null;
  return (
    <details>
      <summary className="cursor-pointer px-2 pb-1 text-label text-muted">
        Deleted ({deleted.length})
      </summary>
      <Failure error={error} className="px-2" />
      {deleted.map(({ path }) => (
        <div key={path} className="flex h-7 items-center gap-2 pr-0.5 pl-2 text-muted">
          <span title={path} className="min-w-0 flex-1 truncate">
            {path}
          </span>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={`Bring back ${path}`}
            title="Bring back"
            disabled={isPending}
            onClick={() => mutate({ path }, { onSuccess: () => openTab(path) })}
          >
            <Undo2 aria-hidden />
          </Button>
        </div>
      ))}
    </details>
  );
}
