/** Actions for a single selected image. */
import { Crop, Download } from 'lucide-react';
import { nodeDisplayTitle } from '../nodes/nodeDisplayTitle.ts';
import { requestCrop } from '../nodes/picture/cropRequest.ts';
import { withFinalPicture } from '../nodes/picture/finalPicture.ts';
import { savePictureAs } from '../nodes/picture/pictureFiles.ts';
import { type NodePicture, pictureOf } from '../nodes/picture/pictureOf.ts';
import type { ActionContext, BoardAction } from './boardAction.ts';
import { canRotate } from './selectionEdits.ts';

/**
 * Offers saving and cropping while the selection is exactly one finished picture. Both actions are
 * gated by the same check, which yields null for an empty or multiple selection, a node type that
 * cannot be rotated, a ghost, a still or a picture without an asset id. Saving applies that check
 * a second time to the item it is handed before writing, whereas cropping only passes the node id
 * on.
 */
function onlyPicture({ items: [item, ...others] }: ActionContext): (NodePicture & { assetId: string }) | null {
  if (!item || others.length || !canRotate(item.node) || item.node.data.isGhost === true) return null;
  const { assetId, isStill, turns } = pictureOf(item.node);
  return assetId && !isStill ? { assetId, isStill, turns } : null;
}

export const PICTURE_ACTIONS: readonly BoardAction[] = [
  {
    id: 'savePicture',
    group: 'file',
    icon: Download,
    label: 'canvas:picture.saveAs',
    visible: (context) => onlyPicture(context) !== null,
    run(context) {
      const [selected] = context.items;
      if (!selected) return;
      withFinalPicture(context.canvas, selected, (item) => {
        // The callback's item replaces the selection in the context, so the check and the saved
        // name use its data, not what was read at the click.
        const picture = onlyPicture({ ...context, items: [item] });
        if (picture) void savePictureAs({ ...context.canvas, ...picture, name: nodeDisplayTitle(item.node) });
      });
    },
  },
  {
    id: 'crop',
    group: 'arrange',
    icon: Crop,
    label: 'canvas:picture.crop',
    // Documents of the image editor are cropped there: their next save replaces the picture on the board.
    visible: (context) =>
      context.editable &&
      !context.locked &&
      onlyPicture(context) !== null &&
      context.items[0]?.node.type !== 'imageDocNode',
    run: ({ canvas, items: [item] }) => item && requestCrop(canvas, item.id),
  },
];
