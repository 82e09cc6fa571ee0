/**
 * Reads the signed-in user's own rows of the server's history table. Answers that arrive after an account change are
 * discarded.
 */
import type { PostgrestFilterBuilder } from '@supabase/supabase-js';
import type { OwnHistoryRecipe } from '../../../../shared/channels/history.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { buildHistoryDisplayEntry } from '../../../../shared/history/historyDisplayEntry.ts';
import type { HistoryDisplayEntry, HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { rowToEntry } from '../../../../shared/history/historyFields.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import type { UserScopedDataContext } from '../../../supabase/userDataClient.ts';
import {
  allRowsOf,
  COUNTED,
  IDS_PER_QUERY,
  listFilter,
  remoteFailure,
  rowsOf,
} from '../../project/remote/remoteRows.ts';
import {
  type HistoryQuery,
  HOME_HISTORY_LIMIT,
  OPTION_PLACES,
  SEARCHED_COLUMNS,
  SEARCHED_TEXTS,
  searchPattern,
} from '../historyQuery.ts';
import {
  CANONICAL_COLUMNS,
  OWN_RECIPE_COLUMNS,
  optionColumnPath,
  REMOTE_COLUMNS,
  REMOTE_DISPLAY_COLUMNS,
} from './historyColumns.ts';

/** The signed-in user, with a back-end client that has this user's permissions. */
export type HistoryUser = Extract<UserScopedDataContext, { userId: string }>;

/**
 * Never has null in both `total` and `hasMore`, so a caller can tell from either one whether more
 * entries follow.
 */
export interface RemoteHistoryPage {
  entries: HistoryEntry[];
  /** Null if the entries were not counted. */
  total: number | null;
  /** Null if `total` contains that information. */
  hasMore: boolean | null;
}

/**
 * The rows as the server sent them, before `rowToEntry`. The count is null if the query did not
 * ask for one.
 */
interface Answer {
  rows: LooseRecord[];
  count: number | null;
}

// biome-ignore lint/suspicious/noExplicitAny: the client types its filters by a schema that it isn't given.
type Filter = PostgrestFilterBuilder<any, any, any, any>;

/** A recipe can contain a few hundred kilobytes of drawn areas. */
const RECIPES_PER_QUERY = 5;
/**
 * The scan moves on by the rows it received, not by this number, so a server that returns fewer
 * rows per request leaves no gaps.
 */
const ROWS_PER_SCAN = 1_000;
const ACCOUNT_CHANGED = 'history_account_changed';

export type RemoteHistoryReads = ReturnType<typeof createRemoteHistoryReads>;

export function createRemoteHistoryReads(accounts: Pick<typeof authSessionProvider, 'isAccountScopeCurrent'>) {
  // Every read of this module passes through here. The account is checked after the answer has
  // arrived, because it can change while the request is running. A check before the request would
  // let the previous account's rows through.
  async function ofUser<Result>(user: HistoryUser, read: PromiseLike<Result>): Promise<Result> {
    const result = await read;
    if (!accounts.isAccountScopeCurrent(user.expectedAccountScope)) throw codedError(ACCOUNT_CHANGED);
    return result;
  }

  /** Repeats the query without the newer columns if the server does not have them. */
  async function withRemoteSelectFallback(
    user: HistoryUser,
    columns: readonly string[],
    build: (
      select: string,
      hasCanonical: boolean,
    ) => PromiseLike<{ data: unknown; error: unknown; count: number | null }>,
  ): Promise<Answer> {
    // The first attempt asks for all columns. The flag tells `build` that it may also filter by
    // the newer ones.
    let answer = await ofUser(user, build(columns.join(','), true));
    // The client returns query errors in the answer instead of throwing them, so the missing
    // column is detected here and not in a catch block.
    if (isMissingColumn(answer.error)) {
      // Dropping the columns from the selection is not enough: a filter that names a missing
      // column fails too. That is why `build` gets false the second time.
      const older = columns.filter((column) => !CANONICAL_COLUMNS.includes(column));
      answer = await ofUser(user, build(older.join(','), false));
    }
    // Reached with the error of the second attempt, or with a first error that has nothing to do
    // with columns.
    if (answer.error) throw remoteFailure(answer.error);
    return { rows: (answer.data ?? []) as LooseRecord[], count: answer.count };
  }

  // Both ends of `range` are inclusive, hence the minus one: `from` 40 and `size` 20 read the rows
  // 40 to 59.
  function readPage(
    user: HistoryUser,
    query: HistoryQuery,
    { from, size, counted }: { from: number; size: number; counted: boolean },
  ): Promise<Answer> {
    return withRemoteSelectFallback(user, REMOTE_COLUMNS[query.payload], (select, hasCanonical) =>
      buildRemoteQuery(user, query, { select, hasCanonical, counted }).range(from, from + size - 1),
    );
  }

  // Each kind of list pays only for what it shows: the home list and the sidebar are never
  // counted, and a full scan happens only if the query allows it and has no pages.
  async function fetchRemoteHistory(user: HistoryUser, query: HistoryQuery): Promise<RemoteHistoryPage> {
    const { kind, page, pageSize, isPaged, wantsMeta } = query;
    // Pages count from 0, so page 2 with 20 entries per page starts at row 40.
    const from = page * pageSize;
    if (kind === 'home') {
      // The home list ignores the requested page and reports no more entries, because it consists
      // of this one limited read.
      const { rows } = await readPage(user, query, { from: 0, size: HOME_HISTORY_LIMIT, counted: false });
      return { entries: rows.map(rowToEntry), total: null, hasMore: false };
    }
    if (kind === 'sidebar') {
      // Read one more entry to see whether there are more, because that is faster than counting.
      const { rows } = await readPage(user, query, { from, size: pageSize + 1, counted: false });
      // With a page size of 20, 21 rows are requested. If all 21 arrive, 20 are returned and
      // `hasMore` is true. The next page starts at row 20, so the extra row is not lost.
      return { entries: rows.slice(0, pageSize).map(rowToEntry), total: null, hasMore: rows.length > pageSize };
    }
    if (!isPaged && query.allowsFullScan) return scan(user, query);
    const { rows, count } = await readPage(user, query, { from, size: pageSize, counted: isPaged || wantsMeta });
    // Without a count, a full page is taken as a sign of more. If the number of entries is an
    // exact multiple of the page size, the page after the last one is therefore empty.
    const hasMore = count === null ? rows.length >= pageSize : null;
    return { entries: rows.map(rowToEntry), total: count, hasMore };
  }

  // Reads all matching entries in several requests. With 2,300 entries and full answers, the
  // requests start at 0, 1,000 and 2,000, and the third one reaches the total.
  async function scan(user: HistoryUser, query: HistoryQuery): Promise<RemoteHistoryPage> {
    const entries: HistoryEntry[] = [];
    let total: number | null = null;
    for (;;) {
      // Only the first request asks for the count, unless the server did not deliver it. The
      // offset is the number of entries read so far.
      const page = await readPage(user, query, { from: entries.length, size: ROWS_PER_SCAN, counted: total === null });
      for (const row of page.rows) entries.push(rowToEntry(row));
      total ??= page.count;
      // The empty page ends the loop if entries disappear during the scan and the total can't be
      // reached any more. Without a count, the total is taken as 0, so the scan ends after its
      // first page.
      if (page.rows.length === 0 || entries.length >= (total ?? 0)) return { entries, total, hasMore: false };
    }
  }

  /** Returns the entry with that id, or else the newest entry of the board node with that id. */
  async function rowByKey(user: HistoryUser, key: string, columns: readonly string[]): Promise<LooseRecord | null> {
    // The order matters: an entry's own id takes precedence over a node's id, and the second query
    // is sent only if the first one finds nothing.
    for (const column of ['id', 'node_id']) {
      const { rows } = await withRemoteSelectFallback(user, columns, (select) =>
        newestFirst(ownRows(user, select).eq(column, key)).limit(1),
      );
      if (rows[0]) return rows[0];
    }
    return null;
  }

  /**
   * Includes entries that were removed from the lists. Leaves out their recipes, which can have a few hundred kilobytes
   * each: users delete hundreds of entries at once.
   */
  async function matchHistoryEntriesByKeys(user: HistoryUser, keys: readonly string[]): Promise<HistoryEntry[]> {
    // Keyed by the entry's id, because the same entry can be found by its id and by its node, and
    // must be returned only once.
    const found = new Map<unknown, HistoryEntry>();
    for (const slice of slicesOf(keys, IDS_PER_QUERY)) {
      // The two columns are queried at the same time, but the slices one after another. Unlike
      // `rowByKey`, this returns all entries of a node, not just the newest.
      const answers = await Promise.all(
        ['id', 'node_id'].map((column) =>
          withRemoteSelectFallback(user, REMOTE_COLUMNS.summary, (select) =>
            ownRows(user, select).filter(column, 'in', listFilter(slice)),
          ),
        ),
      );
      for (const row of answers.flatMap(({ rows }) => rows)) found.set(row.id, rowToEntry(row));
    }
    return [...found.values()];
  }

  return Object.freeze({
    fetchRemoteHistory,
    matchHistoryEntriesByKeys,

    // There is no filter on `has_local_history`, so an entry that was removed from the lists can
    // still be opened by its key.
    async fetchHistoryEntryByKey(user: HistoryUser, key: string): Promise<HistoryEntry | null> {
      const row = await rowByKey(user, key, REMOTE_COLUMNS.detail);
      return row && rowToEntry(row);
    },

    async fetchHistoryDisplayEntryByKey(user: HistoryUser, key: string): Promise<HistoryDisplayEntry | null> {
      const row = await rowByKey(user, key, REMOTE_DISPLAY_COLUMNS);
      return row && buildHistoryDisplayEntry(row);
    },

    // Needs no fallback for older servers, because it selects nothing but the id.
    async findLatestHistoryIdByNodeId(user: HistoryUser, nodeId: string): Promise<string | null> {
      const [row] = await ofUser(user, rowsOf(newestFirst(ownRows(user, 'id', true).eq('node_id', nodeId)).limit(1)));
      return row ? String(row.id) : null;
    },

    /** Returns these columns of all the user's entries, in no particular order. */
    async fetchHistoryRowsForAggregation(user: HistoryUser, columns: string) {
      // Counts how many queries `allRowsOf` has built. It receives a function instead of a
      // finished query for that purpose too.
      let pages = 0;
      const select = () => {
        pages += 1;
        return ownRows(user, `id, ${columns}`, true);
      };
      // The account is checked once, after the last page, so a change during the read discards all
      // the rows.
      const rows = await ofUser(user, allRowsOf(select));
      return { rows, pages };
    },

    // Ids of entries that are hidden, unsuccessful, too old or not the user's are left out without
    // an error, so the result can be shorter than `ids`. Callers must match by id and not by
    // position.
    async fetchOwnHistoryRecipes(
      user: HistoryUser,
      ids: readonly string[],
      keptSince: string | null,
    ): Promise<OwnHistoryRecipe[]> {
      const recipes: OwnHistoryRecipe[] = [];
      // Twelve ids lead to three queries with 5, 5 and 2 ids, one after another, which limits the
      // size of each answer.
      for (const slice of slicesOf(ids, RECIPES_PER_QUERY)) {
        const shown = ownRows(user, OWN_RECIPE_COLUMNS, true)
          .filter('id', 'in', listFilter(slice))
          .eq('status', 'success')
          .eq('has_local_history', true);
        // An entry created exactly at `keptSince` is still included. Null means that there is no
        // limit by age.
        const rows = await ofUser(user, rowsOf(keptSince ? shown.gte('created_at', keptSince) : shown));
        recipes.push(...rows.map(recipeOf));
      }
      return recipes;
    },

    // Both values must match exactly, including upper and lower case. Hidden entries are included.
    async findIdsByEngineName(user: HistoryUser, type: string, engineName: string): Promise<string[]> {
      const named = () => ownRows(user, 'id', true).eq('type', type).eq('engine_name', engineName);
      return (await ofUser(user, allRowsOf(named))).map(({ id }) => String(id));
    },

    /** Returns the ids that still exist on the server, including hidden entries. */
    async findExistingIds(user: HistoryUser, ids: readonly string[]): Promise<Set<string>> {
      // The retention sync deletes the local copy of an expired entry if its id is not in this
      // set. A filter on status or visibility here would therefore delete entries that still
      // exist.
      const existing = new Set<string>();
      for (const slice of slicesOf(ids, IDS_PER_QUERY)) {
        // The ids are also limited to the user's own rows, so an id that belongs to another
        // account counts as not existing.
        const rows = await ofUser(user, rowsOf(ownRows(user, 'id', true).filter('id', 'in', listFilter(slice))));
        for (const { id } of rows) existing.add(String(id));
      }
      return existing;
    },
  });
}

export const remoteHistoryReads = createRemoteHistoryReads(authSessionProvider);

/** Returns whether the user has no permission to read the table. The local copy must not be used in that case. */
export function isHistoryReadPermissionDenied(error: unknown): boolean {
  // The code is normalized first, so that spaces or lower case don't hide a refusal.
  const code = (codeOf(error) ?? '').trim().toUpperCase();
  // PostgreSQL's code for insufficient privilege. It is sufficient without looking at the text.
  if (code === '42501') return true;
  // The status and the text are considered only for errors of PostgREST. Another error, such as a
  // lost connection, does not count as a refusal, whatever its message says.
  if (!code.startsWith('PGRST')) return false;
  const { status, statusCode, details, hint, error_description: description } = recordOf(error);
  // The status can be a number or a string such as "403". If both fields are missing, the result
  // is NaN, which matches neither number.
  if ([401, 403].includes(Number(status ?? statusCode))) return true;
  const text = [messageOf(error), details, hint, description].join(' ');
  return /permission denied|insufficient privilege|row-level security|forbidden|\brls\b|unauthori[sz]ed/i.test(text);
}

/**
 * The start of every query in this module. The filter on the user is set here so that no single
 * read can forget it.
 */
function ownRows({ client, userId }: HistoryUser, select: string, counted = false): Filter {
  return client
    .from('history')
    .select(select, counted ? COUNTED : undefined)
    .eq('user_id', userId);
}

/**
 * The id decides between entries with the same time. Without it, their order could differ between
 * two requests, and a page could repeat or skip one.
 */
function newestFirst(rows: Filter): Filter {
  return rows.order('created_at', { ascending: false }).order('id', { ascending: false }) as Filter;
}

/**
 * Each filter narrows the result further, and an empty value sets no filter. The same function
 * serves both attempts of `withRemoteSelectFallback`, so it must not name a newer column if
 * `hasCanonical` is false.
 */
function buildRemoteQuery(
  user: HistoryUser,
  query: HistoryQuery,
  { select, hasCanonical, counted }: { select: string; hasCanonical: boolean; counted: boolean },
): Filter {
  const { boardId, types, status, since, until, order } = query;
  let rows = ownRows(user, select, counted);
  if (boardId) rows = rows.eq('board_id', boardId);
  if (types.length > 0) rows = rows.filter('type', 'in', listFilter(types));
  if (status) rows = rows.eq('status', status);
  if (query.favoritesOnly) rows = rows.eq('is_favorite', true);
  // Both limits are inclusive.
  if (since) rows = rows.gte('created_at', since);
  if (until) rows = rows.lte('created_at', until);
  if (!query.includesHidden) rows = rows.eq('has_local_history', true);
  // Conditions within a group are alternatives, but the groups themselves must all be met, because
  // each `or` call adds its own filter. Empty groups are skipped, since they stand for a filter
  // that is not in use.
  for (const group of conditionGroupsOf(query, hasCanonical)) if (group.length > 0) rows = rows.or(group.join(','));
  // In this order, `ascending` is ignored: the favorites come first, and both parts run from
  // newest to oldest.
  if (order.favoritesFirst) return newestFirst(rows.order('is_favorite', { ascending: false }) as Filter);
  // The id follows the direction of the time, so the ascending list is the exact reverse of the
  // descending one.
  return rows.order('created_at', { ascending: order.ascending }).order('id', { ascending: order.ascending }) as Filter;
}

/** A row must match at least one condition of every group. */
function conditionGroupsOf(query: HistoryQuery, hasCanonical: boolean): string[][] {
  const { search, searchedTools, features, domains, focusExtendModes, conditions } = query;
  // The same fact can be stored in a newer column or inside the options. If the server lacks the
  // columns, the options are searched even if the query asked for the columns only, as the filter
  // would otherwise vanish.
  const usesColumns = conditions.canonical && hasCanonical;
  const usesOptions = conditions.legacy || !hasCanonical;
  const isOneOf = (place: string, words: readonly string[]) => words.map((word) => `${place}.eq.${quoted(word)}`);
  const inOptions = (places: readonly (readonly string[])[], words: readonly string[]) =>
    places.flatMap((path) => isOneOf(optionColumnPath(path), words));
  // With all columns, the URL would be too long, because each Korean letter takes nine characters there.
  const searchable = /^[ -~]*$/.test(search) ? SEARCHED_COLUMNS : SEARCHED_TEXTS;
  // Newer columns are left out of the search on an older server, because naming one would make the
  // whole query fail.
  const searched = searchable.filter((column) => hasCanonical || !CANONICAL_COLUMNS.includes(column));
  const toolColumns = hasCanonical ? ['type', 'history_feature'] : ['type'];
  return [
    search
      ? [
          ...searched.map((column) => `${column}.ilike.${quoted(searchPattern(patternOf(search)))}`),
          ...toolColumns.flatMap((column) => isOneOf(column, searchedTools)),
        ]
      : [],
    [
      ...(usesColumns ? isOneOf('history_feature', features) : []),
      ...(usesOptions ? inOptions(OPTION_PLACES.feature, features) : []),
      ...(usesOptions && features.includes('detail-edit') ? ['engine_name.ilike."DetailEdit%"'] : []),
    ],
    [
      ...(usesColumns ? ['detail_edit_variant', 'image_edit_domain'].flatMap((place) => isOneOf(place, domains)) : []),
      ...(usesOptions ? inOptions(OPTION_PLACES.domain, domains) : []),
    ],
    inOptions(OPTION_PLACES.focusExtendMode, focusExtendModes),
  ];
}

/** Inside quotes, only a quote could end the condition. */
function quoted(text: string): string {
  // A backslash needs escaping as well, because it would otherwise escape the character after it.
  // The text a"b becomes "a\"b".
  return `"${text.replace(/["\\]/g, '\\$&')}"`;
}

/**
 * The back end treats an asterisk as a wildcard for any text and has no escape for it. The wildcard for one character
 * matches it.
 */
function patternOf(search: string): string {
  // A typed backslash is doubled for the pattern here, and `quoted` later doubles each of them
  // again for the filter syntax. The search "50*" becomes "50_", which finds "50*" but also "501".
  return search.replace(/\\/g, '\\\\').replaceAll('*', '_');
}

/**
 * The codes come from PostgreSQL and PostgREST. The text is the fallback for errors without a
 * usable code. A wrong yes costs one more query with fewer columns.
 */
function isMissingColumn(error: unknown): boolean {
  if (!error) return false;
  const text = (messageOf(error) || String(recordOf(error).details ?? '')).toLowerCase();
  // The name of a column is not enough on its own, since other errors can mention it too. The text
  // must also speak of a column, the schema cache, parsing or something that does not exist.
  const namesColumn = CANONICAL_COLUMNS.some((column) => text.includes(column));
  return (
    ['42703', 'PGRST204'].includes((codeOf(error) ?? '').toUpperCase()) ||
    text.includes('could not find') ||
    (namesColumn && /column|schema cache|parse|not exist/.test(text))
  );
}

/**
 * Only a real true counts as visible; null or a missing value becomes false.
 */
function recipeOf(row: LooseRecord): OwnHistoryRecipe {
  return {
    id: String(row.id),
    userId: String(row.user_id),
    status: String(row.status),
    hasLocalHistory: row.has_local_history === true,
    createdAt: String(row.created_at),
    options: recordOf(row.options),
  };
}
