import { Copy, Ellipsis, Pencil, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button, Input, Label } from '#renderer/ui/controls.tsx';
import {
  Command,
  CommandDialog,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  Shortcut,
} from '#renderer/ui/overlays/menu.tsx';
import {
  Popover,
  PopoverContent,
  PopoverTrigger,
  popoverContainerFor,
} from '#renderer/ui/overlays/popover.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetFooter,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { wait } from '#renderer/ui/wait.ts';
import { Exhibit } from './exhibit.tsx';

export function OverlaysExhibits() {
  const [done, setDone] = useState('Nothing chosen yet.');
  return (
    <>
      <p role="status" className="text-muted">
        {done}
      </p>
      <Exhibit name="DropdownMenu">
        <MenuExhibit onDone={setDone} />
      </Exhibit>
      <Exhibit name="Dialog, CommandDialog">
        <DialogExhibit />
        <CommandExhibit onDone={setDone} />
      </Exhibit>
      <Exhibit name="Sheet">
        {(['right', 'left', 'top', 'bottom'] as const).map((side) => (
          <SheetExhibit key={side} side={side} />
        ))}
      </Exhibit>
      <Exhibit name="ConfirmDialog">
        <ConfirmDialog
          trigger={<Button variant="outline">Delete command…</Button>}
          title="Delete this saved command?"
          run={() => setDone('Deleted.')}
        />
        <ConfirmDialog
          trigger={<Button variant="outline">Disconnect…</Button>}
          title="Disconnect this API key?"
          description="What was synced with it stays on this computer."
          confirmLabel="Disconnect"
          run={() => setDone('Disconnected.')}
        />
        <SlowAnswerExhibit onDone={setDone} />
      </Exhibit>
      <Exhibit name="Popover, Tooltip">
        <PopoverExhibit />
        <Tooltip>
          <TooltipTrigger asChild>
            <Button variant="outline" size="icon-sm" aria-label="Copy">
              <Copy aria-hidden />
            </Button>
          </TooltipTrigger>
          <TooltipContent>
            Copy <Shortcut>Ctrl C</Shortcut>
          </TooltipContent>
        </Tooltip>
      </Exhibit>
    </>
  );
}

function MenuExhibit({ onDone }: { onDone: (what: string) => void }) {
  const [isGrouped, setIsGrouped] = useState(true);
  const [order, setOrder] = useState('name');
  const [isRenaming, setIsRenaming] = useState(false);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline" size="icon-sm" aria-label="App actions">
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuLabel>Tidepool</DropdownMenuLabel>
          <DropdownMenuItem onClick={() => setIsRenaming(true)}>
            <Pencil aria-hidden />
            Rename…
            <Shortcut>F2</Shortcut>
          </DropdownMenuItem>
          <DropdownMenuItem onClick={() => onDone('Copied.')}>
            <Copy aria-hidden />
            Copy id
          </DropdownMenuItem>
          <DropdownMenuItem disabled inset>
            Open in store
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuCheckboxItem checked={isGrouped} onCheckedChange={setIsGrouped}>
            Group by product
          </DropdownMenuCheckboxItem>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>Sort by</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuRadioGroup value={order} onValueChange={setOrder}>
                <DropdownMenuRadioItem value="name">Name</DropdownMenuRadioItem>
                <DropdownMenuRadioItem value="revenue">Revenue</DropdownMenuRadioItem>
              </DropdownMenuRadioGroup>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onClick={() => onDone('Removed.')}>
            <Trash2 aria-hidden />
            Remove
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <Dialog open={isRenaming} onOpenChange={setIsRenaming}>
        <DialogContent>
          <DialogTitle>Rename Tidepool</DialogTitle>
          <Input aria-label="Name" defaultValue="Tidepool" autoFocus />
        </DialogContent>
      </Dialog>
    </>
  );
}

function DialogExhibit() {
  const [content, setContent] = useState<'form' | 'long' | null>(null);
  return (
    <>
      <Button variant="outline" onClick={() => setContent('form')}>
        Open dialog
      </Button>
      <Button variant="outline" onClick={() => setContent('long')}>
        Open long dialog
      </Button>
      <Dialog open={content !== null} onOpenChange={() => setContent(null)}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Connect an account</DialogTitle>
            <DialogDescription>
              The key stays in this computer's keychain and is sent to the service only.
            </DialogDescription>
          </DialogHeader>
          <div className="flex flex-col gap-1.5">
            <Label htmlFor="kit-key">API key</Label>
            <Input id="kit-key" type="password" autoComplete="off" />
          </div>
          <PopoverExhibit />
          {content === 'long' &&
            Array.from({ length: 40 }, (_, line) => <p key={String(line)}>Line {line + 1}</p>)}
          <DialogFooter>
            <Button variant="outline" onClick={() => setContent(null)}>
              Cancel
            </Button>
            <Button onClick={() => setContent(null)}>Connect</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  );
}

function CommandExhibit({ onDone }: { onDone: (what: string) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const choose = (view: string) => {
    setIsOpen(false);
    onDone(`Went to ${view}.`);
  };
  return (
    <>
      <Button variant="outline" onClick={() => setIsOpen(true)}>
        Open palette
      </Button>
      <CommandDialog open={isOpen} onOpenChange={setIsOpen}>
        <CommandInput placeholder="Search for a command…" autoFocus />
        <CommandList>
          <CommandEmpty>Nothing matches.</CommandEmpty>
          <CommandGroup heading="Views">
            {['Overview', 'Reviews', 'Settings'].map((view) => (
              <CommandItem key={view} value={view} onSelect={() => choose(view)}>
                {view}
                <Shortcut>Ctrl {view.length}</Shortcut>
              </CommandItem>
            ))}
          </CommandGroup>
          <CommandGroup heading="Actions">
            <CommandItem disabled>Sync now</CommandItem>
          </CommandGroup>
        </CommandList>
      </CommandDialog>
    </>
  );
}

function SheetExhibit({ side }: { side: 'right' | 'left' | 'top' | 'bottom' }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button variant="outline" onClick={() => setIsOpen(true)}>
        {side}
      </Button>
      <Sheet open={isOpen} onOpenChange={setIsOpen}>
        <SheetContent side={side}>
          <SheetHeader>
            <SheetTitle>Keyword details</SheetTitle>
            <SheetDescription>“tide tables” in the United States</SheetDescription>
          </SheetHeader>
          <p className="px-5">Ranked 4th since Tuesday.</p>
          <SheetFooter>
            <Button onClick={() => setIsOpen(false)}>Done</Button>
          </SheetFooter>
        </SheetContent>
      </Sheet>
    </>
  );
}

/** The first try fails. */
function SlowAnswerExhibit({ onDone }: { onDone: (what: string) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const tries = useRef(0);
  const leave = async () => {
    await wait(800);
    tries.current += 1;
    if (tries.current === 1) throw new Error('The service does not answer.');
    onDone('Left.');
  };
  return (
    <>
      <Button variant="outline" onClick={() => setIsOpen(true)}>
        Leave workspace…
      </Button>
      <ConfirmDialog
        isOpen={isOpen}
        onClose={() => setIsOpen(false)}
        title="Leave “Harbour Apps”?"
        description="You lose access to its apps until somebody invites you again."
        confirmLabel="Leave"
        cancelLabel="Stay"
        run={leave}
      />
    </>
  );
}

function PopoverExhibit() {
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const change = (open: boolean) => {
    if (open) setContainer(popoverContainerFor(trigger.current));
    setIsOpen(open);
  };
  return (
    <Popover open={isOpen} onOpenChange={change}>
      <PopoverTrigger asChild>
        <Button ref={trigger} variant="outline" className="w-fit">
          Choose a country
        </Button>
      </PopoverTrigger>
      <PopoverContent container={container} className="w-56 p-0">
        <Command>
          <CommandInput placeholder="Search country…" autoFocus />
          <CommandList>
            <CommandEmpty>No matching country.</CommandEmpty>
            {['Germany', 'Japan', 'Norway'].map((country) => (
              <CommandItem key={country} value={country} onSelect={() => setIsOpen(false)}>
                {country}
              </CommandItem>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
