/**
 * A selected part of a picture, as the shapes that were drawn one after the other. They are measured in shares of the
 * picture, so the same mask can be drawn small on the screen and in full size for a request.
 */
import type { Point, Size } from '../../../../shared/board/model.ts';

export type MaskShape =
  /** `width` is a share of the picture's longer side. */
  | { kind: 'stroke'; mode: MaskMode; points: readonly Point[]; width: number }
  | { kind: 'polygon'; mode: MaskMode; points: readonly Point[] }
  /** A ready-made selection, for example of an object that was recognized. Opaque where it selects. */
  | { kind: 'picture'; mode: MaskMode; picture: ImageBitmap }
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
export async function maskFile(shapes: readonly MaskShape[], size: Size): Promise<Blob> {
  const surface = maskSurface(shapes, size);
  const pen = surface.getContext('2d');
  if (pen) {
    pen.globalCompositeOperation = 'destination-over';
    pen.fillStyle = '#000000';
    pen.fillRect(0, 0, size.width, size.height);
  }
  return surface.convertToBlob({ type: 'image/png' });
}

/** Reads a small copy, which is enough to find out whether anything is selected. */
export function isMaskEmpty(shapes: readonly MaskShape[]): boolean {
  if (!shapes.some((shape) => shape.kind === 'invert' || ('mode' in shape && shape.mode === 'add'))) return true;
  const side = 256;
  const pixels = maskSurface(shapes, { width: side, height: side }).getContext('2d')?.getImageData(0, 0, side, side);
  return !pixels?.data.some((value, index) => index % 4 === 3 && value > 0);
}
