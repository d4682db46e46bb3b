/** The main window: opened at start-up, and again whenever it was closed and somebody needs it. */

import type { ShellWindow, Windows } from '#shell/windows.ts';

export const MAIN_PATH = '/';

export type MainWindow = {
  /** Brings the window to the front, opening it when it is closed. */
  show: () => void;
  /** Makes sure that the page exists without bringing it to the front. */
  openHidden: () => void;
  isOpen: () => boolean;
  onClosed: (listener: () => void) => void;
};

export function createMainWindow(windows: Windows): MainWindow {
  const closedListeners: (() => void)[] = [];
  let window: ShellWindow | null = null;

  const open = (show: boolean) => {
    window = windows.open({
      path: MAIN_PATH,
      width: 1180,
      height: 760,
      minWidth: 980,
      minHeight: 640,
      background: '#030304',
      show,
    });
    window.onClosed(() => {
      window = null;
      for (const listener of closedListeners) listener();
    });
  };
  return {
    show: () => {
      if (window) window.show();
      else open(true);
    },
    openHidden: () => {
      if (!window) open(false);
    },
    isOpen: () => window !== null,
    onClosed: (listener) => closedListeners.push(listener),
  };
}
