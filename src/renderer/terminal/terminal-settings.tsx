import { Play, SquareTerminal } from 'lucide-react';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { DeleteCommand } from './saved-commands.tsx';
import { runCommand, useTerminalStore } from './store.ts';

export function TerminalSettings() {
  const savedCommands = useTerminalStore((state) => state.savedCommands);
  return (
    <>
      <p className="text-muted">
        Save command lines you run often. They show up in the terminal panel's bookmark menu and
        here, so you can run them with one click.
      </p>
      <SettingsGroup title="Add command" plain>
        <NewCommand />
      </SettingsGroup>
      <SettingsGroup
        title={
          <>
            Saved commands
            <span className="ml-2 font-normal text-faint tabular-nums">{savedCommands.length}</span>
          </>
        }
      >
        {savedCommands.length === 0 && (
          <p className="text-muted">
            No saved commands yet. Add one above to run it later with one click.
          </p>
        )}
        {savedCommands.map((saved) => (
          <div key={saved.id} className="flex items-center gap-3">
            <SquareTerminal aria-hidden className="size-4 shrink-0 text-faint" />
            <div className="min-w-0 flex-1">
              {saved.label && <p className="truncate font-medium">{saved.label}</p>}
              <p
                title={saved.command}
                className={
                  saved.label
                    ? 'truncate font-mono text-label text-muted'
                    : 'truncate font-mono text-label'
                }
              >
                {saved.command}
              </p>
            </div>
            <Button variant="outline" size="xs" onClick={() => runCommand(saved.command)}>
              <Play aria-hidden />
              Run
            </Button>
            <DeleteCommand saved={saved} />
          </div>
        ))}
      </SettingsGroup>
    </>
  );
}

function NewCommand() {
  const addCommand = useTerminalStore((state) => state.addCommand);
  const [label, setLabel] = useUnsaved('command label', '');
  const [command, setCommand] = useUnsaved('command', '');
  return (
    <form
      className="grid gap-4 sm:grid-cols-2"
      onSubmit={(event) => {
        event.preventDefault();
        addCommand(command, label);
        setLabel('');
        setCommand('');
      }}
    >
      <TextField
        label="Label (optional)"
        placeholder="Start dev server"
        value={label}
        onChange={setLabel}
      />
      <TextField
        label="Command"
        placeholder="npm run dev"
        value={command}
        onChange={setCommand}
        className="font-mono"
      />
      <Button type="submit" size="sm" disabled={!command.trim()} className="justify-self-start">
        Save command
      </Button>
    </form>
  );
}
