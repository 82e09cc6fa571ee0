/** Calculates the maps of a material in a worker. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { serveTasks } from '../../platform/workers/serveTasks.ts';
import { bumpPixelsOf, PBR_KINDS, type PbrMapKind, pbrPixelsOf } from './pbrMaps.ts';

export type MapTasks = {
  maps: { argument: Blob; answer: Record<PbrMapKind, Blob> };
  bump: { argument: Blob; answer: Blob };
};

const LONGEST_SIDE = 1024;

async function read(file: Blob, longestSide: number) {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height));
  const [width, height] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ];
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('texture_surface_unavailable');
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, 0, 0, width, height);
  picture.close();
  const encode = (data: Uint8ClampedArray<ArrayBuffer>) => {
    pen.putImageData(new ImageData(data, width, height), 0, 0);
    return surface.convertToBlob({ type: 'image/png' });
  };
  return { pixels: { data: pen.getImageData(0, 0, width, height).data, width, height }, encode };
}

serveTasks<MapTasks>({
  async maps(file) {
    const { pixels, encode } = await read(file, LONGEST_SIDE);
    const maps = pbrPixelsOf(pixels);
    const files: [PbrMapKind, Blob][] = [];
    for (const kind of PBR_KINDS) files.push([kind, await encode(maps[kind])]);
    return Object.fromEntries(files) as Record<PbrMapKind, Blob>;
  },
  async bump(file) {
    const { pixels, encode } = await read(file, Number.POSITIVE_INFINITY);
    return encode(bumpPixelsOf(pixels));
  },
});
