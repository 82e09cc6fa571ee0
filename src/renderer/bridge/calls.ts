import type { Calls, Events, Messages, SyncCalls } from '../../shared/channels/index.ts';
import { BRIDGE_MISSING, requireDesktopBridge } from './desktopBridge.ts';

/** If the argument of a channel is optional, the call takes none or one. */
type ArgumentsOf<Argument> = undefined extends Argument ? [argument?: Argument] : [argument: Argument];

/** The type of the answer of a channel. */
type IpcResult<Name extends keyof Calls> = Calls[Name]['answer'];

/**
 * Calls a handler in the main process. The promise is rejected if the handler throws (the message is its error code) or
 * if there is no desktop bridge.
 */
export type InvokeMain = <Name extends keyof Calls>(
  channel: Name,
  ...argument: ArgumentsOf<Calls[Name]['argument']>
) => Promise<IpcResult<Name>>;

// The bridge itself is untyped. The channel maps say which argument and answer belong to each channel.
export const invokeMain: InvokeMain = (channel, ...argument) =>
  (globalThis.tarvexbrdBridge?.invoke(channel, ...argument) ??
    Promise.reject(new Error(BRIDGE_MISSING))) as Promise<never>;

/** Blocks the page until the main process answers. Only the tab session needs that. */
export function invokeMainSync<Name extends keyof SyncCalls>(
  channel: Name,
  argument: SyncCalls[Name]['argument'],
): SyncCalls[Name]['answer'] {
  return requireDesktopBridge().sendSync(channel, argument) as never;
}

export function sendToMain<Name extends keyof Messages>(channel: Name, ...payload: ArgumentsOf<Messages[Name]>): void {
  requireDesktopBridge().send(channel, ...payload);
}

/** Returns the unsubscribe function. Without a desktop bridge, no events arrive. */
export type OnMainEvent = <Name extends keyof Events>(
  channel: Name,
  listener: (event: object, payload: Events[Name]) => void,
) => () => void;

export const onMainEvent: OnMainEvent = (channel, listener) =>
  globalThis.tarvexbrdBridge?.on(channel, (event, payload) => listener(event, payload as never)) ?? (() => {});
