/** Adjusts merged cells and formats when only a part of a table is copied. */
import { Fragment, type Node, type ResolvedPos, Slice } from 'prosemirror-model';
import type { Selection } from 'prosemirror-state';
import { TableMap } from 'prosemirror-tables';
import { CELL_BORDERS_PROP } from '../../../../../shared/pages/pageCellBorders.ts';
import { PAGE_CELL_FORMAT_PROP } from '../../../../../shared/pages/pageCellFormats.ts';
import {
  PAGE_ROW_HEIGHTS_PROP,
  parseRowHeights,
  serializeRowHeights,
} from '../../../../../shared/pages/pageRowHeights.ts';

/**
 * Corrects what the editor reads from this selection. Merged cells can reach below the last copied row, or cover a row so
 * that nothing remains of it. The editor can't convert such tables, and the clipboard would keep its previous content.
 */
export function copyWholeRows(selection: Selection): void {
  // The same selection is copied again. Its content must not be corrected twice, or cells would be missing.
  if (Object.hasOwn(selection, 'content')) return;
  const { content, openStart, openEnd } = selection.content();
  const hasOnlyRows = content.firstChild?.type.name === 'tableRow';
  const corrected = hasOnlyRows
    ? withoutCoveredRows(content)
    : mapTables(content, openStart, (table, isAtStart) =>
        table.copy(withoutCoveredRows(isAtStart ? withWholeFirstRow(table.content, selection) : table.content)),
      );
  const slice = new Slice(corrected, openStart, openEnd);
  selection.content = () => slice;
}

/** If the selection leads from a row to the text below the table, empty cells keep the others in their columns. */
function withWholeFirstRow(rows: Fragment, { $from, $to }: Selection): Fragment {
  const depth = depthOfRow($from);
  const row = rows.firstChild;
  if (!depth || !row || $to.pos < $from.end(depth - 1)) return rows;
  const table = $from.node(depth - 1);
  const map = TableMap.get(table);
  const top = $from.index(depth - 1);
  const firstCopied = $from.before(depth + 1) - $from.start(depth - 1);
  const copied = row.content.content.values();
  const cells = [...new Set(map.map.slice(top * map.width, (top + 1) * map.width))].map((position) => {
    if (position >= firstCopied) return copied.next().value;
    const cell = table.nodeAt(position);
    return cell?.type.createAndFill({ ...cell.attrs, rowspan: map.findCell(position).bottom - top });
  });
  return rows.replaceChild(0, row.copy(Fragment.from(cells.filter((cell) => cell != null))));
}

function depthOfRow(place: ResolvedPos): number {
  let depth = place.depth;
  while (depth > 0 && place.node(depth).type.name !== 'tableRow') depth -= 1;
  return depth;
}

function withoutCoveredRows({ content: rows }: Fragment): Fragment {
  const remaining = rows.map((row, index) => {
    const cells = row.content.content.map((cell) => {
      const spanned = rows.slice(index, index + cell.attrs.rowspan);
      const rowspan = spanned.filter(({ childCount }) => childCount > 0).length;
      return cell.type.create({ ...cell.attrs, rowspan }, cell.content, cell.marks);
    });
    return row.copy(Fragment.from(cells));
  });
  return Fragment.from(remaining.filter(({ childCount }) => childCount > 0));
}

/** `firstRow` is the index of the first copied row, if the slice starts inside a table. */
export function sliceForClipboard({ content, openStart, openEnd }: Slice, firstRow: number): Slice {
  const withHeights = sliceRowHeights(content, openStart, firstRow);
  return new Slice(firstRow > 0 ? clearSliceCellGrids(withHeights, openStart) : withHeights, openStart, openEnd);
}

export function sliceRowHeights(fragment: Fragment, openStart: number, firstRow: number): Fragment {
  return mapTables(fragment, openStart, (table, isAtStart) => {
    const before = table.attrs[PAGE_ROW_HEIGHTS_PROP];
    if (!before) return table;
    const start = isAtStart ? firstRow : 0;
    const heights = serializeRowHeights(parseRowHeights(before).slice(start, start + table.childCount));
    return heights === before ? table : withAttributes(table, { [PAGE_ROW_HEIGHTS_PROP]: heights });
  });
}

/** Removes formats that are stored by index, because they would apply to the wrong rows. */
export function clearSliceCellGrids(fragment: Fragment, openStart: number): Fragment {
  return mapTables(fragment, openStart, (table, isAtStart) => {
    const hasGrid = table.attrs[PAGE_CELL_FORMAT_PROP] || table.attrs[CELL_BORDERS_PROP];
    if (!isAtStart || !hasGrid) return table;
    return withAttributes(table, { [PAGE_CELL_FORMAT_PROP]: '', [CELL_BORDERS_PROP]: '' });
  });
}

/** Returns the same fragment if no table was changed. */
function mapTables(fragment: Fragment, openStart: number, change: (table: Node, isAtStart: boolean) => Node): Fragment {
  let next = fragment;
  fragment.forEach((node, _offset, index) => {
    const isAtStart = index === 0 && openStart > 0;
    const changed = node.type.name === 'table' ? change(node, isAtStart) : node;
    const isContainer = !changed.isLeaf && !changed.isTextblock;
    const content = isContainer ? mapTables(changed.content, isAtStart ? openStart - 1 : 0, change) : changed.content;
    if (changed !== node || content !== changed.content) next = next.replaceChild(index, changed.copy(content));
  });
  return next;
}

function withAttributes(node: Node, attributes: Record<string, string>): Node {
  return node.type.create({ ...node.attrs, ...attributes }, node.content, node.marks);
}
