import { Plus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { DEPARTMENTS } from '#common/api/documents.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#renderer/ui/overlays/popover.tsx';
import { useCreateDocument } from '../../data/documents.ts';
import { AppChoice } from '../../settings/app-choice.tsx';
import { newDocumentPath } from './folders.ts';
import { openTab } from './tabs.ts';

const FOLDERS = DEPARTMENTS.map((value) => ({ value, label: value }));

export function NewDocumentButton({ apps }: { apps: readonly UserApp[] }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="icon-xs" aria-label="New document">
          <Plus aria-hidden />
        </Button>
      </PopoverTrigger>
      <PopoverContent className="w-72">
        <NewDocumentForm apps={apps} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}

type NewDocumentFormProps = { apps: readonly UserApp[]; onDone: () => void };

function NewDocumentForm({ apps, onDone }: NewDocumentFormProps) {
  const [folder, setFolder] = useState<(typeof DEPARTMENTS)[number]>('research');
  const [appId, setAppId] = useState<string | null>(null);
  const [name, setName] = useState('');
  const { mutate, isPending, error } = useCreateDocument();
  const path = newDocumentPath(folder, name);

  function create(event: FormEvent) {
    event.preventDefault();
    if (!path || isPending) return;
    const open = ({ document }: { document: { path: string } }) => {
      openTab(document.path);
      onDone();
    };
    mutate({ path, appId }, { onSuccess: open });
  }

  return (
    <form onSubmit={create} className="grid gap-3 p-1">
      <h3 className="font-semibold">New document</h3>
      <div className="grid gap-2">
        <Choice
          aria-label="Folder"
          options={FOLDERS}
          value={folder}
          onChange={setFolder}
          className="w-full"
        />
        {apps.length > 0 && (
          <AppChoice
            apps={apps}
            value={appId}
            onChange={setAppId}
            none={['Every app', 'Every app']}
            className="w-full"
          />
        )}
        <div className="flex gap-2">
          <Input
            aria-label="Name"
            placeholder="paywall-notes"
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <Button
            type="submit"
            variant="soft"
            size="icon"
            aria-label="Create document"
            disabled={!path}
            isBusy={isPending}
          >
            <Plus aria-hidden />
          </Button>
        </div>
      </div>
      {path && (
        <p title={path} className="truncate font-mono text-label text-muted">
          {path}
        </p>
      )}
      <Failure error={error} />
    </form>
  );
}
