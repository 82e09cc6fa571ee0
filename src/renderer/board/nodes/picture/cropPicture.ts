import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { layersOf } from '../../../../shared/layers/layerStack.ts';
import type { BoardCanvasCore } from '../../canvas/canvas.ts';
import { showBoardNotice } from '../../canvas/notices.ts';
import { arrangeEdits } from '../../gestures/frameMembers.ts';
import type { Region } from '../../stage/region.ts';
import { croppedRect, shownRegion, unrotatedRegion } from './cropRect.ts';
import { drawPicture } from './drawPicture.ts';
import { finalItemOf } from './finalPicture.ts';
import { croppedMaterialSize } from './materialFile.ts';
import { pictureOf } from './pictureOf.ts';
import { readPicture } from './readPicture.ts';
import { withinStorageLimit } from './withinStorageLimit.ts';

const JPEG = 'image/jpeg';
const QUALITY = 0.92;

/**
 * Stores the cropped part as a new image, so that every tool works with the visible part. Undo restores the original.
 */
export async function cropPicture(
  canvas: BoardCanvasCore,
  nodeId: string,
  region: Region,
  isWanted: () => boolean,
): Promise<void> {
  const itemOf = () => canvas.storedScene().byId.get(nodeId);
  const chosen = itemOf();
  if (!chosen) return;
  const item = await finalItemOf(canvas, chosen);
  const { assetId, turns } = pictureOf(item.node);
  if (turns !== pictureOf(chosen.node).turns) throw codedError('picture_changed');
  const image = await readPicture(canvas.assets, assetId);
  const whole = turns % 2 ? { width: image.height, height: image.width } : { width: image.width, height: image.height };
  // The rotation stays a property of the node. Otherwise, somebody who rotates the picture now would be overridden.
  const storedRegion = unrotatedRegion(region, turns);
  const part = drawPicture(image, 0, storedRegion);
  const materialSize = croppedMaterialSize(item.node, storedRegion);
  image.close();
  // Images in other formats may be transparent, which JPEG does not support.
  const type = item.node.data.mimeType === JPEG ? JPEG : 'image/png';
  const rect = croppedRect(item, shownRegion(item, whole), region);
  const cropped = await withinStorageLimit(await part.convertToBlob({ type, quality: QUALITY }));
  if (!isWanted()) return;
  const saved = await canvas.assets.saveImage(cropped, { id: nodeId, ...rect });
  const now = itemOf();
  if (!now) return;
  // An AI layer was added or the picture was rotated in the meantime. The cropped image would revert that.
  if (!isSameValue(pictureOf(now.node), pictureOf(item.node))) throw codedError('picture_changed');
  const { position } = now.node;
  const patch = {
    id: nodeId,
    set: {
      position: { x: position.x + rect.x - item.x, y: position.y + rect.y - item.y },
      style: { width: rect.width, height: rect.height },
      data: { ...saved, width: part.width, height: part.height, ...materialSize },
    },
  };
  const { ok } = canvas.edit(arrangeEdits(canvas, [patch]));
  if (!ok) throw codedError('board_read_only');
  if (layersOf(now.node)) showBoardNotice('canvas:notices.layersMerged');
}
