/**
 * Formats of cells and heights of rows are stored by index in props of the table. When rows or columns are added, deleted or
 * dragged, this updates the indexes in the same undo step.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { type EditorState, Plugin, type Transaction } from 'prosemirror-state';
import { type Mappable, Mapping } from 'prosemirror-transform';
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
import { isTextEdit } from '../typing/isTextEdit.ts';
import { selectedCellRect } from './tableCommands.ts';
import { sliceForClipboard } from './tableSlices.ts';

/** The former index of each row and of its cells. Null for new ones. */
type Origins = readonly { row: number | null; cells: readonly (number | null)[] }[];

const followCells = (grid: CellGrid, origins: Origins): CellGrid =>
  origins.map(({ row, cells }) => cells.map((cell) => grid[row ?? -1]?.[cell ?? -1] ?? null));

const FOLLOWERS: Readonly<Record<string, (text: string, origins: Origins) => string>> = {
  [PAGE_CELL_FORMAT_PROP]: (text, origins) => serializeCellFormats(followCells(parseCellFormats(text), origins)),
  [CELL_BORDERS_PROP]: (text, origins) => serializeBorderGrid(followCells(parseBorderGrid(text), origins)),
  [PAGE_ROW_HEIGHTS_PROP]: (text, origins) => {
    const heights = parseRowHeights(text);
    return serializeRowHeights(origins.map(({ row }) => heights[row ?? -1] ?? null));
  },
};

export const followTables = createExtension(() => ({
  key: 'followTables',
  prosemirrorPlugins: [
    new Plugin({
      props: { transformCopied: (slice, { state }) => sliceForClipboard(slice, selectedCellRect(state)?.top ?? 0) },
      appendTransaction(transactions, before, after) {
        const change = after.tr;
        const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps));
        for (const { former, ...table } of changedTables(transactions, before, after)) {
          const { attrs } = former.node;
          // Skip props that the edit has changed itself, for example an undo.
          const props = Object.keys(FOLLOWERS).filter((prop) => attrs[prop] && attrs[prop] === table.node.attrs[prop]);
          const origins = props.length > 0 ? originsOfCells(former, table, mapping) : [];
          for (const prop of props) {
            const text = FOLLOWERS[prop]?.(attrs[prop], origins);
            if (text !== attrs[prop]) change.setNodeAttribute(table.position, prop, text);
          }
        }
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

interface Placed {
  node: Node;
  /** The document position before the node. */
  position: number;
}

/** Returns the tables of which the user has changed more than the text of a cell. */
export function changedTables(
  transactions: readonly Transaction[],
  before: EditorState,
  after: EditorState,
): (Placed & { former: Placed })[] {
  if (transactions.some(isForeign) || isTextEdit(before.doc, after.doc)) return [];
  const tables: (Placed & { former: Placed })[] = [];
  before.doc.descendants((former, start) => {
    if (former.type.name !== 'table') return !former.isTextblock;
    const position = transactions.reduce((place, { mapping }) => mapping.map(place), start);
    const node = after.doc.nodeAt(position);
    if (node?.type === former.type && node !== former)
      tables.push({ node, position, former: { node: former, position: start } });
    return false;
  });
  return tables;
}

function originsOfCells(before: Placed, after: Placed, mapping: Mappable): Origins {
  const [formerRows, rows] = [childrenOf(before), childrenOf(after)];
  return originsOf(formerRows, rows, mapping).map((row, index) => {
    const former = formerRows[row ?? -1];
    const cells = childrenOf(rows[index] as Placed);
    return { row, cells: former ? originsOf(childrenOf(former), cells, mapping) : cells.map(() => null) };
  });
}

function originsOf(before: readonly Placed[], after: readonly Placed[], mapping: Mappable): (number | null)[] {
  const places = before.map(({ position }) => mapping.mapResult(position));
  const indexes = new Map(places.map(({ pos, deletedAfter }, index) => [deletedAfter ? -1 : pos, index]));
  const found = after.map(({ position }) => indexes.get(position) ?? null);
  const rest = new Set(before.keys()).difference(new Set(found));
  const isRebuilt = before.length === after.length;
  // The editor rebuilds a table when a row or column is dragged, so look for the same content, and then for the same index.
  return found.map((place, index) => {
    const content = after[index]?.node.content;
    const same = place ?? [...rest].find((former) => content && before[former]?.node.content.eq(content));
    const origin = same ?? (isRebuilt && rest.has(index) ? index : null);
    if (origin !== null) rest.delete(origin);
    return origin;
  });
}

function childrenOf({ node, position }: Placed): Placed[] {
  const children: Placed[] = [];
  node.forEach((child, offset) => void children.push({ node: child, position: position + 1 + offset }));
  return children;
}
