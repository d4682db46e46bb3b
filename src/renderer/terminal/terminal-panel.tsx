import { Bookmark, ChevronDown, Plus, X } from 'lucide-react';
import {
  type KeyboardEvent,
  lazy,
  type PointerEvent,
  type RefObject,
  Suspense,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { useTerminalKey } from './keys.ts';
import { SavedCommandsSidebar } from './saved-commands.tsx';
import { runCommand, type TerminalTab, useTerminalStore } from './store.ts';

/** The emulator loads with the first terminal. */
const TerminalInstance = lazy(async () => ({
  default: (await import('./terminal-instance.tsx')).TerminalInstance,
}));

const MOTION = 'height 220ms cubic-bezier(0.22, 1, 0.36, 1), translate 180ms ease-out';

/** Along the bottom of the window. Closed, it keeps its tabs and what runs in them. */
export function TerminalPanel() {
  const { open, height, tabs, activeId } = useTerminalStore();
  const [isResizing, setIsResizing] = useState(false);
  const [areCommandsShown, setAreCommandsShown] = useState(false);
  const panel = useRef<HTMLElement>(null);
  useTerminalKey();
  useReturnFocus(panel, open);
  const opacity = `opacity ${open ? 160 : 100}ms ease-out`;
  return (
    <section
      ref={panel}
      aria-label="Terminal"
      inert={!open}
      className={cx(
        'relative shrink-0 overflow-hidden bg-card',
        open ? 'border-t border-border' : 'translate-y-2 opacity-0',
      )}
      style={{
        height: open ? height : 0,
        transition: isResizing ? 'none' : `${MOTION}, ${opacity}`,
      }}
    >
      <ResizeHandle onResizing={setIsResizing} />
      {/* As high as the open panel, so that nothing inside changes its size when it opens. */}
      <div className="flex flex-col" style={{ height: height - 1 }}>
        <TabStrip
          areCommandsShown={areCommandsShown}
          onToggleCommands={() => setAreCommandsShown(!areCommandsShown)}
        />
        <div className="flex min-h-0 flex-1">
          <div className="relative min-w-0 flex-1">
            <Suspense fallback={null}>
              {tabs.map(({ id }) => (
                <TerminalInstance key={id} id={id} active={id === activeId} open={open} />
              ))}
            </Suspense>
          </div>
          {areCommandsShown && <SavedCommandsSidebar onRun={runCommand} />}
        </div>
      </div>
    </section>
  );
}

/** Who typed in the panel goes on where they were before it opened. */
function useReturnFocus(panel: RefObject<HTMLElement | null>, open: boolean) {
  useLayoutEffect(() => {
    const before = document.activeElement;
    if (!open || !(before instanceof HTMLElement)) return;
    return () => {
      if (panel.current?.contains(document.activeElement)) before.focus();
    };
  }, [panel, open]);
}

const KEY_STEP = 20;

function ResizeHandle({ onResizing }: { onResizing: (isResizing: boolean) => void }) {
  const { height, setHeight } = useTerminalStore();
  const start = useRef<{ y: number; height: number } | null>(null);
  const press = (event: PointerEvent<HTMLHRElement>) => {
    // From here on the handle gets every move, with its own pointer, and no text is selected.
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    start.current = { y: event.clientY, height };
    onResizing(true);
  };
  const move = ({ clientY }: PointerEvent) => {
    if (start.current) setHeight(start.current.height + start.current.y - clientY);
  };
  const release = () => {
    start.current = null;
    onResizing(false);
  };
  const pressKey = (event: KeyboardEvent) => {
    const change = { ArrowUp: KEY_STEP, ArrowDown: -KEY_STEP }[event.key];
    if (!change) return;
    event.preventDefault();
    setHeight(height + change);
  };
  return (
    <hr
      aria-orientation="horizontal"
      aria-label="Terminal height"
      aria-valuenow={height}
      tabIndex={0}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={pressKey}
      className="absolute inset-x-0 top-0 z-10 h-1.5 cursor-ns-resize touch-none border-0 hover:bg-strong/50 focus-visible:bg-info"
    />
  );
}

type TabStripProps = { areCommandsShown: boolean; onToggleCommands: () => void };

function TabStrip({ areCommandsShown, onToggleCommands }: TabStripProps) {
  const { tabs, busy, addTab, closeTab, setOpen } = useTerminalStore();
  const [asked, setAsked] = useState<{ tab: TerminalTab; program: string } | null>(null);
  const close = (tab: TerminalTab) => {
    const program = busy[tab.id];
    if (program) setAsked({ tab, program });
    else closeTab(tab.id);
  };
  return (
    <div className="flex h-9 shrink-0 items-center gap-1 border-b border-border pr-4 pl-3">
      <div role="tablist" aria-label="Terminals" className="flex min-w-0 gap-1 overflow-x-auto">
        {tabs.map((tab) => (
          <Tab key={tab.id} tab={tab} onClose={() => close(tab)} />
        ))}
      </div>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label="New terminal tab"
        title="New terminal tab"
        onClick={() => addTab()}
      >
        <Plus aria-hidden />
      </Button>
      <Button
        variant={areCommandsShown ? 'soft' : 'ghost'}
        size="icon-xs"
        aria-label="Saved commands"
        title="Saved commands"
        aria-pressed={areCommandsShown}
        onClick={onToggleCommands}
        className="ml-auto"
      >
        <Bookmark aria-hidden />
      </Button>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label="Close terminal panel"
        title="Close terminal panel"
        onClick={() => setOpen(false)}
      >
        <ChevronDown aria-hidden />
      </Button>
      <ConfirmDialog
        isOpen={asked !== null}
        onClose={() => setAsked(null)}
        title="Close this terminal?"
        description={`${asked?.program} still runs in it.`}
        confirmLabel="Close"
        run={() => asked && closeTab(asked.tab.id)}
      />
    </div>
  );
}

function Tab({ tab: { id, title }, onClose }: { tab: TerminalTab; onClose: () => void }) {
  const { activeId, busy, setActive } = useTerminalStore();
  const program = busy[id];
  const isActive = id === activeId;
  return (
    <div
      className={cx(
        'group flex h-7 shrink-0 items-center rounded-control pr-1',
        isActive ? 'bg-muted' : 'text-muted hover:bg-muted/50',
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        title={program ? `${title}: ${program}` : title}
        // The keyboard stays with the terminal.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => setActive(id)}
        className="flex h-full items-center gap-2 pl-2 text-label"
      >
        <span
          aria-hidden
          className={cx(
            'size-1.5 rounded-full',
            program ? 'animate-pulse bg-warning' : 'bg-success',
          )}
        />
        <span className="max-w-35 truncate">{title}</span>
      </button>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label="Close terminal tab"
        onClick={onClose}
        className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <X aria-hidden />
      </Button>
    </div>
  );
}
