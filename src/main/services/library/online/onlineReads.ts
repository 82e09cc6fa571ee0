/**
 * Reads the catalog for windows. The server's data takes precedence. Cached data is returned first if a window asks for
 * it, and whenever the server can't be reached.
 */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type {
  OnlineLibraryCalls,
  OnlineLibraryEvents,
  OnlineReadScope,
  OnlineReadSource,
} from '../../../../shared/channels/onlineLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type {
  OnlineItemPage,
  OnlineLibraryItem,
  OnlineLibraryManifest,
} from '../../../../shared/library/online/onlineRecords.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { AccountSessions } from '../../../supabase/auth/accountGuard.ts';
import { type ListRequest, normalizeListItemsPayload, stripCacheOptions, wantedCacheMode } from './listInput.ts';
import { createListMemory } from './listMemory.ts';
import {
  type Cached,
  type CacheWrite,
  getRemoteManifestFingerprint,
  type OnlineLibraryCache,
  remoteManifestChanged,
} from './onlineCache.ts';
import type { OnlineLibraryServerClient } from './onlineLibraryServerClient.ts';

/**
 * Both helper types look up the channel contract by name, so a changed answer or argument there
 * shows up here as a type error.
 */
type Answer<Name extends keyof OnlineLibraryCalls> = Promise<OnlineLibraryCalls[Name]['answer']>;
type Argument<Name extends keyof OnlineLibraryCalls> = OnlineLibraryCalls[Name]['argument'];

export interface OnlineReadsParts {
  client: OnlineLibraryServerClient;
  cache: OnlineLibraryCache;
  sessions: Pick<AccountSessions, 'captureAccountScope'>;
  onRefreshed: (result: OnlineLibraryEvents['online-library:cache-refreshed']) => void;
  onRefreshFailed: (failure: OnlineLibraryEvents['online-library:cache-refresh-failed']) => void;
  /**
   * Handed on to the list memory.
   */
  now?: () => number;
}

/** Describes one kind of read: how to get the answer from the server and from the cache. */
interface Read<Result> {
  /**
   * Names the read in the refresh events and in the logged warning.
   */
  scope: OnlineReadScope;
  /** Added to the event that reports the background read. */
  about?: { itemId: string };
  /**
   * The payload as the window sent it, with its cache options, because read() takes the cache mode
   * from it. The request for the server is built separately.
   */
  payload: object;
  /**
   * This is a function so that the cache is read at the moment it is needed, which may be after
   * the server has failed.
   */
  cached: () => Cached<Result>;
  /** Returns whether the cached answer may be shown while the server is asked. */
  isComplete?: (cached: Cached<Result>) => boolean;
  /**
   * Must reject if the server can't answer, because the rejection is what makes read() fall back
   * to the cache. It may also resolve with a remembered answer while the manifest is unchanged.
   */
  remote: () => Promise<Result & OnlineReadSource>;
  /** Reads from the server in the background. The result is sent to all windows. */
  refresh: () => Promise<Record<string, unknown>>;
}

export type OnlineReads = ReturnType<typeof createOnlineReads>;

/**
 * When the map holds 40 answers, a new key pushes out the entry that was inserted first.
 */
const MAX_BROWSE_RUNTIME_CACHE_ENTRIES = 40;
/**
 * A cached item counts as a full detail if it has each of these as its own property, even with the
 * value null. Entries built for lists have no fileUrl or description, so they don't qualify.
 */
const DETAIL_FIELDS = ['fileUrl', 'description', 'tags', 'contactName', 'contactInfo'];

export function createOnlineReads(parts: OnlineReadsParts) {
  const { client, cache, sessions, onRefreshed, onRefreshFailed, now } = parts;
  const lists = createListMemory({ fetchManifest: client.fetchManifest, now });
  // All kinds of reads share this one instance, so each key starts with its own word, such as
  // "browse", "folders" or "items".
  const flights = createSingleFlight<unknown>();
  // Answers by request key, each with the fingerprint of the manifest it was loaded under. The
  // insertion order of the map decides which entry is dropped first.
  const browseResultCache = new Map<
    string,
    { fingerprint: string; answer: Awaited<ReturnType<typeof fetchBrowseRemote>> }
  >();
  // Null before the first successful check and after a failed one. No fingerprint equals null, so
  // the next successful check clears the map.
  let browseCacheManifestFingerprint: string | null = null;

  /** Windows that send the same request at the same time share one answer, and each gets its own copy. */
  async function shared<Result>(key: string, load: () => Promise<Result>): Promise<Result> {
    // The flight gives the same object to all who wait for it. Without the copy, a change made by
    // one caller would appear in the answers of the others. The cast holds as long as a key stands
    // for one type of result.
    return structuredClone(await flights.run(key, load)) as Result;
  }

  // Part of the list memory keys, so that an answer remembered for one account scope isn't found
  // under another. User "u1" in generation 3 gives "u1:3", and no user gives ":3". It is computed
  // anew for each read, because the scope can change in between.
  const accountKey = () => {
    const { userId, generation } = sessions.captureAccountScope();
    return `${userId ?? ''}:${generation}`;
  };

  // Chooses between cache and server by the mode in the payload. The two modes named below are
  // handled first, and any other value asks the server and uses the cache as a fallback.
  async function read<Result extends object>(wish: Read<Result>): Promise<Result & OnlineReadSource> {
    const mode = wantedCacheMode(wish.payload);
    if (mode === 'cache-only') {
      const cached = wish.cached();
      // An empty cache is an answer here, not an error. The window recognizes it by the reason
      // "cache-miss".
      return withCachedMeta(cached, { reason: cached.hasCache ? 'cache-only' : 'cache-miss' });
    }
    if (mode === 'stale-while-revalidate') {
      const cached = wish.cached();
      // Without isComplete, any cached answer will do. If nothing suitable is cached, the code
      // goes on to the server read below, and the window waits for it.
      if (cached.hasCache && (wish.isComplete?.(cached) ?? true)) {
        // Not awaited, so the window gets the cached answer at once. A failed refresh is caught
        // inside and reported as an event.
        void refreshInBackground(wish, mode);
        return withCachedMeta(cached, { reason: mode, revalidating: true });
      }
    }
    try {
      // The await is needed: if the promise were returned directly, its rejection would bypass the
      // catch and the cache would not be used.
      return await wish.remote();
    } catch (error) {
      // With "not_found" the server did answer, so a cached copy must not bring the item back.
      // Every other error may be covered by the cache.
      const cached = codeOf(error) === 'not_found' ? null : wish.cached();
      if (!cached?.hasCache) throw error;
      return withCachedMeta(cached, { reason: 'remote-error-fallback', error: messageOf(error) });
    }
  }

  // Its caller doesn't wait, so the outcome reaches the windows through one of the two events. The
  // fields from refresh() are spread last and would win over scope, reason and itemId if the names
  // were equal.
  async function refreshInBackground(
    { scope, about, refresh }: Pick<Read<object>, 'scope' | 'about' | 'refresh'>,
    reason: string,
  ): Promise<void> {
    try {
      onRefreshed({ scope, reason, ...about, ...(await refresh()) });
    } catch (error) {
      console.warn(`[onlineLibrary] ${scope} revalidate failed:`, messageOf(error));
      onRefreshFailed({ scope, reason, ...about, error: messageOf(error) });
    }
  }

  async function checkManifest(): Promise<{ manifest: OnlineLibraryManifest; changed: boolean; write: CacheWrite }> {
    // Must come before writeManifest, which would otherwise replace the very manifest to compare
    // with.
    const before = cache.readManifest();
    const manifest = await client.fetchManifest();
    const changed = remoteManifestChanged(before, manifest);
    return { manifest, changed, write: cache.writeManifest(manifest, 'onlineLibrary.manifest') };
  }

  // Checks the manifest on the server and empties the browse memory if the catalog has moved on.
  // Browse reads call it before they trust a remembered answer.
  async function refreshBrowseRuntimeCacheManifest() {
    try {
      const check = await checkManifest();
      const fingerprint = getRemoteManifestFingerprint(check.manifest);
      // Both tests are needed. If cacheManifest has already stored a new manifest, the next check
      // finds nothing changed, but the fingerprint still differs from the one the map was filled
      // under.
      if (check.changed || fingerprint !== browseCacheManifestFingerprint) browseResultCache.clear();
      browseCacheManifestFingerprint = fingerprint;
      return { ...check, fingerprint };
    } catch (error) {
      // Without a manifest nothing shows that the remembered answers are still current, so they
      // are dropped. The error goes on to the caller, which decides whether it matters.
      browseResultCache.clear();
      browseCacheManifestFingerprint = null;
      throw error;
    }
  }

  // Loads folders and items at the same time, and fails if either request fails. The fixed values
  // come after the payload and override it, so favorites, folder lists and sorting have no effect
  // on a browse. That is why buildBrowseCacheKey can leave them out.
  async function fetchBrowseRemote(payload: object) {
    const [{ folders }, { items, total }] = await Promise.all([
      client.fetchFolders(),
      client.fetchItems({ ...payload, favoriteIds: null, favoritesOnly: false, folderIds: null, sortBy: 'popular' }),
    ]);
    return { folders, items, total };
  }

  async function fetchListItemsRemote(request: ListRequest): Promise<OnlineItemPage> {
    const { limit, offset, folderIds, favoritesOnly, favoriteIds } = request;
    // The field materialFacets belongs in the answer to a request that has materialFilters, even
    // if the page is empty.
    const hasFacets = Object.hasOwn(request, 'materialFilters');
    // An empty folder list, or favorites only without any favorite, can't match anything, so the
    // server isn't asked. A missing folderIds sets no such limit and goes on to the request.
    const isNothing = folderIds?.length === 0 || (favoritesOnly === true && !favoriteIds?.length);
    if (isNothing) {
      return { items: [], total: 0, limit, offset, hasMore: false, ...(hasFacets && { materialFacets: [] }) };
    }
    const { items, total, materialFacets } = await client.fetchItems(request);
    // With offset 40, 20 items and a total of 75, 60 < 75 means there is more. With offset 60 and
    // 15 items, 75 < 75 is false and the list ends.
    const hasMore = offset + items.length < total;
    return { items, total, limit, offset, hasMore, ...(materialFacets && { materialFacets }) };
  }

  // Used by the direct and the background read of a detail. The context is a label passed along
  // with the cache change.
  async function fetchItem(id: string, context: string): Promise<OnlineLibraryItem> {
    try {
      return await client.fetchDetail({ id });
    } catch (error) {
      if (recordOf(error).status !== 404) throw error;
      // Delete the item only if the server says that it does not exist, not if the server is unreachable.
      cache.removeItems([id], `${context}.not_found`);
      // read() looks for this code and then skips the cached fallback.
      throw codedError('not_found', { message: 'item_not_found', cause: error });
    }
  }

  return {
    async cacheManifest({ checkRemote = false }: { checkRemote?: boolean } = {}): Answer<'online-library:manifest'> {
      if (!checkRemote) {
        const local = cache.readManifest();
        // Null means that nothing was compared, as opposed to false for an unchanged catalog.
        return { source: 'cache', local, remote: local.remote, changed: null };
      }
      const { manifest, changed, write } = await checkManifest();
      // The cache is read again after the write, so local reflects what is stored now.
      return { ...withRemoteCacheMeta({}, write), local: cache.readManifest(), remote: manifest, changed };
    },

    browse(payload: Argument<'online-library:browse'> = {}): Answer<'online-library:browse'> {
      const request = stripCacheOptions(payload);
      const key = buildBrowseCacheKey(request);
      const cached = () => cache.getCachedBrowse(request);
      return read({
        scope: 'browse',
        payload,
        cached,
        async remote() {
          // A failed check doesn't fail the browse. It yields null, and then the memory is neither
          // read nor filled, while the server is still asked for the items.
          const check = await refreshBrowseRuntimeCacheManifest().catch((error) => {
            console.warn('[onlineLibrary] browse manifest check failed; bypassing browse cache:', messageOf(error));
            return null;
          });
          const known = browseResultCache.get(key);
          // The map can hold an answer from an older manifest: a slow load may finish and be
          // stored after a newer check has cleared the map. Comparing the fingerprints keeps such
          // an answer from being used.
          if (check && known?.fingerprint === check.fingerprint) {
            const source = { source: 'manifest-browse-cache', manifest: check.manifest };
            // The copy protects the remembered answer from changes by the caller, as
            // withMemoryMeta copies just the top level.
            return withMemoryMeta(structuredClone(known.answer), source);
          }
          // The fingerprint is part of the flight key, so a request that has seen a new manifest
          // doesn't join a load that began under the old one.
          const edition = check?.fingerprint ?? 'no-manifest';
          const answer = await shared(`browse ${edition}:${key}`, () => fetchBrowseRemote(request));
          if (check) {
            // A Map lists its keys in insertion order, so the first key is the oldest. Below the
            // limit the empty array leaves oldest undefined and nothing is removed.
            const [oldest] = browseResultCache.size >= MAX_BROWSE_RUNTIME_CACHE_ENTRIES ? browseResultCache.keys() : [];
            // If the key is already present, set() replaces its entry and the map doesn't grow, so
            // no other entry has to go.
            if (oldest !== undefined && !browseResultCache.has(key)) browseResultCache.delete(oldest);
            browseResultCache.set(key, { fingerprint: check.fingerprint, answer: structuredClone(answer) });
          }
          return withRemoteCacheMeta(answer, cache.writeCache(answer, 'onlineLibrary.browse'));
        },
        async refresh() {
          // Unlike in remote(), a failed check ends the refresh here and is reported as a failure.
          const { changed, manifest } = await refreshBrowseRuntimeCacheManifest();
          // An unchanged manifest saves the download, provided that the cache can still answer
          // this request.
          if (!changed && cached().hasCache) return { changed, source: 'manifest', manifest };
          const answer = await fetchBrowseRemote(request);
          const write = cache.writeCache(answer, 'onlineLibrary.browse.revalidate');
          // The event carries the total and the time of the write, not the folders and items
          // themselves.
          return { changed: true, total: answer.total, cachedAt: cachedAtOf(write) };
        },
      });
    },

    listFoldersForUser(payload: Argument<'online-library:list-folders'> = {}): Answer<'online-library:list-folders'> {
      // The direct and the background read use the same flight, so they share one request if they
      // overlap.
      const load = () => shared('folders', client.fetchFolders);
      return read({
        scope: 'list-folders',
        payload,
        cached: cache.getCachedFolders,
        async remote() {
          const { answer, isRemembered } = await lists.readThroughListCache(`folders|${accountKey()}|all`, load);
          // A remembered answer is not written to the cache again.
          if (isRemembered) return withMemoryMeta(answer);
          return withRemoteCacheMeta(answer, cache.writeCache(answer, 'onlineLibrary.listFoldersForUser'));
        },
        async refresh() {
          // Goes around the list memory, because a refresh is meant to ask the server.
          const answer = await load();
          const write = cache.writeCache(answer, 'onlineLibrary.listFoldersForUser.revalidate');
          return { total: answer.total, cachedAt: cachedAtOf(write) };
        },
      });
    },

    async listItemsForUser(payload: Argument<'online-library:list-items'> = {}): Answer<'online-library:list-items'> {
      // The same normalized request feeds the key, the server call and the cache lookup, so all
      // three agree on what is asked.
      const request = normalizeListItemsPayload(payload);
      const key = buildListItemsInFlightKey(request);
      const load = () => shared(`items ${key}`, () => fetchListItemsRemote(request));
      const readThroughListCache = () => lists.readThroughListCache(`items|${accountKey()}|${key}`, load);
      // The cache contains only a part of the catalog, so it can't answer a search.
      if (Object.hasOwn(request, 'materialFilters') || textOf(request.search)) {
        // This branch doesn't go through read(), so it handles "cache-only" itself. All other
        // modes ask the server or the list memory, and a failure reaches the window without a
        // cached fallback.
        if (wantedCacheMode(payload) === 'cache-only') {
          const { limit, offset } = request;
          const nothing = { items: [], total: 0, limit, offset, hasMore: false };
          return {
            ...nothing,
            source: 'cache',
            stale: true,
            cache: { source: 'cache', stale: true, reason: 'cache-miss' },
          };
        }
        const { answer, isRemembered } = await readThroughListCache();
        return isRemembered ? withMemoryMeta(answer) : withRemoteCacheMeta(answer);
      }
      return read({
        scope: 'list-items',
        payload,
        cached: () => cache.getCachedListItems(request),
        async remote() {
          const { answer, isRemembered } = await readThroughListCache();
          if (isRemembered) return withMemoryMeta(answer);
          // Just the items are stored. The total and hasMore describe this one request, not the
          // catalog.
          return withRemoteCacheMeta(
            answer,
            cache.writeCache({ items: answer.items }, 'onlineLibrary.listItemsForUser'),
          );
        },
        async refresh() {
          const { items, total, limit, offset, hasMore } = await load();
          const write = cache.writeCache({ items }, 'onlineLibrary.listItemsForUser.revalidate');
          return { total, limit, offset, hasMore, cachedAt: cachedAtOf(write) };
        },
      });
    },

    // Reads counts from the cache but doesn't write any itself. The background read therefore
    // reports the new total and no time of writing.
    itemCountsForUser(payload: Argument<'online-library:item-counts'> = {}): Answer<'online-library:item-counts'> {
      return read({
        scope: 'item-counts',
        payload,
        cached: cache.getCachedItemCounts,
        async remote() {
          const key = `counts|${accountKey()}|all`;
          const { answer, isRemembered } = await lists.readThroughListCache(key, client.fetchFolderItemCounts);
          return isRemembered ? withMemoryMeta(answer) : withRemoteCacheMeta(answer);
        },
        refresh: async () => ({ total: (await client.fetchFolderItemCounts()).totalCount }),
      });
    },

    async detail(payload: Argument<'online-library:detail'>): Answer<'online-library:detail'> {
      const id = textOf(payload?.id);
      // The method is async, so a missing id rejects the promise instead of throwing at the call.
      if (!payload || !id) throw new Error('id is required');
      const context = 'onlineLibrary.detail';
      // Narrows hasCache to items with all detail fields. An item known just from a list then
      // counts as missing, and read() asks the server.
      const cached = () => {
        const found = cache.getCachedDetail(id);
        const { item } = found;
        const isWhole = item !== null && DETAIL_FIELDS.every((field) => Object.hasOwn(item, field));
        return { ...found, item: item as OnlineLibraryItem, hasCache: isWhole };
      };
      return read({
        scope: 'detail',
        about: { itemId: id },
        payload,
        cached,
        // An item without sourceMetadata still serves "cache-only" and the fallback after an
        // error, but it isn't shown ahead of a refresh.
        isComplete: ({ item }) => Object.hasOwn(item, 'sourceMetadata'),
        async remote() {
          const item = await fetchItem(id, context);
          return withRemoteCacheMeta({ item }, cache.writeCache({ items: [item] }, context));
        },
        async refresh() {
          // If the server answers 404 here, the item leaves the cache and the windows get the
          // failure event.
          const item = await fetchItem(id, context);
          return { cachedAt: cachedAtOf(cache.writeCache({ items: [item] }, `${context}.revalidate`)) };
        },
      });
    },
  };
}

/**
 * A failed cache write doesn't fail the read. It appears as writeOk false with its error. Without
 * a write, writeOk is true and cachedAt is null.
 */
function withRemoteCacheMeta<Result extends object>(result: Result, write?: CacheWrite): Result & OnlineReadSource {
  const cache = {
    source: 'remote',
    stale: false,
    writeOk: write?.ok ?? true,
    cachedAt: write?.ok ? write.cachedAt : null,
    error: write && !write.ok ? write.error : null,
  };
  return { ...result, source: 'remote', stale: false, cache };
}

/** Marks the cached answer as current, because the catalog has not changed since. */
function withMemoryMeta<Result extends object>(
  result: Result,
  details: { source: string; [detail: string]: unknown } = { source: 'manifest-list-cache' },
): Result & OnlineReadSource {
  // The details come first, so they can't override the fixed fields after them.
  const cache = { ...details, stale: false, reason: 'manifest-unchanged', revalidating: false };
  return { ...result, source: 'cache', stale: false, cache };
}

function withCachedMeta<Result extends object>(
  { hasCache: _hasCache, cache, ...result }: Cached<Result>,
  { reason, revalidating = false, error = null }: { reason: string; revalidating?: boolean; error?: string | null },
): Result & OnlineReadSource {
  // The reason, revalidating and error values replace any of the same name from the cache. The
  // flag hasCache is removed above and doesn't reach the window.
  const source: OnlineReadSource = { source: 'cache', stale: true, cache: { ...cache, reason, revalidating, error } };
  return { ...(result as unknown as Result), ...source };
}

function cachedAtOf(write: CacheWrite): string | null {
  return write.ok ? write.cachedAt : null;
}

/**
 * Requests that differ in field order or in the case of fileType get the same key: "PNG" and "png"
 * match. An absent folderId becomes "__all__", which keeps it apart from an explicit null.
 */
function buildBrowseCacheKey(request: object): string {
  const { folderId, search, brandName, fileType, limit, offset } = recordOf(request);
  return JSON.stringify({
    folderId: Object.hasOwn(request, 'folderId') ? folderId : '__all__',
    search: textOf(search),
    brandName: textOf(brandName),
    fileType: textOf(fileType).toLowerCase(),
    limit,
    offset,
  });
}

/**
 * Identifies a list request for both the flight and the list memory, so every field that affects
 * the answer must be included. Ids are sorted because their order doesn't matter: ["b","a"] and
 * ["a","b"] give one key. toSorted() returns a new array and leaves the request as it is. The
 * field materialFilters appears just when the request has it, as such answers also carry facets.
 */
function buildListItemsInFlightKey(request: ListRequest): string {
  const { folderId, folderIds, favoriteIds, favoritesOnly, fileType, sortBy, limit, offset, materialFilters } = request;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : null);
  return JSON.stringify({
    ...(Object.hasOwn(request, 'materialFilters') && { materialFilters }),
    folderId: folderId === undefined ? '__all__' : folderId,
    folderIds: folderIds?.toSorted() ?? null,
    search: text(request.search),
    brandName: text(request.brandName),
    fileType,
    favoriteIds: favoriteIds?.toSorted() ?? null,
    favoritesOnly: favoritesOnly === true,
    sortBy,
    limit,
    offset,
  });
}
