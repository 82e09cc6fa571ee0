/** The selection on the picture of a tool page. It survives a restart, and returns when a result is reopened. */
import { textOf } from '../../../../shared/records/looseValues.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { marksId, usePictureDraft } from '../page/usePictureDraft.ts';
import type { ToolSession } from '../page/useTool.ts';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import { type MaskShape, maskFile } from './maskShapes.ts';
import { restoreMask, shapeOfMaskFile } from './restoreMask.ts';
import { type MaskEdit, storedMasks, useMask } from './useMask.ts';

const LONGEST_SIDE = 2048;
const drafts = createDrafts('ai-selection');

/** `maskAssetId` is the stored selection in the settings. Empty if there is none or if it belongs to another picture. */
export function usePageMask(session: ToolSession, maskAssetId: string): MaskEdit {
  const { tool, source, picture, boardId, version } = session;
  const key = `${tool.id} ${source?.assetId}`;
  const mask = useMask(marksId(key, version));
  const image = picture instanceof HTMLImageElement ? picture : null;
  usePictureDraft<readonly MaskShape[]>({
    drafts,
    key: image && source ? key : '',
    version,
    marks: mask.shapes,
    isEmpty: mask.shapes.length === 0,
    store: storedMasks,
    read: async (saved) => [await shapeOfMaskFile(new Blob([Uint8Array.fromBase64(textOf(saved))]))],
    async write(shapes) {
      const { naturalWidth = 0, naturalHeight = 0 } = image ?? {};
      const scale = Math.min(1, LONGEST_SIDE / Math.max(naturalWidth, naturalHeight));
      const size = { width: Math.ceil(naturalWidth * scale), height: Math.ceil(naturalHeight * scale) };
      return new Uint8Array(await (await maskFile(shapes, size)).arrayBuffer()).toBase64();
    },
    readResult: async () => (maskAssetId ? [await restoreMask(assetsOfBoard(boardId), maskAssetId)] : []),
  });
  return mask;
}
