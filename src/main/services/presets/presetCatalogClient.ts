/** Sends the requests of the preset catalog, each for the account that was signed in when it began. */
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  PRESET_FEATURES,
  type PresetCatalogPage,
  type PresetDetail,
  type PresetFeature,
  type PresetGroup,
} from '../../../shared/presets/presetCatalog.ts';
import { isUuid, wholeNumber } from '../../../shared/records/shapes.ts';
import { type CatalogClientOptions, createCatalogRequest } from './catalogRequest.ts';
import { category, detail, readAnswer, summary } from './presetRecords.ts';

const LIST_ROUTE = '/api/catalog/presets/list';
const PAGE_ROUTE = '/api/catalog/presets/page';
const DETAIL_ROUTE = '/api/catalog/presets/detail';

/**
 * The page size when none is given, and the largest that presetRange allows.
 */
export const PRESETS_A_PAGE = { usual: 15, most: 30 };
const LARGEST_OFFSET = 1_000_000;

/** The body of a list request. */
export interface PresetListQuery {
  type: number | null;
  categoryId: string | null;
  domain: string | null;
  offset: number;
  limit: number;
  /** Later pages don't contain the categories. */
  includeCategories?: false;
}

/**
 * A checked page as listPage returns it, without the limit and the success flag of the server's
 * answer.
 */
export interface PresetFeaturePage {
  groups: readonly PresetGroup[];
  total: number;
  count: number;
  offset: number;
  nextOffset: number;
  hasMore: boolean;
}

export type PresetCatalogClient = ReturnType<typeof createPresetCatalogClient>;

/**
 * The object is strict, so a field that isn't named here makes the answer invalid. When the server
 * adds a field, this schema has to know it first. The same holds for the two schemas below.
 */
const listAnswer = z.strictObject({
  success: z.literal(true),
  items: z.array(summary),
  categories: z.array(category),
  offset: wholeNumber(),
  limit: wholeNumber(),
  nextOffset: wholeNumber(),
  hasMore: z.boolean(),
});

/**
 * Here count is the number of presets on this page across its groups, while total is what hasMore
 * is worked out from.
 */
const pageAnswer = z.strictObject({
  success: z.literal(true),
  groups: z.array(z.strictObject({ category, presets: z.array(summary) })),
  total: wholeNumber(),
  count: wholeNumber(),
  offset: wholeNumber(),
  limit: wholeNumber(),
  nextOffset: wholeNumber(),
  hasMore: z.boolean(),
});

const detailAnswer = z.strictObject({ success: z.literal(true), preset: detail });

/**
 * Each method sends its request, reads the answer against a schema and then compares it with what
 * was asked. An answer with the right shape but the wrong range or id is thrown out with the
 * method's own error code.
 */
export function createPresetCatalogClient(options: CatalogClientOptions = {}) {
  const ask = createCatalogRequest(options);

  return Object.freeze({
    // Sends the query as given, without the clamping that listPage does, so the caller has to
    // provide a valid offset and limit.
    async listCatalog(query: PresetListQuery): Promise<PresetCatalogPage> {
      const code = 'preset_catalog_list_response_invalid';
      const { success: _, ...page } = readAnswer(listAnswer, await ask(LIST_ROUTE, query), code);
      const { items, offset, limit, nextOffset } = page;
      const isAsAsked = offset === query.offset && limit === query.limit && items.length <= limit;
      // The next offset must follow from the items received: with offset 30 and 12 items it has to
      // be 42. Otherwise a caller that pages on would skip or repeat presets.
      if (!isAsAsked || nextOffset !== offset + items.length) throw codedError(code);
      return Object.freeze(page);
    },

    async listPage(
      pageFeature: PresetFeature,
      range: { offset?: unknown; limit?: unknown },
    ): Promise<PresetFeaturePage> {
      // The type doesn't hold at run time, so an unknown feature is refused before a request is
      // sent.
      if (!PRESET_FEATURES.includes(pageFeature)) throw codedError('preset_catalog_page_input_invalid');
      // The answer is compared with this clamped range, not with the caller's values: a limit of
      // 100 is sent as 30, and the server must answer with 30.
      const asked = presetRange(range);
      const code = 'preset_catalog_page_response_invalid';
      const page = readAnswer(pageAnswer, await ask(PAGE_ROUTE, { pageFeature, ...asked }), code);
      const { groups, total, count, offset, limit, nextOffset, hasMore } = page;
      const isAsAsked = offset === asked.offset && limit === asked.limit && count <= limit;
      // The comparison with total binds first, so hasMore must equal the result of nextOffset <
      // total. With offset 30, count 15 and total 50, nextOffset is 45 and hasMore must be true;
      // with total 45 it must be false.
      const isWhole = nextOffset === offset + count && hasMore === nextOffset < total && count === countOf(groups);
      if (!isAsAsked || !isWhole || !areGroupsSound(groups)) throw codedError(code);
      return Object.freeze({ groups, total, count, offset, nextOffset, hasMore });
    },

    async getDetail(id: string): Promise<PresetDetail> {
      if (!isUuid(id)) throw codedError('preset_catalog_detail_input_invalid');
      const code = 'preset_catalog_detail_response_invalid';
      const { preset } = readAnswer(detailAnswer, await ask(DETAIL_ROUTE, { id }), code);
      // Keeps the details of another preset from being shown under the requested id.
      if (preset.id !== id) throw codedError(code);
      return preset;
    },
  });
}

/** Missing and invalid numbers get default values; others are clamped. */
export function presetRange({ offset, limit }: { offset?: unknown; limit?: unknown }) {
  return {
    offset: boundedInteger(offset, { least: 0, most: LARGEST_OFFSET, usual: 0 }),
    limit: boundedInteger(limit, { least: 1, most: PRESETS_A_PAGE.most, usual: PRESETS_A_PAGE.usual }),
  };
}

/**
 * Rounds down, then clamps. For a limit, "20.7" gives 20, 0 gives 1, 99 gives 30, and "abc" or
 * Infinity gives the usual 15.
 */
function boundedInteger(
  value: unknown,
  { least, most, usual }: { least: number; most: number; usual: number },
): number {
  // Number turns null and an empty string into 0, which would make a missing limit 1 instead of
  // 15, so these are sorted out first.
  const isGiven = value !== null && value !== undefined && value !== '';
  const number = isGiven ? Math.floor(Number(value)) : Number.NaN;
  return Number.isFinite(number) ? Math.min(most, Math.max(least, number)) : usual;
}

/**
 * Adds up the presets of the groups: groups of 3 and 2 give 5, and no groups give 0.
 */
export function countOf(groups: readonly PresetGroup[]): number {
  return groups.reduce((count, { presets }) => count + presets.length, 0);
}

function areGroupsSound(groups: readonly PresetGroup[]): boolean {
  // The set drops repeated ids, so its size falls below the number of groups when a category
  // appears twice.
  const isOnce = new Set(groups.map(({ category: { id } }) => id)).size === groups.length;
  // Each preset must name the category of the group it is in. A group without presets passes.
  return isOnce && groups.every((group) => group.presets.every(({ categoryId }) => categoryId === group.category.id));
}
