/**
 * Decides how a result of a different size is added to its document. A much larger result enlarges the frame, so that
 * it keeps its resolution.
 */
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { FULL_RESULT_RATIO, type SizeChoice, type SizeRule } from '../../../../shared/layers/layerStack.ts';

const TOLERANCE = 0.01;

export interface SizeDecision {
  sizeRule: SizeRule;
  /** The long edge of the result divided by that of the frame. */
  ratio: number;
  /** The frame after this result. */
  frame: PixelSize;
}

export interface SizeRuleInput {
  result: PixelSize;
  frame: PixelSize;
  choice?: SizeChoice | null;
}

export function classifyResultSize({ result, frame, choice = null }: SizeRuleInput): SizeDecision {
  if (!isSize(result)) throw codedError('layer_result_size_invalid');
  if (!isSize(frame)) throw codedError('layer_frame_size_invalid');
  const ratio = Math.max(result.width, result.height) / Math.max(frame.width, frame.height);
  if (ratio > (choice === 'full' ? 1 + TOLERANCE : FULL_RESULT_RATIO) && choice !== 'fit') {
    const grown = { width: Math.round(frame.width * ratio), height: Math.round(frame.height * ratio) };
    return { sizeRule: 'result_full', ratio, frame: grown };
  }
  return { sizeRule: ratio < 1 - TOLERANCE ? 'scale_up' : 'same', ratio, frame };
}

export function isSize({ width, height }: PixelSize): boolean {
  return [width, height].every((side) => Number.isSafeInteger(side) && side > 0);
}
