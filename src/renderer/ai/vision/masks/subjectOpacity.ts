/**
 * Converts the output of the background model to a clean selection. The output says for each pixel how certain it is
 * that it belongs to the subject.
 */
import { connectedAreas } from './connectedAreas.ts';
import { morphologyFilter } from './morphologyFilter.ts';

interface Levels {
  transparent: number;
  opaque: number;
}

const SURE: Levels = { transparent: 0.35, opaque: 0.65 };
/**
 * The limits for wide areas. The model is uncertain about dark or cropped parts of a subject, which would look like fog
 * without these limits.
 */
const WIDE: Levels = { transparent: 0.1, opaque: 0.18 };
/**
 * The maximum half width of lines, such as floor joints or curtain folds, which the model mistakes for parts of the
 * subject.
 */
const LINE_RADIUS = 4;
const SPECK_RADIUS = 1;
/** An area with a smaller share of certain pixels does not belong to the subject. */
const LEAST_SURE_SHARE = 0.1;
const CERTAIN = 0.7;
/**
 * Smaller holes are filled, unless the model is certain that they show the background, for example between the slats of
 * a chair.
 */
const SMALL_HOLE = 4_000;
const BACKGROUND = 0.08;

/** `values` is a square with this side length. Returns the opacity of each pixel. */
export function subjectOpacity(values: Float32Array, side: number): Uint8Array<ArrayBuffer> {
  const size = { width: side, height: side };
  // `Uint8ClampedArray` limits the values to the range from 0 to 255.
  let alpha = new Uint8Array(Uint8ClampedArray.from(values, (value) => value * 255));
  const steps = [
    [SPECK_RADIUS, true],
    [SPECK_RADIUS + LINE_RADIUS, false],
    [LINE_RADIUS, true],
  ] as const;
  for (const [radius, dilate] of steps) alpha = morphologyFilter({ ...size, alpha }, radius, dilate);

  const opacity = new Uint8Array(values.length);
  for (let pixel = 0; pixel < values.length; pixel += 1) {
    const share = Math.max(leveled(values[pixel] as number, SURE), leveled((alpha[pixel] as number) / 255, WIDE));
    opacity[pixel] = Math.round(share * 255);
  }
  const unsure: number[][] = [];
  let isAnySure = false;
  for (const area of connectedAreas(opacity, size)) {
    const sure = area.reduce((count, pixel) => count + Number((values[pixel] as number) > CERTAIN), 0);
    if (sure < LEAST_SURE_SHARE * area.length) unsure.push(area);
    else isAnySure = true;
  }
  // A faint subject is better than an empty picture.
  if (isAnySure) for (const area of unsure) for (const pixel of area) opacity[pixel] = 0;
  const isOpen = opacity.map((value) => Number(value < 255));
  for (const hole of connectedAreas(isOpen, size)) {
    if (hole.length > SMALL_HOLE) continue;
    const sum = hole.reduce((total, pixel) => total + (values[pixel] as number), 0);
    if (sum / hole.length > BACKGROUND) for (const pixel of hole) opacity[pixel] = 255;
  }
  return opacity;
}

function leveled(value: number, { transparent, opaque }: Levels): number {
  return Math.min(1, Math.max(0, (value - transparent) / (opaque - transparent)));
}
