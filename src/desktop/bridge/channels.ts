/*
 * Keeps the functions that answer or observe messages from pages, in three separate maps: handlers
 * for asynchronous calls, handlers for blocking calls, and sets of listeners for messages without
 * an answer. The same channel name can therefore be used once in each. A call without a handler
 * fails with `channel_unavailable`, whereas a message without listeners is dropped silently.
 */
import type { ChannelEvent, ChannelRegistry, Data } from '../contract.ts';

type Handler = (event: ChannelEvent, ...args: Data[]) => unknown;

/** The channel registry, with the methods that the bridge calls when a message arrives. */
export interface Channels extends ChannelRegistry {
  invoke(channel: string, event: ChannelEvent, args: Data[]): Promise<unknown>;
  /** Answers a synchronous call. The page is blocked until this returns. */
  answer(channel: string, event: ChannelEvent, args: Data[]): unknown;
  tell(channel: string, event: ChannelEvent, args: Data[]): void;
}

export function createChannels(): Channels {
  const handlers = new Map<string, Handler>();
  const blockingHandlers = new Map<string, Handler>();
  const listeners = new Map<string, Set<Handler>>();

  function handlerOf(group: Map<string, Handler>, channel: string): Handler {
    const handler = group.get(channel);
    if (handler) return handler;
    throw Object.assign(new Error('channel_unavailable'), { code: 'channel_unavailable' });
  }

  return {
    handle: (channel, handler) => void handlers.set(channel, handler as Handler),
    removeHandler: (channel) => void handlers.delete(channel),
    handleSync: (channel, handler) => void blockingHandlers.set(channel, handler as Handler),
    on(channel, listener) {
      const group = listeners.get(channel) ?? new Set();
      listeners.set(channel, group.add(listener as Handler));
      // The closure keeps its own set, so calling it after removeAllListeners doesn't touch
      // listeners that were registered later.
      return () => group.delete(listener as Handler);
    },
    // Asynchronous handlers stay; they go only through removeHandler.
    removeAllListeners(channel) {
      listeners.delete(channel);
      blockingHandlers.delete(channel);
    },
    // Being async turns a missing handler or a synchronous throw into a rejection. The bridge
    // server sends that to the page as a failure, while a direct throw would make it close the
    // connection.
    invoke: async (channel, event, args) => handlerOf(handlers, channel)(event, ...args),
    answer: (channel, event, args) => handlerOf(blockingHandlers, channel)(event, ...args),
    tell(channel, event, args) {
      // Iterates over a copy, so listeners that are added or removed during the call don't affect
      // this round.
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(event, ...args);
        } catch (error) {
          console.error(`[bridge] A listener of "${channel}" failed:`, error);
        }
      }
    },
  };
}
