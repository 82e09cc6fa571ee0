/**
 * Loads the account's stored images for lists and boards. Reduced copies are cached on this computer, so that a large
 * image is downloaded and scaled only once.
 */
import { createPermits } from '../../../shared/async/permits.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { BoardAssets, PictureSize } from '../../board/assets/boardAssets.ts';
import { dataUrlOf } from '../../board/assets/dataUrlOf.ts';
import { readStoredFile } from '../../board/assets/readStoredFile.ts';
import { createPromiseCache, type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** The account or board whose images are read. */
interface AssetScope {
  /** Required for images on a board of another user. */
  sharedBoardId?: string | null;
}

export interface AccountAssetsOptions extends AssetScope {
  invoke?: InvokeMain;
}

/** Access to images that are already stored. `boardPictures` uploads new ones. */
export type StoredAssets = Pick<BoardAssets, 'loadAsset' | 'isArriving' | 'discardPreview'> &
  Required<Pick<BoardAssets, 'readFile' | 'convertPresentation' | 'mediaAddress'>>;

const PREVIEW_SIDE = 800;
const PREVIEW_LEVEL = 1;
const LOADS_AT_ONCE = 6;
const MOST_ADDRESSES = 400;
/** In characters. The addresses contain the images, and 400 large ones would fill the memory of the window. */
const MOST_ADDRESS_LENGTH = 100 * 1024 * 1024;

export function createAccountAssets({
  sharedBoardId = null,
  invoke = invokeMain,
}: AccountAssetsOptions = {}): StoredAssets {
  const addresses = createPromiseCache<string>({
    maxEntries: MOST_ADDRESSES,
    maxSize: MOST_ADDRESS_LENGTH,
    sizeOf: ({ length }) => length,
  });
  const permits = createPermits(LOADS_AT_ONCE);

  const previewOf = (assetId: string) => ({ assetId, level: PREVIEW_LEVEL, sharedBoardId });
  const keyOf = (assetId: string, size: number) => `${assetId} ${Math.max(size, PREVIEW_SIDE)}`;

  async function loadPreview(assetId: string): Promise<string | null> {
    const wish = previewOf(assetId);
    const kept = await invoke('asset:thumbnail-read', wish);
    if (kept.hit) return dataUrlOf(new Blob([Uint8Array.from(kept.bytes)], { type: kept.mimeType }));
    const loaded = await invoke('asset:load', { assetId, sharedBoardId, longestSide: PREVIEW_SIDE });
    if (!('dataUrl' in loaded)) return null;
    const { dataUrl } = loaded;
    if ('width' in loaded) {
      const { mimeType, width, height } = loaded;
      const bytes = Uint8Array.fromBase64(dataUrl.slice(dataUrl.indexOf(',') + 1));
      // If caching fails, the image is only scaled again the next time.
      invoke('asset:thumbnail-write', { ...wish, bytes, mimeType, width, height }).catch(() => {});
    }
    return dataUrl;
  }

  async function load(assetId: string, size: PictureSize): Promise<string | null> {
    if (size <= PREVIEW_SIDE) return loadPreview(assetId);
    const loaded = await invoke('asset:load', { assetId, sharedBoardId, longestSide: size });
    return 'dataUrl' in loaded ? loaded.dataUrl : null;
  }

  return {
    loadAsset: (assetId, size) => addresses.resolve(keyOf(assetId, size), () => permits.run(() => load(assetId, size))),
    readFile: (assetId) => readStoredFile(assetId, sharedBoardId, invoke),
    mediaAddress: (assetId) => invoke('asset:media-address', { assetId, sharedBoardId }),
    convertPresentation: (request) => invoke('board-document:convert-presentation', { request, sharedBoardId }),
    discardPreview(assetId) {
      addresses.delete(keyOf(assetId, PREVIEW_SIDE));
      // If this fails, the next loading error discards it again.
      invoke('asset:thumbnail-discard', previewOf(assetId)).catch(() => {});
    },
  };
}

export const accountAssets = createAccountAssets();

/** Returns true if `readFile` has failed because the image was deleted, or because the account has lost access to it. */
export function isPictureGone(error: unknown): boolean {
  const { code, failureCode } = recordOf(error);
  const isRefused = failureCode === 'broken_reference' || failureCode === 'remote_missing';
  return code === 'board_document_source_load_failed' && isRefused;
}

/**
 * Also reads what other people have added to the board. It stays in their storage, even after they have left or sharing
 * has ended.
 */
export function createBoardAssets(
  sharedBoardId: string,
  own: StoredAssets = accountAssets,
  others: StoredAssets = createAccountAssets({ sharedBoardId }),
): StoredAssets {
  return {
    loadAsset: async (assetId, size) => (await own.loadAsset(assetId, size)) ?? (await others.loadAsset(assetId, size)),
    readFile: (assetId) => own.readFile(assetId).catch(() => others.readFile(assetId)),
    async convertPresentation(request) {
      try {
        return await own.convertPresentation(request);
      } catch (error) {
        // Don't repeat a conversion that failed.
        if (messageOf(error) !== 'board_document_presentation_source_unreadable') throw error;
        return others.convertPresentation(request);
      }
    },
    mediaAddress: others.mediaAddress,
    discardPreview(assetId) {
      own.discardPreview?.(assetId);
      others.discardPreview?.(assetId);
    },
  };
}
