/** Draws pictures in a worker thread, one after the other, so that the cloud can answer other requests meanwhile. */
import { Worker } from 'node:worker_threads';
import type { Operation, Operations, Result } from './operations.ts';

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

export interface Order {
  id: number;
  operation: Operation;
  given: readonly unknown[];
}

export type Answer = { id: number; result: unknown } | { id: number; error: string };

/** The thread is stopped after this time without work. */
const IDLE_MS = 60_000;

export function createDrawingThread() {
  const waiting = new Map<number, Waiting>();
  let worker: Worker | null = null;
  let idle: NodeJS.Timeout | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let lastId = 0;
  let closings = 0;

  function open(): Worker {
    const opened = new Worker(new URL('./worker.ts', import.meta.url));
    opened.unref();
    opened.on('message', (answer: Answer) => {
      const request = waiting.get(answer.id);
      waiting.delete(answer.id);
      if ('error' in answer) request?.reject(new Error(answer.error));
      else request?.resolve(answer.result);
    });
    opened.on('error', (error) => fail(opened, error));
    opened.on('exit', () => fail(opened, new Error('The drawing thread has ended.')));
    return opened;
  }

  /** Rejects all waiting requests. The next request starts a new thread. */
  function fail(ended: Worker, error: unknown) {
    if (worker !== ended) return;
    worker = null;
    for (const { reject } of waiting.values()) reject(error instanceof Error ? error : new Error(String(error)));
    waiting.clear();
  }

  function send(operation: Operation, given: readonly unknown[]): Promise<unknown> {
    clearTimeout(idle);
    worker ??= open();
    lastId += 1;
    const id = lastId;
    const thread = worker;
    return new Promise<unknown>((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      thread.postMessage({ id, operation, given } satisfies Order);
    }).finally(() => {
      idle = setTimeout(() => void close(), IDLE_MS).unref();
    });
  }

  async function close(): Promise<void> {
    closings += 1;
    clearTimeout(idle);
    await worker?.terminate();
  }

  return {
    ask<Name extends Operation>(operation: Name, ...given: Parameters<Operations[Name]>): Promise<Result<Name>> {
      const closingsBefore = closings;
      const answer = queue.then(() => {
        // Otherwise, waiting requests would open the thread again, and the server could not stop before all are drawn.
        if (closings !== closingsBefore) throw new Error('The drawing thread was closed.');
        return send(operation, given);
      });
      queue = answer.catch(() => undefined); // The caller gets the error.
      return answer as Promise<Result<Name>>;
    },
    close,
  };
}
