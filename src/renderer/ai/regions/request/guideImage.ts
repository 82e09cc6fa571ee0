import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { drawFigure } from '../figures/figureImages.ts';
import type { RegionSettings } from '../regionSettings.ts';
import { drawSketch } from '../sketch/sketchMarks.ts';

export const GUIDE_LABEL = 'annotated_source_regions';
const GUIDE_ROLE = 'annotated-selection';
/** Large enough to read the notes. */
const LONGEST_SIDE = 2048;

/**
 * Returns the picture with the sketch and the figures on it. The masks only contain outlines, so this is the only image
 * that shows the model where a person looks. Returns null if there is nothing to show.
 */
export async function guideImage(
  picture: { data: string; mime: string },
  { sketch, areas }: Pick<RegionSettings, 'sketch' | 'areas'>,
): Promise<LooseRecord | null> {
  const figures = areas.flatMap(({ figure }) => figure ?? []);
  if (sketch.length === 0 && figures.length === 0) return null;
  const pen = await penOn(picture);
  for (const figure of figures) await drawFigure(pen, figure);
  drawSketch(pen, sketch);
  return { role: GUIDE_ROLE, label: GUIDE_LABEL, ...(await encoded(pen, 'image/png')) };
}

/**
 * The preparation enlarges the guide to the size of the source. As a PNG, a large photo would then exceed the upload
 * limit. Other images stay the same.
 */
export async function withSmallGuide(images: readonly LooseRecord[]): Promise<LooseRecord[]> {
  return Promise.all(
    images.map(async (image) => {
      if (image.role !== GUIDE_ROLE) return image;
      const data = textOf(image.data).replace(/^data:[^,]*,/, '');
      return { ...image, ...(await encoded(await penOn({ data, mime: textOf(image.mime) }), 'image/webp')) };
    }),
  );
}

async function penOn({ data, mime }: { data: string; mime: string }): Promise<OffscreenCanvasRenderingContext2D> {
  const source = await createImageBitmap(new Blob([Uint8Array.fromBase64(data)], { type: mime }));
  const scale = Math.min(1, LONGEST_SIDE / Math.max(source.width, source.height));
  const surface = new OffscreenCanvas(Math.round(source.width * scale), Math.round(source.height * scale));
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  pen.drawImage(source, 0, 0, surface.width, surface.height);
  source.close();
  return pen;
}

async function encoded({ canvas }: OffscreenCanvasRenderingContext2D, mime: string) {
  const file = await canvas.convertToBlob({ type: mime, quality: 0.9 });
  return { mime, data: new Uint8Array(await file.arrayBuffer()).toBase64() };
}
