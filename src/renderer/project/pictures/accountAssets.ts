/**
 * The account's stored pictures for lists and boards. Small copies are kept on this computer, so that a picture of many
 * megabytes is fetched and made smaller only once.
 */
import { createPermits } from '../../../shared/async/permits.ts';
import type { BoardAssets, PictureSize } from '../../board/assets/boardAssets.ts';
import { createPromiseCache, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { scalePicture } from './scaling.ts';

export interface AccountAssetsOptions {
  /** For pictures on a board that belongs to somebody else. */
  sharedBoardId?: string | null;
  invoke?: InvokeMain;
}

const PREVIEW_SIDE = 800;
const PREVIEW_LEVEL = 1;
const LOADS_AT_ONCE = 6;
const MOST_ADDRESSES = 400;

export function createAccountAssets({
  sharedBoardId = null,
  invoke = invokeMain,
}: AccountAssetsOptions = {}): Pick<BoardAssets, 'loadAsset' | 'discardPreview'> {
  const addresses = createPromiseCache<string>({ maxEntries: MOST_ADDRESSES });
  const permits = createPermits(LOADS_AT_ONCE);

  async function readWhole(assetId: string): Promise<Blob | null> {
    const answer = await invoke('asset:load', { assetId, sharedBoardId });
    return 'dataUrl' in answer ? (await fetch(answer.dataUrl)).blob() : null;
  }

  const previewOf = (assetId: string) => ({ assetId, level: PREVIEW_LEVEL, sharedBoardId });
  const keyOf = (assetId: string, size: number) => `${assetId} ${Math.max(size, PREVIEW_SIDE)}`;

  async function readPreview(assetId: string): Promise<Blob | null> {
    const wish = previewOf(assetId);
    const kept = await invoke('asset:thumbnail-read', wish);
    if (kept.hit) return new Blob([Uint8Array.from(kept.bytes)], { type: kept.mimeType });
    const whole = await readWhole(assetId);
    if (!whole) return null;
    const { blob, width, height } = await scalePicture(whole, PREVIEW_SIDE);
    const bytes = new Uint8Array(await blob.arrayBuffer());
    // Only a help for the next time.
    invoke('asset:thumbnail-write', { ...wish, bytes, mimeType: 'image/webp', width, height }).catch(() => {});
    return blob;
  }

  async function load(assetId: string, size: PictureSize): Promise<string | null> {
    if (size <= PREVIEW_SIDE) {
      const preview = await readPreview(assetId);
      return preview && addressOf(preview);
    }
    const whole = await readWhole(assetId);
    return whole && addressOf((await scalePicture(whole, size)).blob);
  }

  return {
    loadAsset: (assetId, size) => addresses.resolve(keyOf(assetId, size), () => permits.run(() => load(assetId, size))),
    discardPreview(assetId) {
      addresses.delete(keyOf(assetId, PREVIEW_SIDE));
      invoke('asset:thumbnail-discard', previewOf(assetId)).catch(() => {}); // The next failure asks again.
    },
  };
}

export const accountAssets = createAccountAssets();

/** As text, which goes with its last reader; an object address would have to be given back. */
function addressOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
