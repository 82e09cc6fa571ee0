/** The selection on the picture of a tool page. It survives a restart, and returns when a result is reopened. */
import { textOf } from '../../../../shared/records/looseValues.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { marksId, usePictureDraft } from '../page/usePictureDraft.ts';
import type { ToolSession } from '../page/useTool.ts';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import type { LoadedPicture } from '../viewer/usePicture.ts';
import { type MaskShape, maskFile } from './maskShapes.ts';
import { restoreMask, shapeOfMaskFile } from './restoreMask.ts';
import { type MaskEdit, storedMasks, useMask } from './useMask.ts';

const LONGEST_SIDE = 2048;
const drafts = createDrafts('ai-selection');

/** `maskAssetId` is the stored selection in the settings. Empty if there is none or if it belongs to another picture. */
export function usePageMask(session: ToolSession, maskAssetId: string): MaskEdit {
  const { tool, source, picture, boardId, version } = session;
  const readResult = async () => (maskAssetId ? [await restoreMask(assetsOfBoard(boardId), maskAssetId)] : []);
  return useSavedMask(`${tool.id} ${source?.assetId}`, source && picture, { version, readResult }).mask;
}

interface ReopenedMask {
  version: string | undefined;
  readResult: () => Promise<MaskShape[]>;
}

const NO_RESULT: ReopenedMask = { version: undefined, readResult: async () => [] };

/** `key` identifies the picture. `removeDraft` must be called when the selection is removed after the page has closed. */
export function useSavedMask(
  key: string,
  picture: LoadedPicture,
  { version, readResult }: ReopenedMask = NO_RESULT,
): { mask: MaskEdit; removeDraft: () => void } {
  const mask = useMask(marksId(key, version));
  const image = picture instanceof HTMLImageElement ? picture : null;
  const removeDraft = usePictureDraft<readonly MaskShape[]>({
    drafts,
    key: image ? key : '',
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
    readResult,
  });
  return { mask, removeDraft };
}
