/**
 * Formats of cells and heights of rows are stored by index in props of the table. When rows or columns are added,
 * deleted or dragged, this updates the indexes in the same undo step.
 */
import { createExtension } from '@blocknote/core';
import { TableHandlesExtension } from '@blocknote/core/extensions';
import type { Node, ResolvedPos } from 'prosemirror-model';
import { Plugin, type Selection, type Transaction } from 'prosemirror-state';
import { TableMap } from 'prosemirror-tables';
import { Mapping } from 'prosemirror-transform';
import {
  CELL_BORDERS_PROP,
  type CellGrid,
  parseBorderGrid,
  serializeBorderGrid,
} from '../../../../../shared/pages/pageCellBorders.ts';
import {
  PAGE_CELL_FORMAT_PROP,
  parseCellFormats,
  serializeCellFormats,
} from '../../../../../shared/pages/pageCellFormats.ts';
import {
  PAGE_ROW_HEIGHTS_PROP,
  parseRowHeights,
  serializeRowHeights,
} from '../../../../../shared/pages/pageRowHeights.ts';
import { isForeign } from '../showBlocks.ts';
import { showMergedCellsInWay } from './mergedCells.ts';
import {
  dragCutsMergedCell,
  originsAfterDrag,
  originsAfterEdit,
  type PlacedTable,
  type TableDrag,
  type TableOrigins,
} from './tableOrigins.ts';
import { sliceForClipboard } from './tableSlices.ts';

/** How to update each prop when the cells of its table move. */
const FOLLOWERS: Readonly<Record<string, (text: string, origins: TableOrigins) => string>> = {
  [PAGE_CELL_FORMAT_PROP]: (text, origins) => serializeCellFormats(followCells(parseCellFormats(text), origins)),
  [CELL_BORDERS_PROP]: (text, origins) => serializeBorderGrid(followCells(parseBorderGrid(text), origins)),
  [PAGE_ROW_HEIGHTS_PROP]: (text, { rows }) => {
    const heights = parseRowHeights(text);
    return serializeRowHeights(rows.map((row) => (row === null ? null : (heights[row] ?? null))));
  },
};

export const followTables = createExtension(({ editor }) => {
  /**
   * The row or column that is being dropped. The editor then rebuilds the table, so its position mapping does not show
   * which cells moved.
   */
  let dropped: TableDrag | null = null;

  const plugin = new Plugin({
    props: {
      transformCopied: (slice, { state }) => sliceForClipboard(slice, firstSelectedRow(state.selection)),
    },
    appendTransaction(transactions, before, after) {
      // The version of another user already contains the formats in their new places.
      if (!transactions.some(({ docChanged }) => docChanged) || transactions.some(isForeign)) return null;
      const change = after.tr;
      const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps));
      for (const table of changedTables(before.doc, after.doc)) {
        const position = mapping.map(table.position);
        const node = after.doc.nodeAt(position);
        if (node?.type !== table.node.type) continue;
        const readOrigins = () =>
          dropped ? originsAfterDrag(table.node, dropped) : originsAfterEdit(table, { node, position }, mapping);
        moveProps(change, { node, position }, table.node, readOrigins);
        dropped = null;
      }
      return change.docChanged ? change : null;
    },
  });

  return {
    key: 'followTables',
    prosemirrorPlugins: [plugin],
    mount({ root, signal }) {
      const onDrop = (event: Event) => {
        const handles = editor.getExtension(TableHandlesExtension)?.store.state;
        dropped = handles?.draggingState ? dragOf(handles, handles.draggingState.draggedCellOrientation) : null;
        const table = dropped && handles?.block.id;
        if (!table) return;
        const node = findTable(editor.prosemirrorState.doc, table)?.node;
        if (node && dropped && dragCutsMergedCell(node, dropped)) {
          dropped = null;
          event.preventDefault();
          event.stopPropagation();
          showMergedCellsInWay();
          return;
        }
        setTimeout(() => {
          moveEqualCells(table);
          // The drag started on a handle outside the editor. Return the focus, so that the next key, for example undo,
          // goes to the table.
          editor.focus();
        });
      };
      root.addEventListener('drop', onDrop, { capture: true, signal });
    },
  };

  /** If the dropped row equals the one it replaces, the editor reports no change. The formats must move anyway. */
  function moveEqualCells(tableId: string): void {
    const drag = dropped;
    dropped = null;
    if (!drag) return;
    editor.transact((change) => {
      const table = findTable(change.doc, tableId);
      // In tables with merged cells, the editor also refuses drops that would be possible.
      if (!table || new Set(TableMap.get(table.node).map).size < TableMap.get(table.node).map.length) return;
      moveProps(change, table, table.node, () => originsAfterDrag(table.node, drag));
    });
  }
});

/** A selection of cells starts at the cell where the drag ended, so this compares all of them. */
function firstSelectedRow({ ranges }: Selection): number {
  return Math.min(...ranges.map(({ $from }) => tableRowOf($from)));
}

function tableRowOf(place: ResolvedPos): number {
  for (let depth = place.depth; depth > 0; depth -= 1) {
    if (place.node(depth).type.name === 'table') return place.index(depth);
  }
  return 0;
}

type Handles = NonNullable<ReturnType<ReturnType<typeof TableHandlesExtension>>['store']['state']>;

function dragOf({ draggingState, rowIndex, colIndex }: Handles, orientation: 'row' | 'col'): TableDrag | null {
  const to = orientation === 'row' ? rowIndex : colIndex;
  return draggingState && to !== undefined ? { orientation, from: draggingState.originalIndex, to } : null;
}

function moveProps(
  change: Transaction,
  { node, position }: PlacedTable,
  before: Node,
  readOrigins: () => TableOrigins,
) {
  // Skip props that the edit has changed itself, for example an undo.
  const props = Object.keys(FOLLOWERS).filter((prop) => before.attrs[prop] && before.attrs[prop] === node.attrs[prop]);
  if (props.length === 0) return;
  const origins = readOrigins();
  for (const prop of props) {
    const text = FOLLOWERS[prop]?.(before.attrs[prop], origins);
    if (text !== before.attrs[prop]) change.setNodeAttribute(position, prop, text);
  }
}

/** Returns the tables of the first document in which more than the content of one cell has changed. */
export function changedTables(before: Node, after: Node): PlacedTable[] {
  const first = before.content.findDiffStart(after.content);
  const last = before.content.findDiffEnd(after.content)?.a;
  if (first === null || last === undefined) return [];
  // If a new row is inserted before an identical one, the end of the difference is before its start.
  const [from, end] = [Math.min(first, last), Math.max(first, last)];
  const start = before.resolve(from);
  for (let depth = start.sharedDepth(end); depth > 0; depth -= 1) {
    if (start.node(depth).type.spec.tableRole?.endsWith('cell')) return [];
  }
  const tables: PlacedTable[] = [];
  before.nodesBetween(from, end, (node, position) => {
    if (node.type.name === 'table') tables.push({ node, position });
    return node.type.name !== 'table' && !node.isTextblock;
  });
  return tables;
}

function findTable(doc: Node, blockId: string): PlacedTable | null {
  let found: PlacedTable | null = null;
  doc.descendants((node, position) => {
    if (node.attrs.id === blockId && node.firstChild?.type.name === 'table')
      found = { node: node.firstChild, position: position + 1 };
    return found === null && !node.isTextblock;
  });
  return found;
}

function followCells(grid: CellGrid, { cells }: TableOrigins): CellGrid {
  return cells.map((row) => row.map((origin) => (origin ? (grid[origin[0]]?.[origin[1]] ?? null) : null)));
}
