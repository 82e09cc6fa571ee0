// @vitest-environment jsdom
import { act } from 'react';
import { expect, test } from 'vitest';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { applyTableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { createTable, type TableModel } from '../../../../shared/board/table/tableModel.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { createMemoryAssets } from '../../assets/memoryAssets.ts';
import { CanvasContext } from '../../canvas/CanvasContext.ts';
import { createCanvas } from '../../canvas/canvas.ts';
import { createMemoryBackEnd } from '../../store/memoryBackEnd.ts';
import { createOpenBoard } from '../../store/openBoard.ts';
import { tableView } from './TableNode.tsx';

test('sets the caret after the text that a colleague has written in the selected cell', async () => {
  const write = (model: TableModel, row: number, text: string) =>
    applyTableCommand(model, { row, column: 0 }, { action: 'change-cells', payload: { text } })?.model ?? model;
  const before = write(write(createTable(2, 1), 0, 'sofa'), 1, 'oak');
  const size = { width: 200, height: 100 };
  const nodeOf = (table: TableModel): BoardNode => ({
    ...{ id: 'table', type: 'tableNode', position: { x: 0, y: 0 }, style: size },
    data: { table },
  });
  const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes: [nodeOf(before)] } });
  const board = createOpenBoard({ boardId: 'b', backEnd });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.selectCells('table', { row: 0, column: 0, mode: 'editing' });
  const { screen, close } = await openTestScreen(
    <CanvasContext value={{ canvas } as never}>
      <tableView.View node={nodeOf(before)} size={size} />
    </CanvasContext>,
  );
  const field = () => screen.querySelector('textarea');
  field()?.setSelectionRange(1, 2);
  await act(async () => canvas.selectCells('table', { row: 1, column: 0 }));
  await act(async () => backEnd.adopt({ ...canvas.content(), nodes: [nodeOf(write(before, 1, 'oak floor'))] }));
  expect([field()?.value, field()?.selectionStart, field()?.selectionEnd]).toEqual(['oak floor', 9, 9]);
  close();
});
