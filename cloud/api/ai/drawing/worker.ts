import { parentPort } from 'node:worker_threads';
import sharp from 'sharp';
import type { Answer, Order } from './drawingThread.ts';
import { operations } from './operations.ts';

// By default the library uses all processors, which would slow down the programs that wait for the cloud.
sharp.concurrency(2);

parentPort?.on('message', async ({ id, operation, given }: Order) => {
  const carryOut = operations[operation] as (...given: readonly unknown[]) => Promise<unknown>;
  const answer: Answer = await carryOut(...given).then(
    (result) => ({ id, result }),
    (error) => ({ id, error: error instanceof Error ? (error.stack ?? error.message) : String(error) }),
  );
  parentPort?.postMessage(answer);
});
