/** The pictures of a document as addresses that the canvas can load. */
import type { DrawingSpace } from '../../../../shared/drawing/drawingDocument.ts';
import { askDrawings } from './drawingCalls.ts';

export function createDocumentMedia(place: { documentSpace: DrawingSpace; id: string }, ask = askDrawings) {
  const addresses = new Map<string, Promise<string | null>>();
  /** Those that could not be read: somebody may have to add them again. */
  const missing = new Set<string>();

  async function read(mediaId: string): Promise<string | null> {
    try {
      const { buffer, media } = await ask('drawing-document:read-overlay-media', { ...place, mediaId });
      missing.delete(mediaId);
      return URL.createObjectURL(new Blob([new Uint8Array(buffer)], { type: media.mimeType }));
    } catch (error) {
      console.warn('[slides] a picture could not be read:', error);
      missing.add(mediaId);
      addresses.delete(mediaId);
      return null;
    }
  }

  return {
    missing,
    address(mediaId: string): Promise<string | null> {
      const known = addresses.get(mediaId);
      if (known) return known;
      const address = read(mediaId);
      addresses.set(mediaId, address);
      return address;
    },
    async dispose(): Promise<void> {
      for (const address of await Promise.all(addresses.values())) if (address) URL.revokeObjectURL(address);
      addresses.clear();
    },
  };
}
