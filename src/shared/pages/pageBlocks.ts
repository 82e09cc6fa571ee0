/** The content of a page: blocks of the page editor, including the program's own kinds of blocks. */

/** `props` can only contain strings, numbers and booleans. */
export interface PageBlock {
  id?: string;
  type: string;
  props?: Readonly<Record<string, unknown>>;
  /** Styled text, inline images and other inline items, the rows of a table, or nothing. */
  content?: unknown;
  children?: readonly PageBlock[];
  [field: string]: unknown;
}

export const PAGE_INLINE_IMAGE_TYPE = 'inlineImage';

/** Pages refer to images only with these URLs. */
export const PAGE_ASSET_URL_SCHEME = 'tarvexbrd-asset:';

const ASSET_ID = /^[A-Za-z0-9._-]+$/;

export function parsePageAssetUrl(url: unknown): string | null {
  const text = typeof url === 'string' ? url.trim() : '';
  const assetId = text.startsWith(PAGE_ASSET_URL_SCHEME) ? text.slice(PAGE_ASSET_URL_SCHEME.length).trim() : '';
  return ASSET_ID.test(assetId) ? assetId : null;
}

export function toPageAssetUrl(assetId: unknown): string | null {
  const id = typeof assetId === 'string' ? assetId.trim() : '';
  return ASSET_ID.test(id) ? PAGE_ASSET_URL_SCHEME + id : null;
}
