/**
 * Makes room for all rows and columns of a merged table. Its size is stored beside the table, and Yjs keeps only one of two
 * simultaneous sizes: without this, the rows would shrink and hide their text.
 */
import * as Y from 'yjs';
import { finiteNumberOf } from '../../records/looseValues.ts';
import type { BoardContent, BoardNode } from '../model.ts';
import { normalizeTable, type TableModel } from '../table/tableModel.ts';
import type { TextMerge } from './concurrentTexts.ts';
import type { DocumentTypes } from './documentLayout.ts';

const SIDES = [
  ['width', 'columnWidths'],
  ['height', 'rowHeights'],
] as const;

/** `own` is the content of this window before the merge. Must be called inside a transaction. */
export function growMergedTables(types: DocumentTypes, merges: readonly TextMerge[], own: BoardContent): void {
  for (const { nodeId, key, value } of merges) {
    const node = key === 'table' ? own.nodes.find(({ id }) => id === nodeId) : undefined;
    const style = types.collections.nodes.records.get(nodeId)?.get('style');
    const [before, after] = [readTable(node?.data.table), readTable(value)];
    if (!before || !after || !(style instanceof Y.Map)) continue;
    for (const [side, tracks] of SIDES) {
      const needed = Math.round((Number(node?.style?.[side]) * sumOf(after[tracks])) / sumOf(before[tracks]));
      const merged = finiteNumberOf(style.get(side));
      if (merged !== null && needed > merged) style.set(side, needed);
    }
  }
}

/**
 * For edits of a row: if both versions have changed the size of the same table, the merged table gets room for the rows and
 * columns of both.
 */
export function withMergedTableSizes(
  merged: BoardContent,
  { base, mine, theirs }: Record<'base' | 'mine' | 'theirs', BoardContent>,
): BoardContent {
  const [before, own, other] = [base, mine, theirs].map(({ nodes }) => new Map(nodes.map((node) => [node.id, node])));
  const nodes = merged.nodes.map((node) => {
    const versions = [before, own, other].flatMap((version) => version?.get(node.id) ?? []);
    return node.data.table && versions.length === 3 ? withMergedSize(node, versions) : node;
  });
  return { ...merged, nodes };
}

function withMergedSize(node: BoardNode, [base, ...edited]: readonly BoardNode[]): BoardNode {
  const sides = SIDES.flatMap(([side, tracks]) => {
    const sizeOf = ({ style }: BoardNode) => Number(style?.[side]);
    const tracksIn = ({ data }: BoardNode) => sumOf(readTable(data.table)?.[tracks] ?? []);
    if (!base || edited.some((version) => sizeOf(version) === sizeOf(base))) return [];
    const needed = (version: BoardNode, from: BoardNode) => (sizeOf(from) * tracksIn(version)) / tracksIn(from);
    // Otherwise, only rows or columns were added, or became larger. Sizes are rounded whenever that happens.
    const isResized = (version: BoardNode) => Math.abs(sizeOf(version) / needed(version, base) - 1) > 0.02;
    const size = Math.round(needed(node, edited.find(isResized) ?? base));
    return size > 0 ? [[side, size]] : [];
  });
  return sides.length ? { ...node, style: { ...node.style, ...Object.fromEntries(sides) } } : node;
}

function readTable(value: unknown): TableModel | null {
  try {
    return value ? normalizeTable(value) : null;
  } catch {
    return null; // A newer version has created it, so its size can't be calculated.
  }
}

const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0);
