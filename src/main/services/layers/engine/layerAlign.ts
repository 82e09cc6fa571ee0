/**
 * Image models redraw the whole image, often slightly scaled and shifted. This module measures that drift and redraws a
 * result without it. An alignment is stored in fractions of the image size, so it is valid for any resolution.
 */
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { LayerAlign } from '../../../../shared/layers/layerStack.ts';
import { openPixels, pictureOf, type RgbPicture } from './layerPictures.ts';

export const IDENTITY: LayerAlign = Object.freeze({ sx: 1, sy: 1, tx: 0, ty: 0 });

/** From coarse to fine. */
const LEVEL_WIDTHS = [96, 192, 384, 768];
const MAX_SCALE_DELTA = 0.08;
const MAX_SHIFT = 0.08;
const MIN_NCC_GAIN = 0.002;
/** Aligned edits of one scene reach 0.5 to 0.95, unrelated images almost 0. */
const MIN_MATCH = 0.25;
const MIN_DRIFT_PX = 0.35;
/** The number of shifts that are tried first on each side, so that the search starts close to the best one. */
const GRID_STEPS = 6;
const GRID_STEP = 0.01;
const PARAMETERS = ['sx', 'sy', 'tx', 'ty'] as const;

export interface AlignmentReport {
  driftApplied: boolean;
  /** The distance in pixels by which the drift moves the farthest corner of the result. */
  driftPixels: number;
  matchBefore: number;
  matchAfter: number;
}

export interface AlignmentRequest {
  inputBuffer: Uint8Array;
  resultBuffer: Uint8Array;
  resultWidth: number;
  resultHeight: number;
}

interface EdgeImage extends PixelSize {
  edges: Float32Array;
}

interface Match {
  align: LayerAlign;
  score: number;
}

export async function alignResultToInput(
  request: AlignmentRequest,
): Promise<{ align: LayerAlign; report: AlignmentReport }> {
  const { align, score, unmoved } = await measureDrift(request);
  const moved = driftPixels(align, { width: request.resultWidth, height: request.resultHeight });
  const driftApplied =
    withinBounds(align) && score >= MIN_MATCH && score - unmoved >= MIN_NCC_GAIN && moved >= MIN_DRIFT_PX;
  const { sx, sy, tx, ty } = align;
  return {
    align: driftApplied ? { sx: rounded(sx, 5), sy: rounded(sy, 5), tx: rounded(tx, 5), ty: rounded(ty, 5) } : IDENTITY,
    report: {
      driftApplied,
      driftPixels: rounded(moved, 2),
      matchBefore: rounded(unmoved, 4),
      matchAfter: rounded(score, 4),
    },
  };
}

async function measureDrift(request: AlignmentRequest): Promise<Match & { unmoved: number }> {
  const { inputBuffer, resultBuffer, resultWidth, resultHeight } = request;
  const [before, after] = await Promise.all([pictureOf(inputBuffer), pictureOf(resultBuffer)]);
  let best: Match = { align: IDENTITY, score: -1 };
  let unmoved = -1;
  for (const [level, levelWidth] of LEVEL_WIDTHS.entries()) {
    const width = Math.min(levelWidth, resultWidth);
    const size = { width, height: Math.max(8, Math.round((width * resultHeight) / resultWidth)) };
    const [input, result] = await Promise.all([edgeImage(before, size), edgeImage(after, size)]);
    const scoreOf = (align: LayerAlign) => correlation(input, result, align);
    unmoved = scoreOf(IDENTITY);
    const start = level === 0 ? bestShift(scoreOf, unmoved) : best.align;
    const [startStep, minStep] = level === 0 ? [0.02, 0.0025] : [4 / width, 0.25 / width];
    best = patternSearch(scoreOf, start, startStep, minStep);
    if (width === resultWidth) break;
  }
  return { ...best, unmoved };
}

/** The picture must have no alpha channel. sharp would only remove it after resizing, which moves the edges of transparent areas. */
async function edgeImage(picture: RgbPicture, { width, height }: PixelSize): Promise<EdgeImage> {
  const gray = openPixels(picture).resize({ width, height, fit: 'fill', kernel: 'lanczos3' }).grayscale().blur(0.8);
  return { edges: gradientMagnitude(await gray.extractChannel(0).raw().toBuffer(), width, height), width, height };
}

function gradientMagnitude(gray: Uint8Array, width: number, height: number): Float32Array {
  const edges = new Float32Array(width * height);
  const valueAt = (at: number) => gray[at] ?? 0;
  for (let y = 1; y < height - 1; y += 1) {
    for (let x = 1; x < width - 1; x += 1) {
      const at = y * width + x;
      edges[at] = Math.hypot(valueAt(at + 1) - valueAt(at - 1), valueAt(at + width) - valueAt(at - width));
    }
  }
  return edges;
}

/** Interpolates between pixels. The point must be inside the image. */
function sampleBilinear(image: Float32Array, width: number, x: number, y: number): number {
  const left = Math.floor(x);
  const top = Math.floor(y);
  const at = top * width + left;
  const a = image[at] ?? 0;
  const b = image[at + 1] ?? 0;
  const c = image[at + width] ?? 0;
  const d = image[at + width + 1] ?? 0;
  const upper = a + (b - a) * (x - left);
  const lower = c + (d - c) * (x - left);
  return upper + (lower - upper) * (y - top);
}

/** Returns a value from -1 to 1. It is -1 if the images overlap too little, or if one has no edges. */
function correlation(input: EdgeImage, result: EdgeImage, { sx, sy, tx, ty }: LayerAlign): number {
  const { width, height } = input;
  const [middleX, middleY] = [(width - 1) / 2, (height - 1) / 2];
  let count = 0;
  let [sumT, sumV, sumTT, sumVV, sumTV] = [0, 0, 0, 0, 0];
  for (let y = 2; y <= height - 3; y += 1) {
    const fromY = middleY + sy * (y - middleY) + ty * height;
    if (fromY < 1 || fromY > height - 3) continue;
    for (let x = 2; x <= width - 3; x += 1) {
      const fromX = middleX + sx * (x - middleX) + tx * width;
      if (fromX < 1 || fromX > width - 3) continue;
      const t = input.edges[y * width + x] ?? 0;
      const v = sampleBilinear(result.edges, width, fromX, fromY);
      count += 1;
      sumT += t;
      sumV += v;
      sumTT += t * t;
      sumVV += v * v;
      sumTV += t * v;
    }
  }
  if (count < (width * height) / 2) return -1;
  const covariance = sumTV - (sumT * sumV) / count;
  const [varianceT, varianceV] = [sumTT - (sumT * sumT) / count, sumVV - (sumV * sumV) / count];
  return varianceT > 0 && varianceV > 0 ? covariance / Math.sqrt(varianceT * varianceV) : -1;
}

function bestShift(scoreOf: (align: LayerAlign) => number, unmoved: number): LayerAlign {
  let best: Match = { align: IDENTITY, score: unmoved };
  for (let x = -GRID_STEPS; x <= GRID_STEPS; x += 1) {
    for (let y = -GRID_STEPS; y <= GRID_STEPS; y += 1) {
      const align = { sx: 1, sy: 1, tx: x * GRID_STEP, ty: y * GRID_STEP };
      const score = scoreOf(align);
      if (score > best.score) best = { align, score };
    }
  }
  return best.align;
}

/** Changes one number at a time, in smaller and smaller steps. */
function patternSearch(
  scoreOf: (align: LayerAlign) => number,
  start: LayerAlign,
  startStep: number,
  minStep: number,
): Match {
  let best: Match = { align: start, score: scoreOf(start) };
  for (let step = startStep; step >= minStep; ) {
    let isBetter = false;
    for (const parameter of PARAMETERS) {
      for (const move of [step, -step]) {
        const align = { ...best.align, [parameter]: best.align[parameter] + move };
        if (!withinBounds(align)) continue;
        const score = scoreOf(align);
        if (score <= best.score) continue;
        best = { align, score };
        isBetter = true;
      }
    }
    if (!isBetter) step /= 2;
  }
  return best;
}

function withinBounds({ sx, sy, tx, ty }: LayerAlign): boolean {
  return (
    Math.max(Math.abs(sx - 1), Math.abs(sy - 1)) <= MAX_SCALE_DELTA && Math.max(Math.abs(tx), Math.abs(ty)) <= MAX_SHIFT
  );
}

function driftPixels({ sx, sy, tx, ty }: LayerAlign, { width, height }: PixelSize): number {
  const across = Math.abs(sx - 1) * (width / 2) + Math.abs(tx * width);
  const down = Math.abs(sy - 1) * (height / 2) + Math.abs(ty * height);
  return Math.max(across, down);
}

function rounded(value: number, digits: number): number {
  return Number(value.toFixed(digits));
}

export interface Warped {
  /** Black outside the result. */
  rgb: Uint8Array;
  /** 1 for each pixel that the result covers. */
  coverage: Uint8Array;
}

/** A range of rows in the output. */
export interface RowRange {
  from: number;
  to: number;
}

/** Scales a result to the frame and removes its drift. With `rows`, only that part of the frame is made. */
export function warpToFrame(
  { pixels, width, height }: RgbPicture,
  { sx, sy, tx, ty }: LayerAlign,
  out: PixelSize,
  rows: RowRange = { from: 0, to: out.height },
): Warped {
  const columns = columnsOf({ width, out: out.width, scale: sx, shift: tx });
  const rgb = new Uint8Array((rows.to - rows.from) * out.width * 3);
  const coverage = new Uint8Array((rows.to - rows.from) * out.width);
  const middle = (height - 1) / 2;
  for (let y = rows.from; y < rows.to; y += 1) {
    const center = ((y + 0.5) * height) / out.height - 0.5;
    const from = middle + sy * (center - middle) + ty * height;
    if (from < -0.5 || from > height - 0.5) continue;
    const inside = Math.min(height - 1, Math.max(0, from));
    const top = Math.floor(inside);
    const down = inside - top;
    const [upper, lower] = [top * width * 3, Math.min(height - 1, top + 1) * width * 3];
    let at = (y - rows.from) * out.width;
    for (let x = 0; x < out.width; x += 1, at += 1) {
      const left = columns.left[x] ?? -1;
      if (left < 0) continue;
      const right = columns.right[x] ?? left;
      const across = columns.weight[x] ?? 0;
      coverage[at] = 1;
      for (let channel = 0; channel < 3; channel += 1) {
        const a = pixels[upper + left + channel] ?? 0;
        const c = pixels[lower + left + channel] ?? 0;
        const above = a + ((pixels[upper + right + channel] ?? 0) - a) * across;
        const below = c + ((pixels[lower + right + channel] ?? 0) - c) * across;
        rgb[at * 3 + channel] = Math.floor(above + (below - above) * down + 0.5);
      }
    }
  }
  return { rgb, coverage };
}

/** Maps each column of the frame to a byte offset within a row of the result, or to -1 outside the result. */
function columnsOf({ width, out, scale, shift }: { width: number; out: number; scale: number; shift: number }) {
  const [left, right, weight] = [new Int32Array(out).fill(-1), new Int32Array(out), new Float64Array(out)];
  const middle = (width - 1) / 2;
  for (let x = 0; x < out; x += 1) {
    const center = ((x + 0.5) * width) / out - 0.5;
    const from = middle + scale * (center - middle) + shift * width;
    if (from < -0.5 || from > width - 0.5) continue;
    const inside = Math.min(width - 1, Math.max(0, from));
    const column = Math.floor(inside);
    left[x] = column * 3;
    right[x] = Math.min(width - 1, column + 1) * 3;
    weight[x] = inside - column;
  }
  return { left, right, weight };
}
