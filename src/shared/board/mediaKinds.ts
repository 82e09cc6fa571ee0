/** What the data of a node, or an asset record, shows. */
import { isRecord, recordOf } from '../records/looseValues.ts';
import { MODEL_3D_ASSET_TYPES } from './nodeKinds.ts';

export function isModel3dAsset(asset: unknown): boolean {
  if (!isRecord(asset)) return false;
  if (asset.glbUrl || asset.fbxUrl || asset.modelUrl || asset.objUrl) return true;
  const assetType = lowerText(asset.assetType);
  if (MODEL_3D_ASSET_TYPES.has(assetType)) return true;
  // "model" is also said of the model that made a picture.
  const isOf3dTool = asset.feature === 'threed' || asset.historyType === 'THREED';
  return assetType === 'model' && (isOf3dTool || lowerText(asset.mimeType ?? asset.mime).startsWith('model/'));
}

export function isMotionOrModelNode(node: unknown): boolean {
  const data = recordOf(recordOf(node).data);
  const assetType = lowerText(data.assetType || data.type);
  return (
    assetType === 'video' ||
    MODEL_3D_ASSET_TYPES.has(assetType) ||
    /^(video|model)\//.test(lowerText(data.mimeType || data.mime)) ||
    isModel3dAsset(data)
  );
}

function lowerText(value: unknown): string {
  return typeof value === 'string' ? value.toLowerCase() : '';
}
