/** Draws people and vehicles at a marked place. */
import sharp from 'sharp';
import { CAR_COLOR, CLOTHES_COLOR } from '../../../../src/shared/drawing/figureDrawings.ts';
import { type FigureLook, figureSvg, visiblePart } from '../../../../src/shared/drawing/figures.ts';
import { fromPicture, type Layer, type Picture, readPicture } from './pictures.ts';

/** Scales the visible part of the figure to the size of the marked place. */
export async function addFigure(picture: Picture, place: Layer, figure: FigureLook, color?: string): Promise<Picture> {
  // The box starts inside out, so the first marked value sets its four edges and later ones only
  // widen it. It needs at least one value of 128 or more to become a real box.
  let [left, right, top, bottom] = [place.width, 0, place.height, 0];
  for (const [index, value] of place.values.entries()) {
    if (value < 128) continue;
    const [x, y] = [index % place.width, Math.floor(index / place.width)];
    [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), Math.max(bottom, y)];
  }
  // The edges are inclusive, hence the added 1: columns 10 to 19 are 10 pixels wide.
  const [width, height] = [right - left + 1, bottom - top + 1];
  const drawn = sharp(Buffer.from(coloredSvg(figure, color)));
  const whole = await drawn.metadata();
  const part = visiblePart(figure.occlusion);
  // Rounding the size down makes up for a start that was rounded up: half of a 101 pixel drawing
  // begins at 51 and is 50 wide, which ends exactly at the border. The `fill` mode then stretches
  // the part to the box without keeping its proportions.
  const input = await drawn
    .extract({
      left: Math.round(part.x * whole.width),
      top: Math.round(part.y * whole.height),
      width: Math.floor(part.width * whole.width),
      height: Math.floor(part.height * whole.height),
    })
    .resize(width, height, { fit: 'fill' })
    .png()
    .toBuffer();
  const result = fromPicture(picture).composite([{ input, left, top }]);
  // PNG loses nothing at any level, so the low one only trades size for speed, and the data is
  // read back at once.
  return readPicture(await result.png({ compressionLevel: 1 }).toBuffer());
}

function coloredSvg(figure: FigureLook, color: string | undefined): string {
  const svg = figureSvg(figure);
  return color ? svg.replaceAll(CLOTHES_COLOR, color).replaceAll(CAR_COLOR, color) : svg;
}
