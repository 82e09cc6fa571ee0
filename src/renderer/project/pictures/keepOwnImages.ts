import { createPermits } from '../../../shared/async/permits.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { collectNodeAssetReferences } from '../../board/clipboard/assetImportScope.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { accountAssets, isPictureGone, type StoredAssets } from './accountAssets.ts';

/** Each image is in memory while it is read and saved. */
const IMAGES_AT_ONCE = 3;

/**
 * Saves the account's images of a team board in its own storage, before the nodes are saved as a new project. An image
 * that was added offline may exist only on this computer. Skips images that only the team has. Returns false if an image
 * can't be saved, because that must not prevent the others and the board itself from being saved.
 */
export async function keepOwnImages(
  nodes: readonly BoardNode[],
  {
    assets = accountAssets,
    invoke = invokeMain,
  }: { assets?: Pick<StoredAssets, 'readFile'>; invoke?: InvokeMain } = {},
): Promise<boolean> {
  const expectedUserId = currentExpectedUserId() ?? '';
  const permits = createPermits(IMAGES_AT_ONCE);

  async function keep(assetId: string): Promise<boolean> {
    const image = await assets.readFile(assetId).catch(() => null); // The server copies the images that the team has.
    if (!image?.type.startsWith('image/')) return true;
    try {
      const base64Data = new Uint8Array(await image.arrayBuffer()).toBase64();
      await invoke('asset:save', { expectedUserId, base64Data, mimeType: image.type });
      return true;
    } catch (error) {
      console.warn('[boards] an image of a team board could not be saved:', messageOf(error));
      return false;
    }
  }

  const kept = await Promise.all(assetIdsOf(nodes).map((assetId) => permits.run(() => keep(assetId))));
  return !kept.includes(false);
}

/** Returns true if the nodes use files that were deleted, or that the account has lost access to. */
export async function hasLostFiles(
  nodes: readonly BoardNode[],
  assets: Pick<StoredAssets, 'readFile'> = accountAssets,
): Promise<boolean> {
  const permits = createPermits(IMAGES_AT_ONCE);
  const isLost = (assetId: string) => assets.readFile(assetId).then(() => false, isPictureGone);
  const lost = await Promise.all(assetIdsOf(nodes).map((assetId) => permits.run(() => isLost(assetId))));
  return lost.includes(true);
}

function assetIdsOf(nodes: readonly BoardNode[]): readonly string[] {
  const references = nodes.flatMap(({ data }) => collectNodeAssetReferences(data));
  return [...new Set(references.map(({ sourceAssetId }) => sourceAssetId))];
}
