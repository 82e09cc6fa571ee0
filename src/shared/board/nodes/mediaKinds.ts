/** Determines what the data of a node or an asset record contains, such as an image, video or 3D model. */
import { isRecord, type LooseRecord, recordOf } from '../../records/looseValues.ts';
import { MODEL_3D_ASSET_TYPES } from './nodeKinds.ts';

export function isModel3dAsset(asset: unknown): boolean {
  if (!isRecord(asset)) return false;
  if (asset.glbUrl || asset.fbxUrl || asset.modelUrl || asset.objUrl) return true;
  const assetType = lowerText(asset.assetType);
  if (MODEL_3D_ASSET_TYPES.has(assetType)) return true;
  // "model" can also refer to the AI model that created an image.
  const isOf3dTool = asset.feature === 'threed' || asset.historyType === 'THREED';
  return assetType === 'model' && (isOf3dTool || lowerText(asset.mimeType ?? asset.mime).startsWith('model/'));
}

export function isMotionOrModelNode(node: unknown): boolean {
  const data = recordOf(recordOf(node).data);
  const isVideo = lowerText(data.assetType || data.type) === 'video';
  return isVideo || lowerText(data.mimeType || data.mime).startsWith('video/') || isModelAsset(data);
}

/** Also recognizes models by their MIME type. */
export function isModelAsset(data: LooseRecord): boolean {
  return (
    MODEL_3D_ASSET_TYPES.has(lowerText(data.assetType || data.type)) ||
    lowerText(data.mimeType || data.mime).startsWith('model/') ||
    isModel3dAsset(data)
  );
}

/**
 * Returns the images that can be used as thumbnails for these nodes, in their order. Documents, videos and models have
 * a separate thumbnail.
 */
export function collectThumbnailAssets(nodes: readonly LooseRecord[]): { assetIds: string[] } {
  const ids = nodes.flatMap((node) => {
    const { assetId, thumbnailAssetId } = recordOf(node.data);
    const isPicture = node.type !== 'documentFileNode' && !isMotionOrModelNode(node);
    return [isPicture && assetId, thumbnailAssetId].filter((id) => typeof id === 'string');
  });
  return { assetIds: [...new Set(ids)] };
}

function lowerText(value: unknown): string {
  return typeof value === 'string' ? value.toLowerCase() : '';
}
