/** The content of a page: the block list of the page editor, with the system's own blocks. */

/** The editor keeps nothing but texts, numbers and flags in `props`. */
export interface PageBlock {
  id?: string;
  type: string;
  props?: Readonly<Record<string, unknown>>;
  /** Texts with styles, inline pictures and other inline items; the rows of a table; or nothing. */
  content?: unknown;
  children?: readonly PageBlock[];
  [field: string]: unknown;
}

export const PAGE_INLINE_IMAGE_TYPE = 'inlineImage';

/** The only way in which a page names a picture. */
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
