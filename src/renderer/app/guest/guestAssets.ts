import { GUEST_ROUTES, type OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';

/** Long enough for an image to reach the front of the decode queue. */
const REVOKE_AFTER_MS = 300_000;

/** Loads the images and videos of the board for which the ticket is valid. */
export function createGuestAssets({ ticket }: Pick<OpenedGuestBoard, 'ticket'>): BoardAssets {
  const headers = { authorization: `Bearer ${ticket}` };
  const videos = new Map<string, string>();
  return {
    async loadAsset(assetId, size) {
      const response = await fetch(`${GUEST_ROUTES.pictures}${assetId}?size=${size}`, { headers });
      if (response.status === 404) return null;
      if (!response.ok) throw codedError(`http_${response.status}`);
      const address = URL.createObjectURL(await response.blob());
      // Until it is revoked, the address keeps the image in memory, even if the board no longer shows it. Images that are
      // shown stay visible, and later requests are answered by the browser's cache.
      setTimeout(() => URL.revokeObjectURL(address), REVOKE_AFTER_MS);
      return address;
    },
    async mediaAddress(assetId) {
      const known = videos.get(assetId);
      if (known) return known;
      const response = await fetch(GUEST_ROUTES.videos + assetId, { headers });
      if (!response.ok) return null;
      // Keep the address: the player reads from it whenever the guest seeks.
      const address = URL.createObjectURL(await response.blob());
      videos.set(assetId, address);
      return address;
    },
    async saveImage() {
      throw codedError('guest_pictures_unsupported');
    },
  };
}
