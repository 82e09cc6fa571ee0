/** Actions of the context menu for the selected cells of a table. */
import {
  BetweenHorizontalStart,
  BetweenVerticalStart,
  type LucideIcon,
  TableCellsMerge,
  TableCellsSplit,
  TableColumnsSplit,
  TableRowsSplit,
} from 'lucide-react';
import { applyTableCommand, type TableCommand } from '../../../shared/board/table/tableCommands.ts';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { changeTable } from '../nodes/table/boardTables.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import type { BoardAction } from './boardAction.ts';

/**
 * Turns a list of table commands into context menu actions. An action is shown only if the board
 * is editable and a trial of its command on the selected cells gives a result; running it passes
 * the same command to the table that owns those cells. The cell selection is read from the canvas
 * state both times.
 */
const COMMANDS: readonly (readonly [TextKey, LucideIcon, TableCommand])[] = [
  ['canvas:table.insertRow', BetweenHorizontalStart, { action: 'insert-row' }],
  ['canvas:table.insertColumn', BetweenVerticalStart, { action: 'insert-column' }],
  ['canvas:table.deleteRows', TableRowsSplit, { action: 'delete-rows' }],
  ['canvas:table.deleteColumns', TableColumnsSplit, { action: 'delete-columns' }],
  ['canvas:table.merge', TableCellsMerge, { action: 'merge-cells' }],
  ['canvas:table.split', TableCellsSplit, { action: 'split-cells' }],
];

/**
 * The id comes from the command, for example `table-merge-cells`, so two rows with the same action
 * would share an id.
 */
export const TABLE_ACTIONS: readonly BoardAction[] = COMMANDS.map(([label, icon, command]) => ({
  id: `table-${command.action}`,
  group: 'table',
  icon,
  label,
  visible: ({ canvas, editable }) => editable && changesCells(canvas, command),
  run: ({ canvas }) => {
    const { cells } = canvas.state.getState();
    if (cells) changeTable(canvas, cells.nodeId, command);
  },
}));

/**
 * Without selected cells, a node in the scene or a table in that node, the chain ends early and
 * the answer is false. Otherwise only the presence of a result counts, and nothing is passed to
 * the canvas.
 */
function changesCells(canvas: BoardCanvasCore, command: TableCommand): boolean {
  const { cells, scene } = canvas.state.getState();
  const item = cells && scene.byId.get(cells.nodeId);
  const table = item && tableOfNode(item.node);
  return Boolean(table && applyTableCommand(table, cells.selection, command));
}
