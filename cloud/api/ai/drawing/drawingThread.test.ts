/*
 * Checks with a real worker that closing the drawing thread rejects both the running and the
 * queued request, and that asking again afterwards still works.
 */
import { setImmediate } from 'node:timers/promises';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { createDrawingThread } from './drawingThread.ts';

test('ends running and waiting requests when it is closed, and can be used again', async () => {
  const picture = await sharp({ create: { width: 64, height: 64, channels: 3, background: '#a33' } })
    .png()
    .toBuffer();
  const thread = createDrawingThread();
  const requests = Promise.allSettled([thread.ask('look', picture), thread.ask('look', picture)]);
  // Lets the first request reach the worker while the second still waits.
  await setImmediate();
  await thread.close();
  expect((await requests).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(await thread.ask('look', picture)).toHaveProperty('elements');
  await thread.close();
});
