import { FileText, X } from 'lucide-react';
import { fileOf, type ListedDocument } from '#common/api/documents.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { AlwaysInjected } from './document-tree.tsx';

type Tab = {
  path: string;
  /** Absent while the list doesn't hold it. */
  document: ListedDocument | undefined;
};

type TabStripProps = {
  tabs: readonly Tab[];
  activePath: string;
  onSelect: (path: string) => void;
  onClose: (path: string) => void;
};

export function TabStrip({ tabs, activePath, onSelect, onClose }: TabStripProps) {
  return (
    <div
      role="tablist"
      aria-label="Open documents"
      className="flex h-10 shrink-0 overflow-x-auto border-b border-border"
    >
      {tabs.map(({ path, document }) => {
        const isActive = path === activePath;
        return (
          <div
            key={path}
            title={path}
            className={cx(
              'group flex max-w-56 min-w-28 items-center gap-1 border-t-2 border-r border-r-border pr-1.5',
              isActive ? 'border-t-primary bg-card' : 'border-t-transparent text-muted',
            )}
          >
            <button
              type="button"
              role="tab"
              aria-selected={isActive}
              onClick={() => onSelect(path)}
              className="flex h-full min-w-0 flex-1 items-center gap-2 pl-3 text-label"
            >
              <FileText aria-hidden className="size-3.5 shrink-0 text-faint" />
              <span className="truncate">{fileOf(path)}</span>
              {document?.alwaysInject && <AlwaysInjected />}
            </button>
            <Button
              variant="ghost"
              size="icon-xs"
              aria-label={`Close ${fileOf(path)}`}
              onClick={() => onClose(path)}
              className={cx(
                !isActive && 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100',
              )}
            >
              <X aria-hidden />
            </Button>
          </div>
        );
      })}
    </div>
  );
}
