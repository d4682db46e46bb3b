/**
 * What goes over the socket between a page and the main process, as JSON. Large parts of a message go ahead of it,
 * in binary pieces: the message's id in four bytes, the lowest first, and some of the part's JSON.
 */

/** What a page learns before its own scripts run: its methods, and the channel behind each. */
export type PageSettings = {
  requests: Record<string, string>;
  messages: Record<string, string>;
  subscriptions: Record<string, string>;
  /** Members that the page reads without asking. */
  values: Record<string, unknown>;
};

export type FromPage =
  | {
      kind: 'request';
      id: number;
      channel: string;
      args: unknown[];
      /** The page gave an `AbortSignal` as the last argument: the handler gets one there, too. */
      hasSignal?: boolean;
      /** In how many the first argument's `body` came. */
      pieces?: number;
    }
  | { kind: 'cancel'; id: number }
  | { kind: 'message'; channel: string; args: unknown[] }
  /** After a lost connection: the requests that still wait for their replies. */
  | { kind: 'resume'; waiting: number[] };

export type ToPage =
  /** `pieces`: in how many the result's `data` came. */
  | { kind: 'reply'; id: number; result: unknown; pieces?: number }
  | { kind: 'failure'; id: number; message: string; code: string | null }
  | { kind: 'push'; channel: string; payload: unknown };

/** Of a page's own small window that stays above those of other programs. */
export const ON_TOP_SIZE = { width: 620, height: 480 };

/** Channels between the page's bridge script and the shell itself. */
export const SHELL_CHANNELS = {
  /** Push: the address to open in a further tab. */
  openTab: 'shell:open-tab',
  /** Push: the text to put into the clipboard, which only a page can reach. */
  copy: 'shell:copy',
  /** Message: the page has loaded and drawn its first view. */
  loaded: 'shell:loaded',
  /** Message: the window's outer width and height after the user changed them. */
  resized: 'shell:resized',
} as const;
