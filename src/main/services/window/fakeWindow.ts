/** For tests: a window and its channels without a browser. */
import type { AppWindow, ChannelEvent, Off, Page } from '../../../desktop/contract.ts';
import type { AppChannels } from '../../bridge/channels.ts';

/**
 * `never[]` lets listeners with parameters of different types share one map.
 */
type Listener = (...args: never[]) => void;

/**
 * Each event name has a `Set`, so a function registered twice for one event runs once per emit,
 * and either `off` removes it.
 */
function emitter() {
  const listeners = new Map<string, Set<Listener>>();
  const on = (event: string, listener: Listener): Off => {
    const all = listeners.get(event) ?? new Set();
    listeners.set(event, all.add(listener));
    return () => all.delete(listener);
  };
  const once = (event: string, listener: Listener): Off => {
    // Unsubscribing before the call keeps a listener that emits the same event again from running
    // twice.
    const off = on(event, (...args) => {
      off();
      listener(...args);
    });
    return off;
  };
  const emit = (event: string, ...args: unknown[]): void => {
    // The copy fixes the round: a listener that is added meanwhile waits for the next emit, and
    // one that is removed meanwhile still runs.
    for (const listener of [...(listeners.get(event) ?? [])]) listener(...(args as never[]));
  };
  return { on, once, emit };
}

export function createFakeWindow() {
  const windowEvents = emitter();
  const pageEvents = emitter();
  const sent: { channel: string; payload: unknown }[] = [];
  const page = {
    destroyed: false,
    url: 'http://app.localhost/index.html',
    reloads: 0,
    send: (channel: string, payload: unknown) => void sent.push({ channel, payload }),
    reload: () => {
      page.reloads += 1;
    },
    // Reports the loss synchronously, within the call, and leaves `destroyed` as it is.
    crash: () => pageEvents.emit('gone', { reason: 'killed', exitCode: null }),
    focus: () => undefined,
    on: pageEvents.on,
    once: pageEvents.once,
  };
  const window = {
    page,
    destroyed: false,
    visible: false,
    show: () => {
      window.visible = true;
    },
    focus: () => undefined,
    // Listeners run synchronously, so `prevent` has an effect only if it is called before `emit`
    // returns.
    close: () => {
      let held = false;
      const prevent = () => {
        held = true;
      };
      windowEvents.emit('close', { prevent });
      if (!held) window.destroy();
    },
    destroy: () => {
      if (window.destroyed) return;
      // Both flags are set before `closed` is emitted, so its listeners already see a destroyed
      // window and page.
      window.destroyed = true;
      page.destroyed = true;
      windowEvents.emit('closed');
    },
    on: windowEvents.on,
    once: windowEvents.once,
  };
  return {
    window: window as unknown as AppWindow & { readonly destroyed: boolean },
    sent,
    page,
    emit: windowEvents.emit,
    emitFromPage: pageEvents.emit,
  };
}

export function createFakeChannels() {
  // All kinds of registration share this map. A later one for the same channel replaces the
  // earlier one.
  const handlers = new Map<string, (argument: unknown, event: ChannelEvent) => unknown>();
  const channels = {
    handle: (channel: string, handler: never) => void handlers.set(channel, handler),
    removeHandler: (channel: string) => void handlers.delete(channel),
    handleSync: (channel: string, handler: never) => void handlers.set(channel, handler),
    on: (channel: string, listener: never) => {
      handlers.set(channel, listener);
      return () => handlers.delete(channel);
    },
  } as unknown as AppChannels;
  // Because this is async, a handler that throws gives a rejected promise. A channel without a
  // handler gives `undefined`.
  const call = async (channel: string, argument: unknown, sender: unknown): Promise<unknown> => {
    const event = { sender: sender as Page, senderFrame: { parent: null } as ChannelEvent['senderFrame'] };
    return handlers.get(channel)?.(argument, event);
  };
  return { channels, call };
}
