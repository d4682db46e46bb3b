/** The main window: opened at start-up, and again whenever it was closed and somebody needs it. */

import { createLogger } from '#node/logger.ts';
import type { FileDialogs } from '#shell/file-dialogs.ts';
import type { ShellWindow, Windows } from '#shell/windows.ts';

const log = createLogger('windows');

export const MAIN_PATH = '/';
export const MAIN_WINDOW = { path: MAIN_PATH, width: 1180, height: 760 };

export type MainWindow = {
  /** Brings the window to the front, opening it when it is closed. */
  show: () => void;
  isOpen: () => boolean;
  onClosed: (listener: () => void) => void;
  /** Null while the window is closed, and where the shell draws none. */
  dialogs: () => FileDialogs | null;
};

export function createMainWindow(windows: Windows): MainWindow {
  const closedListeners: (() => void)[] = [];
  let window: ShellWindow | null = null;

  const open = () => {
    window = windows.open({
      ...MAIN_WINDOW,
      minWidth: 980,
      minHeight: 640,
      background: '#030304',
    });
    window.onClosed(() => {
      window = null;
      for (const listener of closedListeners) listener();
    });
  };
  return {
    show: () => {
      if (window) window.show().catch((error) => log.debug('the window closed meanwhile', error));
      else open();
    },
    isOpen: () => window !== null,
    onClosed: (listener) => closedListeners.push(listener),
    dialogs: () => window?.dialogs ?? null,
  };
}
