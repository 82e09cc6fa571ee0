import { codedError } from '../errors/codedError.ts';

export interface Deadline {
  ms: number;
  /** The code of the error after a timeout. */
  code: string;
  /** Aborts earlier, with the reason of the signal. */
  signal?: AbortSignal;
}

/** Runs the task and rejects if it takes longer than `ms`. The task's signal is aborted in that case. */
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
