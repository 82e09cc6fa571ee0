// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { fitMainContent } from '../actions/viewActions.ts';
import { applyWheelViewport } from './applyWheelViewport.ts';
import type { BoardCanvasCore } from './canvas.ts';
import { createViewportControl } from './viewportControl.ts';
import { rememberBoardViewports, rememberedViewport, restoreBoardViewport } from './viewportMemory.ts';

const viewport = (x: number) => ({ x, y: 0, zoom: 1 });
const frameDrawn = () => new Promise((resolve) => requestAnimationFrame(resolve));

afterEach(() => {
  localStorage.clear();
  vi.restoreAllMocks();
});

test('remembers the most recent boards and ignores invalid viewports', () => {
  for (let board = 0; board < 70; board += 1) rememberBoardViewports([[`b${board}`, viewport(board)]], 'mina', board);
  rememberBoardViewports(
    [
      ['b9', viewport(900)],
      ['bad', { x: Number.NaN, y: 0, zoom: 1 }],
    ],
    'mina',
    99,
  );
  expect([rememberedViewport('b10', 'mina'), rememberedViewport('bad', 'mina')]).toEqual([null, null]);
  expect([rememberedViewport('b9', 'mina'), rememberedViewport('b69', 'mina')]).toEqual([viewport(900), viewport(69)]);
  expect(rememberedViewport('b69', 'jun')).toBeNull();
});

test('only logs a warning when the storage is full', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw Object.assign(new Error('full'), { name: 'QuotaExceededError' });
  });
  rememberBoardViewports([['b', viewport(1)]]);
  expect(warn).toHaveBeenCalledWith('[Board Viewport] remember failed:', 'QuotaExceededError');
});

test.each([
  ['at its last position', true, true, [[viewport(5), { duration: 0 }]], []],
  [
    'as a whole when nothing would be visible',
    false,
    true,
    [],
    [[{ maxZoom: 1, padding: 0.5, duration: 200, delay: 0 }]],
  ],
  ['not at all when another board is shown by then', true, false, [], []],
])('restores a board %s', async (_case, showsNodes, isWanted, jumps, fits) => {
  rememberBoardViewports([['board', viewport(5)]]);
  const [setViewport, fitBoard] = [vi.fn(), vi.fn()];
  const canvas = { showsAnyNodeAt: () => showsNodes, fitBoard };
  restoreBoardViewport({ boardId: 'board', setViewport, canvas, isWanted: () => isWanted });
  await frameDrawn();
  expect([setViewport.mock.calls, fitBoard.mock.calls]).toEqual([jumps, fits]);
});

test('pans with the wheel, and zooms around the pointer with Ctrl', () => {
  const control = createViewportControl();
  control.setFrame({ x: 0, y: 0, width: 800, height: 600 });
  const handlers = { getViewport: control.get, setViewport: control.set };
  const turn = (init: WheelEventInit) => {
    const event = new WheelEvent('wheel', { clientX: 200, clientY: 100, cancelable: true, ...init });
    Object.defineProperty(event, 'currentTarget', { value: document.body });
    return applyWheelViewport(event, handlers) && event.defaultPrevented;
  };
  expect([turn({ deltaY: 100 }), control.get()]).toEqual([true, { x: 0, y: -100, zoom: 1 }]);
  const under = control.toBoard({ x: 200, y: 100 });
  expect(turn({ deltaY: -100, ctrlKey: true })).toBe(true);
  expect(control.get().zoom).toBeGreaterThan(1.1);
  expect(control.toBoard({ x: 200, y: 100 }).x).toBeCloseTo(under.x);
  // A faster pinch must never zoom less than a slower one.
  const zoomedBy = (deltaY: number) => {
    const before = control.get().zoom;
    turn({ deltaY, ctrlKey: true });
    return control.get().zoom / before;
  };
  const paces = [2, 10, 19, 21, 100].map(zoomedBy);
  expect(paces).toEqual(paces.toSorted((first, second) => second - first));
  expect([turn({ deltaY: 0 }), applyWheelViewport(new WheelEvent('wheel', { deltaY: 1 }))]).toEqual([false, false]);
});

test.each([
  [
    'moves them no farther than needed, beside the toolbars',
    { x: 900, y: 0, width: 200, height: 100 },
    { x: -112, y: 56, zoom: 1 },
  ],
  ['zooms out if toolbars would cover them', { x: 0, y: 0, width: 950, height: 100 }, { zoom: 900 / 1045 }],
])('showing new nodes %s', (_case, content, expected) => {
  const control = createViewportControl();
  control.setFrame({ x: 0, y: 0, width: 1000, height: 600 });
  control.show(content, 12);
  const { zoom, ...place } = control.get();
  expect({ ...place, zoom }).toMatchObject({ ...expected, zoom: expect.closeTo(expected.zoom) });
});

test('shows most of the board first, even if one item lies far away', () => {
  const fit = vi.fn();
  const item = (x: number) => ({ x, y: 0, width: 100, height: 100 });
  const canvas = {
    state: { getState: () => ({ scene: { items: [item(0), item(1e6), item(200)] } }) },
    content: () => ({ flowStrokes: [] }),
    viewport: { size: () => ({ width: 1_000, height: 800 }), fit },
  };
  fitMainContent(canvas as unknown as BoardCanvasCore);
  expect(fit.mock.lastCall?.[0]).toEqual({ x: 0, y: 0, width: 300, height: 100 });
});
