/**
 * Makes room for all rows and columns of a merged table. Its size is stored beside the table, and Yjs keeps only one of two
 * simultaneous sizes: without this, the rows would shrink and hide their text.
 */
import * as Y from 'yjs';
import { finiteNumberOf } from '../../records/looseValues.ts';
import type { BoardContent } from '../model.ts';
import { readTable, SIDES, sumOf, withMergedSize } from '../table/mergedSize.ts';
import type { TextMerge } from './concurrentTexts.ts';
import type { DocumentTypes } from './documentLayout.ts';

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
