import { drawFigure } from '../figures/figureImages.ts';
import type { RegionSettings } from '../regionSettings.ts';
import { drawSketch } from '../sketch/sketchMarks.ts';

export const GUIDE_LABEL = 'annotated_source_regions';
/** Large enough to read the notes. As a PNG, a larger photo would have tens of megabytes. */
const LONGEST_SIDE = 2048;

/**
 * Returns the picture with the sketch and the figures on it, as base64. The masks only contain outlines, so this is the
 * only image that shows the model where a person looks. Returns null if there is nothing to show.
 */
export async function guideImage(
  picture: { data: string; mime: string },
  { sketch, areas }: Pick<RegionSettings, 'sketch' | 'areas'>,
): Promise<string | null> {
  const figures = areas.flatMap(({ figure }) => figure ?? []);
  if (sketch.length === 0 && figures.length === 0) return null;
  const source = await createImageBitmap(new Blob([Uint8Array.fromBase64(picture.data)], { type: picture.mime }));
  const scale = Math.min(1, LONGEST_SIDE / Math.max(source.width, source.height));
  const surface = new OffscreenCanvas(Math.round(source.width * scale), Math.round(source.height * scale));
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  pen.drawImage(source, 0, 0, surface.width, surface.height);
  source.close();
  for (const figure of figures) await drawFigure(pen, figure);
  drawSketch(pen, sketch);
  const file = await surface.convertToBlob({ type: 'image/png' });
  return new Uint8Array(await file.arrayBuffer()).toBase64();
}
