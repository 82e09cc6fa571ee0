// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from 'vitest';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { fitHeightsToText, refitTextsOfOthers } from './fitHeightToText.ts';

let frames: (() => void)[] = [];
const nextFrame = () => {
  for (const run of frames.splice(0)) run();
};

beforeEach(() => {
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
  document.body.innerHTML = '';
});

function mount(id: string, height: number): void {
  const text = document.createElement('p');
  text.dataset.nodeContent = '';
  Object.defineProperty(text, 'offsetHeight', { value: height });
  const node = Object.assign(document.createElement('div'), { className: 'react-flow__node' });
  node.dataset.id = id;
  node.append(text);
  document.body.append(node);
}

it('changes the heights of all selected texts in one edit, and those of later ones when they are mounted', () => {
  const ids = Array.from({ length: 50 }, (_, index) => `text${index}`);
  const items = [...ids, 'late'].map((id, index) => {
    const [position, style] = [
      { x: index * 100, y: 0 },
      { width: 90, height: 350 },
    ];
    return { id, ...position, ...style, node: { id, type: 'textNode', position, data: {}, style } };
  });
  const scene = { items, byId: new Map(items.map((item) => [item.id, item])) };
  const edit = vi.fn();
  const canvas = {
    state: { getState: () => ({ scene }) },
    isEditable: () => true,
    edit,
  } as unknown as BoardCanvasCore;
  for (const id of ids) mount(id, 700);
  fitHeightsToText(canvas, [...ids, 'late'], 'font');
  nextFrame();
  expect(edit).toHaveBeenCalledTimes(1);
  const [[{ patches }], undo] = edit.mock.calls[0] as [[{ patches: unknown[] }], unknown];
  expect([patches.length, patches[0], undo]).toEqual([
    50,
    { id: 'text0', set: { style: { width: 90, height: 700 } } },
    { merge: 'font' },
  ]);
  mount('late', 700);
  nextFrame();
  const late = { type: 'nodes.patch', patches: [expect.objectContaining({ id: 'late' })] };
  expect(edit).toHaveBeenLastCalledWith([late], { merge: 'font' });
  expect(frames).toEqual([]);
});

it('fits a selected text again after somebody else has changed its style', () => {
  const sceneWith = (fontSize: number) => {
    const node = { id: 'title', type: 'textNode', data: { textStyle: { fontSize } }, style: { width: 90, height: 30 } };
    return { byId: new Map([['title', { node }]]) };
  };
  const [before, resized, after] = [16, 16, 32].map((fontSize) => {
    return { scene: sceneWith(fontSize), selection: { nodes: ['title'], strokes: new Set() } };
  });
  let listener = (..._: unknown[]) => {};
  let isOwnChange = true;
  const edit = vi.fn();
  const state = { getState: () => after, subscribe: (listen: typeof listener) => (listener = listen) };
  const board = { isOwnChange: () => isOwnChange };
  refitTextsOfOthers({ state, board, edit, isEditable: () => true } as unknown as BoardCanvasCore);
  mount('title', 130);
  listener(after, before);
  nextFrame();
  expect(edit).not.toHaveBeenCalled();
  isOwnChange = false;
  // Only the height has changed. Answering it could start an endless exchange of heights.
  listener(resized, before);
  nextFrame();
  expect(edit).not.toHaveBeenCalled();
  listener(after, before);
  nextFrame();
  const patch = { id: 'title', set: { style: { width: 90, height: 130 } } };
  expect(edit).toHaveBeenCalledExactlyOnceWith([{ type: 'nodes.patch', patches: [patch] }], 'none');
});
