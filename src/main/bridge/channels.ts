import type { ChannelEvent, ChannelRegistry, Data, Off, Page } from '../../desktop/contract.ts';
import type { Call } from '../../shared/channels/form.ts';
import type { Calls, Events, Messages, SyncCalls } from '../../shared/channels/index.ts';
import { failureForPage } from './channelFailures.ts';

/** The channels between the pages and this process, typed by the channel maps. Every service's `register` gets them. */
export interface AppChannels {
  /** Answers a request. If the handler throws, the page gets the error's code, see `failureForPage`. */
  handle<Name extends keyof Calls>(channel: Name, handler: Handler<Calls[NoInfer<Name>]>): void;
  removeHandler(channel: keyof Calls): void;
  /** The page is blocked until the handler returns. */
  handleSync<Name extends keyof SyncCalls>(
    channel: Name,
    handler: (argument: SyncCalls[Name]['argument'], event: ChannelEvent) => SyncCalls[Name]['answer'],
  ): void;
  /** Listens to one-way messages. */
  on<Name extends keyof Messages>(channel: Name, listener: (payload: Messages[Name], event: ChannelEvent) => void): Off;
}

type Handler<Channel extends Call<unknown, unknown>> = (
  argument: Channel['argument'],
  event: ChannelEvent,
) => Channel['answer'] | Promise<Channel['answer']>;

export function createAppChannels(registry: ChannelRegistry): AppChannels {
  return {
    handle(channel, handler) {
      registry.handle(channel, async (event, argument) => {
        try {
          return await handler(argument, event);
        } catch (error) {
          throw failureForPage(channel, error);
        }
      });
    },
    removeHandler(channel) {
      registry.removeHandler(channel);
    },
    handleSync(channel, handler) {
      registry.handleSync(channel, (event, argument) => handler(argument, event));
    },
    on(channel, listener) {
      return registry.on(channel, (event, payload) => listener(payload, event));
    },
  };
}

/**
 * Serves several channels with one function, for services that handle all their errors in the same way. TypeScript can't
 * check an answer whose channel is only known at run time, so type the operations that `answer` calls.
 */
export function handleChannels<Name extends keyof Calls>(
  channels: Pick<AppChannels, 'handle'>,
  names: readonly Name[],
  answer: (name: Name, request: unknown, event: ChannelEvent) => Promise<unknown>,
): void {
  for (const name of names) channels.handle(name, (request, event) => answer(name, request, event) as never);
}

/** Sends one event to the page's own bridge. */
export function sendEvent<Name extends keyof Events>(
  page: Pick<Page, 'send'>,
  channel: Name,
  ...payload: undefined extends Events[Name] ? [payload?: Events[Name]] : [payload: Events[Name]]
): void {
  page.send(channel, ...(payload as Data[]));
}
