/**
 * Removes content that must not be stored in a page. Images are only allowed as asset URLs and only in the two places
 * where the server looks for them. Other blocks with external URLs are removed. If nothing has to be changed, the same
 * object is returned.
 */

import { isSameValue } from '../board/content/plainValues.ts';
import { isRecord, type LooseRecord, listOf, parsedJson, recordOf } from '../records/looseValues.ts';
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock, parsePageAssetUrl, toPageAssetUrl } from './pageBlocks.ts';
import { normalizePageCalloutTone } from './pageCalloutContract.ts';
import { normalizeCellFormats, PAGE_CELL_FORMAT_PROP } from './pageCellFormats.ts';
import { normalizePageEstimateDesign, PAGE_ESTIMATE_TYPE, sanitizeEstimateDataText } from './pageEstimateContract.ts';
import { normalizePageOfficeLinkProps, PAGE_OFFICE_LINK_TYPE } from './pageOfficeLinkContract.ts';
import { normalizePageSpacing, PAGE_SPACING_BLOCK_TYPES, PAGE_SPACING_PROP } from './pageSpacingContract.ts';

export interface SanitizedPageContent {
  blocks: PageBlock[];
  /** The number of removed blocks and inline images. A block counts as one, including its content. */
  removedCount: number;
}

interface Removals {
  count: number;
  /** Unsupported blocks that must not be removed. */
  kept: readonly PageBlock[];
  /** The places of all tables so far. */
  tablePlaces: number;
}

const BLOCKED_TYPES: ReadonlySet<unknown> = new Set(['file', 'audio', 'video']);
export const PAGE_ADDRESS_PROPS: readonly string[] = ['url', 'src', 'href'];
/** The props of these blocks are normalized, so that no address can remain. */
const NORMALIZED_TYPES: ReadonlySet<unknown> = new Set(['image', 'callout', PAGE_ESTIMATE_TYPE, PAGE_OFFICE_LINK_TYPE]);

/** Far more than any real page needs. Deeper content could cause a stack overflow. */
const MAX_BLOCK_DEPTH = 500;
/** The maximum depth of values other than children. The text of a table cell is on the eighth level. */
const MAX_VALUE_DEPTH = 64;
/** The editor needs memory for each row and column of a table, even if one merged cell covers them. */
const MAX_TABLE_PLACES = 1_000_000;

/**
 * `stored` is content that the server already has. Its unsupported blocks are kept, because a newer version of the
 * program can have added them. The editor shows them as placeholders and never opens their addresses.
 */
export function sanitizePageContent(blocks: unknown, { stored }: { stored?: unknown } = {}): SanitizedPageContent {
  const removals: Removals = { count: 0, kept: unsupportedBlocksOf(stored), tablePlaces: 0 };
  const cleaned = Array.isArray(blocks) ? sanitizeBlocks(blocks, removals, 0) : [];
  return { blocks: cleaned, removedCount: removals.count };
}

/** Returns the blocks with which a page editor opens. If there are none, the editor uses its own empty document. */
export function normalizeInitialPageContent(content: unknown): {
  blocks: PageBlock[] | undefined;
  invalid: boolean;
  removedCount: number;
} {
  const list = typeof content === 'string' ? parsedJson(content) : content;
  if (!Array.isArray(list)) {
    const isGiven = content !== null && content !== undefined && list !== null;
    return { blocks: undefined, invalid: isGiven, removedCount: 0 };
  }
  const { blocks, removedCount } = sanitizePageContent(list);
  return { blocks: blocks.length > 0 ? blocks : undefined, invalid: false, removedCount };
}

export function stringifyPageContent(blocks: unknown): string {
  const list = Array.isArray(blocks) ? blocks : [];
  try {
    return JSON.stringify(list);
  } catch {
    // The content is nested too deeply. Sanitizing removes such blocks.
    return JSON.stringify(sanitizePageContent(list).blocks);
  }
}

function sanitizeBlocks(blocks: readonly unknown[], removals: Removals, depth: number): PageBlock[] {
  const kept = mapKept(blocks, (block) => {
    const kept = isBlock(block) && depth < MAX_BLOCK_DEPTH ? sanitizeBlock(block, removals, depth) : undefined;
    if (!kept) removals.count += 1;
    return kept;
  }) as PageBlock[];
  return kept.some(isLinkWithChildren) ? kept.flatMap(withChildrenBelow) : kept;
}

/** Returns the blocks that are only kept if the server already has them. */
export function unsupportedBlocksOf(blocks: unknown, depth = 0): PageBlock[] {
  if (!Array.isArray(blocks) || depth >= MAX_BLOCK_DEPTH) return [];
  return blocks
    .filter(isBlock)
    .flatMap((block) => [...(isUnsupported(block) ? [block] : []), ...unsupportedBlocksOf(block.children, depth + 1)]);
}

function isUnsupported({ type, props }: PageBlock): boolean {
  if (BLOCKED_TYPES.has(type)) return true;
  const addresses = PAGE_ADDRESS_PROPS.map((key) => recordOf(props)[key]);
  return !NORMALIZED_TYPES.has(type) && addresses.some((value) => typeof value === 'string' && value.trim());
}

/** Compares everything except the id and the children, which change when the block is copied or text is indented. */
function isSameBlock(block: PageBlock, other: PageBlock): boolean {
  const ignored = { id: null, children: null };
  return isSameValue({ ...block, ...ignored }, { ...other, ...ignored });
}

function isLinkWithChildren({ type, children = [] }: PageBlock): boolean {
  return type === PAGE_OFFICE_LINK_TYPE && children.length > 0;
}

/** A link to a document has no children, but users can indent text below it. That text must not be lost. */
function withChildrenBelow(block: PageBlock): PageBlock[] {
  return isLinkWithChildren(block) ? [{ ...block, children: [] }, ...(block.children ?? [])] : [block];
}

function sanitizeBlock(block: PageBlock, removals: Removals, depth: number): PageBlock | undefined {
  if (isBottomless({ ...block, children: null })) return undefined;
  const tablePlaces = removals.tablePlaces + countTablePlaces(block);
  if (tablePlaces > MAX_TABLE_PLACES) return undefined;
  removals.tablePlaces = tablePlaces;
  const isForeign = isUnsupported(block);
  if (isForeign && !removals.kept.some((kept) => isSameBlock(kept, block))) return undefined;
  const fields = isForeign ? {} : sanitizedFields(block, recordOf(block.props), removals);
  if (!fields) return undefined;
  const children = Array.isArray(block.children) ? sanitizeBlocks(block.children, removals, depth + 1) : [];
  const kept = block.type === PAGE_OFFICE_LINK_TYPE ? withoutFields(block, ['content']) : block;
  return withFields(kept, { ...fields, children });
}

/** Returns the normalized fields that depend on the type of the block, or null if the block must be removed. */
function sanitizedFields(block: PageBlock, props: LooseRecord, removals: Removals): Partial<PageBlock> | null {
  switch (block.type) {
    case 'image': {
      const url = toPageAssetUrl(parsePageAssetUrl(props.url));
      return url === null ? null : { props: withPictureAddress(props, url) };
    }
    case 'callout':
      return { props: { tone: normalizePageCalloutTone(props.tone) }, ...sanitizedContent(block, removals) };
    case PAGE_ESTIMATE_TYPE:
      return {
        props: { design: normalizePageEstimateDesign(props.design), data: sanitizeEstimateDataText(props.data) },
      };
    case PAGE_OFFICE_LINK_TYPE: {
      const link = normalizePageOfficeLinkProps(block.props);
      return link && { props: { ...link } };
    }
    default:
      return { ...sanitizedLayout(block), ...sanitizedContent(block, removals) };
  }
}

/** Returns spacing and cell formats in their canonical form. */
function sanitizedLayout({ type, props }: PageBlock): Partial<PageBlock> {
  if (!isRecord(props)) return {};
  if (PAGE_SPACING_BLOCK_TYPES.includes(type) && Object.hasOwn(props, PAGE_SPACING_PROP)) {
    return { props: withFields(props, { [PAGE_SPACING_PROP]: normalizePageSpacing(props[PAGE_SPACING_PROP]) }) };
  }
  if (type === 'table' && Object.hasOwn(props, PAGE_CELL_FORMAT_PROP)) {
    return {
      props: withFields(props, { [PAGE_CELL_FORMAT_PROP]: normalizeCellFormats(props[PAGE_CELL_FORMAT_PROP]) }),
    };
  }
  return {};
}

function sanitizedContent({ content }: PageBlock, removals: Removals): Partial<PageBlock> {
  if (Array.isArray(content)) return { content: sanitizeInlineItems(content, removals) };
  if (!isRecord(content) || !Array.isArray(content.rows)) return {};
  const rows = mapKept(content.rows, (row) => {
    if (!isRecord(row) || !Array.isArray(row.cells)) return row;
    return withFields(row, { cells: mapKept(row.cells, (cell) => sanitizeCell(cell, removals)) });
  });
  return { content: withFields(content, { rows }) };
}

/** A cell is either a list of inline items or an object that contains one. */
function sanitizeCell(cell: unknown, removals: Removals): unknown {
  if (Array.isArray(cell)) return sanitizeInlineItems(cell, removals);
  if (!isRecord(cell) || !Array.isArray(cell.content)) return cell;
  return withFields(cell, { content: sanitizeInlineItems(cell.content, removals) });
}

function sanitizeInlineItems(items: readonly unknown[], removals: Removals): unknown[] {
  return mapKept(items, (item) => {
    if (!isRecord(item) || item.type !== PAGE_INLINE_IMAGE_TYPE) return item;
    const props = recordOf(item.props);
    const url = toPageAssetUrl(parsePageAssetUrl(props.url));
    if (url) return withFields(item, { props: withPictureAddress(props, url) });
    // Images without a URL are placeholders for uploads, so removing them loses nothing.
    if (typeof props.url === 'string' && props.url.trim()) removals.count += 1;
    return undefined;
  });
}

function withPictureAddress(props: LooseRecord, url: string): LooseRecord {
  return withFields(withoutFields(props, ['src', 'href']), { url });
}

/** Maps the list and removes undefined items. Returns the same list if nothing has changed. */
function mapKept(list: readonly unknown[], map: (item: unknown) => unknown): unknown[] {
  const kept = list.map(map);
  const isSame = kept.every((item, index) => item !== undefined && item === list[index]);
  return isSame ? (list as unknown[]) : kept.filter((item) => item !== undefined);
}

/** Returns the same record if it already contains these values. */
function withFields<Whole extends LooseRecord>(record: Whole, fields: LooseRecord): Whole {
  const changes = Object.entries(fields).filter(
    ([key, value]) => record[key] !== value && !(key === 'props' && isSameValue(record[key], value)),
  );
  return changes.length > 0 ? { ...record, ...Object.fromEntries(changes) } : record;
}

function withoutFields<Whole extends LooseRecord>(record: Whole, keys: readonly string[]): Whole {
  if (!keys.some((key) => Object.hasOwn(record, key))) return record;
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key))) as Whole;
}

function isBlock(value: unknown): value is PageBlock {
  return isRecord(value);
}

function isBottomless(value: unknown, levels = MAX_VALUE_DEPTH): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((inner) => isBottomless(inner, levels - 1));
}

function countTablePlaces({ content }: PageBlock): number {
  const rows = listOf(recordOf(content).rows);
  const columns = rows.map(() => 0);
  for (const [index, row] of rows.entries()) {
    for (const cell of listOf(recordOf(row).cells)) {
      const { colspan, rowspan } = recordOf(recordOf(cell).props);
      const end = Math.min(rows.length, index + spanOf(rowspan));
      for (let covered = index; covered < end; covered += 1)
        columns[covered] = (columns[covered] ?? 0) + spanOf(colspan);
    }
  }
  return rows.length * columns.reduce((most, count) => Math.max(most, count), 0);
}

const spanOf = (value: unknown) => Math.max(1, Number(value) || 1);
