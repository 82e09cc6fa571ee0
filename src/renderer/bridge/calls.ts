import type { Calls, Events, Messages, SyncCalls } from '../../shared/channels/index.ts';
import { BRIDGE_MISSING, requireDesktopBridge } from './desktopBridge.ts';

/** A channel whose argument may be left out takes none or one. */
type ArgumentsOf<Argument> = undefined extends Argument ? [argument?: Argument] : [argument: Argument];

/** What the handler of a channel answers. */
type IpcResult<Name extends keyof Calls> = Calls[Name]['answer'];

/** Asks the main process. Rejected with the handler's code as message when the handler throws, or without a bridge. */
export type InvokeMain = <Name extends keyof Calls>(
  channel: Name,
  ...argument: ArgumentsOf<Calls[Name]['argument']>
) => Promise<IpcResult<Name>>;

// The bridge carries any data; the channel maps hold what each name really carries.
export const invokeMain: InvokeMain = (channel, ...argument) =>
  (globalThis.tarvexbrdBridge?.invoke(channel, ...argument) ??
    Promise.reject(new Error(BRIDGE_MISSING))) as Promise<never>;

/** Stands still until the main process answers. Only the tab session is worth that. */
export function invokeMainSync<Name extends keyof SyncCalls>(
  channel: Name,
  argument: SyncCalls[Name]['argument'],
): SyncCalls[Name]['answer'] {
  return requireDesktopBridge().sendSync(channel, argument) as never;
}

export function sendToMain<Name extends keyof Messages>(channel: Name, ...payload: ArgumentsOf<Messages[Name]>): void {
  requireDesktopBridge().send(channel, ...payload);
}

/** Returns the function that ends the subscription. Without a bridge nothing ever comes. */
export type OnMainEvent = <Name extends keyof Events>(
  channel: Name,
  listener: (event: object, payload: Events[Name]) => void,
) => () => void;

export const onMainEvent: OnMainEvent = (channel, listener) =>
  globalThis.tarvexbrdBridge?.on(channel, (event, payload) => listener(event, payload as never)) ?? (() => {});
