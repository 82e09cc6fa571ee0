/*
 * Tests the retries of the mirror with two boards of one project, 'b'. The first run saves one and
 * gets a retryable refusal for the other. The fake clock then triggers the retry, which sends what
 * is left.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { captureAccountScope } from '../../bridge/index.ts';
import type { LocalBodyInfo } from './localBodies.ts';
import { createProjectMirror } from './projectMirror.ts';

afterEach(() => void vi.useRealTimers());

it('tries an unsynced board again, also if another board of the project was saved', async () => {
  vi.useFakeTimers();
  const copyOf = (canvasId: string) => ({ userId: 'u', boardId: 'b', canvasId, unsaved: true }) as LocalBodyInfo;
  const waiting = new Set(['first', 'second']);
  let isFirstRefused = true;
  const mirror = createProjectMirror({
    unsynced: async () => [...waiting].map(copyOf),
    saveUnsynced: async ({ canvasId }) => {
      if (canvasId === 'first' && isFirstRefused) return { status: 'pending', retryable: true, reason: 'http_503' };
      waiting.delete(canvasId);
      return { status: 'saved', retryable: false, reason: null };
    },
    enqueue: (task) => task(),
  });

  await mirror.runProjectMirrorWithRetry({ userId: 'u' }, captureAccountScope());
  expect([...waiting]).toEqual(['first']);
  isFirstRefused = false;
  // The retry comes after 15 seconds, well within this minute. With nothing left to send, no
  // further timer may remain.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([...waiting]).toEqual([]);
  expect(vi.getTimerCount()).toBe(0);
});
