import { GUEST_ROUTES, type OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';

/** Long enough for an image to reach the front of the decode queue. */
const REVOKE_AFTER_MS = 300_000;

/** Loads the images of the board for which the ticket is valid. */
export function createGuestAssets({ ticket }: Pick<OpenedGuestBoard, 'ticket'>): BoardAssets {
  return {
    async loadAsset(assetId, size) {
      const response = await fetch(`${GUEST_ROUTES.pictures}${assetId}?size=${size}`, {
        headers: { authorization: `Bearer ${ticket}` },
      });
      if (response.status === 404) return null;
      if (!response.ok) throw codedError(`http_${response.status}`);
      const address = URL.createObjectURL(await response.blob());
      // Until it is revoked, the address keeps the image in memory, even if the board no longer shows it. Images that are
      // shown stay visible, and later requests are answered by the browser's cache.
      setTimeout(() => URL.revokeObjectURL(address), REVOKE_AFTER_MS);
      return address;
    },
    async saveImage() {
      throw codedError('guest_pictures_unsupported');
    },
  };
}
