// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { createTable } from '../../../../shared/board/table/tableModel.ts';
import { createMemoryAssets } from '../../assets/memoryAssets.ts';
import { createCanvas } from '../../canvas/canvas.ts';
import { createMemoryBackEnd } from '../../store/memoryBackEnd.ts';
import { createOpenBoard } from '../../store/openBoard.ts';
import { changeTable } from './boardTables.ts';

it.each([
  ['scrolls to a cell below the window', { y: 700, width: 200, height: 100 }, true],
  ['scrolls down to a cell that is wider than the window', { y: 700, width: 1_400, height: 100 }, true],
  [
    'does not scroll back to the start of a cell that is higher than the window',
    { y: -900, width: 200, height: 1_400 },
    false,
  ],
])('%s when the user types in it', (_case, { y, width, height }, isScrolled) => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.viewport.setFrame({ x: 0, y: 0, width: 800, height: 600 });
  const place = { position: { x: 100, y }, style: { width, height } };
  canvas.edit([
    { type: 'nodes.add', nodes: [{ id: 'table', type: 'tableNode', ...place, data: { table: createTable(1, 1) } }] },
  ]);
  canvas.selectCells('table', { row: 0, column: 0, mode: 'editing' });
  const before = canvas.viewport.get();
  changeTable(canvas, 'table', { action: 'change-cells', payload: { text: 'Oak' } });
  expect(canvas.viewport.get().y !== before.y).toBe(isScrolled);
});
