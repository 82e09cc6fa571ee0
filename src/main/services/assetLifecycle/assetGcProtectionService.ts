/** Collects the assets to which rows of the local database refer, for all accounts and including deleted boards. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { listFrom, recordFrom } from '../../../shared/assets/assetFields.ts';
import { collectAssetIdsDeep, collectBoardAssetIds } from '../../../shared/board/assets/boardAssetIdCollector.ts';
import type { LocalProtectionCounts, ProtectionCount } from '../../../shared/channels/orphan.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase, type SqlRow } from '../../db/index.ts';

/**
 * Adds to the caller's set and returns counts for each table. Errors are not caught: a table that
 * cannot be read must stop the caller, because an incomplete set would make used files look
 * unused.
 */
export async function addLocalDbAssetIdsToUsedSet(
  usedSet: Set<string>,
  database: LocalDatabase = getDb(),
): Promise<LocalProtectionCounts> {
  const add = (...values: unknown[]) => {
    for (const assetId of values.map(textOf)) if (assetId) usedSet.add(assetId);
  };

  // Counts only ids that are new to the set. An asset used by both a history entry and a board is
  // therefore counted for history, which is read first.
  async function protect(table: string, columns: readonly string[], read: (row: SqlRow) => void) {
    const before = usedSet.size;
    let scanned = 0;
    for await (const row of rowsOf(database, table, columns)) {
      scanned += 1;
      read(row);
    }
    return { scanned, added: usedSet.size - before } satisfies ProtectionCount;
  }

  const history = await protect(
    'history',
    ['source_asset_id', 'result_asset_id', 'connected_nodes', 'options', 'edges'],
    (row) => {
      add(row.source_asset_id, row.result_asset_id);
      // Search every format of a board's content: an asset that is missed here counts as unused.
      for (const body of [row.connected_nodes, row.options, row.edges]) {
        // The stored value may be a list or an object, so it is read as both. Edges such as
        // {"first":{"assetId":"on-edge"}} need the second form.
        collectAssetIdsDeep([listFrom(body), recordFrom(body)], usedSet);
      }
    },
  );
  let unsynced = 0;
  const boards = await protect(
    'boards',
    [
      'id',
      'thumbnail_asset_id',
      'nodes_json',
      'global_references_json',
      'object_analysis_json',
      'revision',
      'references_synced_revision',
    ],
    (row) => {
      add(...collectBoardAssetIds(row));
      const synced = row.references_synced_revision;
      // Counts boards whose references were never synchronized or are behind: revision 5 with
      // references at 4 counts, 5 with 5 does not.
      if (synced === null || Number(synced) < Number(row.revision)) unsynced += 1;
    },
  );
  const projects = await protect('projects', ['thumbnail_asset_id'], (row) => add(row.thumbnail_asset_id));
  const library = await protect('library_items', ['asset_id'], (row) => add(row.asset_id));
  return { history, boards: { ...boards, unsynced }, projects, library };
}

/** Rows can be large, so this gives control back to the event loop after each one. */
async function* rowsOf(database: LocalDatabase, table: string, columns: readonly string[]): AsyncGenerator<SqlRow> {
  // The array of columns becomes a list with commas in the template. Each query continues after
  // the last rowid, so a row that is deleted during a pause does not shift the others, as it would
  // with OFFSET.
  const next = `SELECT rowid AS position, ${columns} FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT 1`;
  let [row] = database.query<SqlRow>(next, [0]);
  while (row) {
    yield row;
    await nextTurn();
    // Runs after the pause, so it sees the table as it is then, including rows added behind the
    // current position.
    [row] = database.query<SqlRow>(next, [row.position ?? 0]);
  }
}
