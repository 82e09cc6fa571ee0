/** Selects objects in one picture. The picture is encoded once; after that, each selection is fast. */
import type { InferenceSession, Tensor } from 'onnxruntime-web/wasm';
import type { Size } from '../../../../shared/board/model.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { AlphaMask, SubjectPrompt } from '../../../../shared/vision/masks.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { rankDecoderCandidates } from '../masks/decoderCandidates.ts';
import { guidedFilterAlpha, sample } from '../masks/guidedFilter.ts';
import { type DrawRect, penOf, planarOf, readSquare } from './pixels.ts';
import { createModelSession, loadRuntime, type Runtime } from './runtime.ts';

/**
 * The worker takes over the bitmap: `open` closes it as soon as its pixels have been read twice,
 * for the encoder and for the guide.
 */
export interface SubjectPicture {
  bitmap: ImageBitmap;
  /** The addresses of the two files of the model. */
  encoder: string;
  decoder: string;
  wasmBasePath: string;
}

/**
 * `open` has to finish before the first `select`, which otherwise rejects with
 * `subject_picture_missing`.
 */
export type SubjectTasks = {
  /** Returns the size of the masks. */
  open: { argument: SubjectPicture; answer: Size };
  select: { argument: SubjectPrompt; answer: AlphaMask | null };
};

/**
 * Everything that `open` leaves for later selections. `rect` is the place of the picture in the
 * square model input, while `size` and `guide` use the resolution of the finished masks.
 */
interface OpenPicture {
  runtime: Runtime;
  decoder: InferenceSession;
  features: Record<string, Tensor>;
  size: Size;
  rect: DrawRect;
  guide: Uint8ClampedArray;
}

const SIDE = 1024;
/**
 * One cell of the mask grid covers 4 by 4 pixels of the model input (1024 / 256).
 */
const MASK_SIDE = 256;
/** Masks of larger pictures are calculated at this size, and scaled up when they are used. */
const LONGEST_SIDE = 2048;
/**
 * The factors are multiplied by 255 because the pixels are not scaled to 1 first. A red value of
 * 255 becomes (255 - 123.675) / 58.395, or about 2.25.
 */
const PIXEL_RANGE = {
  mean: [0.485, 0.456, 0.406].map((value) => value * 255),
  deviation: [0.229, 0.224, 0.225].map((value) => value * 255),
};
/**
 * The order matters: `select` treats each label below `boxStart` as a point and the others as
 * corners of the box.
 */
const LABELS = { negative: 0, positive: 1, boxStart: 2, boxEnd: 3 };
/** Higher values give the selection a softer edge. */
const SOFTNESS = 1.5;

let opened: OpenPicture | null = null;

serveTasks<SubjectTasks>({
  async open({ bitmap, encoder, decoder, wasmBasePath }) {
    const runtime = await loadRuntime(wasmBasePath);
    const options = { graphOptimizationLevel: 'disabled' } as const;
    const encoding = await createModelSession(runtime, encoder, options);
    const scale = SIDE / Math.max(bitmap.width, bitmap.height);
    // The picture keeps its aspect ratio and starts at the top left. With 4000 by 3000 pixels, the
    // scale is 0.256 and the picture covers 1024 by 768; the rest is gray.
    const rect = { x: 0, y: 0, width: bitmap.width * scale, height: bitmap.height * scale };
    const pixels = planarOf(readSquare(bitmap, SIDE, rect), PIXEL_RANGE);
    const features = await encoding.run({ image: new runtime.Tensor('float32', pixels, [1, 3, SIDE, SIDE]) });
    // Only the features are needed from here on. Releasing the encoder before the decoder is
    // created avoids holding both sessions at once.
    await encoding.release();

    // The limit of 1 prevents small pictures from being enlarged. A picture of 4000 by 3000 gets
    // masks of 2048 by 1536.
    const reduction = Math.min(1, LONGEST_SIDE / Math.max(bitmap.width, bitmap.height));
    const size = { width: Math.round(bitmap.width * reduction), height: Math.round(bitmap.height * reduction) };
    const pen = penOf(new OffscreenCanvas(size.width, size.height));
    pen.drawImage(bitmap, 0, 0, size.width, size.height);
    const guide = pen.getImageData(0, 0, size.width, size.height).data;
    bitmap.close();
    // The assignment happens only after the decoder session exists, so a failure never leaves a
    // half-opened picture behind.
    opened = {
      runtime,
      decoder: await createModelSession(runtime, decoder, options),
      features,
      size,
      rect,
      guide,
    };
    return size;
  },

  async select(prompt) {
    if (!opened) throw codedError('subject_picture_missing');
    const { runtime, decoder, features, rect } = opened;
    const marks = marksOf(prompt, rect);
    const tensor = (values: number[] | Float32Array, shape: number[]) =>
      new runtime.Tensor('float32', Float32Array.from(values), shape);
    // The features are passed on under the names the encoder gave them, so these must match the
    // input names of the decoder. The earlier mask is all zeros and marked as absent.
    const outputs = await decoder.run({
      ...features,
      point_coords: tensor(
        marks.flatMap(({ x, y }) => [x, y]),
        [1, marks.length, 2],
      ),
      point_labels: tensor(
        marks.map(({ label }) => label),
        [1, marks.length],
      ),
      mask_input: tensor(new Float32Array(MASK_SIDE * MASK_SIDE), [1, 1, MASK_SIDE, MASK_SIDE]),
      has_mask_input: tensor([0], [1]),
    });
    const masks = (outputs.masks ?? outputs.low_res_masks)?.data;
    if (!(masks instanceof Float32Array)) throw codedError('segmentation_output_invalid');
    const qualities = outputs.iou_predictions?.data;
    // Marks are in input pixels, but candidates are judged on the grid: a mark at 512 lies at 128
    // there.
    const toGrid = MASK_SIDE / SIDE;
    const [best] = rankDecoderCandidates(masks, qualities instanceof Float32Array ? qualities : undefined, {
      side: MASK_SIDE,
      prompt: {
        points: marks
          .filter(({ label }) => label < LABELS.boxStart)
          .map(({ x, y, label }) => ({ x: x * toGrid, y: y * toGrid, isPositive: label === LABELS.positive })),
      },
    });
    return best?.valid ? composeSubjectAlpha(best.logits, opened) : null;
  },
});

/**
 * Converts shares of the picture into input pixels. In a `rect` of 1024 by 768, the point (0.5,
 * 0.5) becomes (512, 384).
 */
function marksOf({ points, box }: SubjectPrompt, { x: left, y: top, width, height }: DrawRect) {
  const markAt = (xRatio: number, yRatio: number, label: number) => ({
    x: left + xRatio * width,
    y: top + yRatio * height,
    label,
  });
  const marks = points.map(({ kind, xRatio, yRatio }) => markAt(xRatio, yRatio, LABELS[kind]));
  if (!box) return marks;
  const { x1Ratio, x2Ratio, y1Ratio, y2Ratio } = box;
  // The box may have been drawn in any direction, so its corners are sorted into top left and
  // bottom right.
  return [
    ...marks,
    markAt(Math.min(x1Ratio, x2Ratio), Math.min(y1Ratio, y2Ratio), LABELS.boxStart),
    markAt(Math.max(x1Ratio, x2Ratio), Math.max(y1Ratio, y2Ratio), LABELS.boxEnd),
  ];
}

/** The grid covers the whole square input of the model, of which the picture only fills a part. */
function composeSubjectAlpha(logits: Float32Array, { size, rect, guide }: OpenPicture): AlphaMask {
  const { width, height } = size;
  const grid = { width: MASK_SIDE, height: MASK_SIDE };
  const cells = MASK_SIDE / SIDE;
  const alpha = new Uint8Array(width * height);
  for (let y = 0; y < height; y += 1) {
    // The halves align pixel centers with cell centers. With a height of 1536 and a `rect` height
    // of 768, row 0 maps to -0.4375, so `sample` also receives positions slightly outside the
    // grid.
    const row = (rect.y + ((y + 0.5) / height) * rect.height) * cells - 0.5;
    for (let x = 0; x < width; x += 1) {
      const column = (rect.x + ((x + 0.5) / width) * rect.width) * cells - 0.5;
      const logit = sample(logits, grid, column, row);
      // A logistic curve turns the logit into opacity: 0 gives 128, and 3 gives 225 instead of the
      // 243 it would give without the softness.
      alpha[y * width + x] = Math.round(255 / (1 + Math.exp(-logit / SOFTNESS)));
    }
  }
  return { width, height, alpha: guidedFilterAlpha(guide, { width, height, alpha }) };
}
