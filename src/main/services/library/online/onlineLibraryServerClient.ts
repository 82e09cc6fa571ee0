/**
 * The client for the routes of the online library. It validates every request before sending it, and every answer
 * before returning it.
 */
import { z } from 'zod';
import type { FavoritesImport, OnlineFavorite } from '../../../../shared/channels/onlineLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import {
  isFacetValue,
  type MaterialFacetSummary,
  onlineLibraryAttributes,
} from '../../../../shared/library/online/materialAttributes.ts';
import {
  MAX_IMPORTED_FAVORITES,
  type OnlineItemCounts,
  type OnlineLibraryFolder,
  type OnlineLibraryItem,
  type OnlineLibraryListItem,
  type OnlineLibraryManifest,
} from '../../../../shared/library/online/onlineRecords.ts';
import { MAX_FAVORITES } from '../../../../shared/limits.ts';
import { hasExactKeys, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { anyValue, isUuid, readableTime, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { type CatalogClientOptions, createCatalogRequest } from '../../presets/catalogRequest.ts';
import { normalizeItemsInput } from './listInput.ts';
import { folderRowToEntry, itemRowToEntry, itemRowToListEntry, safeInteger } from './onlineRows.ts';

const ROUTE = '/api/catalog/online-library';
/**
 * Bounds two answers, the rows of `folder-counts` and the folders of `fetchFolders`. An answer
 * with more rows is refused as a whole, not cut off.
 */
const MAX_FOLDER_COUNT_ROWS = 2_000;
/**
 * The list serves twice: as the source of the type `OnlineCounter` and as the check at run time in
 * `incrementItemCounter`.
 */
const ONLINE_LIBRARY_COUNTER_NAMES = ['copy_count', 'download_count'] as const;
export type OnlineCounter = (typeof ONLINE_LIBRARY_COUNTER_NAMES)[number];

export type OnlineLibraryServerClient = ReturnType<typeof createOnlineLibraryServerClient>;

/**
 * Compares as a `Set` does, so it suits strings and numbers, but two equal objects would count as
 * different. An empty list passes.
 */
const distinct = (values: readonly unknown[]) => new Set(values).size === values.length;

/**
 * A folder may have one row at most. With two rows for the same folder, the sum in
 * `fetchFolderItemCounts` would include both, while the record built from them would keep the last
 * one.
 */
const folderCounts = z.strictObject({
  success: z.literal(true),
  totalCount: wholeNumber(),
  unassignedCount: wholeNumber(),
  directCounts: z
    .array(z.strictObject({ folderId: uuid, count: wholeNumber() }))
    .max(MAX_FOLDER_COUNT_ROWS)
    .refine((rows) => distinct(rows.map(({ folderId }) => folderId))),
});
/**
 * The shape fixes the set of fields, but leaves the counts and times open. `fetchManifest`
 * converts them afterwards.
 */
const manifestAnswer = z.strictObject({
  success: z.literal(true),
  checkedAt: z.string(),
  folderCount: anyValue,
  folderLatestUpdatedAt: anyValue,
  itemCount: anyValue,
  itemLatestUpdatedAt: anyValue,
});
/**
 * An empty list of facets passes, but a facet without values does not. Each facet may occur once,
 * and its values must be distinct and belong to that facet, so a value that is valid for another
 * facet is refused here.
 */
const facetSummaries = z
  .array(z.strictObject({ id: z.enum(onlineLibraryAttributes.filters), values: z.array(z.string()).min(1) }))
  .refine((facets) => distinct(facets.map(({ id }) => id)))
  .refine((facets) =>
    facets.every(({ id, values }) => distinct(values) && values.every((value) => isFacetValue(id, value))),
  );

/**
 * The literal `limit` makes the server's maximum part of the contract: if it differs from
 * `MAX_FAVORITES`, the whole answer is refused, even if the list itself is fine.
 */
const favoritesAnswer = z.strictObject({
  favorites: z
    .array(z.strictObject({ itemId: uuid, createdAt: readableTime, available: z.boolean() }))
    .max(MAX_FAVORITES)
    .refine((favorites) => distinct(favorites.map(({ itemId }) => itemId))),
  limit: z.literal(MAX_FAVORITES),
});
const favoriteInput = z.strictObject({ itemId: uuid, value: z.boolean() });
const favoriteAnswer = z.strictObject({ itemId: uuid, value: z.boolean(), count: wholeNumber(0, MAX_FAVORITES) });
/**
 * Duplicates are refused before sending because `importFavorites` compares the server's four
 * counts with the length of this list.
 */
const importInput = z.strictObject({ itemIds: z.array(uuid).min(1).max(MAX_IMPORTED_FAVORITES).refine(distinct) });
const importAnswer = z.strictObject({
  imported: wholeNumber(),
  alreadyPresent: wholeNumber(),
  unavailable: wholeNumber(),
  overLimit: wholeNumber(),
  count: wholeNumber(0, MAX_FAVORITES),
});

/**
 * With these codes the server states that it refused the request. `favoritesFailure` passes them
 * on unchanged, so a refused write is not reported as one with an unknown result.
 */
const FAVORITES_REFUSALS = ['favorites_input_invalid', 'favorites_item_unavailable', 'favorites_limit_reached'];

export function createOnlineLibraryServerClient(options: CatalogClientOptions = {}) {
  const ask = createCatalogRequest(options);

  // The presence of a body marks a write. The list of favorites is requested without one, and that
  // decides which code an unclear failure gets.
  async function askFavorites(body?: object, path = ''): Promise<unknown> {
    try {
      return await ask(`${ROUTE}/favorites${path}`, body);
    } catch (error) {
      throw codedError(favoritesFailure(error, body !== undefined), { cause: error });
    }
  }

  return Object.freeze({
    async fetchManifest(): Promise<OnlineLibraryManifest> {
      const code = 'online_library_manifest_response_invalid';
      const answer = read(manifestAnswer, await ask(`${ROUTE}/manifest`, {}), code);
      // An empty or missing time becomes null, and anything else becomes text. The text is not
      // checked to be a date.
      const time = (value: unknown) => (value ? String(value) : null);
      return {
        checkedAt: answer.checkedAt,
        folders: { count: safeInteger(answer.folderCount), latestUpdatedAt: time(answer.folderLatestUpdatedAt) },
        items: { count: safeInteger(answer.itemCount), latestUpdatedAt: time(answer.itemLatestUpdatedAt) },
      };
    },

    async fetchFolders(): Promise<{ folders: OnlineLibraryFolder[]; total: number }> {
      const code = 'online_library_folders_response_invalid';
      const answer = recordOf(await ask(`${ROUTE}/folders`, {}));
      const rows = listIn(answer, 'folders', ['success', 'folders', 'total'], code);
      // The list has no pages, so `total` must equal the number of rows. Otherwise a partial list
      // could pass for the complete one.
      if (rows.length > MAX_FOLDER_COUNT_ROWS || safeInteger(answer.total) !== rows.length) throw codedError(code);
      return { folders: rows.map(folderRowToEntry), total: rows.length };
    },

    async fetchItems(given: object): Promise<{
      items: OnlineLibraryListItem[];
      total: number;
      materialFacets?: MaterialFacetSummary[];
    }> {
      const code = 'online_library_items_response_invalid';
      // The normalized filter is both what is sent and what the answer is compared with. A given
      // limit of 0, for example, is sent as 1, so the answer must state 1 as well.
      const filter = normalizeItemsInput(given as LooseRecord);
      const body = { ...filter, includeMaterialMetadata: true, includePhysicalSize: true };
      const answer = recordOf(await ask(`${ROUTE}/items`, body));
      // `materialFacets` is required if material filters were sent and is one field too many if
      // they were not, because `listIn` demands the exact set of fields.
      const facets = filter.materialFilters ? ['materialFacets'] : [];
      const rows = listIn(answer, 'items', ['success', 'items', 'total', 'limit', 'offset', ...facets], code);
      const isAsAsked = answer.limit === filter.limit && answer.offset === filter.offset;
      // An answer for another page, or with more rows than requested, is refused. `total` is not
      // compared with the rows, since it may exceed a single page.
      if (!isAsAsked || rows.length > filter.limit) throw codedError(code);
      return {
        items: rows.map(itemRowToListEntry),
        total: safeInteger(answer.total),
        ...(filter.materialFilters && { materialFacets: read(facetSummaries, answer.materialFacets, code) }),
      };
    },

    async fetchDetail({ id: given }: { id: unknown }): Promise<OnlineLibraryItem> {
      const id = textOf(given);
      if (!isUuid(id)) throw codedError('online_library_detail_input_invalid');
      const wanted = { includeMaterialMetadata: true, includePhysicalSize: true, includeDesignReference: true };
      const answer = recordOf(await ask(`${ROUTE}/detail`, { id, ...wanted }));
      const isSound = hasExactKeys(answer, ['success', 'item']) && answer.success === true;
      // The item must carry the requested id, so that the detail of another item cannot be
      // returned under this one.
      if (!isSound || recordOf(answer.item).id !== id) throw codedError('online_library_detail_response_invalid');
      return itemRowToEntry(answer.item);
    },

    async fetchFolderItemCounts(): Promise<OnlineItemCounts> {
      const code = 'online_library_folder_counts_response_invalid';
      const answer = read(folderCounts, await ask(`${ROUTE}/folder-counts`, {}), code);
      const { totalCount, unassignedCount, directCounts } = answer;
      // Each item must be counted once, in a folder or as unassigned. With 2 unassigned items and
      // folders of 3 and 4, the sum is 2 + 3 + 4 = 9, and a `totalCount` other than 9 is refused.
      const sum = directCounts.reduce((total, { count }) => total + count, unassignedCount);
      if (sum !== totalCount) throw codedError(code);
      const directCountsByFolderId = Object.fromEntries(directCounts.map(({ folderId, count }) => [folderId, count]));
      return { totalCount, unassignedCount, directCountsByFolderId };
    },

    async incrementItemCounter(given: { itemId: unknown; counterName: OnlineCounter }): Promise<number> {
      const [itemId, { counterName }] = [textOf(given.itemId), given];
      // The type of `counterName` does not hold at run time, so the name is checked against the
      // list before anything is sent.
      if (!isUuid(itemId) || !ONLINE_LIBRARY_COUNTER_NAMES.includes(counterName))
        throw codedError('online_library_counter_input_invalid');
      const answer = await ask(`${ROUTE}/counter`, { itemId, counterName });
      // Built for each call, because the answer must repeat this very item and counter. Otherwise
      // the returned value could belong to another count.
      const exact = z.strictObject({
        success: z.literal(true),
        itemId: z.literal(itemId),
        counterName: z.literal(counterName),
        value: wholeNumber(),
      });
      return read(exact, answer, 'online_library_counter_response_invalid').value;
    },

    async fetchFavorites(): Promise<{ favorites: OnlineFavorite[]; limit: number }> {
      return read(favoritesAnswer, await askFavorites(), 'favorites_response_invalid');
    },

    async setFavorite(given: unknown): Promise<{ itemId: string; value: boolean; count: number }> {
      const input = read(favoriteInput, given, 'favorites_input_invalid');
      // After a write, an answer that cannot be read gets the code for an unknown result, not for
      // an invalid response: the favorite may already be changed on the server.
      const answer = read(favoriteAnswer, await askFavorites(input), 'favorites_result_unknown');
      const isEcho = answer.itemId === input.itemId && answer.value === input.value;
      if (!isEcho) throw codedError('favorites_result_unknown');
      return answer;
    },

    async importFavorites(given: unknown): Promise<FavoritesImport> {
      const input = read(importInput, given, 'favorites_input_invalid');
      const answer = read(importAnswer, await askFavorites(input, '/import'), 'favorites_result_unknown');
      const { imported, alreadyPresent, unavailable, overLimit, count } = answer;
      // Each requested id must fall into exactly one of the four groups. For 5 ids, 2 imported, 1
      // already present, 1 unavailable and 1 over the limit make 5.
      const isWhole = imported + alreadyPresent + unavailable + overLimit === input.itemIds.length;
      // Imported and already present items are favorites now, so `count` cannot be lower than
      // their sum. In the example with 2 and 1, it must be at least 3.
      if (!isWhole || imported + alreadyPresent > count) throw codedError('favorites_result_unknown');
      return answer;
    },
  });
}

/**
 * Returns the parsed data, not the given value. On failure, the caller's code becomes the error,
 * and the details of the mismatch are kept as its cause.
 */
function read<Answer>(shape: z.ZodType<Answer>, answer: unknown, code: string): Answer {
  const parsed = shape.safeParse(answer);
  if (!parsed.success) throw codedError(code, { cause: parsed.error });
  return parsed.data;
}

/**
 * Checks the envelope around a list but not the rows, which is why they are returned as `unknown`.
 * The row functions that the callers map over them check the contents.
 */
function listIn(answer: LooseRecord, name: string, fields: readonly string[], code: string): readonly unknown[] {
  const rows = answer[name];
  if (!hasExactKeys(answer, fields) || answer.success !== true || !Array.isArray(rows)) throw codedError(code);
  return rows;
}

/** If a write gets no readable answer, the server may have carried it out. */
function favoritesFailure(error: unknown, isWrite: boolean): string {
  // The order of the checks matters. Known codes are compared before status 404, so an unavailable
  // item that comes with a 404 keeps its own code and is not taken for a missing route.
  const code = codeOf(error) ?? messageOf(error);
  const { status } = recordOf(error);
  if (code === 'auth_account_changed') return code;
  if (status === 401 || code === 'not_authenticated') return 'not_authenticated';
  if (FAVORITES_REFUSALS.includes(code)) return code;
  if (status === 404) return 'favorites_server_unavailable';
  // Timeouts, lost connections and unknown codes end here. A failed read can simply be repeated,
  // but after a write the state has to be read again.
  return isWrite ? 'favorites_result_unknown' : 'favorites_load_failed';
}
