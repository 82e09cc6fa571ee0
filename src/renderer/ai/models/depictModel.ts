/** Makes the picture that stands on a board for a 3D model: a still of it from its first side. */
import type { RendererJob } from '../../../shared/channels/job.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { readModel } from './modelFiles.ts';
import { createModelScene } from './modelScene.ts';
import { readModelObject } from './readModelObject.ts';

const SIDE = 1024;

/** Where the window can draw no models, the picture that it was made from has to do. */
export async function depictModel(job: RendererJob): Promise<string | null> {
  const { resultAssetId, assetId, boardId, ownerUserId, sourceAssetId } = job;
  const modelId = resultAssetId ?? assetId;
  try {
    if (!modelId || !ownerUserId) throw codedError('model_missing');
    const { bytes } = await readModel(modelId, boardId ?? '');
    const still = await drawStill(bytes);
    const base64Data = new Uint8Array(await still.arrayBuffer()).toBase64();
    return (await invokeMain('asset:save', { expectedUserId: ownerUserId, base64Data, mimeType: 'image/png' })).assetId;
  } catch (error) {
    console.warn('[ai] a model has no picture of its own:', messageOf(error));
    return job.thumbnailAssetId ?? sourceAssetId;
  }
}

async function drawStill(bytes: Uint8Array<ArrayBuffer>): Promise<Blob> {
  const scene = createModelScene(document.createElement('canvas'), await readModelObject(bytes));
  try {
    scene.resize({ width: SIDE, height: SIDE }, 1);
    scene.lookFromFirstSide();
    return await scene.still(SIDE);
  } finally {
    scene.dispose();
  }
}
