/** Draws tile patterns in a worker, because drawing them in the window would make the sliders lag. */
import { codedError } from '../../../shared/errors/codedError.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { serveTasks } from '../../platform/workers/serveTasks.ts';
import { paintTiles } from './paintTiles.ts';

export interface TileDrawing {
  texture: { assetId: string; file: Blob };
  settings: TileManagerSettings;
  /** The side length of the square picture, in pixels. */
  side: number;
}

export type RepeatedTiles = TileDrawing & { repeats: number };

export type TileTasks = {
  /** Shows the picture `repeats` times in each direction. */
  draw: { argument: RepeatedTiles; answer: ImageBitmap };
  finish: { argument: RepeatedTiles; answer: Blob };
  /** Returns a data URL. */
  encode: { argument: TileDrawing; answer: string };
};

/** Larger textures would not improve a picture of this size. */
const TEXTURE_SIDE = 2048;

let held: { assetId: string; texture: Promise<ImageBitmap> } | null = null;

function openTexture({ assetId, file }: TileDrawing['texture']): Promise<ImageBitmap> {
  if (held?.assetId !== assetId) {
    void held?.texture.then((old) => old.close()).catch(() => {});
    const texture = decode(file);
    held = { assetId, texture };
    texture.catch(() => {
      if (held?.texture === texture) held = null;
    });
  }
  return held.texture;
}

async function decode(file: Blob): Promise<ImageBitmap> {
  const whole = await createImageBitmap(file);
  const scale = TEXTURE_SIDE / Math.max(whole.width, whole.height);
  if (scale >= 1) return whole;
  const [resizeWidth, resizeHeight] = [whole.width, whole.height].map((side) => Math.max(1, Math.round(side * scale)));
  const texture = await createImageBitmap(whole, {
    resizeWidth,
    resizeHeight,
    resizeQuality: 'high',
  } as ImageBitmapOptions);
  whole.close();
  return texture;
}

async function paint({ texture, settings, side }: TileDrawing): Promise<OffscreenCanvas> {
  const surface = new OffscreenCanvas(side, side);
  // Without an alpha channel, the file is a quarter smaller.
  const pen = surface.getContext('2d', { alpha: false });
  if (!pen) throw codedError('texture_surface_unavailable');
  paintTiles(pen, [await openTexture(texture)], settings, side);
  return surface;
}

async function paintRepeated({ repeats, ...drawing }: RepeatedTiles): Promise<OffscreenCanvas> {
  const picture = await paint(drawing);
  if (repeats === 1) return picture;
  const { width: side } = picture;
  const surface = new OffscreenCanvas(side, side);
  const pen = surface.getContext('2d', { alpha: false });
  if (!pen) throw codedError('texture_surface_unavailable');
  pen.imageSmoothingQuality = 'high';
  // Rounds to whole pixels, because hairlines would be visible between the copies otherwise.
  const line = (index: number) => Math.round((index * side) / repeats);
  for (let row = 0; row < repeats; row += 1) {
    for (let column = 0; column < repeats; column += 1) {
      const [x, y] = [line(column), line(row)];
      pen.drawImage(picture, x, y, line(column + 1) - x, line(row + 1) - y);
    }
  }
  return surface;
}

serveTasks<TileTasks>({
  async draw(drawing, { transfer }) {
    const picture = (await paintRepeated(drawing)).transferToImageBitmap();
    transfer(picture);
    return picture;
  },
  async finish(drawing) {
    return (await paintRepeated(drawing)).convertToBlob({ type: 'image/png' });
  },
  async encode(drawing) {
    const file = await (await paint(drawing)).convertToBlob({ type: 'image/png' });
    return `data:image/png;base64,${new Uint8Array(await file.arrayBuffer()).toBase64()}`;
  },
});
