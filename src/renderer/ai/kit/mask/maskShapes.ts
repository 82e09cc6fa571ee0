/**
 * A selected part of a picture, as the shapes that were drawn one after the other. They are measured in shares of the
 * picture, so the same mask can be drawn small on the screen and in full size for a request.
 */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { AlphaMask } from '../../../../shared/vision/masks.ts';

export type MaskShape =
  /** `width` is a share of the picture's longer side. */
  | { kind: 'stroke'; mode: MaskMode; points: readonly Point[]; width: number }
  | { kind: 'polygon'; mode: MaskMode; points: readonly Point[] }
  /**
   * A ready-made selection, for example of an object that was recognized. Opaque where it selects. `isWhole` means that it
   * takes the place of everything before it.
   */
  | { kind: 'picture'; mode: MaskMode; picture: ImageBitmap; isWhole?: true }
  | { kind: 'invert' }
  | { kind: 'clear' };

export type MaskMode = 'add' | 'remove';

type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Draws the whole selection in this color; everything else stays transparent. */
export function drawMask(pen: Pen, shapes: readonly MaskShape[], color = '#ffffff'): void {
  const { width, height } = pen.canvas;
  pen.clearRect(0, 0, width, height);
  for (const shape of shapes) drawShape(pen, shape, color);
}

/** Adds one shape to a mask that is drawn already. */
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
  // A single touch is a dot.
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

/** White where the selection is, black elsewhere: the form that the image models read. */
export function maskFile(shapes: readonly MaskShape[], size: Size): Promise<Blob> {
  return joinedMaskFile([shapes], size);
}

/** White where any of the masks selects something. `mark` can draw more on it. */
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

/** For masks in which gray means something else, such as the intent mask of a layer: soft edges are gray. */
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

/** Reads a small copy, which is enough to find out whether anything is selected. */
function findEmptiness(shapes: readonly MaskShape[]): boolean {
  const adds = (shape: MaskShape | undefined) =>
    shape !== undefined && (shape.kind === 'invert' || ('mode' in shape && shape.mode === 'add'));
  if (!shapes.some(adds)) return true;
  // Something was just painted, so there is no need to read any pixels between two strokes.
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
