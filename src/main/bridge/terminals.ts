/** The shells behind the window's terminal panel. Each belongs to the page that opened it. */

import { statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import path from 'node:path';
import type { IPty } from '@lydell/node-pty';
import { PUSH_CHANNELS, REQUEST_CHANNELS } from '#bridge/contract.ts';
import type { TerminalMessages, TerminalPushes, TerminalRequests } from '#bridge/terminals.ts';
import type { BridgeServer, Page } from '#shell/bridge-server.ts';
import { shellEnvironment, userShell } from '#shell/user-shell.ts';
import { registerMessages } from './register.ts';

/** Its library is loaded with the first terminal. */
const load = createRequire(import.meta.url);

type NewTerminal = Parameters<TerminalRequests['terminalCreate']>[0];

type Session = {
  shell: IPty;
  /** Characters on their way to the page and its screen. */
  undrawn: number;
  /** Tells the page when another program is in the foreground. */
  look: () => void;
};

const LOOK_MS = 500;

/** A program can print faster than any page draws: it waits while so much is on its way. */
const PAUSE_AT = 500_000;
const RESUME_AT = 100_000;

export function registerTerminalIpc(bridge: BridgeServer, userEnvironment: NodeJS.ProcessEnv) {
  const sessions = new Map<string, Session>();
  let looking: NodeJS.Timeout | undefined;

  function create(page: Page, { id, cols, rows, cwd }: NewTerminal): void {
    const push = <M extends keyof TerminalPushes>(method: M, payload: TerminalPushes[M]) =>
      page.push(PUSH_CHANNELS[method], payload);
    const { file, args } = userShell(userEnvironment);
    const { spawn }: typeof import('@lydell/node-pty') = load('@lydell/node-pty');
    const shell = spawn(file, args, {
      name: 'xterm-256color',
      cols: sizeOf(cols, 80),
      rows: sizeOf(rows, 24),
      cwd: startFolder(cwd),
      env: shellEnvironment(userEnvironment),
    });
    let program: string | null = null;
    const session: Session = {
      shell,
      undrawn: 0,
      look: () => {
        const now = foregroundProgram(shell, path.basename(file));
        if (now === program) return;
        program = now;
        push('onTerminalBusy', { id, busy: now !== null, processName: now });
      },
    };
    sessions.set(id, session);
    looking ??= setInterval(() => {
      for (const { look } of sessions.values()) look();
    }, LOOK_MS);

    shell.onData((data) => {
      session.undrawn += data.length;
      if (session.undrawn > PAUSE_AT) shell.pause();
      push('onTerminalData', { id, data });
    });
    shell.onExit(({ exitCode, signal = null }) => {
      sessions.delete(id);
      push('onTerminalBusy', { id, busy: false, processName: null });
      push('onTerminalExit', { id, exitCode, signal });
      if (sessions.size > 0) return;
      clearInterval(looking);
      looking = undefined;
    });
    page.onGone(() => shell.kill());
  }

  function drawn(session: Session, characters: number): void {
    session.undrawn = Math.max(session.undrawn - characters, 0);
    if (session.undrawn < RESUME_AT) session.shell.resume();
  }

  bridge.handle(REQUEST_CHANNELS.terminalCreate, (page, [input]) => {
    const terminal = input as NewTerminal;
    const existing = sessions.get(terminal.id);
    // Another widget takes over: what the last one had still to draw counts no more.
    if (existing) drawn(existing, existing.undrawn);
    else create(page, terminal);
    return { id: terminal.id };
  });
  registerMessages<keyof TerminalMessages>(bridge, {
    terminalWrite: (_, id, data) => sessions.get(id)?.shell.write(data),
    terminalResize: (_, id, cols, rows) => {
      if (cols > 0 && rows > 0) sessions.get(id)?.shell.resize(cols, rows);
    },
    terminalKill: (_, id) => sessions.get(id)?.shell.kill(),
    terminalDrawn: (_, id, characters) => {
      const session = sessions.get(id);
      if (session) drawn(session, characters);
    },
  });
  return {
    disposeAllTerminals: () => {
      for (const { shell } of sessions.values()) shell.kill();
    },
  };
}

const sizeOf = (given: number | undefined, usual: number) => (given && given > 0 ? given : usual);

function startFolder(wanted: string | undefined): string {
  const isFolder = wanted && statSync(wanted, { throwIfNoEntry: false })?.isDirectory();
  return isFolder ? wanted : homedir();
}

function foregroundProgram(shell: IPty, shellName: string): string | null {
  // A login shell's name begins with a hyphen.
  const name = path.basename(shell.process).replace(/^-/, '');
  return name === shellName ? null : name;
}
