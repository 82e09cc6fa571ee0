/**
 * The fields that name stored assets, anywhere in a board body. What is missing here counts as unused: the asset is
 * neither copied with its node nor kept on the server. Whoever gives node data a new asset field adds it.
 */

export const assetIdKeys = Object.freeze([
  'assetId',
  'asset_id',
  'sourceAssetId',
  'source_asset_id',
  'originalSourceAssetId',
  'preparedSourceAssetId',
  'prepared_source_asset_id',
  'resultAssetId',
  'result_asset_id',
  'startAssetId',
  'endAssetId',
  'end_asset_id',
  'thumbnailAssetId',
  'thumbnail_asset_id',
  'previewAssetId',
  'preview_asset_id',
  'maskAssetId',
  'intentMaskAssetId',
  'baseAssetId',
  'viewAssetId',
  'inputAssetId',
  'contextAssetId',
  'selectedCropAssetId',
  'fgAssetId',
  'bgAssetId',
  'refAssetId',
  'originalRefAssetId',
  'canonicalReferenceAssetId',
  'normalizedReferenceAssetId',
  'preparedReferenceAssetId',
  'referenceVideoAssetId',
]);

export const assetIdListKeys = Object.freeze([
  'assetIds',
  'sourceAssetIds',
  'resultAssetIds',
  'referenceAssetIds',
  'mediaAssetIds',
  'videoAssetIds',
]);
