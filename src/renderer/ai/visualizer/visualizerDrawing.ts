/** Draws the picture with its new materials in workers. */

import type { Size } from '../../../shared/board/model.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { AlphaMask } from '../../../shared/vision/masks.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { isMaskEmpty, type MaskShape } from '../kit/mask/maskShapes.ts';
import type { MadePicture } from '../kit/page/saveResult.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import type { PictureDrawing } from '../kit/viewer/LivePicture.tsx';
import type { Quality } from '../tools/quality.ts';
import type { RoomPlanes } from './planes/detectMaskPlanes.ts';
import type { VisualizerSurface } from './surfaces.ts';
import type { VisualizerState } from './visualizerWork.ts';
import type {
  DrawnSurface,
  ImageFile,
  PreparedRegion,
  RoughSelection,
  VisualizerDrawing,
  VisualizerTasks,
} from './visualizerWorker.ts';

const openWorker = () =>
  createWorkerClient<VisualizerTasks>(
    () => new Worker(new URL('./visualizerWorker.ts', import.meta.url), { type: 'module' }),
  );

/** Previews have a worker of their own, so that a change doesn't have to wait for a full-size picture. */
const sketches = openWorker();
const finished = openWorker();

const SKETCH_SIDE = 1024;
/** Sharp enough for every screen. */
const PREVIEW_SIDE = 2560;

type Masks = VisualizerState['masks'];

/**
 * The materials and their positions. This is plain data, so that equal requests are only drawn once. `mask` is a number
 * that changes with the selection.
 */
export interface LaidPicture extends RoomPlanes {
  assetId: string;
  photoId: string;
  surfaces: readonly (VisualizerSurface & { mask: number })[];
}

const numbers = new WeakMap<readonly MaskShape[], number>();
let lastNumber = 0;

/** Returns the surfaces that can be drawn: those with a material and a selection. */
export function laidSurfaces(surfaces: readonly VisualizerSurface[], masks: Masks): LaidPicture['surfaces'] {
  return surfaces.flatMap((surface) => {
    const shapes = memberOf(masks, surface.id) ?? [];
    return surface.material && !isMaskEmpty(shapes) ? [{ ...surface, mask: numberOf(shapes) }] : [];
  });
}

function numberOf(shapes: readonly MaskShape[]): number {
  const number = numbers.get(shapes) ?? lastNumber + 1;
  lastNumber = Math.max(lastNumber, number);
  numbers.set(shapes, number);
  return number;
}

/** `readMasks` must return the latest selections. */
export function createPictureDrawing(assets: ReadableAssets, readMasks: () => Masks): PictureDrawing<LaidPicture> {
  const drawingFor = (request: LaidPicture) => drawingOf(assets, request, readMasks());
  return {
    sketch: async (request) => sketches.run('draw', { ...(await drawingFor(request)), side: SKETCH_SIDE }),
    finish: async (request) => {
      const drawing = { ...(await drawingFor(request)), side: PREVIEW_SIDE };
      return (await finished.run('encode', { ...drawing, type: 'image/jpeg' })).file;
    },
  };
}

/** Returns the picture in full size. Pixels outside the selections stay exactly the same. */
export async function encodeLaidPicture(
  assets: ReadableAssets,
  request: LaidPicture,
  masks: Masks,
): Promise<MadePicture> {
  return finished.run('encode', { ...(await drawingOf(assets, request, masks)), type: 'image/png' });
}

/** Returns the pictures for the image model in the requested size, or null if nothing is selected. */
export async function prepareRegion(
  assets: ReadableAssets,
  request: LaidPicture,
  masks: Masks,
  { tier, size }: Quality,
): Promise<PreparedRegion | null> {
  return finished.run('region', { ...(await drawingOf(assets, request, masks)), quality: { tier, size } });
}

/** Removes furniture from the selection of a surface. */
export async function withoutObjects(
  assets: ReadableAssets,
  assetId: string,
  selection: Pick<RoughSelection, 'shapes' | 'type'>,
): Promise<AlphaMask> {
  return finished.run('exclude', { ...selection, picture: await readImageFile(assets, assetId) });
}

export function readSelection(shapes: readonly MaskShape[], size: Size): Promise<AlphaMask> {
  return finished.run('mask', { shapes, ...size });
}

async function drawingOf(
  assets: ReadableAssets,
  { assetId, photoId, cage, measuredPlanes, surfaces }: LaidPicture,
  masks: Masks,
): Promise<VisualizerDrawing> {
  const drawn = surfaces.map(async ({ id, type, material, laying, shading, pattern }): Promise<DrawnSurface[]> => {
    if (!material) return [];
    const { widthM, heightM, boardId, assetId: materialId } = material;
    const stored = await readImageFile(assetsOfBoard(boardId), materialId).catch(() => null);
    // The material may belong to another user and be deleted. The other surfaces can still be drawn.
    if (!stored) return [];
    const shapes = memberOf(masks, id) ?? [];
    return [{ type, shapes, material: { ...stored, widthM, heightM }, laying, shading, pattern }];
  });
  return {
    picture: await readImageFile(assets, assetId),
    photo: await readImageFile(assets, photoId),
    cage,
    measuredPlanes,
    surfaces: (await Promise.all(drawn)).flat(),
  };
}

/** Caches the last few pictures. */
const files = new Map<string, Promise<Blob>>();
const MOST_FILES = 12;

async function readImageFile(assets: ReadableAssets, assetId: string): Promise<ImageFile> {
  const file = files.get(assetId) ?? readPictureFile(assets, assetId);
  files.delete(assetId);
  files.set(assetId, file);
  file.catch(() => files.delete(assetId));
  const [oldest] = files.keys();
  if (files.size > MOST_FILES && oldest) files.delete(oldest);
  return { assetId, file: await file };
}
