/** Joins the bridge's methods, known by name and type, to what answers them in the main process. */

import {
  type BridgeMessages,
  type BridgePushes,
  type BridgeRequests,
  MESSAGE_CHANNELS,
  PUSH_CHANNELS,
  REQUEST_CHANNELS,
} from '#bridge/contract.ts';
import type { HostedService } from '#bridge/hosted-service.ts';
import type { TerminalRequests } from '#bridge/terminals.ts';
import type { PageSettings } from '#bridge/wire.ts';
import type { BridgeServer, Page } from '#shell/bridge-server.ts';

/** Terminals belong to the page that asks for them, and register themselves. */
type Method = Exclude<keyof BridgeRequests, keyof TerminalRequests>;
type Reply<M extends Method> = Awaited<ReturnType<BridgeRequests[M]>>;

/** A handler for every method. One that throws fails the page's call with the error's message. */
export type RequestHandlers = {
  [M in Method]: (...args: Parameters<BridgeRequests[M]>) => Reply<M> | Promise<Reply<M>>;
};

/** Loads what answers when a page first asks: the first picture needs few of the methods. */
export const whenAsked =
  <Args extends unknown[], Result>(load: () => Promise<(...args: Args) => Result>) =>
  async (...args: Args): Promise<Awaited<Result>> =>
    await (await load())(...args);

export function registerRequests(bridge: BridgeServer, handlers: RequestHandlers): void {
  for (const [method, handler] of Object.entries(handlers)) {
    const answer = handler as (...args: unknown[]) => unknown;
    bridge.handle(REQUEST_CHANNELS[method as Method], (_, args) => answer(...args));
  }
  for (const channel of Object.values(PUSH_CHANNELS)) bridge.offer(channel);
}

/** Each listener hears from which page its message comes. */
export function registerMessages<M extends keyof BridgeMessages>(
  bridge: BridgeServer,
  listeners: { [One in M]: (page: Page, ...args: Parameters<BridgeMessages[One]>) => void },
): void {
  for (const [method, listener] of Object.entries(listeners)) {
    const hear = listener as (page: Page, ...args: unknown[]) => void;
    bridge.listen(MESSAGE_CHANNELS[method as M], (page, args) => hear(page, ...args));
  }
}

/** Returns the function that pushes to every page. */
export function pushesOf<M extends keyof BridgePushes>(
  bridge: BridgeServer,
  method: M,
): (payload: BridgePushes[M]) => void {
  return (payload) => bridge.push(PUSH_CHANNELS[method], payload);
}

export function pageSettings(hostedService: HostedService | null): PageSettings {
  return {
    requests: REQUEST_CHANNELS,
    messages: MESSAGE_CHANNELS,
    subscriptions: PUSH_CHANNELS,
    values: hostedService ? { hostedService } : {},
  };
}
