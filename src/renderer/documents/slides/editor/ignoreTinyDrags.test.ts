// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { ignoreTinyDrags } from './ignoreTinyDrags.ts';

test.each([
  { case: 'a click with a slight movement', isActive: true, moves: [1, 3], seen: [] },
  { case: 'a drag, also when it returns to its start', isActive: true, moves: [2, 9, 1], seen: [9, 1] },
  { case: 'a stroke of the eraser', isActive: false, moves: [1, 3], seen: [1, 3] },
])('passes on the movements of $case', ({ isActive, moves, seen }) => {
  const upperCanvasEl = document.createElement('canvas');
  document.body.replaceChildren(upperCanvasEl);
  ignoreTinyDrags({ upperCanvasEl, getActiveObject: () => undefined }, () => isActive);
  const passedOn: number[] = [];
  const note = ({ clientX }: MouseEvent) => passedOn.push(clientX);
  document.addEventListener('mousemove', note);
  const send = (type: string, clientX: number) =>
    upperCanvasEl.dispatchEvent(new MouseEvent(type, { bubbles: true, buttons: 1, clientX }));
  send('mousedown', 0);
  for (const clientX of moves) send('mousemove', clientX);
  document.removeEventListener('mousemove', note);
  expect(passedOn).toEqual(seen);
});
