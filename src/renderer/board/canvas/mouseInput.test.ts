// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { coreFeature } from '../coreFeature.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { type BoardCanvasCore, createCanvas } from './canvas.ts';
import { followWheelAndMenu } from './mouseInput.ts';

const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };
const table = { ...createTableNode({ position: { x: 0, y: 400 } }), id: 'table' };

const editText = (canvas: BoardCanvasCore) => {
  canvas.select({ nodes: ['note'] });
  canvas.editText('note');
};
const editCell = (canvas: BoardCanvasCore) => {
  canvas.select({ nodes: ['table'] });
  canvas.selectCells('table', { row: 0, column: 0, mode: 'editing' });
};

test.each([
  ['a text', 'another item', editText, { clientX: 20, clientY: 420 }, 'table'],
  ['a text', 'the empty board', editText, { clientX: 900, clientY: 20 }, undefined],
  ['a cell', 'another item', editCell, { clientX: 20, clientY: 20 }, 'note'],
  ['a cell', 'the same cell', editCell, { clientX: 5, clientY: 405 }, 'table'],
])('the keys no longer change %s after a right click on %s', (_edited, _clicked, edit, place, selected) => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [note, table] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  const element = document.body.appendChild(document.createElement('div'));
  const leave = followWheelAndMenu(canvas, element);
  edit(canvas);
  element.dispatchEvent(new MouseEvent('contextmenu', { button: 2, bubbles: true, ...place }));
  const { editing, cells, selection } = canvas.state.getState();
  expect([editing, cells?.selection.mode === 'editing', [...selection.nodes][0]]).toEqual([null, false, selected]);
  leave();
});
