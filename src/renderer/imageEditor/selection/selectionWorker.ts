/** Calculates selections that need all pixels of a document. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { AlphaMask } from '../../../shared/vision/masks.ts';
import { serveTasks } from '../../platform/workers/serveTasks.ts';
import { type ByteMask, boundsOfMask, type FloodOptions, floodMask, outlineOfMask } from './pixelMask.ts';

/**
 * `new` needs no calculation, so the `combine` task excludes it.
 */
export type Combination = 'new' | 'add' | 'subtract' | 'intersect';

/** A selection in the form in which it is sent to the window. */
export interface SentSelection extends Rect {
  /**
   * Covers only the box of the selection, not the whole document. Selected pixels are opaque, all
   * others transparent.
   */
  mask: ImageBitmap;
  /**
   * An SVG path in document pixels, not relative to the box.
   */
  outline: string;
}

/** A horizontal band of a picture. */
export interface PictureBand {
  /**
   * The distance from the top of the document at which the band is drawn.
   */
  top: number;
  picture: ImageBitmap;
}

/**
 * Every task answers with null if no pixel ends up selected.
 */
export type SelectionTasks = {
  /** Selects by color. The bands together cover the document. */
  flood: {
    argument: { frame: Size; bands: readonly PictureBand[]; at: Point } & FloodOptions;
    answer: SentSelection | null;
  };
  /** Both outlines are in document pixels. */
  combine: {
    argument: { frame: Size; first: string; second: string; by: Exclude<Combination, 'new'> };
    answer: SentSelection | null;
  };
  /** Enlarges or shrinks a selection by a number of pixels. */
  resize: { argument: { frame: Size; outline: string; by: number }; answer: SentSelection | null };
  /** The mask may have a lower resolution than the document. */
  fromAlpha: { argument: { frame: Size; alpha: AlphaMask }; answer: SentSelection | null };
};

serveTasks<SelectionTasks>({
  async flood({ frame, bands, at, ...options }, { transfer }) {
    const { width, height } = frame;
    // The bands are joined into one picture first, because a connected area can cross the border
    // between two bands.
    const pen = penFor(frame);
    for (const { top, picture } of bands) {
      pen.drawImage(picture, 0, top);
      // The band was transferred to this worker, and its pixels are now on the canvas. Closing it
      // frees its memory before the next one is drawn.
      picture.close();
    }
    const { data } = pen.getImageData(0, 0, width, height);
    return sent(floodMask(data, { width, height }, at, options), transfer);
  },
  async combine({ frame, first, second, by }, { transfer }) {
    const pen = penFor(frame);
    pen.fill(new Path2D(first));
    // The second outline is painted over the first: `destination-out` erases the first where they
    // overlap, and `destination-in` keeps only the overlap. The fill color doesn't matter, since
    // `maskOf` reads only the alpha channel.
    const operations = { add: 'source-over', subtract: 'destination-out', intersect: 'destination-in' } as const;
    pen.globalCompositeOperation = operations[by];
    pen.fill(new Path2D(second));
    return sent(maskOf(pen, frame), transfer);
  },
  async resize({ frame, outline, by }, { transfer }) {
    const pen = penFor(frame);
    const path = new Path2D(outline);
    pen.fill(path);
    // A stroke is centered on the path, so half of its width lies on each side. With `by` 3 or -3,
    // the line is 6 pixels wide and reaches 3 pixels outward and inward. The outer half enlarges
    // the filled area; for a negative number, the inner half is erased from it.
    pen.lineWidth = 2 * Math.abs(by);
    pen.lineJoin = 'round';
    if (by < 0) pen.globalCompositeOperation = 'destination-out';
    pen.stroke(path);
    return sent(maskOf(pen, frame), transfer);
  },
  async fromAlpha({ frame, alpha }, { transfer }) {
    // Only the alpha bytes are filled in. The colors stay 0, as `maskOf` ignores them.
    const pixels = new Uint8ClampedArray(alpha.alpha.length * 4);
    for (let index = 0; index < alpha.alpha.length; index += 1) pixels[index * 4 + 3] = alpha.alpha[index] ?? 0;
    const small = penFor(alpha);
    small.putImageData(new ImageData(pixels, alpha.width, alpha.height), 0, 0);
    // `putImageData` can't scale, so the mask is drawn from a small canvas onto one of the
    // document's size. Smoothing creates values in between, which `maskOf` then divides at 128.
    const pen = penFor(frame);
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(small.canvas, 0, 0, frame.width, frame.height);
    return sent(maskOf(pen, frame), transfer);
  },
});

function penFor({ width, height }: Size): OffscreenCanvasRenderingContext2D {
  // The pixels of these canvases are read back, which this option makes faster.
  const pen = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('This window cannot draw');
  return pen;
}

function maskOf(pen: OffscreenCanvasRenderingContext2D, { width, height }: Size): ByteMask {
  const { data } = pen.getImageData(0, 0, width, height);
  const bytes = new Uint8Array(width * height);
  // Turns soft edges into hard ones: an alpha of 127 is not selected, 128 is.
  for (let index = 0; index < bytes.length; index += 1) bytes[index] = (data[index * 4 + 3] ?? 0) >= 128 ? 1 : 0;
  return { bytes, width, height };
}

/** Returns null if nothing is selected. */
async function sent(mask: ByteMask, transfer: (...moved: Transferable[]) => void): Promise<SentSelection | null> {
  // The mask is cut to its box, so that the bitmap and the outline cover no more than needed. The
  // box is then passed to `outlineOfMask` as the offset, which moves the path back to document
  // pixels. With a box at 10, 20, a path that starts in its corner begins with `M10 20`.
  const box = boundsOfMask(mask);
  if (!box) return null;
  const inside = cropped(mask, box);
  const pixels = new Uint8ClampedArray(inside.bytes.length * 4);
  for (let index = 0; index < inside.bytes.length; index += 1) pixels[index * 4 + 3] = inside.bytes[index] ? 255 : 0;
  const bitmap = await createImageBitmap(new ImageData(pixels, box.width, box.height));
  transfer(bitmap);
  return { ...box, mask: bitmap, outline: outlineOfMask(inside, box) };
}

function cropped({ bytes, width }: ByteMask, box: Rect): ByteMask {
  const inside = new Uint8Array(box.width * box.height);
  for (let row = 0; row < box.height; row += 1) {
    // The index of the row's first pixel in the large mask. With a width of 100 and a box at 10,
    // 20, the first row starts at 2010.
    const from = (box.y + row) * width + box.x;
    inside.set(bytes.subarray(from, from + box.width), row * box.width);
  }
  return { bytes: inside, width: box.width, height: box.height };
}
