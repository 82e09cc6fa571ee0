/**
 * Identifies who uses an asset. The type is the kind of user, such as a board node; the id identifies the exact place.
 * The server stores both, so these values must never change.
 */

/** The scope of all assets that belong to a person rather than an organization. */
export const USER_ASSET_SCOPE = 'user_asset';

export const PAGE_IMAGE_REF_TYPE = 'page_image';
export const LOCAL_LIBRARY_ITEM_REF_TYPE = 'local_library_item';
export const ONLINE_LIBRARY_ITEM_REF_TYPE = 'online_library_item';

/** All references of a group are released together when the board, page, item or entry is deleted. */
export const BOARD_REF_TYPES = Object.freeze([
  'board_node',
  'board_global_reference',
  'board_thumbnail',
  'board_object_analysis',
] as const);
export const PAGE_REF_TYPES = Object.freeze([PAGE_IMAGE_REF_TYPE] as const);
export const LIBRARY_REF_TYPES = Object.freeze([LOCAL_LIBRARY_ITEM_REF_TYPE, ONLINE_LIBRARY_ITEM_REF_TYPE] as const);
export const HISTORY_REF_TYPES = Object.freeze([
  'history_source',
  'history_result',
  'history_end',
  'history_connected_node',
  'history_thumbnail',
  'history_option_asset',
] as const);

export type BoardRefType = (typeof BOARD_REF_TYPES)[number];
export type HistoryRefType = (typeof HISTORY_REF_TYPES)[number];

/** Option names of a generation whose values are asset ids. */
export const HISTORY_OPTION_ASSET_KEYS: ReadonlySet<string> = new Set([
  'assetId',
  'sourceAssetId',
  'preparedSourceAssetId',
  'resultAssetId',
  'startAssetId',
  'endAssetId',
  'thumbnailAssetId',
  'fgAssetId',
  'maskAssetId',
  'bgAssetId',
]);
