/** Reads the preset catalog through a cache, so that a page that is opened again shows its presets immediately. */

import { codedError } from '../../../shared/errors/codedError.ts';
import {
  normalizePresetDomain,
  PRESET_FEATURES,
  type PresetCatalogPage,
  type PresetDetail,
  type PresetFeature,
  type PresetGroup,
  type PresetSummary,
} from '../../../shared/presets/presetCatalog.ts';
import { type LooseRecord, textOf } from '../../../shared/records/looseValues.ts';
import { isUuid } from '../../../shared/records/shapes.ts';
import { type AccountSessions, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import {
  countOf,
  createPresetCatalogClient,
  PRESETS_A_PAGE,
  type PresetCatalogClient,
  type PresetListQuery,
  presetRange,
} from './presetCatalogClient.ts';

export const PRESET_READ_CACHE_TTL_MS = 5 * 60 * 1_000;

export interface PresetReadsOptions {
  client?: PresetCatalogClient;
  sessions?: AccountSessions | undefined;
  now?: () => number;
}

/**
 * Holds the promise, not its value, so that a read can be shared while it is still running. The
 * expiry counts from the start of the read.
 */
interface CachedRead {
  expiresAt: number;
  result: Promise<unknown>;
}

export function createPresetReads(options: PresetReadsOptions = {}) {
  const { sessions, client = createPresetCatalogClient({ sessions }), now = Date.now } = options;
  const cache = new Map<string, CachedRead>();

  /** Simultaneous reads of the same key share one request. */
  function cachedRead<Result>(key: string, load: () => Promise<Result>, forceRefresh = false): Promise<Result> {
    // Each call makes its own guard, so a caller that joins an existing read is still checked
    // against the account it started with.
    const account = createAccountGuard(sessions && { sessions });
    if (!isUuid(account.scope.userId) || !account.isCurrent()) return Promise.reject(codedError('not_authenticated'));
    // The key includes the account, so that no account gets data that was read for another one.
    const fullKey = JSON.stringify([account.scope, key]);
    const known = cache.get(fullKey);
    // An entry is valid only before its expiry: stored at 0, it serves until 299,999 ms and is
    // read again at 300,000. A forced refresh skips this line but still replaces the entry below.
    if (!forceRefresh && known && known.expiresAt > now()) return account.run(() => known.result as Promise<Result>);
    const read: CachedRead = { expiresAt: now() + PRESET_READ_CACHE_TTL_MS, result: account.run(load) };
    // The entry is stored before anything is awaited, so a second call in the same tick already
    // finds it.
    cache.set(fullKey, read);
    // A failed read must not stay in the cache, or its error would be repeated until the entry
    // expires. This branch only cleans up; the caller gets the rejection through the promise
    // returned below.
    read.result.catch(() => {
      // A refresh may have replaced the entry.
      if (cache.get(fullKey) === read) cache.delete(fullKey);
    });
    return account.run(() => read.result as Promise<Result>);
  }

  // Requests page after page until the server reports no more, and merges the groups by category.
  // A category whose presets are spread over two pages thus becomes one group, at the place where
  // it first appeared.
  async function loadAllGroups(feature: PresetFeature): Promise<readonly PresetGroup[]> {
    const groups = new Map<string, { category: PresetGroup['category']; presets: PresetSummary[] }>();
    const known = new Set<string>();
    let expected: number | null = null;
    for (let offset = 0; ; ) {
      const page = await client.listPage(feature, { offset, limit: PRESETS_A_PAGE.most });
      // The first page fixes the total that all later pages must repeat.
      expected ??= page.total;
      for (const { category, presets } of page.groups) {
        const group = groups.get(category.id) ?? { category, presets: [] };
        groups.set(category.id, group);
        group.presets.push(...presets);
        for (const { id } of presets) known.add(id);
      }
      const merged = [...groups.values()];
      // If the list changed between two pages, some presets would be missing or duplicated.
      const isSound = page.total === expected && known.size === countOf(merged) && known.size === page.nextOffset;
      // An empty page that promises more would leave the offset where it is, and the loop would
      // never end.
      if (!isSound || (page.hasMore && page.count === 0)) throw codedError('preset_catalog_page_response_invalid');
      if (!page.hasMore) return Object.freeze(merged.map((group) => Object.freeze(group)));
      offset = page.nextOffset;
    }
  }

  return Object.freeze({
    async listForPage(pageFeature: unknown, { forceRefresh = false } = {}): Promise<readonly PresetGroup[]> {
      const name = textOf(pageFeature);
      if (!name) throw new Error('pageFeature required');
      const feature = PRESET_FEATURES.find((known) => known === name);
      if (!feature) throw new Error(`invalid pageFeature: ${name}`);
      return cachedRead(`page:${feature}`, () => loadAllGroups(feature), forceRefresh);
    },

    async listAll(request: LooseRecord = {}): Promise<PresetCatalogPage> {
      // The query is normalized before it becomes the key, so type '2' and type 2 share an entry.
      // The refresh flag is not part of the query and therefore does not create a separate entry.
      const query = listQueryOf(request);
      return cachedRead(
        `list:${JSON.stringify(query)}`,
        () => client.listCatalog(query),
        request.forceRefresh === true,
      );
    },

    async getPresetDetail(given: unknown): Promise<PresetDetail> {
      const id = textOf(given);
      if (!id) throw new Error('id required');
      // An id that is no UUID cannot belong to a preset, so it is answered as not found without a
      // request.
      if (!isUuid(id)) throw codedError('not_found', { message: 'preset_not_found' });
      return cachedRead(`detail:${id}`, () => client.getDetail(id));
    },
  });
}

function listQueryOf(request: LooseRecord): PresetListQuery {
  // Null or undefined means no filter. Other values are converted, so '2' is accepted as 2, while
  // 0, 4 and NaN are refused.
  const type = request.type == null ? null : Number(request.type);
  if (type !== null && ![1, 2, 3].includes(type)) throw new Error('type must be 1, 2, or 3');
  const categoryId = request.categoryId == null ? null : textOf(request.categoryId);
  // A blank category id is an error rather than a missing filter; otherwise the caller would
  // silently get the presets of all categories.
  if (categoryId === '') throw new Error('categoryId required');
  if (categoryId !== null && !isUuid(categoryId)) throw new Error('categoryId must be a UUID');
  const domain = request.domain == null ? null : normalizePresetDomain(request.domain);
  if (request.domain != null && !domain) throw new Error('domain must be interior, architecture, or image');
  const range = presetRange(request);
  // Only pages after the first carry includeCategories: false. At offset 0 the key is left out,
  // because spreading false adds nothing.
  return { type, categoryId, domain, ...range, ...(range.offset > 0 && { includeCategories: false }) };
}
