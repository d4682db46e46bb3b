/** The terminal panel of the window, as every part of the page sees and uses it. */

import { create } from 'zustand';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { wait } from '#renderer/ui/wait.ts';

export type TerminalTab = { id: string; title: string };

export type SavedCommand = { id: string; command: string; label?: string };

const MIN_HEIGHT = 140;
const MAX_HEIGHT = 720;
const DEFAULT_HEIGHT = 300;
const PANEL_HEIGHT_KEY = 'orvanta.terminal.height';
const SAVED_COMMANDS_KEY = 'orvanta.terminal.savedCommands';

type TerminalStore = {
  open: boolean;
  /** In pixels. */
  height: number;
  /** Oldest first. */
  tabs: readonly TerminalTab[];
  activeId: string | null;
  /** By tab, the program that runs in front of the shell. */
  busy: Readonly<Record<string, string | null>>;
  /** Newest first. */
  savedCommands: readonly SavedCommand[];
  toggle: () => void;
  setOpen: (open: boolean) => void;
  setHeight: (height: number) => void;
  addTab: (title?: string) => string;
  closeTab: (id: string) => void;
  setActive: (id: string) => void;
  setBusy: (id: string, program: string | null) => void;
  addCommand: (command: string, label?: string) => void;
  removeCommand: (id: string) => void;
};

let lastTab = 0;

export const useTerminalStore = create<TerminalStore>()((set, get) => ({
  open: false,
  height: storedHeight(),
  tabs: [],
  activeId: null,
  busy: {},
  savedCommands: storedCommands(),

  toggle: () => get().setOpen(!get().open),
  setOpen: (open) => {
    if (open && get().tabs.length === 0) get().addTab();
    set({ open });
  },
  setHeight: (wanted) => {
    const height = Math.min(Math.max(wanted, MIN_HEIGHT), MAX_HEIGHT);
    keep(PANEL_HEIGHT_KEY, String(height));
    set({ height });
  },
  addTab: (title) => {
    lastTab += 1;
    const id = `term-${Date.now()}-${lastTab}`;
    shells.set(id, Promise.withResolvers());
    const { tabs } = get();
    const tab = { id, title: title ?? `zsh${tabs.length + 1}` };
    set({ tabs: [...tabs, tab], activeId: id, open: true });
    return id;
  },
  closeTab: (id) => {
    const { tabs, activeId, busy, open } = get();
    const place = tabs.findIndex((tab) => tab.id === id);
    const left = tabs.filter((tab) => tab.id !== id);
    const next = left[place] ?? left[place - 1] ?? null;
    const { [id]: _, ...others } = busy;
    shells.delete(id);
    set({
      tabs: left,
      activeId: activeId === id ? (next?.id ?? null) : activeId,
      busy: others,
      open: open && left.length > 0,
    });
  },
  setActive: (activeId) => set({ activeId }),
  setBusy: (id, program) => {
    if (get().busy[id] !== program) set(({ busy }) => ({ busy: { ...busy, [id]: program } }));
  },

  addCommand: (typed, typedLabel) => {
    const command = typed.trim();
    const { savedCommands } = get();
    if (!command || savedCommands.some((saved) => saved.command === command)) return;
    const id = `cmd-${Date.now()}-${Math.random().toString(36).slice(2, 7)}`;
    const label = trimmedText(typedLabel);
    const added = { id, command, ...(label && { label }) };
    set({ savedCommands: keptCommands([added, ...savedCommands]) });
  },
  removeCommand: (id) =>
    set(({ savedCommands }) => ({
      savedCommands: keptCommands(savedCommands.filter((saved) => saved.id !== id)),
    })),
}));

// What outlives the page

function keep(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    // Storage may be full: the choice holds until the page loads again.
  }
}

function stored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function storedHeight(): number {
  const height = Number(stored(PANEL_HEIGHT_KEY) ?? Number.NaN);
  return height >= MIN_HEIGHT && height < Infinity ? Math.min(height, MAX_HEIGHT) : DEFAULT_HEIGHT;
}

function storedCommands(): SavedCommand[] {
  try {
    const commands = asArray(JSON.parse(stored(SAVED_COMMANDS_KEY) ?? '[]'));
    return commands.filter((saved) => fieldsOf(saved).command) as SavedCommand[];
  } catch {
    return [];
  }
}

function keptCommands(commands: readonly SavedCommand[]): readonly SavedCommand[] {
  keep(SAVED_COMMANDS_KEY, JSON.stringify(commands));
  return commands;
}

// Shells

/** By tab, what resolves with the shell's first output. A tab whose shell has ended has none. */
const shells = new Map<string, PromiseWithResolvers<void>>();

export const shellAnswered = (id: string) => shells.get(id)?.resolve();

let isBound = false;

export function bindTerminalIpc(): void {
  if (isBound) return;
  isBound = true;
  const { setBusy } = useTerminalStore.getState();
  desktop().onTerminalBusy(({ id, busy, processName }) => setBusy(id, busy ? processName : null));
  desktop().onTerminalExit(({ id }) => {
    shells.delete(id);
    setBusy(id, null);
  });
}

/** What is typed into a new shell before its prompt stands may get lost. */
const FIRST_PROMPT_MS = 450;
/** For one that has no prompt. */
const LONGEST_START_MS = 10_000;

/** In the open tab, as if it were typed there; in a new one where no shell listens, or a program would. */
export function runCommand(command: string): void {
  const text = command.endsWith('\n') ? command : `${command}\r`;
  const { activeId, busy, setOpen } = useTerminalStore.getState();
  if (activeId && shells.has(activeId) && !busy[activeId]) {
    setOpen(true);
    desktop().terminalWrite(activeId, text);
  } else {
    typeInto(useTerminalStore.getState().addTab(), text);
  }
}

async function typeInto(id: string, text: string): Promise<void> {
  const answer = Promise.race([shells.get(id)?.promise, wait(LONGEST_START_MS)]);
  await Promise.all([answer, wait(FIRST_PROMPT_MS)]);
  desktop().terminalWrite(id, text);
}

/** In a tab of its own, which bears the title. */
export function runInNewTab(title: string, command: string): void {
  typeInto(useTerminalStore.getState().addTab(title), `${command}\r`);
}
