import { codedError } from '../errors/codedError.ts';

export interface Deadline {
  ms: number;
  /** Of the error that ends the wait. */
  code: string;
  /** Ends the wait earlier, with the signal's own reason. */
  signal?: AbortSignal;
}

/** Waits for the task up to the deadline. The task's signal tells it that nobody waits any longer. */
export async function withDeadline<Result>(
  task: (signal: AbortSignal) => Promise<Result>,
  { ms, code, signal }: Deadline,
): Promise<Result> {
  signal?.throwIfAborted();
  const stop = new AbortController();
  const giveUp = () => stop.abort(signal?.reason);
  const timer = setTimeout(() => stop.abort(codedError(code)), ms);
  signal?.addEventListener('abort', giveUp, { once: true });
  try {
    return await Promise.race([task(stop.signal), rejectionOf(stop.signal)]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', giveUp);
  }
}

function rejectionOf(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
}
