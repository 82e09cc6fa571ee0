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

test.each([
  ['joins the text that was pasted with an image', false, []],
  ['keeps it apart from an edit during the upload', true, ['photo', 'wall']],
])('%s', (_case, hasEdited, expected) => {
  const history = createHistory({ objects: [], page: '' });
  const startedAt = Date.now();
  vi.advanceTimersByTime(1);
  const wall = hasEdited ? ['wall'] : [];
  history.record({ objects: wall, page: '' });
  history.insert(['photo'], startedAt, new Map(), { key: 'paste' });
  history.record({ objects: [...wall, 'photo', 'text'], page: '' }, 'paste');
  expect(history.undo()?.objects.toSorted()).toEqual(expected);
});

test('a paste after an undo ends the redo steps, unless the undo came while the paste was loading', () => {
  const history = createHistory({ objects: ['wall'], page: '' });
  history.record({ objects: ['wall', 'door'], page: '' });
  vi.advanceTimersByTime(1);
  const startedAt = Date.now();
  vi.advanceTimersByTime(1);
  history.undo();
  history.insert(['photo'], startedAt, new Map());
  expect(history.canRedo()).toBe(true);
  vi.advanceTimersByTime(1);
  history.insert(['copy'], Date.now(), new Map());
  expect(history.canRedo()).toBe(false);
  expect(history.undo()?.objects).toEqual(['wall', 'photo']);
});
