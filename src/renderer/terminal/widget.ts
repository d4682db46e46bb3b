/** The terminal emulator of one tab, joined to its shell in the main process. */

import { FitAddon } from '@xterm/addon-fit';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { type ITheme, Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { desktop } from '#renderer/data/bridge.ts';
import { copyText } from '#renderer/ui/copy-button.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { isTerminalKey } from './keys.ts';
import { shellAnswered } from './store.ts';

const THEME: ITheme = {
  background: '#0b0b0e',
  foreground: '#e4e4e7',
  cursor: '#e4e4e7',
  cursorAccent: '#0b0b0e',
  selectionBackground: '#3f3f46',
  black: '#18181b',
  red: '#f87171',
  green: '#4ade80',
  yellow: '#facc15',
  blue: '#60a5fa',
  magenta: '#c084fc',
  cyan: '#22d3ee',
  white: '#e4e4e7',
  brightBlack: '#52525b',
  brightRed: '#fca5a5',
  brightGreen: '#86efac',
  brightYellow: '#fde047',
  brightBlue: '#93c5fd',
  brightMagenta: '#d8b4fe',
  brightCyan: '#67e8f9',
  brightWhite: '#fafafa',
};

const FONT =
  "'SFMono-Regular', ui-monospace, 'JetBrains Mono', Menlo, Monaco, 'Courier New', monospace";

/** A widget that is built anew finds its shell still there. */
const KILL_AFTER_MS = 100;
const pendingKills = new Map<string, ReturnType<typeof setTimeout>>();

export type TerminalWidget = { resize: () => void; focus: () => void; close: () => void };

export function openWidget(id: string, container: HTMLElement): TerminalWidget {
  clearTimeout(pendingKills.get(id));
  pendingKills.delete(id);
  const terminal = new Terminal({
    fontFamily: FONT,
    fontSize: 12.5,
    lineHeight: 1.25,
    cursorBlink: true,
    allowProposedApi: true,
    theme: THEME,
    scrollback: 10_000,
  });
  const size = new FitAddon();
  terminal.loadAddon(size);
  const openLink = (_: MouseEvent, url: string) => desktop().openExternal(url).catch(console.warn);
  terminal.loadAddon(new WebLinksAddon(openLink));
  terminal.attachCustomKeyEventHandler((event) => !isTerminalKey(event) && !copies(event));
  terminal.open(container);

  function resize(): void {
    if (!container.clientWidth || !container.clientHeight) return;
    size.fit();
    desktop().terminalResize(id, terminal.cols, terminal.rows);
  }

  /** The browser would open its developer tools. */
  function copies(event: KeyboardEvent): boolean {
    if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return false;
    event.preventDefault();
    if (event.type === 'keydown' && terminal.hasSelection()) copyText(terminal.getSelection());
    return true;
  }

  const ends = [
    desktop().onTerminalData(({ id: of, data }) => {
      if (of !== id) return;
      shellAnswered(id);
      terminal.write(data, () => desktop().terminalDrawn(id, data.length));
    }),
    desktop().onTerminalExit(({ id: of }) => {
      if (of === id) terminal.write('\r\n\x1b[90m[process exited]\x1b[0m\r\n');
    }),
  ];
  terminal.onData((typed) => desktop().terminalWrite(id, typed));
  resize();
  const { cols, rows } = terminal;
  desktop()
    .terminalCreate({ id, cols, rows })
    .catch((error) => terminal.write(`\r\n\x1b[31m${getErrorMessage(error)}\x1b[0m\r\n`));
  const watch = new ResizeObserver(resize);
  watch.observe(container);

  return {
    resize,
    focus: () => terminal.focus(),
    close: () => {
      watch.disconnect();
      for (const end of ends) end();
      terminal.dispose();
      const kill = setTimeout(() => {
        pendingKills.delete(id);
        desktop().terminalKill(id);
      }, KILL_AFTER_MS);
      pendingKills.set(id, kill);
    },
  };
}
