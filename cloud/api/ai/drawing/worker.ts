import { parentPort } from 'node:worker_threads';
import sharp from 'sharp';
import { operations } from './operations.ts';
import type { Answer, Order } from './studio.ts';

// The library would take every processor of the computer, while programs are waiting for it.
sharp.concurrency(2);

parentPort?.on('message', async ({ id, operation, given }: Order) => {
  const carryOut = operations[operation] as (...given: readonly unknown[]) => Promise<unknown>;
  const answer: Answer = await carryOut(...given).then(
    (result) => ({ id, result }),
    (error) => ({ id, error: error instanceof Error ? (error.stack ?? error.message) : String(error) }),
  );
  parentPort?.postMessage(answer);
});
