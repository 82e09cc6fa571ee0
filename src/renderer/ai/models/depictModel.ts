/** Creates the preview picture of a 3D model for the board: a still from its default angle. */

import type { RendererJob } from '../../../shared/channels/job.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { storePicture } from '../run/storePicture.ts';
import { readModel } from './modelFiles.ts';
import { createModelScene } from './modelScene.ts';
import { readModelObject } from './readModelObject.ts';

const SIDE = 1024;

/** If the window can't render the model, the source picture is used instead. */
export async function depictModel(job: RendererJob): Promise<string | null> {
  const { resultAssetId, assetId, boardId, ownerUserId, sourceAssetId } = job;
  const modelId = resultAssetId ?? assetId;
  try {
    if (!modelId || !ownerUserId) throw codedError('model_missing');
    const thumbnailAssetId = await storeModelPicture(modelId, boardId);
    await showInTeamHistory(job, thumbnailAssetId);
    return thumbnailAssetId;
  } catch (error) {
    console.warn('[ai] a model has no picture of its own:', messageOf(error));
    return job.thumbnailAssetId ?? sourceAssetId;
  }
}

/** Returns the id of the stored picture. `boardId` is the board that will show the model. */
export async function storeModelPicture(modelId: string, boardId: ProjectId | null): Promise<string> {
  const { bytes } = await readModel(modelId, boardId ?? '');
  return storePicture(await drawStill(bytes), { boardId, feature: 'threed' });
}

/** The server can't render models, so the team's history needs this picture. */
async function showInTeamHistory(job: RendererJob, thumbnailAssetId: string): Promise<void> {
  const { organizationId, historyId, ownerUserId } = job;
  if (!organizationId || !historyId || !ownerUserId) return;
  const update = { organizationId, historyId, thumbnailAssetId, expectedUserId: ownerUserId };
  await invokeMain('history:update-by-id', update).catch((error) =>
    console.warn('[ai] the history shows no picture of a model:', messageOf(error)),
  );
}

export async function drawStill(bytes: Uint8Array<ArrayBuffer>): Promise<Blob> {
  const scene = createModelScene(document.createElement('canvas'), await readModelObject(bytes));
  try {
    scene.resize({ width: SIDE, height: SIDE }, 1);
    scene.lookFromFirstSide();
    return await scene.still(SIDE);
  } finally {
    scene.dispose();
  }
}
