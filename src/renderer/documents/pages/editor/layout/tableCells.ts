/** The cells that are selected. */
import type { PageEditorCore } from '../pageSchema.tsx';
import type { CellPlace } from './cellGrids.ts';

export interface SelectedCells {
  tableId: string;
  places: readonly CellPlace[];
}

export function selectedCellsOf(editor: PageEditorCore): SelectedCells | null {
  const { $from, ranges } = editor.prosemirrorState.selection;
  let depth = $from.depth;
  while (depth > 0 && $from.node(depth).type.name !== 'table') depth -= 1;
  if (depth === 0) return null;
  const places: CellPlace[] = [];
  const tableStart = $from.start(depth);
  $from.node(depth).forEach((row, rowOffset, rowIndex) => {
    row.forEach((cell, cellOffset, cellIndex) => {
      const start = tableStart + rowOffset + 1 + cellOffset;
      const isSelected = ranges.some((range) => range.$from.pos >= start && range.$to.pos <= start + cell.nodeSize);
      if (isSelected) places.push([rowIndex, cellIndex]);
    });
  });
  return places.length ? { tableId: String($from.node(depth - 1).attrs.id), places } : null;
}
