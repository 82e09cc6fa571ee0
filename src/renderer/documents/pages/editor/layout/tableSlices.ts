/** Adjusts the formats when only a part of a table is copied. */
import { type Fragment, type Node, Slice } from 'prosemirror-model';
import { CELL_BORDERS_PROP } from '../../../../../shared/pages/pageCellBorders.ts';
import { PAGE_CELL_FORMAT_PROP } from '../../../../../shared/pages/pageCellFormats.ts';
import {
  PAGE_ROW_HEIGHTS_PROP,
  parseRowHeights,
  serializeRowHeights,
} from '../../../../../shared/pages/pageRowHeights.ts';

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
