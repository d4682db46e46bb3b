import { Bookmark, SquareTerminal, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { type SavedCommand, useTerminalStore } from './store.ts';

export function SavedCommandsSidebar({ onRun }: { onRun: (command: string) => void }) {
  const { savedCommands, addCommand } = useTerminalStore();
  const [typed, setTyped] = useState('');
  return (
    <aside
      aria-label="Saved commands"
      className="flex w-60 shrink-0 flex-col border-l border-border"
    >
      <h3 className="flex items-center gap-2 px-3 py-2 text-label font-medium text-muted">
        <Bookmark aria-hidden className="size-3.5" />
        Saved
      </h3>
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5">
        {savedCommands.length === 0 && (
          <p className="px-1.5 text-label text-muted">
            No saved commands. Add one below to run it with one click.
          </p>
        )}
        <ul>
          {savedCommands.map((saved) => (
            <li key={saved.id} className="group flex items-center rounded-control hover:bg-muted">
              <button
                type="button"
                title={`Run: ${saved.command}`}
                onClick={() => onRun(saved.command)}
                className="flex h-8 min-w-0 flex-1 items-center gap-2 px-1.5 text-left font-mono text-label"
              >
                <SquareTerminal aria-hidden className="size-3.5 shrink-0 text-faint" />
                <span className="truncate">{saved.label ?? saved.command}</span>
              </button>
              <DeleteCommand
                saved={saved}
                className="mr-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
              />
            </li>
          ))}
        </ul>
      </div>
      <form
        className="p-2"
        onSubmit={(event) => {
          event.preventDefault();
          addCommand(typed);
          setTyped('');
        }}
      >
        <Input
          aria-label="Command to save"
          placeholder="npm run dev  ↵"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          className="font-mono text-label"
        />
      </form>
    </aside>
  );
}

export function DeleteCommand({ saved, className }: { saved: SavedCommand; className?: string }) {
  const removeCommand = useTerminalStore((state) => state.removeCommand);
  return (
    <ConfirmDialog
      title="Delete this saved command?"
      run={() => removeCommand(saved.id)}
      trigger={
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label="Delete saved command"
          className={className}
        >
          <Trash2 aria-hidden />
        </Button>
      }
    />
  );
}
