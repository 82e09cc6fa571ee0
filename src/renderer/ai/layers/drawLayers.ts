/** Draws a small preview of the layers in the window. The main process uses the same rules for the final picture. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { adjustLayerPixels } from '../../../shared/layers/layerAdjust.ts';
import { type Layer, type LayerStackSnapshot, visibleLayers } from '../../../shared/layers/layerStack.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { createPromiseCache } from '../../bridge/index.ts';
import { loadImage } from '../board/pictureFacts.ts';

const LONG_SIDE = 1024;

/** Caches layers without their opacity, so that a change of the opacity only needs to draw them. */
const cutOuts = createPromiseCache<OffscreenCanvas>({ maxEntries: 24 });
/** Caches layers without their color adjustments, so that the color sliders don't decode the pictures again. */
const parts = createPromiseCache<ImageData>({ maxEntries: 20 });
const bases = createPromiseCache<OffscreenCanvas>({ maxEntries: 4 });

export async function drawLayers(assets: ReadableAssets, stack: LayerStackSnapshot): Promise<OffscreenCanvas> {
  const { frame, base } = stack;
  const scale = Math.min(1, LONG_SIDE / Math.max(frame.width, frame.height));
  const size = { width: Math.round(frame.width * scale), height: Math.round(frame.height * scale) };
  const layers = visibleLayers(stack);
  const [picture, ...shown] = await Promise.all([
    bases.resolve(JSON.stringify([base.sourceAssetId, size]), () => drawBase(assets, base.sourceAssetId, size)),
    ...layers.map((layer) => cutOutOf(assets, layer, size)),
  ]);
  const { surface, pen } = createSurface(size);
  if (picture) pen.drawImage(picture, 0, 0);
  for (const [index, layer] of shown.entries()) {
    pen.globalAlpha = layers[index]?.opacity ?? 1;
    if (layer) pen.drawImage(layer, 0, 0);
  }
  return surface;
}

async function drawBase(assets: ReadableAssets, assetId: string, size: Size): Promise<OffscreenCanvas> {
  const { surface, pen } = createSurface(size);
  pen.drawImage(await loadStored(assets, assetId), 0, 0, size.width, size.height);
  return surface;
}

function cutOutOf(assets: ReadableAssets, layer: Layer, size: Size): Promise<OffscreenCanvas | null> {
  const { resultAssetId, maskAssetId, align, adjust } = layer;
  const key = JSON.stringify([resultAssetId, maskAssetId, align, size]);
  return cutOuts.resolve(JSON.stringify([key, adjust]), async () => {
    const part = await parts.resolve(key, () => readPart(assets, layer, size));
    if (!part) throw codedError('layer_image_unavailable');
    const image = new ImageData(part.data.slice(), part.width, part.height);
    adjustLayerPixels(image.data, 4, adjust);
    const { surface, pen } = createSurface(size);
    pen.putImageData(image, 0, 0);
    return surface;
  });
}

/** Returns the result, aligned with its source and limited to the white area of the mask. */
async function readPart(assets: ReadableAssets, layer: Layer, size: Size): Promise<ImageData> {
  const { width, height } = size;
  const { sx, sy, tx, ty } = layer.align;
  const { pen } = createSurface(size);
  const left = width / 2 - (width / 2 + tx * width) / sx;
  const top = height / 2 - (height / 2 + ty * height) / sy;
  pen.drawImage(await loadStored(assets, layer.resultAssetId), left, top, width / sx, height / sy);
  const image = pen.getImageData(0, 0, width, height);
  if (layer.maskAssetId) {
    const mask = createSurface(size).pen;
    mask.drawImage(await loadStored(assets, layer.maskAssetId), 0, 0, width, height);
    const { data } = mask.getImageData(0, 0, width, height);
    for (let at = 3; at < data.length; at += 4) image.data[at] = ((image.data[at] ?? 0) * (data[at - 3] ?? 0)) / 255;
  }
  return image;
}

async function loadStored(assets: ReadableAssets, assetId: string): Promise<HTMLImageElement> {
  const address = await assets.loadAsset(assetId, LONG_SIDE);
  if (!address) throw codedError('layer_image_unavailable');
  return loadImage(address);
}

function createSurface({ width, height }: Size) {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d');
  if (!pen) throw new Error('This window cannot draw');
  return { surface, pen };
}
