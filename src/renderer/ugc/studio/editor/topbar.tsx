import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { UgcBalance, UgcModeSwitch } from '../../data/mode.tsx';
import { UGC_STUDIO_HREF, useUgcNav } from '../../navigation.tsx';
import { type SaveState, useStudioStore } from '../editor-store/store.ts';

const SAVE_LABEL: Readonly<Record<SaveState, string>> = {
  saved: 'Saved',
  dirty: 'Editing…',
  saving: 'Saving…',
  error: 'Not saved',
};

const GROUP = 'flex max-w-full items-center gap-2 rounded-panel border border-border bg-card p-1';

type FileNameProps = { name: string; onRename: (name: string) => void };

type EditorTopbarProps = FileNameProps & {
  /** Why the file kept its name. */
  renameError: string | null;
};

export function EditorTopbar({ name, onRename, renameError }: EditorTopbarProps) {
  const saveState = useStudioStore((state) => state.saveState);
  const saveError = useStudioStore((state) => state.saveError);
  const { navigateHref } = useUgcNav();
  const failure = saveError
    ? `${SAVE_LABEL.error}: ${saveError}`
    : renameError && `Not renamed: ${renameError}`;
  const leave = () => navigateHref(UGC_STUDIO_HREF);
  return (
    <div className="pointer-events-none absolute inset-x-3 top-3 z-5 flex flex-wrap items-start justify-between gap-2 *:pointer-events-auto">
      <div className={GROUP}>
        <IconButton icon={ArrowLeft} size="icon-sm" label="Back to Studio" onClick={leave} />
        <FileName name={name} onRename={onRename} />
        <output
          title={failure ?? undefined}
          className={cx(
            'min-w-16 truncate text-label',
            failure ? 'pr-2 text-destructive' : 'text-muted',
          )}
        >
          {failure ?? SAVE_LABEL[saveState]}
        </output>
      </div>
      <div className="flex items-center gap-2">
        <UgcModeSwitch onLeave={() => useStudioStore.getState().flush().then(leave)} />
        <UgcBalance />
      </div>
    </div>
  );
}

function FileName({ name, onRename }: FileNameProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const commit = () => {
    const next = typed?.trim();
    if (next && next !== name) onRename(next);
    setTyped(null);
  };
  return (
    <Input
      aria-label="File name"
      className="h-7 w-52 border-transparent bg-transparent font-medium"
      value={typed ?? name}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={({ key, currentTarget }) => {
        if (key === 'Enter') currentTarget.blur();
        if (key === 'Escape') setTyped(null);
      }}
    />
  );
}
