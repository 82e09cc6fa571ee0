/** Runs the list query on the local copy. Thousands of entries are read in batches, so that windows are not blocked. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { NAME_FIELDS, rowToEntry } from '../../../../shared/history/historyFields.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { getDb, type LocalDatabase, type SqlRow, type SqlValue } from '../../../db/index.ts';
import {
  HISTORY_PAYLOAD_COLUMNS,
  type HistoryQuery,
  HOME_HISTORY_LIMIT,
  OPTION_PLACES,
  SEARCHED_COLUMNS,
  searchPattern,
} from '../historyQuery.ts';

/**
 * One page of the list, newest entries first.
 */
export interface LocalHistoryPage {
  entries: HistoryEntry[];
  /** Null if the entries were not counted. */
  total: number | null;
  /**
   * False for the home screen and for lists without pages, even if older entries exist.
   */
  hasMore: boolean;
}

/**
 * A piece of SQL with the values for its question marks. Both must have the same number and order,
 * because they are bound by position.
 */
interface Condition {
  sql: string;
  values: readonly SqlValue[];
}

/**
 * The sizes of the batches, by payload. Matching ids always uses the size for cards, whatever
 * payload is read afterwards.
 */
const ENTRIES_PER_TURN = { detail: 25, card: 100, summary: 100, home: 100 };
/**
 * `json_extract` raises an error on malformed JSON, so the check keeps one damaged row from
 * failing the whole query. Such a row gets null as its name.
 */
const LOCAL_HISTORY_NAME_COLUMNS = Object.values(NAME_FIELDS).map(
  ({ alias, path }) =>
    `CASE WHEN json_valid(options) THEN json_extract(options, '$.${path.join('.')}') END AS ${alias}`,
);

/**
 * Works in two steps: it first collects the ids that match, then loads the full columns only for
 * the ids on the requested page.
 */
export async function getLocalQuerySnapshot(
  query: HistoryQuery,
  homeUserId: string | null,
  openDb: () => LocalDatabase = getDb,
): Promise<LocalHistoryPage> {
  const { kind, page, pageSize, isPaged } = query;
  const isSidebar = kind === 'sidebar';
  const [first, size] = kind === 'home' ? [0, HOME_HISTORY_LIMIT] : [page * pageSize, pageSize];
  // Page 2 with 20 entries per page gives `first` 40 and `end` 60. A sidebar then looks for 61
  // ids, and a 61st means that there are more. Without an end, the slice below runs to the last
  // id.
  const end = kind === 'home' || isSidebar || isPaged ? first + size : undefined;

  // A sidebar reads one more entry to see whether there are more. Only lists with a total read all ids.
  const enough = kind === 'home' ? end : isSidebar ? first + size + 1 : undefined;
  const ids = await matchingIds(openDb(), conditionsOf(query, homeUserId), enough);
  const entries = await readEntries(openDb(), query, ids.slice(first, end));
  // Only this kind may report `ids.length` as the total, because its search has no limit and goes
  // through the whole table.
  const counts = kind === 'list';
  return {
    entries,
    total: counts ? ids.length : null,
    hasMore: kind !== 'home' && end !== undefined && ids.length > end,
  };
}

/** Newest first. */
async function matchingIds(db: LocalDatabase, condition: Condition, enough = Number.POSITIVE_INFINITY) {
  // Reads all ids in one go, but nothing else of the rows. The slices follow this order and each
  // is sorted the same way, so the joined result is sorted as well.
  const all = db.query<{ id: string }>('SELECT id FROM history ORDER BY created_at DESC, id DESC');
  const matching: string[] = [];
  for (const slice of slicesOf(all, ENTRIES_PER_TURN.card)) {
    const rows = db.query<{ id: string }>(
      `SELECT id FROM history WHERE id IN (SELECT value FROM json_each(?)) AND ${condition.sql}
       ORDER BY created_at DESC, id DESC`,
      [JSON.stringify(slice.map(({ id }) => id)), ...condition.values],
    );
    for (const { id } of rows) matching.push(id);
    // Checked after a whole slice, so the result can be longer than `enough`. The caller cuts it
    // to the page.
    if (matching.length >= enough) break;
    await nextTurn();
  }
  return matching;
}

/**
 * Other work can run between the batches and since the ids were collected. An entry deleted in the
 * meantime is simply absent, so the result can be shorter than `ids`.
 */
async function readEntries(db: LocalDatabase, { payload }: HistoryQuery, ids: readonly string[]) {
  const names = payload === 'detail' ? [] : LOCAL_HISTORY_NAME_COLUMNS;
  const columns = [...HISTORY_PAYLOAD_COLUMNS[payload], ...names];
  const entries: HistoryEntry[] = [];
  for (const slice of slicesOf(ids, ENTRIES_PER_TURN[payload])) {
    // The template text turns the array of columns into a list separated by commas.
    const rows = db.query<SqlRow>(
      `SELECT ${columns} FROM history WHERE id IN (SELECT value FROM json_each(?)) ORDER BY created_at DESC, id DESC`,
      [JSON.stringify(slice)],
    );
    for (const row of rows) entries.push(rowToEntry(row));
    await nextTurn();
  }
  return entries;
}

/**
 * Joins the filters that are set with AND. A home query without a user binds null, and `user_id =
 * NULL` matches no row in SQL.
 */
function conditionsOf(query: HistoryQuery, homeUserId: string | null): Condition {
  const { kind, boardId, types, status, since, until, search, searchedTools } = query;
  const conditions: (Condition | null)[] = [
    kind === 'home' ? { sql: 'user_id = ?', values: [homeUserId] } : null,
    boardId ? { sql: 'board_id = ?', values: [boardId] } : null,
    types.length > 0 ? { sql: `type IN (${placesFor(types)})`, values: types } : null,
    status ? { sql: 'status = ?', values: [status] } : null,
    since ? { sql: 'created_at >= ?', values: [since] } : null,
    until ? { sql: 'created_at <= ?', values: [until] } : null,
    query.includesHidden ? null : { sql: 'has_local_history = 1', values: [] },
    search
      ? anyOf([
          ...SEARCHED_COLUMNS.map((column) => ({ sql: `${column} LIKE ?`, values: [searchPattern(search)] })),
          ...(searchedTools.length > 0 ? ['type', 'history_feature'] : []).map((column) =>
            isOneOf(column, searchedTools),
          ),
        ])
      : null,
    ...optionConditionsOf(query),
  ];
  const present = conditions.filter((condition) => condition !== null);
  // The leading `true` keeps the SQL valid if no filter is set. The values are collected in the
  // order of the conditions, which is the order of their question marks.
  return {
    sql: ['true', ...present.map(({ sql }) => sql)].join(' AND '),
    values: present.flatMap(({ values }) => values),
  };
}

/** Searches the columns, and the options of entries whose columns are empty. */
function optionConditionsOf({ features, domains, focusExtendModes }: HistoryQuery): (Condition | null)[] {
  // Finds detail edits by the start of their engine name. It is part of the fallback, so it
  // applies only to rows whose `history_feature` is null.
  const oldDetailEdit = { sql: "engine_name LIKE 'detailedit%'", values: [] };
  const featureInOptions = [
    inOptions(OPTION_PLACES.feature, features),
    ...(features.includes('detail-edit') ? [oldDetailEdit] : []),
  ];
  return [
    features.length > 0 ? inColumns(['history_feature'], features, anyOf(featureInOptions)) : null,
    domains.length > 0
      ? inColumns(['detail_edit_variant', 'image_edit_domain'], domains, inOptions(OPTION_PLACES.domain, domains))
      : null,
    focusExtendModes.length > 0 ? inOptions(OPTION_PLACES.focusExtendMode, focusExtendModes) : null,
  ];
}

/**
 * The fallback counts only if all the columns are null. With the columns `a` and `b`, the SQL is
 * `(a matches OR b matches OR (a IS NULL AND b IS NULL AND fallback))`. A filled column that does
 * not match therefore excludes the row, whatever its options say.
 */
function inColumns(columns: readonly string[], words: readonly string[], fallback: Condition): Condition {
  const areEmpty = columns.map((column) => `${column} IS NULL`).join(' AND ');
  return anyOf([
    ...columns.map((column) => isOneOf(column, words)),
    { sql: `(${areEmpty} AND ${fallback.sql})`, values: fallback.values },
  ]);
}

/**
 * Matches if one of the places in the options holds one of the words. Rows with null or malformed
 * options take the ELSE branch, so `json_extract` never sees text that it can't parse.
 */
function inOptions(places: readonly (readonly string[])[], words: readonly string[]): Condition {
  const { sql, values } = anyOf(places.map((path) => isOneOf(`json_extract(options, '$.${path.join('.')}')`, words)));
  return { sql: `(CASE WHEN json_valid(options) THEN ${sql} ELSE false END)`, values };
}

/** Ignores upper and lower case. */
function isOneOf(value: string, words: readonly string[]): Condition {
  return { sql: `lower(${value}) IN (${placesFor(words)})`, values: words.map((word) => word.toLowerCase()) };
}

/**
 * Needs at least one condition, since `()` is not a valid expression. The parentheses keep the ORs
 * together when the result is joined with AND.
 */
function anyOf(conditions: readonly Condition[]): Condition {
  return {
    sql: `(${conditions.map(({ sql }) => sql).join(' OR ')})`,
    values: conditions.flatMap(({ values }) => values),
  };
}

/**
 * Three values give `?, ?, ?`.
 */
function placesFor(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}
