/**
 * The account's stored pictures for lists and boards. Small copies are kept on this computer, so that a picture of many
 * megabytes is fetched and made smaller only once.
 */
import { createPermits } from '../../../shared/async/permits.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets, PictureSize } from '../../board/assets/boardAssets.ts';
import { dataUrlOf } from '../../board/assets/dataUrlOf.ts';
import { createPromiseCache, type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** Whose pictures are read. */
interface AssetScope {
  /** For pictures on a board that belongs to somebody else. */
  sharedBoardId?: string | null;
}

export interface AccountAssetsOptions extends AssetScope {
  invoke?: InvokeMain;
}

/** What is there already; new pictures go another way. */
export type StoredAssets = Pick<BoardAssets, 'loadAsset' | 'isArriving' | 'discardPreview'> &
  Required<Pick<BoardAssets, 'readFile' | 'convertPresentation' | 'mediaAddress'>>;

const PREVIEW_SIDE = 800;
const PREVIEW_LEVEL = 1;
const LOADS_AT_ONCE = 6;
const MOST_ADDRESSES = 400;

export function createAccountAssets({
  sharedBoardId = null,
  invoke = invokeMain,
}: AccountAssetsOptions = {}): StoredAssets {
  const addresses = createPromiseCache<string>({ maxEntries: MOST_ADDRESSES });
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
      // Only a help for the next time.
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
    async readFile(assetId) {
      const loaded = await invoke('asset:load', { assetId, sharedBoardId, asAddress: true });
      const file = 'address' in loaded ? await fetch(loaded.address) : null;
      if (!file?.ok) throw codedError('board_document_source_load_failed');
      return file.blob();
    },
    mediaAddress: (assetId) => invoke('asset:media-address', { assetId, sharedBoardId }),
    async convertPresentation(request) {
      return (await invoke('board-document:convert-presentation', { request, sharedBoardId })).buffer;
    },
    discardPreview(assetId) {
      addresses.delete(keyOf(assetId, PREVIEW_SIDE));
      invoke('asset:thumbnail-discard', previewOf(assetId)).catch(() => {}); // The next failure asks again.
    },
  };
}

export const accountAssets = createAccountAssets();
