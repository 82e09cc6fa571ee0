/**
 * Makes room for all rows and columns of a merged table. Its size is stored beside the table, and Yjs keeps only one of two
 * simultaneous sizes: without this, the rows would shrink and hide their text.
 */
import * as Y from 'yjs';
import { finiteNumberOf } from '../../records/looseValues.ts';
import type { BoardContent } from '../model.ts';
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

function readTable(value: unknown): TableModel | null {
  try {
    return value ? normalizeTable(value) : null;
  } catch {
    return null; // A newer version has created it, so its size can't be calculated.
  }
}

const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0);
