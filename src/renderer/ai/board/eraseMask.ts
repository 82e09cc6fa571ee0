/** What was brushed over a picture, drawn for the eye and for the provider. */
import type { Point, Size } from '../../../shared/board/model.ts';

export interface BrushStroke {
  /** In shares of the picture's sides. */
  points: readonly Point[];
  /** In shares of its longer side. */
  width: number;
}

export function drawStrokes(surface: CanvasRenderingContext2D, strokes: readonly BrushStroke[], colour: string): void {
  const { width, height } = surface.canvas;
  surface.clearRect(0, 0, width, height);
  surface.lineCap = 'round';
  surface.lineJoin = 'round';
  surface.strokeStyle = colour;
  for (const { points, width: share } of strokes) {
    surface.lineWidth = Math.max(1, share * Math.max(width, height));
    surface.beginPath();
    for (const { x, y } of points) surface.lineTo(x * width, y * height);
    // A single touch is a dot.
    const [first] = points;
    if (first && points.length === 1) surface.lineTo(first.x * width + 0.01, first.y * height);
    surface.stroke();
  }
}

/** White on black, without the head of a data address. */
export function maskOf(strokes: readonly BrushStroke[], size: Size): string {
  const surface = surfaceOf(size);
  drawStrokes(surface, strokes, '#ffffff');
  surface.globalCompositeOperation = 'destination-over';
  surface.fillStyle = '#000000';
  surface.fillRect(0, 0, size.width, size.height);
  return encoded(surface);
}

export function resized(picture: HTMLImageElement, size: Size): string {
  const surface = surfaceOf(size);
  surface.imageSmoothingQuality = 'high';
  surface.drawImage(picture, 0, 0, size.width, size.height);
  return encoded(surface);
}

function surfaceOf({ width, height }: Size): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  return canvas.getContext('2d') as CanvasRenderingContext2D;
}

function encoded({ canvas }: CanvasRenderingContext2D): string {
  return canvas.toDataURL('image/png').replace(/^[^,]*,/, '');
}
