/**
 * The browser's DevTools protocol over a pair of pipes: JSON messages, each ended by a NUL byte.
 * Commands and events are typed by the protocol's own tables.
 */
import type { Readable, Writable } from 'node:stream';
import type { Protocol as Tables } from '../../node_modules/playwright-core/types/protocol.d.ts';
import type { Off } from './contract.ts';

type Commands = Tables.CommandParameters;
type Events = Tables.Events;
export type Command = keyof Commands;
export type ProtocolEvent = keyof Events;
export type CommandParameters<C extends Command> = Commands[C];
export type CommandAnswer<C extends Command> = Tables.CommandReturnValues[C];

/** A DevTools session with the browser itself, or with one of its pages, frames or workers. */
export interface Session {
  /** Rejects with `code` "browser_gone" if the browser or the session ended before the answer. */
  send<C extends Command>(command: C, parameters?: Commands[C]): Promise<CommandAnswer<C>>;
  on<E extends ProtocolEvent>(event: E, listener: (parameters: Events[E]) => void): Off;
}

export interface Protocol {
  /** Without a session id, the command goes to the browser itself. */
  send<C extends Command>(command: C, parameters?: Commands[C], sessionId?: string): Promise<CommandAnswer<C>>;
  /** Without a session id, only events of the browser itself are received. */
  on<E extends ProtocolEvent>(event: E, listener: (parameters: Events[E]) => void, sessionId?: string): Off;
  session(sessionId: string): Session;
  /** Settles when the pipe has closed, which means that the browser has ended or is about to. */
  readonly closed: Promise<void>;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
}

interface PendingCommand {
  command: string;
  sessionId: string | undefined;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

export function connectProtocol({ input, output }: { input: Writable; output: Readable }): Protocol {
  const pending = new Map<number, PendingCommand>();
  const listeners = new Map<string, Set<(parameters: unknown) => void>>();
  let lastId = 0;
  let open = true;

  const closed = new Promise<void>((resolve) => {
    const end = () => {
      open = false;
      rejectPending(() => true);
      resolve();
    };
    output.once('close', end);
    output.once('end', end);
    output.on('error', end);
    input.on('error', end);
  });
  readMessages(output, receive);

  function receive(message: Message) {
    if (message.id !== undefined) {
      const waiting = pending.get(message.id);
      pending.delete(message.id);
      if (message.error) waiting?.reject(commandError(waiting.command, message.error.message));
      else waiting?.resolve(message.result);
      return;
    }
    if (!message.method) return;
    for (const listener of [...(listeners.get(listenerKey(message.method, message.sessionId)) ?? [])]) {
      listener(message.params);
    }
    if (message.method === 'Target.detachedFromTarget') {
      // The browser never answers commands for a page that has closed, so they are rejected here.
      const { sessionId } = message.params as { sessionId: string };
      rejectPending((waiting) => waiting.sessionId === sessionId);
      // Otherwise, these listeners would keep all objects of a closed window in memory.
      for (const key of listeners.keys()) if (key.startsWith(listenerKey('', sessionId))) listeners.delete(key);
    }
  }

  function rejectPending(affected: (waiting: PendingCommand) => boolean) {
    for (const [id, waiting] of pending) {
      if (!affected(waiting)) continue;
      pending.delete(id);
      waiting.reject(protocolError('browser_gone', waiting.command, 'the other side has ended'));
    }
  }

  const protocol: Protocol = {
    send<C extends Command>(command: C, parameters?: Commands[C], sessionId?: string) {
      return new Promise<CommandAnswer<C>>((resolve, reject) => {
        if (!open) {
          reject(protocolError('browser_gone', command, 'the browser has ended'));
          return;
        }
        const id = ++lastId;
        pending.set(id, { command, sessionId, resolve: (answer) => resolve(answer as CommandAnswer<C>), reject });
        input.write(`${JSON.stringify({ id, method: command, params: parameters, sessionId })}\0`);
      });
    },
    on(event, listener, sessionId) {
      const key = listenerKey(event, sessionId);
      const group = listeners.get(key) ?? new Set();
      const entry = listener as (parameters: unknown) => void;
      listeners.set(key, group.add(entry));
      return () => {
        group.delete(entry);
        if (group.size === 0 && listeners.get(key) === group) listeners.delete(key);
      };
    },
    session: (sessionId) => ({
      send: (command, parameters) => protocol.send(command, parameters, sessionId),
      on: (event, listener) => protocol.on(event, listener, sessionId),
    }),
    closed,
  };
  return protocol;
}

function readMessages(output: Readable, receive: (message: Message) => void) {
  // Large answers arrive in many chunks. Joining them once at the end keeps the cost linear.
  let parts: Buffer[] = [];
  output.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...parts, chunk.subarray(start, end)]).toString();
      parts = [];
      start = end + 1;
      receive(JSON.parse(text) as Message);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}

function listenerKey(event: string, sessionId: string | undefined) {
  return `${sessionId ?? ''} ${event}`;
}

/** The page or frame may close while a command for it is being sent. */
const GONE = /not found|no target|crashed|closed/i;

function commandError(command: string, reason: string) {
  return protocolError(GONE.test(reason) ? 'browser_gone' : 'browser_refused', command, reason);
}

function protocolError(code: 'browser_gone' | 'browser_refused', command: string, reason: string) {
  return Object.assign(new Error(`${command}: ${reason}`), { code });
}

/** Ignores the result of a command that may fail because its page has closed. */
export function dismiss(command: Promise<unknown>) {
  command.catch((error: Error & { code?: string }) => {
    if (error.code !== 'browser_gone') console.warn('[desktop]', error.message);
  });
}
