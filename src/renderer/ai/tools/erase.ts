/** Removes the objects that the user has painted over, and fills the gap. */

import type { Size } from '../../../shared/board/model.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { type Restore, requireSource, type SubmitTool } from './tool.ts';

export type EraseSettings = {
  /** The picture on which the mask was drawn. */
  sourceAssetId: string;
  /** The id of a mask that is white where objects are removed. It has the size of the prepared picture. */
  maskAssetId: string;
  /**
   * The picture that the provider receives. It is a smaller copy if the source is larger than the provider supports.
   */
  preparedSourceAssetId: string;
  width: number;
  height: number;
  originalWidth: number;
  originalHeight: number;
};

/** The maximum longer side of the pictures that the provider works with. */
const WORKING_SIDE = 1440;

export interface WorkingSize extends Size {
  scale: number;
  wasDownscaled: boolean;
}

/** Returns null for a picture without a size. */
export function magicEraseWorkingSize({ width, height }: Size, longestSide = WORKING_SIDE): WorkingSize | null {
  const [wide, high] = [width, height].map((side) => Math.max(0, Math.round(side) || 0)) as [number, number];
  if (!wide || !high) return null;
  const scale = Math.min(1, longestSide / Math.max(wide, high));
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: scaled(wide), height: scaled(high), scale, wasDownscaled: scale < 0.999 };
}

export const submitErase: SubmitTool = async ({ request, settings, source, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const dimensions = { width: Number(settings.width), height: Number(settings.height) };
  const originalDimensions = { width: Number(settings.originalWidth), height: Number(settings.originalHeight) };
  const preparedSourceAssetId = textOf(settings.preparedSourceAssetId) || assetId;
  return invoke('magic-erase:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    preparedSourceAssetId,
    maskAssetId: textOf(settings.maskAssetId),
    maskMime: 'image/png',
    dimensions,
    maskDimensions: dimensions,
    providerImageSize: dimensions,
    originalDimensions,
    outputWasDownscaled: preparedSourceAssetId !== assetId,
  });
};

/** The page creates the other settings again from the selection. */
export const restoreErase: Restore = ({ options }) => ({
  sourceAssetId: textOf(options.sourceAssetId),
  maskAssetId: textOf(options.maskAssetId),
});
