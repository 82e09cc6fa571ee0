/** Creates a layer from an AI result: aligns it with the image that the AI received, and finds what it has changed. */
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { LayerAnalysis } from '../../../../shared/channels/layers.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LayerEngine, MAX_FRAME_PIXELS, type SizeChoice } from '../../../../shared/layers/layerStack.ts';
import { alignResultToInput, warpToFrame } from './layerAlign.ts';
import {
  computeChangeMask,
  encodeMask,
  fullMaskPng,
  maskOutsideMarks,
  readIntentMask,
  unionChangeMasks,
  workSize,
} from './layerChangeMask.ts';
import { percentile } from './layerImageMath.ts';
import { type LayerPicture, pictureAt, uprightSize } from './layerPictures.ts';
import { classifyResultSize } from './layerSizeRule.ts';

export { composeLayers } from './layerComposite.ts';

const WHITE = [255, 255, 255];

/**
 * Images arrive encoded. Only the two buffers and `frame` are required, and `analyzeLayer` sets
 * defaults for the options.
 */
export interface AnalysisInput {
  /** The encoded image that the AI received. */
  inputBuffer: Uint8Array;
  resultBuffer: Uint8Array;
  intentMaskBuffer?: Uint8Array | null;
  /** The size of the document before this result. */
  frame: PixelSize;
  engine?: LayerEngine;
  sizeChoice?: SizeChoice | null;
  /**
   * Skips the comparison, so the mask covers the full result even where nothing changed.
   */
  whole?: boolean;
  /**
   * Also accepts changes found without the intent mask. It has no effect if there is no intent
   * mask.
   */
  open?: boolean;
}

export interface AnalyzedLayer extends LayerAnalysis {
  maskPng: Uint8Array;
}

/**
 * Alignment always runs, because even a layer with a full mask needs `align`. The change mask is
 * then computed at a reduced working size and encoded for the final frame.
 */
export async function analyzeLayer(input: AnalysisInput): Promise<AnalyzedLayer> {
  const { inputBuffer, resultBuffer, engine = 'gpt', sizeChoice = null, whole = false, open = false } = input;
  const result = await uprightSize(resultBuffer);
  const { sizeRule, frame } = classifyResultSize({ result, frame: input.frame, choice: sizeChoice });
  // The size rule can return another frame than `input.frame`, so the limit is checked on its
  // answer, before the costly alignment.
  if (frame.width * frame.height > MAX_FRAME_PIXELS) throw codedError('layer_frame_too_large');
  const drift = { inputBuffer, resultBuffer, resultWidth: result.width, resultHeight: result.height };
  const { align, report } = await alignResultToInput(drift);
  const layer = { align, sizeRule, frame };
  if (sizeRule === 'result_full') return { ...layer, ...(await fullMask()), report: { ...report } };
  if (whole) return { ...layer, ...(await fullMask()), report: { ...report, whole } };

  const size = workSize(input.frame);
  // Keeps the proportions of the result, not those of the frame: at a working width of 1000, a
  // result of 1536 × 1024 gets 667 rows. Very wide results still get 8 rows.
  const reducedHeight = Math.max(8, Math.round((size.width * result.height) / result.width));
  const received = await pictureAt(inputBuffer, size);
  const reduced = await pictureAt(resultBuffer, { width: size.width, height: reducedHeight });
  const intent = input.intentMaskBuffer ? await readIntentMask(input.intentMaskBuffer, size) : null;
  const { rgb: warped, coverage } = warpToFrame({ ...reduced, pixels: fillTransparent(reduced, WHITE) }, align, size);
  // This must follow the warp, because the background color is read from the aligned result at the
  // same pixel positions.
  const sent = fillTransparent(received, backgroundOf(received, warped));
  const fitMask = intent && maskOutsideMarks(intent, size);
  const request = { ...size, input: sent, warped, coverage, fitMask, engine };
  const marked = computeChangeMask({ ...request, intent });
  const isOpen = open && intent !== null;
  // The second pass omits `intent` but keeps `fitMask`, so both passes share the other inputs.
  const mask = isOpen ? unionChangeMasks(marked, computeChangeMask(request)) : marked;
  return {
    ...layer,
    maskPng: await encodeMask(mask.soft, size, frame),
    coverage: mask.coverage,
    empty: mask.empty,
    report: { ...report, floors: mask.floors, intent: intent !== null, ...(isOpen && { open }) },
  };
}

/**
 * AI models return cut-outs on a background color of their own. Without the same color behind the image that was sent,
 * the whole background would count as a change.
 */
function backgroundOf({ alpha }: LayerPicture, warped: Uint8Array): readonly number[] {
  // Partly transparent pixels are left out, because their color is mixed with the subject.
  const transparent = Array.from(alpha ?? []).flatMap((value, i) => (value === 0 ? [i] : []));
  if (transparent.length === 0) return WHITE;
  // Takes the median of each channel, so a few changed pixels barely shift the color.
  return [0, 1, 2].map((channel) =>
    percentile(
      Float32Array.from(transparent, (i) => warped[i * 3 + channel] ?? 0),
      0.5,
    ),
  );
}

/**
 * Without transparency this returns the original array, not a copy, so callers must not write to
 * it. Otherwise it mixes by alpha: a value of 100 with alpha 51 over white becomes 100 × 0.2 + 255
 * × 0.8 = 224.
 */
function fillTransparent({ pixels, alpha }: LayerPicture, color: readonly number[]): Uint8Array {
  if (!alpha) return pixels;
  return pixels.map((value, at) => {
    const share = (alpha[Math.floor(at / 3)] ?? 0) / 255;
    return Math.round(value * share + (color[at % 3] ?? 0) * (1 - share));
  });
}

async function fullMask(): Promise<Pick<AnalyzedLayer, 'maskPng' | 'coverage' | 'empty'>> {
  return { maskPng: await fullMaskPng(), coverage: 1, empty: false };
}
