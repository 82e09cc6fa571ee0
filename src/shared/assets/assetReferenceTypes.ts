/**
 * How a reference names who uses an asset: the type is the kind of holder and of place inside it, the id names both in a
 * fixed text. The server keeps them, so no text here may ever change.
 */

/** Of every asset that a person holds, as opposed to an organization. */
export const USER_ASSET_SCOPE = 'user_asset';

export const PAGE_IMAGE_REF_TYPE = 'page_image';
export const LOCAL_LIBRARY_ITEM_REF_TYPE = 'local_library_item';
export const ONLINE_LIBRARY_ITEM_REF_TYPE = 'online_library_item';

/** Each group is released together when its holder goes. */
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

/** Keys that name an asset anywhere in the options of a generation. */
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
