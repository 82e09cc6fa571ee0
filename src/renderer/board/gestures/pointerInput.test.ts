// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { beginDraw } from './drawGesture.ts';
import { createPointerInput } from './pointerInput.ts';

test('draws a straight line while the board scrolls at the edge of the window', () => {
  const frames: FrameRequestCallback[] = [];
  // `push` returns the new length of the array, which is never 0. The input needs that, because it
  // takes a handle of 0 to mean that no frame is pending.
  vi.stubGlobal('requestAnimationFrame', (next: FrameRequestCallback) => frames.push(next));
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const element = document.createElement('div');
  element.setPointerCapture = () => {};
  element.getBoundingClientRect = () => new DOMRect(0, 0, 800, 600);
  createPointerInput({ canvas, gestureOf: () => beginDraw }).attach(element);
  // The last number is the position of the event itself, and all of them together are its
  // coalesced positions. `buttons` must not be 0, or a move would count as a release.
  const send = (type: string, ...passed: number[]) => {
    const at = (clientX: number) => ({ clientX, clientY: 300 });
    const event = new MouseEvent(type, { ...at(passed.at(-1) ?? 0), buttons: 1 });
    element.dispatchEvent(Object.assign(event, { isPrimary: true, getCoalescedEvents: () => passed.map(at) }));
  };

  send('pointerdown', 400);
  send('pointermove', 500, 600, 700, 795);
  // Each scroll step requests the next frame, so this runs up to three steps while the pointer
  // rests five pixels from the right edge.
  for (let count = 0; count < 3; count += 1) frames.shift()?.(0);
  send('pointerup', 795);

  const points = canvas.content().flowStrokes[0]?.points as { x: number }[];
  expect(points.length).toBeGreaterThan(5);
  // If a scroll step replayed the coalesced positions, the stroke would jump back toward 500 and
  // break the ascending order.
  expect(points.map(({ x }) => x)).toEqual(points.map(({ x }) => x).toSorted((first, second) => first - second));
});

test('resizes with a drag of a handle, but not with a click that moves the pointer a little', () => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const element = document.createElement('div');
  element.setPointerCapture = () => {};
  const input = createPointerInput({ canvas, gestureOf: () => null });
  input.attach(element);
  const eventAt = (type: string, clientX: number) =>
    Object.assign(new MouseEvent(type, { clientX, clientY: 300, buttons: 1 }), { isPrimary: true }) as PointerEvent;
  const drag = (...places: number[]) => {
    const move = vi.fn();
    // `movesBoard` turns off scrolling at the edge, so only pointer moves are counted.
    input.startGesture({ movesBoard: true, move, end() {}, cancel() {} }, eventAt('pointerdown', 400));
    for (const place of places) element.dispatchEvent(eventAt('pointermove', place));
    element.dispatchEvent(eventAt('pointerup', 400));
    return move.mock.calls.length;
  };
  expect(drag(401, 403)).toBe(0);
  // 403 is 3 pixels from the press and still counts as a click. 410 starts the drag, after which
  // 402 is passed on too, although it is close to the press again.
  expect(drag(403, 410, 402)).toBe(2);
});
