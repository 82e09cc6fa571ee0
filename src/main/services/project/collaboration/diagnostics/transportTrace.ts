/**
 * Writes a local log of socket events, to investigate lost connections on users' computers. The log is limited in time
 * and size, stays on the computer, and contains no content and no account data.
 */
import fs from 'node:fs/promises';
import path from 'node:path';
import type { WebSocket } from 'ws';
import type { Power } from '../../../../../desktop/contract.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../../shared/records/shapes.ts';
import { closeFramesOf } from '../transport/transport.ts';
import type { ReconnectLine, TransportTrace } from './reconnectDiagnostics.ts';
import { closeOrigin, errorCode, refusalFacts, routeOf } from './traceValues.ts';

const LONGEST_MS = 2 * 60 * 60_000;
const MAX_BYTES = 512 * 1024;
const [TICK_MS, STALL_MS, HEARTBEAT_MS] = [1_000, 1_000, 30_000];
export const POWER_EVENTS = ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const;

export interface TransportTraceOptions {
  filePath: string;
  power?: Power | null;
  durationMs?: number;
  maxBytes?: number;
  /** A monotonic clock in milliseconds. */
  clock?: () => number;
}

type StopReason = 'manual' | 'duration-limit' | 'byte-limit' | 'file-error' | 'diagnostic-error' | 'start-error';

interface WatchedSocket {
  socket: WebSocket;
  number: number;
  generation: number;
  serverSocket: string | null;
  createdAt: number;
  lastAt: { message: number | null; ping: number | null; pong: number | null };
  unwrap: (() => void)[];
}

export function createBoardCollaborationTransportTrace({
  filePath,
  power = null,
  durationMs = LONGEST_MS,
  maxBytes = MAX_BYTES,
  clock = () => performance.now(),
}: TransportTraceOptions) {
  const watched = new Map<object, WatchedSocket>();
  const releases: (() => void)[] = [];
  let phase: 'new' | 'active' | 'stopped' = 'new';
  let writes: Promise<unknown> = Promise.resolve();
  let [startedAt, bytes, count] = [0, 0, 0];
  let [tickedAt, beatAt] = [0, 0];
  let stall: { lagMs: number; atMs: number } | null = null;

  function start(): boolean {
    if (phase !== 'new') return phase === 'active';
    phase = 'active';
    startedAt = clock();
    tickedAt = startedAt;
    beatAt = startedAt;
    try {
      queue(async () => {
        await fs.mkdir(path.dirname(filePath), { recursive: true });
        await fs.rename(filePath, `${filePath}.previous`).catch((error: unknown) => {
          if (codeOf(error) !== 'ENOENT') throw error;
        });
        await fs.writeFile(filePath, '', { mode: 0o600 });
      });
      record('started', { version: 1, pid: process.pid, durationMs, maxBytes });
      for (const state of POWER_EVENTS) releases.push(power?.on(state, () => record('power', { state })) ?? (() => {}));
      const timer = setInterval(tick, TICK_MS);
      timer.unref();
      releases.push(() => clearInterval(timer));
    } catch {
      stop('start-error');
    }
    return phase === 'active';
  }

  function tick(): void {
    const now = clock();
    const lagMs = Math.max(0, Math.round(now - tickedAt - TICK_MS));
    tickedAt = now;
    if (now - startedAt >= durationMs) return void stop('duration-limit');
    if (lagMs >= STALL_MS) {
      stall = { lagMs, atMs: now };
      record('main-loop-delay', { lagMs });
    }
    if (now - beatAt < HEARTBEAT_MS) return;
    beatAt = now;
    record('heartbeat', {});
  }

  function record(event: string, fields: object): void {
    if (phase !== 'active') return;
    try {
      if (clock() - startedAt >= durationMs) return void stop('duration-limit');
      const line = lineOf(event, fields);
      if (bytes + Buffer.byteLength(line) > maxBytes) return void stop('byte-limit');
      bytes += Buffer.byteLength(line);
      append(line);
    } catch {
      stop('diagnostic-error');
    }
  }

  function lineOf(event: string, fields: object): string {
    const elapsedMs = Math.round(clock() - startedAt);
    return `${JSON.stringify({ at: new Date().toISOString(), event, elapsedMs, ...fields })}\n`;
  }

  const append = (line: string) => queue(() => fs.appendFile(filePath, line));

  function queue(work: () => Promise<unknown>): void {
    writes = writes.then(work).catch(() => stop('file-error'));
  }

  function stop(reason: StopReason = 'manual'): void {
    if (phase !== 'active') return;
    phase = 'stopped';
    for (const release of releases.splice(0)) release();
    for (const entry of watched.values()) unwatch(entry);
    // This line may exceed the size limit. Skip it if writing has failed before.
    if (reason !== 'file-error')
      writes = writes.then(() => fs.appendFile(filePath, lineOf('stopped', { reason }))).catch(() => {});
  }

  function watch(socket: WebSocket, generation: number): void {
    if (!start() || watched.has(socket)) return;
    count += 1;
    const lastAt = { message: null, ping: null, pong: null };
    const entry: WatchedSocket = {
      socket,
      number: count,
      generation,
      serverSocket: null,
      createdAt: clock(),
      lastAt,
      unwrap: [],
    };
    watched.set(socket, entry);
    const note = (event: string, fields: object = {}) => record(event, { ...factsOf(entry), ...fields });
    for (const [name, event] of [
      ['close', 'close-request'],
      ['terminate', 'terminate-request'],
    ] as const) {
      entry.unwrap.push(wrap(socket, name, () => note(event, { origin: closeOrigin(new Error().stack) })));
    }
    entry.unwrap.push(
      wrap(socket, 'emit', (event: unknown, ...facts: unknown[]) => noteSocketEvent(entry, note, event, facts)),
    );
    note('created');
  }

  function noteSocketEvent(
    entry: WatchedSocket,
    note: (event: string, fields?: object) => void,
    event: unknown,
    [fact, response]: unknown[],
  ): void {
    if (event === 'message' || event === 'ping' || event === 'pong') entry.lastAt[event] = clock();
    else if (event === 'upgrade') note('upgraded', { route: routeOf(fact) });
    else if (event === 'unexpected-response') note('upgrade-rejected', refusalFacts(response));
    else if (event === 'open') {
      note('opened');
      watchTcp(entry, note);
    } else if (event === 'error') note('socket-error', { code: errorCode(fact) });
    else if (event === 'close') {
      note('closed', { code: Number.isInteger(fact) ? fact : null });
      watched.delete(entry.socket);
      unwatch(entry);
    }
  }

  /** Also logs events of the TCP connection below the WebSocket. */
  function watchTcp(entry: WatchedSocket, note: (event: string, fields?: object) => void): void {
    const { _socket: line } = entry.socket as unknown as { _socket?: Emitter };
    if (!line) return;
    const look = (event: unknown, fact: unknown) => {
      if (event === 'error') note('tcp-error', { code: errorCode(fact) });
      if (event === 'end') note('tcp-end');
      if (event === 'close') note('tcp-closed', { hadError: fact === true });
    };
    entry.unwrap.push(wrap(line, 'emit', look));
  }

  function unwatch(entry: WatchedSocket): void {
    for (const undo of entry.unwrap.splice(0)) undo();
  }

  function factsOf({ socket, number, generation, serverSocket, createdAt, lastAt }: WatchedSocket) {
    const now = clock();
    const since = (atMs: number | null | undefined) => (typeof atMs === 'number' ? Math.round(now - atMs) : null);
    const { sentCloseFrame, receivedCloseFrame } = closeFramesOf(socket);
    return {
      socket: number,
      generation,
      serverSocket,
      readyState: socket.readyState,
      ageMs: since(createdAt),
      dataIdleMs: since(lastAt.message),
      pingIdleMs: since(lastAt.ping),
      pongIdleMs: since(lastAt.pong),
      sentCloseFrame: sentCloseFrame === true,
      receivedCloseFrame: receivedCloseFrame === true,
      lastLagMs: stall?.lagMs ?? null,
      lastLagAgeMs: since(stall?.atMs),
      sinceTickMs: since(tickedAt),
    };
  }

  const trace: TransportTrace = {
    observeSocket: (socket, generation) => watch(socket, generation),
    bindServerSocket(socket, id) {
      const entry = watched.get(socket);
      if (!entry || !isUuid(id.toLowerCase()) || entry.serverSocket === id) return;
      entry.serverSocket = id;
      record('server-socket', { socket: entry.number, generation: entry.generation, serverSocket: id });
    },
    reconnect({ event: phaseName, attempt, generation, reason, durationMs: tookMs }: ReconnectLine) {
      const isKnown = reason === 'token_changed' || reason === 'token_refreshed';
      const facts = { attempt, generation, reason: isKnown ? reason : 'other', durationMs: Math.round(tookMs) };
      record('provider-reconnect', { phase: phaseName, ...facts });
    },
  };
  return {
    ...trace,
    stop(reason?: StopReason) {
      stop(reason);
      return writes;
    },
    flush: () => writes,
  };
}

interface Emitter {
  emit(event: string, ...facts: unknown[]): unknown;
}

/** Calls `look` before the original method. Returns a function that restores the method. */
function wrap<Name extends string>(
  target: Record<Name, (...facts: never[]) => unknown>,
  name: Name,
  look: (...facts: unknown[]) => void,
): () => void {
  const original = target[name];
  const wrapper = function (this: unknown, ...facts: never[]) {
    look(...facts);
    return original.apply(this, facts);
  };
  const wasOwn = Object.hasOwn(target, name);
  target[name] = wrapper;
  return () => {
    if (target[name] !== wrapper) return;
    if (wasOwn) target[name] = original;
    else delete (target as Partial<typeof target>)[name];
  };
}
