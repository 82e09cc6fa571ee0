/*
 * Decides which members hear about a changed database row and sends it to them. A client's request
 * becomes a filter when it is read, and each change is later compared with the filters that the
 * members hold. This comparison in memory comes first, so the database is asked only about members
 * with a matching filter.
 */
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import { type Caller, type HostedDatabase, quote } from '../database/database.ts';
import { type Member, type RowFilter, sendToMember } from './member.ts';

export interface RowChange {
  schema: string;
  table: string;
  type: 'INSERT' | 'UPDATE' | 'DELETE';
  commit_timestamp: string;
  record: Record<string, unknown> | null;
  old_record: Record<string, unknown> | null;
  key: string[];
}

let filterCount = 0;

/** Returns null for unsupported filters. Joining must then fail, because the client would receive too many rows. */
export function readRowFilter(value: unknown): RowFilter | null {
  const asked = recordOf(value);
  // The column ends at the first equals sign, so id=eq.a=b gives the column id and the value a=b.
  // A request without a filter gets a null column, which matches any row of the table.
  const filter = asked.filter === undefined ? ['', null, null] : /^([^=]+)=eq\.(.*)$/s.exec(String(asked.filter));
  if (!filter) return null;
  return {
    id: ++filterCount,
    event: String(asked.event ?? '*'),
    schema: String(asked.schema ?? 'public'),
    table: asked.table === undefined ? null : String(asked.table),
    column: filter[1] ?? null,
    value: filter[2] ?? null,
    asked,
  };
}

/** Sends a row change to all members that requested it and may read the row. */
export async function announceRowChange(database: HostedDatabase, members: Member[], change: RowChange): Promise<void> {
  const { key, ...data } = change;
  // Members with the same sub, or the same role if they have none, share one lookup per change.
  const mayRead = new Map<string, Promise<boolean>>();
  for (const member of members) {
    const ids = member.rowFilters.filter((filter) => isAbout(filter, change)).map(({ id }) => id);
    if (!ids.length) continue;
    const reader = String(member.caller.claims.sub ?? member.caller.role);
    const allowed = mayRead.get(reader) ?? canReadRow(database, member.caller, change, key);
    mayRead.set(reader, allowed);
    if (await allowed) sendToMember(member, 'postgres_changes', { ids, data: { ...data, columns: [], errors: null } });
  }
}

function isAbout({ event, schema, table, column, value }: RowFilter, change: RowChange): boolean {
  if ((event !== '*' && event !== change.type) || schema !== change.schema) return false;
  if (table !== null && table !== change.table) return false;
  // Compares as text, so the number 5 in a row matches the filter value 5. Without a new record,
  // the old one is compared.
  return column === null || String((change.record ?? change.old_record)?.[column]) === value;
}

/** A deleted row can't be checked, so its notification contains only the key. */
async function canReadRow(
  database: HostedDatabase,
  caller: Caller,
  change: RowChange,
  key: string[],
): Promise<boolean> {
  if (change.type === 'DELETE') return true;
  const table = `${quote(change.schema)}.${quote(change.table)}`;
  const columns = key.map(quote).join(', ');
  // jsonb_populate_record converts the JSON values to the column types of the table, so that the
  // key compares correctly. Run as the caller, the query finds the row only if the caller may see
  // it.
  const question = `select 1 from ${table}
    where (${columns}) = (select ${columns} from jsonb_populate_record(null::${table}, $1))`;
  try {
    return (await database.asCaller(caller, ({ sql }) => sql(question, [change.record]))).length > 0;
  } catch (error) {
    // PostgreSQL reports 42501 for a missing privilege, which means the row isn't readable. Other
    // errors end the announcement.
    if ((error as { code?: string }).code === '42501') return false;
    throw error;
  }
}
