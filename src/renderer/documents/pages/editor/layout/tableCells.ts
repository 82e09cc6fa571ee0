/** The cells that are selected, and looks that go with their cells when a table changes its form. */

import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import {
  PAGE_CELL_FORMAT_PROP,
  parseCellFormats,
  serializeCellFormats,
} from '../../../../../shared/pages/pageCellFormats.ts';
import { listOf, recordOf } from '../../../../../shared/records/looseValues.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import {
  CELL_BORDERS_PROP,
  type CellPlace,
  type CellTexts,
  followCells,
  parseBorderGrid,
  serializeBorderGrid,
} from './cellGrids.ts';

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

const GRIDS = [
  { prop: PAGE_CELL_FORMAT_PROP, parse: parseCellFormats, serialize: serializeCellFormats },
  { prop: CELL_BORDERS_PROP, parse: parseBorderGrid, serialize: serializeBorderGrid },
];

/** Call it after every change. */
export function createCellFollower(editor: PageEditorCore) {
  const known = new Map(
    [...tablesIn(editor.document as readonly PageBlock[])].map((table) => [table.id, textsOf(table)]),
  );
  return (blocks: readonly PageBlock[]): void => {
    for (const block of tablesIn(blocks)) {
      const { id = '' } = block;
      const after = textsOf(block);
      const before = known.get(id);
      known.set(id, after);
      const props = recordOf(block.props);
      if (!before || !GRIDS.some(({ prop }) => props[prop]) || hasSameForm(before, after)) continue;
      const next = GRIDS.map(({ prop, parse, serialize }) => [
        prop,
        serialize(followCells(parse(props[prop]), before, after)),
      ]);
      if (next.some(([prop = '', text]) => props[prop] !== text))
        editor.updateBlock(id, { props: Object.fromEntries(next) });
    }
  };
}

function* tablesIn(blocks: readonly PageBlock[]): Generator<PageBlock> {
  for (const block of blocks) {
    if (block.type === 'table') yield block;
    yield* tablesIn(block.children ?? []);
  }
}

function textsOf({ content }: PageBlock): CellTexts {
  return listOf(recordOf(content).rows).map((row) => listOf(recordOf(row).cells).map((cell) => JSON.stringify(cell)));
}

function hasSameForm(before: CellTexts, after: CellTexts): boolean {
  return before.length === after.length && before.every((row, place) => row.length === after[place]?.length);
}
