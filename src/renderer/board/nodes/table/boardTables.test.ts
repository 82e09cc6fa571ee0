// @vitest-environment jsdom
import { expect, it } from 'vitest';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { createTable, type TableModel } from '../../../../shared/board/table/tableModel.ts';
import { createMemoryAssets } from '../../assets/memoryAssets.ts';
import { createCanvas } from '../../canvas/canvas.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import type { PointerKeys } from '../../gestures/gesture.ts';
import { createMemoryBackEnd } from '../../store/memoryBackEnd.ts';
import { createOpenBoard } from '../../store/openBoard.ts';
import { changeTable } from './boardTables.ts';
import { tableView } from './TableNode.tsx';

function openTable(place: Pick<BoardNode, 'position' | 'style'>, table: TableModel) {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.viewport.setFrame({ x: 0, y: 0, width: 800, height: 600 });
  canvas.edit([{ type: 'nodes.add', nodes: [{ id: 'table', type: 'tableNode', ...place, data: { table } }] }]);
  return canvas;
}

it('selects other cells when the user drags over them while a cell is selected', () => {
  const canvas = openTable({ position: { x: 0, y: 0 }, style: { width: 300, height: 300 } }, createTable(3, 3));
  const item = canvas.state.getState().scene.byId.get('table') as SceneItem;
  expect(tableView.drag?.(canvas, item, { x: 150, y: 150 })).toBeNull();
  canvas.selectCells('table', { row: 0, column: 0 });
  tableView.drag?.(canvas, item, { x: 150, y: 150 })?.move({ x: 250, y: 250 }, {} as PointerKeys);
  expect(canvas.state.getState().cells?.selection).toMatchObject({ row: 1, column: 1, endRow: 2, endColumn: 2 });
});

it.each([
  ['scrolls to a cell below the window', { y: 700, width: 200, height: 100 }, true],
  ['scrolls down to a cell that is wider than the window', { y: 700, width: 1_400, height: 100 }, true],
  [
    'does not scroll back to the start of a cell that is higher than the window',
    { y: -900, width: 200, height: 1_400 },
    false,
  ],
])('%s when the user types in it', (_case, { y, width, height }, isScrolled) => {
  const canvas = openTable({ position: { x: 100, y }, style: { width, height } }, createTable(1, 1));
  canvas.selectCells('table', { row: 0, column: 0, mode: 'editing' });
  const before = canvas.viewport.get();
  changeTable(canvas, 'table', { action: 'change-cells', payload: { text: 'Oak' } });
  expect(canvas.viewport.get().y !== before.y).toBe(isScrolled);
});
