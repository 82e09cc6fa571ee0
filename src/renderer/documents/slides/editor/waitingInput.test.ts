import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { CLOSED_SLIDES } from '../session/slideState.ts';
import { createWaitingInput } from './waitingInput.ts';

test('repeats pastes and page turns in their order, each on the page that the user saw next', () => {
  const store = createStore(() => ({ ...CLOSED_SLIDES, canvasVersion: 1 }));
  let shown = 1;
  const waiting = createWaitingInput({ store }, { page: () => ({ key: shown }) as never });
  const pasted: number[] = [];
  const paste = () => pasted.push(shown);
  const turn = () => store.setState({ isChanging: true });
  const load = () => {
    store.setState({ canvasVersion: shown + 1, isChanging: false });
    shown += 1;
    waiting.continue();
  };
  for (const action of [paste, turn, paste, turn, paste]) waiting.run(action);
  expect(pasted).toEqual([1]);
  load();
  expect(pasted).toEqual([1, 2]);
  load();
  expect(pasted).toEqual([1, 2, 3]);

  // A page that can't be loaded leaves the previous one on the canvas.
  waiting.run(turn);
  waiting.run(paste);
  store.setState({ isChanging: false });
  expect(pasted).toEqual([1, 2, 3, 3]);
});
