import type { BoardNode } from '../../../../shared/board/model.ts';
import {
  normalizeTable,
  TABLE_SCHEMA_UNSUPPORTED,
  type TableModel,
} from '../../../../shared/board/table/tableModel.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';

const tables = new WeakMap<object, TableModel | null>();

/** Returns null if the table was created by a newer release. It is shown as unsupported and never changed. */
export function tableOfNode({ data }: BoardNode): TableModel | null {
  const key = typeof data.table === 'object' && data.table ? data.table : data;
  const known = tables.get(key);
  if (known !== undefined) return known;
  const table = readTable(data.table);
  tables.set(key, table);
  return table;
}

/** Returns null if the table was created by a newer release. */
export function readTable(value: unknown): TableModel | null {
  try {
    return normalizeTable(value);
  } catch (error) {
    if (messageOf(error) !== TABLE_SCHEMA_UNSUPPORTED) throw error;
    return null;
  }
}
