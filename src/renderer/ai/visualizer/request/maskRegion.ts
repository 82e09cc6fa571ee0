/** Calculates which part of the picture the image model receives, and its size in the result. */
import {
  longEdgeForMaterialVisualizerSize,
  type MaterialVisualizerOutputPlan,
  resolveMaterialVisualizerOutputPlan,
} from '../../../../shared/ai/materialVisualizerOutputSizePolicy.ts';
import type { ImageRect } from '../../../../shared/ai/standardAspectGeometry.ts';
import type { Size } from '../../../../shared/board/model.ts';
import type { AlphaMask } from '../../../../shared/vision/masks.ts';
import { gptSizeFor, isGpt, type Quality } from '../../tools/quality.ts';

export interface MaskRegionPlan {
  margin: number;
  outputPlan: MaterialVisualizerOutputPlan & { outputSize: Size; outputRect: ImageRect };
  providerMaxSide: number;
  providerSize: Size;
  requestedSize: string;
  sourceRect: ImageRect;
  sourceSize: Size;
}

/**
 * The margin around the selection, as a share of the picture's longer side. It shows the model the light in the
 * surroundings.
 */
const MARGIN_SHARE = 0.06;

/** Returns null if nothing is selected. The mask may be smaller than the picture. */
export function buildMaskRegionPlan(
  mask: AlphaMask,
  sourceSize: Size,
  quality: Quality = { tier: 'balanced', size: '1K' },
): MaskRegionPlan | null {
  const selected = maskBounds(mask);
  const plan = resolveMaterialVisualizerOutputPlan({ requestedSize: quality.size, sourceSize });
  const { outputSize } = plan;
  if (!selected || !outputSize) return null;
  const margin = Math.round(MARGIN_SHARE * Math.max(sourceSize.width, sourceSize.height));
  const around = widened(scaleRectBetweenSizes(selected, mask, sourceSize), margin, sourceSize);
  const sourceRect = isGpt(quality) ? withGptShape(around, sourceSize) : around;
  const outputRect = scaleRectBetweenSizes(sourceRect, sourceSize, outputSize);
  const providerMaxSide = longEdgeForMaterialVisualizerSize(plan.effectiveSize);
  const scale = Math.min(1, providerMaxSide / Math.max(outputRect.width, outputRect.height));
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  // GPT needs exactly the size of the request. The region is inserted into the picture in its own size again.
  const gptSize = isGpt(quality) ? gptSizeFor(quality, sourceRect, { isPadded: false }) : null;
  return {
    margin,
    outputPlan: { ...plan, outputSize, outputRect },
    providerMaxSide,
    providerSize: gptSize ?? { width: side(outputRect.width), height: side(outputRect.height) },
    requestedSize: plan.requestedSize,
    sourceRect,
    sourceSize,
  };
}

/** Returns the record that the server needs to insert the region into the picture again. */
export function buildClientRoi({ margin, outputPlan, sourceRect, sourceSize, ...provider }: MaskRegionPlan) {
  const { outputRect, outputSize, effectiveSize, targetLongEdge } = outputPlan;
  return {
    version: 2,
    compositionSpace: 'output',
    compositeMode: 'masked-region',
    compositeMaskSize: { height: outputRect.height, width: outputRect.width },
    effectiveSize,
    margin,
    outputRect,
    outputScale: { x: outputSize.width / sourceSize.width, y: outputSize.height / sourceSize.height },
    outputSize,
    ...provider,
    sourceRect,
    sourceSize,
    targetLongEdge,
  };
}

export function buildOutputSizeRequest({ outputPlan, requestedSize, sourceSize }: MaskRegionPlan) {
  const { effectiveSize, outputSize, sourceLongEdge, targetLongEdge } = outputPlan;
  return {
    size: effectiveSize,
    requestedSize,
    ...outputSize,
    sourceWidth: sourceSize.width,
    sourceHeight: sourceSize.height,
    sourceAspectRatio: Number((sourceSize.width / sourceSize.height).toFixed(6)),
    sourceLongEdge,
    targetLongEdge,
  };
}

/** Returns a rectangle of at least one pixel that lies inside the target. */
export function scaleRectBetweenSizes({ x, y, width, height }: ImageRect, from: Size, to: Size): ImageRect {
  const [across, down] = [to.width / from.width, to.height / from.height];
  const left = Math.min(to.width - 1, Math.max(0, Math.round(x * across)));
  const top = Math.min(to.height - 1, Math.max(0, Math.round(y * down)));
  const right = Math.min(to.width, Math.max(left + 1, Math.round((x + width) * across)));
  const bottom = Math.min(to.height, Math.max(top + 1, Math.round((y + height) * down)));
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function widened({ x, y, width, height }: ImageRect, margin: number, size: Size): ImageRect {
  const [left, top] = [Math.max(0, x - margin), Math.max(0, y - margin)];
  return {
    x: left,
    y: top,
    width: Math.min(size.width, x + width + margin) - left,
    height: Math.min(size.height, y + height + margin) - top,
  };
}

/** Extends a narrow region, because one side of a GPT request may be at most three times as long as the other. */
function withGptShape({ x, y, width, height }: ImageRect, size: Size): ImageRect {
  const extended = (start: number, length: number, other: number, limit: number) => {
    const wanted = Math.min(limit, Math.max(length, Math.ceil(other / MOST_GPT_RATIO)));
    const from = Math.min(limit - wanted, Math.max(0, start - Math.floor((wanted - length) / 2)));
    return [from, wanted] as const;
  };
  const [left, wide] = extended(x, width, height, size.width);
  const [top, high] = extended(y, height, width, size.height);
  return { x: left, y: top, width: wide, height: high };
}

const MOST_GPT_RATIO = 3;

/** Returns null if nothing is selected. */
export function maskBounds({ width, height, alpha }: AlphaMask): ImageRect | null {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0; y < height; y += 1) {
    const row = alpha.subarray(y * width, (y + 1) * width);
    const first = row.findIndex((value) => value > 0);
    if (first < 0) continue;
    left = Math.min(left, first);
    right = Math.max(
      right,
      row.findLastIndex((value) => value > 0),
    );
    top = Math.min(top, y);
    bottom = y;
  }
  return right < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}
