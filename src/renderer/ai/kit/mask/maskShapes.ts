/**
 * A selection in a picture, stored as the list of shapes that the user has drawn. Coordinates are shares of the
 * picture's sides, so the same mask can be drawn small on the screen and in full size for a request.
 */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { AlphaMask } from '../../../../shared/vision/masks.ts';

export type MaskShape =
  /** `width` is a share of the picture's longer side. */
  | { kind: 'stroke'; mode: MaskMode; points: readonly Point[]; width: number }
  | { kind: 'polygon'; mode: MaskMode; points: readonly Point[] }
  /**
   * A finished selection, for example a detected object. It is opaque where something is selected. With `isWhole`, it
   * replaces all shapes before it.
   */
  | { kind: 'picture'; mode: MaskMode; picture: ImageBitmap; isWhole?: true }
  | { kind: 'invert' }
  | { kind: 'clear' };

export type MaskMode = 'add' | 'remove';

type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Draws the whole selection in this color. Everything else stays transparent. */
export function drawMask(pen: Pen, shapes: readonly MaskShape[], color = '#ffffff'): void {
  const { width, height } = pen.canvas;
  pen.clearRect(0, 0, width, height);
  for (const shape of shapes) drawShape(pen, shape, color);
}

/** Adds one shape to a mask that is already drawn. */
export function drawShape(pen: Pen, shape: MaskShape, color = '#ffffff'): void {
  const { width, height } = pen.canvas;
  pen.save();
  pen.fillStyle = color;
  pen.strokeStyle = color;
  if (shape.kind === 'clear') pen.clearRect(0, 0, width, height);
  else if (shape.kind === 'invert') {
    pen.globalCompositeOperation = 'xor';
    pen.fillRect(0, 0, width, height);
  } else {
    if (shape.kind === 'picture' && shape.isWhole) pen.clearRect(0, 0, width, height);
    pen.globalCompositeOperation = shape.mode === 'add' ? 'source-over' : 'destination-out';
    if (shape.kind === 'picture') drawSelection(pen, shape.picture, color);
    else drawPath(pen, shape);
  }
  pen.restore();
}

function drawPath(pen: Pen, shape: Extract<MaskShape, { points: readonly Point[] }>): void {
  const { width, height } = pen.canvas;
  pen.beginPath();
  for (const { x, y } of shape.points) pen.lineTo(x * width, y * height);
  if (shape.kind === 'polygon') {
    pen.fill('evenodd');
    return;
  }
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  pen.lineWidth = Math.max(1, shape.width * Math.max(width, height));
  // A stroke with a single point is drawn as a dot.
  const [first] = shape.points;
  if (first && shape.points.length === 1) pen.lineTo(first.x * width + 0.01, first.y * height);
  pen.stroke();
}

function drawSelection(pen: Pen, picture: ImageBitmap, color: string): void {
  const { width, height } = pen.canvas;
  const surface = new OffscreenCanvas(width, height);
  const colored = surface.getContext('2d');
  if (!colored) return;
  colored.drawImage(picture, 0, 0, width, height);
  colored.globalCompositeOperation = 'source-in';
  colored.fillStyle = color;
  colored.fillRect(0, 0, width, height);
  pen.drawImage(surface, 0, 0);
}

export function maskSurface(shapes: readonly MaskShape[], { width, height }: Size): OffscreenCanvas {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  drawMask(pen, shapes);
  return surface;
}

/** Returns a mask that is white inside the selection and black elsewhere, which is the format of the image models. */
export function maskFile(shapes: readonly MaskShape[], size: Size): Promise<Blob> {
  return joinedMaskFile([shapes], size);
}

/** Returns a mask that is white where at least one of the selections is. `mark` can draw additional areas on it. */
export async function joinedMaskFile(
  masks: readonly (readonly MaskShape[])[],
  size: Size,
  mark?: (pen: OffscreenCanvasRenderingContext2D) => void,
): Promise<Blob> {
  const surface = new OffscreenCanvas(size.width, size.height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  pen.fillStyle = '#000000';
  pen.fillRect(0, 0, size.width, size.height);
  for (const shapes of masks) pen.drawImage(maskSurface(shapes, size), 0, 0);
  mark?.(pen);
  return surface.convertToBlob({ type: 'image/png' });
}

/** Removes soft edges, for masks in which gray has a special meaning, such as the intent mask of a layer. */
export function hardenEdges(pen: OffscreenCanvasRenderingContext2D): void {
  const { width, height } = pen.canvas;
  const image = pen.getImageData(0, 0, width, height);
  for (let at = 0; at < image.data.length; at += 4) image.data.fill((image.data[at] ?? 0) > 127 ? 255 : 0, at, at + 3);
  pen.putImageData(image, 0, 0);
}

const emptiness = new WeakMap<readonly MaskShape[], boolean>();

export function isMaskEmpty(shapes: readonly MaskShape[]): boolean {
  const known = emptiness.get(shapes) ?? findEmptiness(shapes);
  emptiness.set(shapes, known);
  return known;
}

/** Reads a small copy of the mask, which is sufficient to find out whether anything is selected. */
function findEmptiness(shapes: readonly MaskShape[]): boolean {
  const adds = (shape: MaskShape | undefined) =>
    shape !== undefined && (shape.kind === 'invert' || ('mode' in shape && shape.mode === 'add'));
  if (!shapes.some(adds)) return true;
  // After a stroke that adds to the selection, it can't be empty. This avoids reading pixels between two strokes.
  const last = shapes.at(-1);
  if (last?.kind === 'stroke' && adds(last)) return false;
  return !alphaOf(shapes, { width: 256, height: 256 }).alpha.some((value) => value > 0);
}

export function alphaOf(shapes: readonly MaskShape[], size: Size): AlphaMask {
  const pixels = maskSurface(shapes, size).getContext('2d')?.getImageData(0, 0, size.width, size.height).data;
  const alpha = new Uint8Array(size.width * size.height);
  for (let at = 0; at < alpha.length; at += 1) alpha[at] = pixels?.[at * 4 + 3] ?? 0;
  return { ...size, alpha };
}

export async function shapeOfAlpha(
  { width, height, alpha }: AlphaMask,
  mode: MaskMode = 'add',
): Promise<Extract<MaskShape, { kind: 'picture' }>> {
  const pixels = new ImageData(width, height);
  pixels.data.fill(255);
  for (let at = 0; at < alpha.length; at += 1) pixels.data[at * 4 + 3] = alpha[at] ?? 0;
  return { kind: 'picture', mode, picture: await createImageBitmap(pixels) };
}
