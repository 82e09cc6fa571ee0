/*
 * Answers reads and changes of a table by building one SQL statement per request and letting
 * Postgres produce the JSON text. Query parameters are parsed, turned into SQL fragments that
 * share one `Values` list, and joined into the statement, which is then run with that list.
 * `readRows` also serves procedures that return rows, so its caller supplies the source and the
 * "from" clause. `changeRows` picks an insert, update or delete by the request method.
 * `rowsAnswer` turns the resulting page into a status, a range header and a body.
 */
import { isRecord, type LooseRecord, parsedJson } from '../../../src/shared/records/looseValues.ts';
import { type Queries, quote } from '../database/database.ts';
import type { HostedAnswer, HostedRequest } from '../http.ts';
import type { Catalog, Relation } from './catalog.ts';
import { QueryError } from './errors.ts';
import { type Condition, parseFilter, parseOrder, parseSelect } from './grammar.ts';
import { conditionSql, orderSql, type Source, selectSql, typeOfColumn, Values } from './statement.ts';

/**
 * `readFilters` treats every parameter that is not listed here as a filter on a column or a logic
 * group.
 */
const OWN_PARAMETERS = ['select', 'order', 'limit', 'offset', 'on_conflict', 'columns'];

export interface Preferences {
  count: boolean;
  representation: boolean;
  conflict: 'merge' | 'ignore' | null;
  single: boolean;
}

/**
 * Headers are looked up by lower-case names. All three kinds of count lead to the same exact count
 * in `readRows`, and "merge" wins if both resolutions are present.
 */
export function readPreferences(headers: Record<string, string>): Preferences {
  const preferenceList = (headers.prefer ?? '').split(',').map((preference) => preference.trim());
  return {
    count: preferenceList.some((preference) => /^count=(exact|planned|estimated)$/.test(preference)),
    representation: preferenceList.includes('return=representation'),
    conflict: preferenceList.includes('resolution=merge-duplicates')
      ? 'merge'
      : preferenceList.includes('resolution=ignore-duplicates')
        ? 'ignore'
        : null,
    single: (headers.accept ?? '').includes('application/vnd.pgrst.object'),
  };
}

/**
 * One result row that holds the whole page: `body` is the finished text of a JSON array, `rows`
 * its length, and `total` the number of matches before paging, or null if nobody asked for it.
 */
interface Page {
  body: string;
  rows: number;
  total: number | null;
}

export interface ReadPlan {
  source: Source;
  /** SQL after "from": a table, or the call of a procedure that returns rows. */
  from: string;
  query: URLSearchParams;
  preferences: Preferences;
  catalog: Catalog;
  /**
   * May already hold parameters that `from` refers to, so it must be the list that was used to
   * build `from`.
   */
  values: Values;
}

export async function readRows(database: Queries, plan: ReadPlan): Promise<HostedAnswer> {
  const { source, from, query, preferences, catalog, values } = plan;
  const [limit, offset] = [readNumber(query, 'limit'), readNumber(query, 'offset') ?? 0];
  const { columns, demands } = selectSql(source, parseSelect(query.get('select') ?? ''), catalog, values);
  const where = whereSql(source, readFilters(query), values, demands);
  const order = orderSql(source, parseOrder(query.get('order') ?? ''), values);
  // A limit of 0 is kept and returns no rows, while an offset of 0 is left out. Both numbers go
  // into the SQL text directly, which relies on `readNumber` accepting digits only.
  const window = `${limit === null ? '' : ` limit ${limit}`}${offset ? ` offset ${offset}` : ''}`;
  // The count repeats the conditions with the same placeholders but ignores the window. With 25
  // matches, limit 10 and offset 20, the page has 5 rows and the total is 25.
  const total = preferences.count ? `(select count(*) from ${from}${where})` : 'null';
  // The window is applied in the inner query, so only the rows of the page are aggregated.
  // `json_agg` over no rows is null, hence the fallback to an empty array.
  const [page] = await database.sql<Page>(
    `select coalesce(json_agg(page), '[]')::text as body, count(*)::int as rows, ${total}::int as total
     from (select ${columns} from ${from}${where}${order}${window}) as page`,
    values.list,
  );
  return rowsAnswer(page, { preferences, offset });
}

export async function changeRows(
  database: Queries,
  relation: Relation,
  request: HostedRequest,
  catalog: Catalog,
): Promise<HostedAnswer> {
  const preferences = readPreferences(request.headers);
  const values = new Values();
  // The alias equals the table name because the change statements use the table without an alias,
  // and the filter conditions must refer to it by that name.
  const source: Source = { relation, alias: relation.name };
  const change =
    request.method === 'POST'
      ? insertSql(source, request, preferences, values)
      : request.method === 'PATCH'
        ? updateSql(source, request, values)
        : `delete from ${quote(relation.name)}${changedRowsSql(source, request, values)}`;
  const status = request.method === 'POST' ? 201 : 200;
  // There is no statement to run for an empty list of records or an empty patch, so the answer is
  // given without the database.
  if (!change) return preferences.representation ? { status, body: [] } : { status: 204 };
  if (!preferences.representation) {
    await database.sql(change, values.list);
    return { status: status === 200 ? 204 : status };
  }
  const { columns } = selectSql(
    { relation, alias: 'changed' },
    parseSelect(request.query.get('select') ?? ''),
    catalog,
    values,
  );
  // The change runs inside a `with` clause, so its returned rows can be selected from like a
  // table. `returning` names the table because a bare `*` in an update would also include the
  // columns of `given`.
  const [page] = await database.sql<Page>(
    `with changed as (${change} returning ${quote(relation.name)}.*)
     select coalesce(json_agg(page), '[]')::text as body, count(*)::int as rows, count(*)::int as total
     from (select ${columns} from changed) as page`,
    values.list,
  );
  // `rowsAnswer` would report 200, as the total equals the number of rows, so the status is
  // overwritten to give 201 for inserts.
  return { ...rowsAnswer(page, { preferences, offset: 0 }), status };
}

function insertSql(source: Source, request: HostedRequest, preferences: Preferences, values: Values): string | null {
  const rows = readRecords(request.body);
  const named = request.query.get('columns');
  // The "columns" parameter takes the place of the key check below: keys that it does not name are
  // ignored, and named keys missing from a record become null.
  const columns = named ? named.split(',').map((name) => name.replaceAll('"', '')) : Object.keys(rows[0] ?? {});
  if (!named && rows.some((row) => Object.keys(row).sort().join() !== [...columns].sort().join()))
    throw new QueryError(400, 'PGRST102', 'All object keys must match');
  if (!rows.length) return null;
  const table = quote(source.relation.name);
  const conflict = conflictSql(source, request.query.get('on_conflict'), columns, preferences);
  // SQL allows no empty column list, so the record `{}` needs this form, which fills the row with
  // the defaults of the table.
  if (!columns.length) return `insert into ${table} default values${conflict}`;
  const list = columns.map((column) => `${quote(column)}`).join(', ');
  const given = recordsetSql(source, columns, rows, values);
  // For `title` and `done` this gives `insert into t (title, done) select title, done from
  // json_to_recordset($1::text::json) as given(title text, done boolean)`.
  return `insert into ${table} (${list}) select ${list} from ${given}${conflict}`;
}

function conflictSql(source: Source, target: string | null, columns: string[], { conflict }: Preferences): string {
  if (!conflict) return '';
  const names = target?.split(',').map((name) => name.replaceAll('"', '')) ?? [];
  // Called only for its error: an unknown column stops the request before its name gets into the
  // SQL.
  for (const name of names) typeOfColumn(source, name);
  const on = names.length ? ` (${names.map(quote).join(', ')})` : '';
  if (conflict === 'ignore') return ` on conflict${on} do nothing`;
  // Postgres accepts "do nothing" without conflict columns but requires them for "do update".
  if (!names.length) throw new QueryError(400, 'PGRST100', 'An upsert names its columns in "on_conflict"');
  // `excluded` is the row that could not be inserted. Columns that the client did not send keep
  // their stored values.
  return ` on conflict${on} do update set ${columns.map((name) => `${quote(name)} = excluded.${quote(name)}`).join(', ')}`;
}

function updateSql(source: Source, request: HostedRequest, values: Values): string | null {
  const [patch = {}] = readRecords(request.body);
  const columns = Object.keys(patch);
  if (!columns.length) return null;
  const given = recordsetSql(source, columns, [patch], values);
  const set = columns.map((column) => `${quote(column)} = given.${quote(column)}`).join(', ');
  const where = changedRowsSql(source, request, values);
  return `update ${quote(source.relation.name)} set ${set} from ${given}${where}`;
}

/** Returns SQL that converts JSON records to rows with the column types of the table. */
function recordsetSql(source: Source, columns: string[], rows: unknown[], values: Values): string {
  const typed = columns.map((column) => `${quote(column)} ${knownType(source, column)}`);
  // All records travel as a single parameter, so the number of placeholders does not grow with the
  // number of rows.
  return `json_to_recordset(${values.bind(JSON.stringify(rows), 'json')}) as given(${typed.join(', ')})`;
}

function knownType(source: Source, column: string): string {
  // Written columns get a different error code from the one that `typeOfColumn` throws for columns
  // that are read. `hasOwn` keeps inherited names such as "constructor" from passing as columns.
  if (Object.hasOwn(source.relation.columns, column)) return typeOfColumn(source, column);
  const { name } = source.relation;
  throw new QueryError(400, 'PGRST204', `Could not find the '${column}' column of '${name}' in the schema cache`);
}

/** Rejects requests without a filter, because they would change the whole table, which is nearly always a mistake. */
function changedRowsSql(source: Source, request: HostedRequest, values: Values): string {
  // Parameters such as "limit" are not filters, so a delete with only "limit=1" is rejected as
  // well.
  const filters = readFilters(request.query);
  const verb = request.method === 'PATCH' ? 'UPDATE' : 'DELETE';
  if (!filters.length) throw new QueryError(400, '21000', `${verb} requires a WHERE clause`);
  return whereSql(source, filters, values);
}

function readFilters(query: URLSearchParams): Condition[] {
  // Working on pairs keeps repeated names: "age=gte.18&age=lt.65" gives two conditions, which
  // `whereSql` joins with "and".
  return [...query].filter(([name]) => !OWN_PARAMETERS.includes(name)).map(([name, text]) => parseFilter(name, text));
}

function whereSql(source: Source, filters: Condition[], values: Values, demands: string[] = []): string {
  const conditions = [...filters.map((filter) => conditionSql(source, filter, values)), ...demands];
  return conditions.length ? ` where ${conditions.join(' and ')}` : '';
}

function readNumber(query: URLSearchParams, name: string): number | null {
  const text = query.get(name);
  if (text === null) return null;
  // Signs, decimals and empty text are refused. Up to 15 digits stay below 2^53, so the number is
  // exact and is written into the SQL without an exponent.
  if (!/^\d{1,15}$/.test(text)) throw new QueryError(400, 'PGRST100', `"failed to parse ${name}"`);
  return Number(text);
}

function readRecords(body: string): LooseRecord[] {
  // `flat` lets a single record and a list of records take the same path. An empty list passes the
  // check and is returned as it is.
  const records = [parsedJson(body)].flat();
  if (!records.every(isRecord)) throw new QueryError(400, 'PGRST102', 'Empty or invalid json');
  return records;
}

/** Throws if the client expects one row and there are none or several. The error also rolls back the change. */
export function rowsAnswer(
  page: Page | undefined,
  { preferences, offset }: { preferences: Preferences; offset: number },
): HostedAnswer {
  const { body = '[]', rows = 0, total = null } = page ?? {};
  if (preferences.single && rows !== 1)
    throw new QueryError(
      406,
      'PGRST116',
      'Cannot coerce the result to a single JSON object',
      `The result contains ${rows} rows`,
    );
  // This can only be checked if the rows were counted. An offset equal to the total is still
  // accepted and gives an empty page.
  if (total !== null && offset > total)
    throw new QueryError(
      416,
      'PGRST103',
      'Requested range not satisfiable',
      `An offset of ${offset} was requested, but there are only ${total} rows.`,
    );
  const range = `${rows ? `${offset}-${offset + rows - 1}` : '*'}/${total ?? '*'}`;
  const status = total !== null && rows < total ? 206 : 200;
  // For a single row, cutting off the brackets of the one-element array leaves the JSON object,
  // with no need to parse it.
  return { status, headers: { 'content-range': range }, body: preferences.single ? body.slice(1, -1) : body };
}
