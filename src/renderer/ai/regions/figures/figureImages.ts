/** Draws figures for requests. */
import type { Size } from '../../../../shared/board/model.ts';
import { figureAddress } from '../../../../shared/drawing/figures.ts';
import { type Figure, figureRect } from './figure.ts';

type Pen = OffscreenCanvasRenderingContext2D;

/**
 * The pen's canvas must have the proportions of the picture, because its size converts the
 * figure's shares into pixels.
 */
export async function drawFigure(pen: Pen, figure: Figure): Promise<void> {
  const image = new Image();
  image.src = figureAddress(figure);
  // Without this wait, drawImage could run before the image has loaded and paint nothing.
  await image.decode();
  const { x, y, width, height } = figureRect(figure, pen.canvas);
  pen.drawImage(image, x, y, width, height);
}

/** Returns a mask that is white where the figure is visible. */
export async function figureMask(figure: Figure, { width, height }: Size): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  await drawFigure(pen, figure);
  // From here, white replaces the colours only where the figure has painted, and its soft edges
  // keep their opacity.
  pen.globalCompositeOperation = 'source-in';
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, width, height);
  // Black now goes behind the white figure. With the default mode it would cover the figure.
  pen.globalCompositeOperation = 'destination-over';
  pen.fillStyle = '#000000';
  pen.fillRect(0, 0, width, height);
  return surface.convertToBlob({ type: 'image/png' });
}
