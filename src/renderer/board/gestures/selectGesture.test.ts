// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { beginSelect } from './selectGesture.ts';

test('selects a frame with a click on its empty part, and adds or removes another one with Shift or Ctrl', () => {
  const nodes = ['left', 'right'].map((id, index) => {
    return { id, type: 'frameNode', position: { x: 600 * index, y: 0 }, style: { width: 400, height: 400 }, data: {} };
  });
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const click = (x: number, keys: MouseEventInit = {}) => {
    const event = new MouseEvent('pointerdown', keys) as PointerEvent;
    beginSelect({ canvas, point: { x, y: 200 }, event })?.end(event);
    return [...canvas.state.getState().selection.nodes];
  };
  expect(click(200)).toEqual(['left']);
  expect(click(800, { shiftKey: true })).toEqual(['left', 'right']);
  expect(click(500, { shiftKey: true })).toEqual(['left', 'right']);
  expect(click(200, { ctrlKey: true })).toEqual(['right']);
  expect(click(500)).toEqual([]);
});
