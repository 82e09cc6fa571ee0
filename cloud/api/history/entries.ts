/** Reads and writes rows of the generation history, together with references to their assets. */
import type { HistoryEntryDraft } from '../../../src/shared/history/historyEntry.ts';
import { entryToHistoryRow } from '../../../src/shared/history/historyFields.ts';
import type { Database } from '../../contract.ts';

export interface HistoryReference {
  assetId: string;
  refType: string;
  refId: string;
  nodeId: string | null;
}

type Sql = Pick<Database, 'sql'>;

/** Returns the number of added references. */
export async function insertEntry(
  database: Sql,
  userId: string,
  draft: HistoryEntryDraft,
  references: readonly HistoryReference[],
): Promise<number> {
  const row = entryToHistoryRow({ ...draft, userId }, draft.createdAt ?? new Date().toISOString());
  await insertRow(database, row);
  return replaceReferences(database, userId, String(row.id), references);
}

/** Returns null if an entry with this id already exists. */
export async function insertRow(database: Sql, row: Readonly<Record<string, unknown>>): Promise<{ id: string } | null> {
  // Postgres converts the JSON values to the column types. Missing columns get their defaults.
  const columns = Object.keys(row).join(', ');
  const [inserted] = await database.sql<{ id: string }>(
    `insert into public.history (${columns}) select ${columns} from jsonb_populate_record(null::public.history, $1::jsonb)
       on conflict (id) do nothing returning id`,
    [row],
  );
  return inserted ?? null;
}

/** Replaces all previous references of the entry. */
export async function replaceReferences(
  database: Sql,
  userId: string,
  historyId: string,
  references: readonly HistoryReference[],
): Promise<number> {
  const removed = await removeReferences(database, userId, historyId);
  const inserted = await database.sql(
    `insert into api.asset_references (ref_type, ref_id, asset_id, user_id, node_id)
       select "refType", "refId", "assetId", $1, "nodeId"
       from jsonb_to_recordset($2::jsonb) as reference ("refType" text, "refId" text, "assetId" text, "nodeId" text)
       on conflict do nothing returning 1`,
    [userId, references],
  );
  return Math.max(removed, inserted.length);
}

export async function removeReferences(database: Sql, userId: string, historyId: string): Promise<number> {
  const removed = await database.sql(
    `delete from api.asset_references
       where user_id = $1 and ref_type like 'history\\_%' and starts_with(ref_id, 'history:' || $2 || ':') returning 1`,
    [userId, historyId],
  );
  return removed.length;
}
