import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createHistory } from './history.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('undoes a dragged slider in one step, and keeps the steps before it', () => {
  const stateOf = (...objects: string[]) => ({ objects, page: '' });
  const history = createHistory(stateOf());
  history.record(stateOf('wall'));
  for (let width = 1; width <= 200; width++) history.record(stateOf(`wall ${width}`), 'width');
  vi.advanceTimersByTime(2_000);
  history.record(stateOf('wall 3'), 'width');
  expect(history.undo()).toMatchObject(stateOf('wall 200'));
  expect(history.undo()).toMatchObject(stateOf('wall'));
  // After an undo, the next change must not replace the step that is shown.
  history.record(stateOf('wall 7'), 'width');
  expect(history.undo()).toMatchObject(stateOf('wall'));
  expect(history.undo()).toMatchObject(stateOf());
});
