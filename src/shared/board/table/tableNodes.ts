/** Applies table commands to the table nodes of a board. */

import { messageOf } from '../../errors/codedError.ts';
import { recordOf } from '../../records/looseValues.ts';
import type { BoardNode } from '../model.ts';
import { applyTableCommand, type TableCommand } from './tableCommands.ts';
import {
  normalizeTable,
  normalizeTableSelection,
  TABLE_SCHEMA_UNSUPPORTED,
  type TableSelection,
} from './tableModel.ts';

/** Returns null if nothing changes, or if the node is locked, isn't a table or was created by a newer version. */
export function applyTableCommandToNode(
  node: BoardNode,
  command: TableCommand,
  selection: unknown = null,
): BoardNode | null {
  const { table, tableSelection, locked } = recordOf(node.data);
  if (node.type !== 'tableNode' || locked === true) return null;
  const next = whenSupported(() => applyTableCommand(table, selection ?? tableSelection, command));
  return next && { ...node, data: { ...node.data, table: { ...next.model }, tableSelection: { ...next.selection } } };
}

/** Returns the selected table if it is the only selected node and no cell is being edited. */
export function selectedTableNode(
  nodes: readonly (Partial<BoardNode> & { selected?: unknown })[],
): { nodeId: string; selection: TableSelection } | null {
  const [node, ...others] = nodes.filter((candidate) => candidate.selected);
  const { table, tableSelection, locked } = recordOf(node?.data);
  if (!node?.id || others.length || node.type !== 'tableNode' || locked === true || !table) return null;
  const selection = whenSupported(() => normalizeTableSelection(tableSelection, normalizeTable(table)));
  return selection && selection.mode !== 'editing' ? { nodeId: node.id, selection } : null;
}

function whenSupported<Result>(read: () => Result): Result | null {
  try {
    return read();
  } catch (error) {
    if (messageOf(error) === TABLE_SCHEMA_UNSUPPORTED) return null;
    throw error;
  }
}
