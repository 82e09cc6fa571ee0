/**
 * The names of all fields in board content that contain asset ids. If you add such a field to node data, add it here,
 * too. Otherwise its assets count as unused: they are not copied with the node, and the server deletes them. The name must
 * end with "assetId" or "assetIds": the server shows other people only the assets in such fields.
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
  'subjectAssetId',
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
