import { GUEST_ROUTES, type OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { createPromiseCache } from '../../bridge/promiseCache.ts';

const MOST_PICTURES = 400;

/** Loads the images of the board for which the ticket is valid. */
export function createGuestAssets({ ticket }: Pick<OpenedGuestBoard, 'ticket'>): BoardAssets {
  const pictures = createPromiseCache<string>({ maxEntries: MOST_PICTURES });
  return {
    loadAsset: (assetId, size) => pictures.resolve(`${assetId} ${size}`, () => load(assetId, size)),
    async saveImage() {
      throw codedError('guest_pictures_unsupported');
    },
  };

  async function load(assetId: string, size: number): Promise<string | null> {
    const response = await fetch(`${GUEST_ROUTES.pictures}${assetId}?size=${size}`, {
      headers: { authorization: `Bearer ${ticket}` },
    });
    if (response.status === 404) return null;
    if (!response.ok) throw codedError(`http_${response.status}`);
    return URL.createObjectURL(await response.blob());
  }
}
