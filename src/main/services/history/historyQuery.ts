/**
 * Parses a window's history query. Both the server's table and the local copy use the result, so that a list is the
 * same from either source.
 */

import {
  IMAGE_EDIT_FEATURE_DETAIL_EDIT,
  normalizeImageEditFeature,
} from '../../../shared/ai/imageEditFeaturePolicy.ts';
import type { HistoryPageAnswer } from '../../../shared/channels/history.ts';
import { normalizeHistoryFeature, normalizeImageEditDomain } from '../../../shared/history/canonicalHistoryMetadata.ts';
import type { HistoryDomain, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { HISTORY_COLUMNS } from '../../../shared/history/historyFields.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { firstPresent, type LooseRecord, listOf, textOf } from '../../../shared/records/looseValues.ts';
import { cutText } from '../../../shared/records/texts.ts';

export type HistoryPayload = 'home' | 'detail' | 'card' | 'summary';

export interface HistoryQuery {
  kind: 'home' | 'sidebar' | 'list';
  payload: HistoryPayload;
  /** Starts at 0. */
  page: number;
  pageSize: number;
  /** True if one page was requested instead of the whole list. */
  isPaged: boolean;
  wantsMeta: boolean;
  allowsFullScan: boolean;
  /** Null selects all entries. */
  boardId: ProjectId | null;
  types: readonly string[];
  status: string | null;
  /** ISO times; both limits are included. */
  since: string | null;
  until: string | null;
  includesHidden: boolean;
  favoritesOnly: boolean;
  /** Words without punctuation. Compare them with `searchPattern`, because the texts have it. */
  search: string;
  /** The types and features of the tools whose names match the search. */
  searchedTools: readonly string[];
  /** All spellings under which the requested feature is stored. */
  features: readonly string[];
  domains: readonly string[];
  focusExtendModes: readonly string[];
  order: { favoritesFirst: boolean; ascending: boolean };
  /** Whether to search features and domains in the newer columns, in the options of older entries, or both. */
  conditions: { canonical: boolean; legacy: boolean };
}

export const HOME_HISTORY_LIMIT = 10;
const DEFAULT_PAGE_SIZE = 100;
const DEFAULT_SIDEBAR_PAGE_SIZE = 10;
const LARGEST_SIDEBAR_PAGE = 50;
/**
 * The URL contains the searched text once for each column, so it would be too long for a whole prompt. The start of a
 * prompt is enough to find it.
 */
const LONGEST_SEARCH = 100;

/** Lists don't include the large fields. */
const WITHOUT_BODIES = HISTORY_COLUMNS.filter(
  (column) => !['prompt', 'options', 'connected_nodes', 'edges', 'source_image_url'].includes(column),
);

export const HISTORY_PAYLOAD_COLUMNS: Readonly<Record<HistoryPayload, readonly string[]>> = Object.freeze({
  detail: HISTORY_COLUMNS,
  card: WITHOUT_BODIES,
  summary: WITHOUT_BODIES.filter((column) => column !== 'thumbnail_url'),
  home: [
    ...['id', 'node_id', 'board_id', 'history_feature', 'image_edit_domain', 'history_surface', 'display_label'],
    ...['engine_label', 'preview_asset_id', 'result_asset_id', 'result_kind', 'result_mime', 'api_generation_id'],
    ...['type', 'status', 'created_at', 'updated_at'],
  ],
});

export const SEARCHED_COLUMNS: readonly string[] = [
  ...['id', 'user_id', 'node_id', 'board_id', 'source_asset_id', 'result_asset_id', 'source_node_id'],
  ...['history_feature', 'image_edit_domain', 'detail_edit_variant', 'history_surface', 'display_label'],
  ...['engine_label', 'preview_asset_id', 'type', 'engine_id', 'engine_name', 'prompt', 'status', 'error'],
  'api_generation_id',
];
/** All other searched columns contain only ids and codes, never Korean letters. */
export const SEARCHED_TEXTS: readonly string[] = ['display_label', 'engine_label', 'engine_name', 'prompt', 'error'];

const optionPlaces = (prefixes: readonly string[], keys: readonly string[]): readonly (readonly string[])[] =>
  prefixes.flatMap((prefix) => keys.map((key) => [...prefix.split('.').filter(Boolean), key]));

const RECIPES = ['requestPolicy', 'img2imgEdit'];
const OUTPUTS = ['providerOutput', 'output'];
const OUTPUT_RECIPES = OUTPUTS.flatMap((output) => RECIPES.map((recipe) => `${output}.${recipe}`));

/** Older entries, which have no such columns, store the same values in the options. These are the paths to them. */
export const OPTION_PLACES = Object.freeze({
  feature: [
    ...optionPlaces(['', 'requestPolicy'], ['feature', 'imageEditFeature']),
    ['usageFeature'],
    ...optionPlaces(['img2imgEdit', ...OUTPUTS, ...OUTPUT_RECIPES], ['feature']),
    ...optionPlaces(['providerOutput.requestPolicy', 'output.requestPolicy'], ['imageEditFeature']),
  ],
  domain: optionPlaces(
    ['', ...RECIPES, ...OUTPUTS, ...OUTPUT_RECIPES],
    ['detailEditVariant', 'domain', 'imageEditDomain', 'sceneType', 'scene'],
  ),
  focusExtendMode: optionPlaces([...RECIPES, ...OUTPUT_RECIPES], ['focusExtendMode']),
});

const DOMAIN_VALUES: Readonly<Record<HistoryDomain, readonly string[]>> = {
  architecture: ['architecture', 'architectural', 'exterior', 'facade', 'building'],
  interior: ['interior', 'inside', 'indoor', 'room'],
};
const FOCUS_EXTEND_MODES = ['focus', 'extend'];

export function readHistoryQuery(filters: LooseRecord): HistoryQuery {
  const kind = kindOf(filters);
  const isPaged = hasAny(filters, 'page', 'pageSize', 'limit');
  const isSidebar = kind === 'sidebar';
  const skipsCanonical =
    filters.skipCanonicalHistoryColumns === true || filters.legacyHistoryOptionFiltersOnly === true;
  return {
    kind,
    payload: payloadOf(filters, { kind, isPaged }),
    page: Math.max(0, Math.floor(finite(filters.page) ?? 0)),
    pageSize: pageSizeOf(filters, isSidebar),
    isPaged,
    wantsMeta:
      isSidebar || hasTrue(filters, 'returnMeta', 'withMeta', 'withCount') || hasAny(filters, 'page', 'pageSize'),
    allowsFullScan: hasTrue(filters, 'allowFullScan', 'fullScan'),
    boardId: textOf(filters.boardId) || null,
    types: textOf(filters.type) ? [textOf(filters.type)] : distinct(listOf(filters.types).map(textOf)),
    status: textOf(filters.status) || null,
    since: timeOf(filters.startDate, 'T00:00:00.000Z'),
    until: timeOf(filters.endDate, 'T23:59:59.999Z'),
    includesHidden: Boolean(filters.includeHidden),
    favoritesOnly: Boolean(filters.favoriteOnly),
    search: searchTextOf(firstPresent(filters.search, filters.query)),
    searchedTools: distinct(listOf(filters.searchedTools).map(textOf)),
    features: featuresOf(textOf(filters.historyFeature) || textOf(filters.imageEditFeature)),
    domains: domainsOf([filters.detailEditVariant, filters.imageEditDomain, filters.domain].find(textOf)),
    focusExtendModes: focusExtendModesOf(filters.focusExtendMode),
    order: {
      favoritesFirst: firstPresent(filters.sort, filters.sortBy) === 'favorite',
      ascending: firstPresent(filters.sortDirection, filters.order) === 'asc',
    },
    conditions: {
      canonical: !skipsCanonical,
      legacy: skipsCanonical || filters.includeLegacyHistoryOptionFallback === true,
    },
  };
}

/** Returns only the entries, unless the query asks for metadata. */
export function historyAnswerOf(
  query: HistoryQuery,
  entries: HistoryEntry[],
  about: {
    source: string;
    total: number;
    hasMore: boolean | null;
    reason?: string | null;
    fallbackReason?: string | null;
  },
): HistoryEntry[] | HistoryPageAnswer {
  if (!query.wantsMeta) return entries;
  const { source, total, reason = null, fallbackReason = reason } = about;
  const { page, pageSize } = query;
  const hasMore = about.hasMore ?? (total > 0 && (page + 1) * pageSize < total);
  const meta = { source, reason, fallbackReason, total, page, pageSize, count: entries.length, hasMore };
  return { rows: entries, entries, ...meta, meta };
}

function kindOf(filters: LooseRecord): HistoryQuery['kind'] {
  const purpose = textOf(firstPresent(filters.purpose, filters.queryPurpose, filters.queryMode)).toLowerCase();
  if (purpose === 'home' || hasTrue(filters, 'home', 'homeMode')) return 'home';
  return purpose === 'sidebar' || hasTrue(filters, 'sidebar', 'sidebarMode') ? 'sidebar' : 'list';
}

function payloadOf(filters: LooseRecord, { kind, isPaged }: Pick<HistoryQuery, 'kind' | 'isPaged'>): HistoryPayload {
  if (kind === 'home') return 'home';
  const named = textOf(firstPresent(filters.payload, filters.historyPayload)).toLowerCase();
  if (['detail', 'full'].includes(named) || hasTrue(filters, 'includeFullPayload', 'fullPayload')) return 'detail';
  const isOneEntry = kind === 'list' && !isPaged && !hasAny(filters, 'range', 'from', 'to', 'offset', 'cursor');
  if (isOneEntry && textOf(filters.historyId) && !filters.search && !filters.query) return 'detail';
  if (kind === 'sidebar' && filters.includeFullPayload === false) return 'summary';
  return ['summary', 'list'].includes(named) ? 'summary' : 'card';
}

function pageSizeOf(filters: LooseRecord, isSidebar: boolean): number {
  const fallback = isSidebar ? DEFAULT_SIDEBAR_PAGE_SIZE : DEFAULT_PAGE_SIZE;
  const wanted = Math.floor(finite(firstPresent(filters.pageSize, filters.limit)) ?? 0);
  const size = wanted > 0 ? wanted : fallback;
  return isSidebar ? Math.min(size, LARGEST_SIDEBAR_PAGE) : size;
}

/** A date without a time means the whole day. */
function timeOf(value: unknown, timeOfDay: string): string | null {
  const text = textOf(value);
  return text.length === 10 ? text + timeOfDay : text || null;
}

/** Replaces characters that would end a condition in the server's filter language or act as wildcards. */
function searchTextOf(value: unknown): string {
  const words = String(value ?? '')
    .replace(/[%,()\s]+/g, ' ')
    .trim();
  return cutText(words, LONGEST_SEARCH).trimEnd();
}

/** Returns a pattern that also finds a copied phrase such as "oak, oiled", although its comma has been removed. */
export function searchPattern(search: string): string {
  return `%${search.replaceAll(' ', '%')}%`;
}

/** Some entries store a feature in lower case. */
function featuresOf(wanted: string): string[] {
  if (!wanted) return [];
  const feature = normalizeImageEditFeature(wanted);
  const stored = feature === IMAGE_EDIT_FEATURE_DETAIL_EDIT ? (normalizeHistoryFeature(wanted) ?? wanted) : feature;
  return distinct([stored, stored.toLowerCase()]);
}

function domainsOf(wanted: unknown): readonly string[] {
  const domain = normalizeImageEditDomain(wanted);
  return domain ? DOMAIN_VALUES[domain] : [];
}

function focusExtendModesOf(wanted: unknown): string[] {
  const word = textOf(wanted).toLowerCase();
  if (wanted === true || word === 'any' || word === 'all') return FOCUS_EXTEND_MODES;
  return FOCUS_EXTEND_MODES.filter((mode) => mode === word);
}

function hasTrue(filters: LooseRecord, ...keys: readonly string[]): boolean {
  return keys.some((key) => filters[key] === true);
}

function hasAny(filters: LooseRecord, ...keys: readonly string[]): boolean {
  return keys.some((key) => Object.hasOwn(filters, key));
}

function finite(value: unknown): number | null {
  const number = Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : null;
}

function distinct(texts: readonly string[]): string[] {
  return [...new Set(texts.filter(Boolean))];
}
