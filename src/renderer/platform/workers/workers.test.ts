/*
 * Runs the worker client and the task server against each other over a real message channel,
 * inside the test process. Each test opens its own client with `openWorker`. The `starts` mock
 * counts how often that client started a worker, and the `stopped` mock records that an abort
 * reached the running task.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { serveTasks } from './serveTasks.ts';
import { createWorkerClient } from './workerClient.ts';

type Tasks = {
  sum: { argument: number[]; answer: number };
  blur: { argument: Uint8Array; answer: Uint8Array };
  wait: { argument: null; answer: null };
  refuse: { argument: null; answer: unknown };
};

/** Runs the worker's code in this process, with a real message port. */
function openWorker() {
  const stopped = vi.fn();
  const starts = vi.fn(() => {
    const { port1, port2 } = new MessageChannel();
    serveTasks<Tasks>(
      {
        sum: (numbers, { onProgress }) =>
          numbers.reduce((total, each, index) => {
            onProgress(index + 1, numbers.length);
            return total + each;
          }, 0),
        blur: (bytes, { transfer }) => {
          transfer(bytes.buffer);
          return bytes;
        },
        // Settles only on an abort, so a call stays pending for as long as a test needs it.
        wait: (_, { signal }) =>
          new Promise((resolve) =>
            signal.addEventListener('abort', () => {
              stopped();
              resolve(null);
            }),
          ),
        refuse: async () => {
          throw codedError('picture_too_large');
        },
      },
      port2,
    );
    // A port whose listener was added with `addEventListener` delivers nothing until it is
    // started.
    port2.start();
    return Object.assign(port1, { terminate: () => port1.close() }) as unknown as Worker;
  });
  const client = createWorkerClient<Tasks>(starts);
  onTestFinished(() => client.stop());
  return { client, starts, stopped };
}

test('answers each call with its progress, and transfers data without copying it', async () => {
  const { client, starts } = openWorker();
  const onProgress = vi.fn();
  const bytes = new Uint8Array([1, 2, 3]);
  const [sum, blurred] = await Promise.all([
    client.run('sum', [1, 2, 3], { onProgress }),
    client.run('blur', bytes, { transfer: [bytes.buffer] }),
  ]);
  expect(sum).toBe(6);
  expect(onProgress.mock.calls.at(-1)).toEqual([3, 3]);
  expect(blurred).toEqual(new Uint8Array([1, 2, 3]));
  // Transferring detaches the buffer on the sender's side, so its length drops from 3 to 0. A copy
  // would have left it at 3.
  expect(bytes.byteLength).toBe(0);
  expect(starts).toHaveBeenCalledTimes(1);
});

test('every call settles: after a failure, a cancellation, an argument that cannot be sent, and a stop', async () => {
  const { client, starts, stopped } = openWorker();
  await expect(client.run('refuse', null)).rejects.toMatchObject({ code: 'picture_too_large' });
  // Functions can't be cloned into a message, so sending itself throws. The cast only gets the bad
  // argument past the type check.
  await expect(client.run('sum', [() => 1] as never)).rejects.toThrow('could not be cloned');

  const controller = new AbortController();
  const cancelled = client.run('wait', null, { signal: controller.signal });
  controller.abort(codedError('cancelled'));
  await expect(cancelled).rejects.toMatchObject({ code: 'cancelled' });
  // The abort crosses the channel as a message, so the task may hear of it after the call has
  // already been rejected.
  await vi.waitFor(() => expect(stopped).toHaveBeenCalled());

  const waiting = client.run('wait', null);
  client.stop();
  await expect(waiting).rejects.toMatchObject({ code: 'worker_stopped' });
  expect(await client.run('sum', [4])).toBe(4);
  expect(starts).toHaveBeenCalledTimes(2);
});

test('terminates an idle worker, also after an argument that could not be sent', async () => {
  // Only the timeouts are faked. The messages between the ports still arrive by themselves, so
  // calls can be awaited as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { client, starts } = openWorker();
  await client.run('sum', [1]);
  await expect(client.run('sum', [() => 1] as never)).rejects.toThrow('could not be cloned');
  // If the call that failed to send still counted as running, the worker would not become idle and
  // `starts` would stay at 1.
  vi.advanceTimersByTime(60_000);
  await client.run('sum', [1]);
  expect(starts).toHaveBeenCalledTimes(2);
});
