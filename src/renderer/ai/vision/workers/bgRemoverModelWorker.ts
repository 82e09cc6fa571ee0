/** Removes the background of a picture. The window starts a new worker for each picture and ends it afterwards. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { subjectOpacity } from '../masks/subjectOpacity.ts';
import type { ModelTasks } from '../runModel.ts';
import { type DrawRect, penOf, planarOf, readSquare } from './pixels.ts';
import { createModelSession, loadRuntime } from './runtime.ts';

const SIDE = 1024;
const PIXEL_RANGE = { mean: [128, 128, 128], deviation: [256, 256, 256] };

serveTasks<ModelTasks<Blob>>({
  async run({ bitmap, model, wasmBasePath }) {
    const runtime = await loadRuntime(wasmBasePath);
    const session = await createModelSession(runtime, model);
    const rect = placeInSquare(bitmap);
    const input = new runtime.Tensor('float32', planarOf(readSquare(bitmap, SIDE, rect), PIXEL_RANGE), [
      1,
      3,
      SIDE,
      SIDE,
    ]);
    const { output } = await session.run({ input });
    const values = output?.data;
    if (!(values instanceof Float32Array)) throw codedError('background_model_output_invalid');
    return applyModelMaskToPicture(bitmap, values, rect);
  },
});

/** Keeps the aspect ratio, because the model detects distorted objects much less reliably. */
function placeInSquare(bitmap: ImageBitmap): DrawRect {
  const scale = SIDE / Math.max(bitmap.width, bitmap.height);
  const [width, height] = [bitmap.width * scale, bitmap.height * scale];
  return { x: (SIDE - width) / 2, y: (SIDE - height) / 2, width, height };
}

/** The mask is scaled to the size of the picture, because the model has a fixed size. */
function applyModelMaskToPicture(bitmap: ImageBitmap, values: Float32Array, rect: DrawRect): Promise<Blob> {
  const mask = new ImageData(SIDE, SIDE);
  for (const [pixel, opacity] of subjectOpacity(values, SIDE).entries()) mask.data[pixel * 4 + 3] = opacity;
  const maskSurface = new OffscreenCanvas(SIDE, SIDE);
  penOf(maskSurface).putImageData(mask, 0, 0);
  const { width, height } = bitmap;
  const surface = new OffscreenCanvas(width, height);
  const pen = penOf(surface);
  pen.drawImage(bitmap, 0, 0);
  pen.globalCompositeOperation = 'destination-in';
  pen.drawImage(maskSurface, rect.x, rect.y, rect.width, rect.height, 0, 0, width, height);
  return surface.convertToBlob({ type: 'image/png' });
}
