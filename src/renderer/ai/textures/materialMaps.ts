/** The maps of a material. They are calculated in a worker, and can be saved as files or added to a board. */
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { textOf } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { createWorkerClient } from '../../platform/workers/workerClient.ts';
import { addToast } from '../../ui/index.ts';
import { addResult } from '../run/addResult.ts';
import { storePicture } from '../run/storePicture.ts';
import type { MapTasks } from './mapWorker.ts';
import { PBR_KINDS, PBR_LABELS, type PbrMapKind } from './pbrMaps.ts';

const worker = createWorkerClient<MapTasks>(
  () => new Worker(new URL('./mapWorker.ts', import.meta.url), { type: 'module' }),
);

export type MaterialMaps = Record<PbrMapKind, Blob>;

export async function generatePbrMaps(assets: ReadableAssets, assetId: string): Promise<MaterialMaps> {
  return worker.run('maps', await readPictureFile(assets, assetId));
}

export async function saveMap(map: Blob, name: string): Promise<void> {
  try {
    const saved = await saveDownload({
      source: { buffer: await map.arrayBuffer() },
      defaultName: `${name}.png`,
      mimeType: 'image/png',
    });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[ai] a map could not be saved:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:texture.notSaved') });
  }
}

/** Saves a grayscale height map, for programs that only support bump maps. */
export async function saveBumpMap(assets: ReadableAssets, assetId: string, name: string): Promise<void> {
  try {
    await saveMap(await worker.run('bump', await readPictureFile(assets, assetId)), `${name} Bump Map`);
  } catch (error) {
    console.warn('[ai] a bump map could not be made:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:texture.notSaved') });
  }
}

interface MapSource {
  assetId: string;
  /** The node of the source on the same board, or null if the picture comes from elsewhere. */
  nodeId: string | null;
}

/** Places the maps beside their source, or in a new row below everything else. */
export async function addMapsToBoard(board: OpenBoard, maps: MaterialMaps, source: MapSource): Promise<void> {
  const stored = await Promise.all(
    PBR_KINDS.map(async (kind) => {
      const assetId = await storePicture(maps[kind], { boardId: board.boardId, feature: 'pbr' });
      return { kind, assetId, natural: await sizeOf(maps[kind]) };
    }),
  );
  const merge = `maps ${crypto.randomUUID()}`;
  for (const { kind, assetId, natural } of stored) {
    addResult(board, {
      tool: 'pbr',
      settings: {},
      source,
      saved: { assetId, mimeType: 'image/png' },
      natural,
      fileName: `${PBR_LABELS[kind]}.png`,
      merge,
    });
  }
}

async function sizeOf(picture: Blob): Promise<{ width: number; height: number }> {
  const bitmap = await createImageBitmap(picture);
  const { width, height } = bitmap;
  bitmap.close();
  return { width, height };
}
