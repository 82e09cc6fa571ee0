/** Loads the images of a document and returns URLs for the canvas. */
import { createRetries } from '../../../../shared/async/retries.ts';
import type { DrawingSpace } from '../../../../shared/drawing/drawingDocument.ts';
import { callDrawings } from './drawingCalls.ts';

/**
 * A document opens before all of its images are downloaded. After this time, a missing image is reported as missing
 * instead of loading.
 */
const SLOW_MS = 60_000;
const CHECK_DELAYS_MS = [1_000, 1_000, 2_000, 4_000, 8_000, 15_000, 30_000, 60_000];

export interface MediaPorts {
  /** Called when images that were missing can be loaded. Without it, missing images are not requested again. */
  onArrival?: () => void;
  ask?: typeof callDrawings;
}

export function createDocumentMedia(
  place: { documentSpace: DrawingSpace; id: string },
  { onArrival, ask = callDrawings }: MediaPorts = {},
) {
  const addresses = new Map<string, Promise<string | null>>();
  const images = new Map<string, Blob>();
  /** The images that could not be loaded. They are still being downloaded, or their files are lost. */
  const missing = new Set<string>();
  const checks = createRetries(() => void readMissing(), CHECK_DELAYS_MS);
  let missingSince = 0;
  let isClosed = false;

  async function load(mediaId: string): Promise<string | null> {
    try {
      const { buffer, media } = await ask('drawing-document:read-overlay-media', { ...place, mediaId });
      missing.delete(mediaId);
      const image = new Blob([new Uint8Array(buffer)], { type: media.mimeType });
      images.set(mediaId, image);
      return URL.createObjectURL(image);
    } catch (error) {
      addresses.delete(mediaId);
      if (missing.has(mediaId) || isClosed) return null;
      console.warn('[slides] a picture could not be read:', error);
      if (missing.size === 0) missingSince = Date.now();
      missing.add(mediaId);
      if (onArrival) {
        checks.forget();
        checks.later();
      }
      return null;
    }
  }

  async function readMissing(): Promise<void> {
    const found = await Promise.all([...missing].map(address));
    if (isClosed) return;
    const hasArrived = found.some((url) => url !== null);
    // The others are probably being downloaded right now. With the longer delay, their outlines would stay for a minute.
    if (hasArrived) checks.forget();
    if (missing.size > 0) checks.later();
    if (hasArrived) onArrival?.();
  }

  function address(mediaId: string): Promise<string | null> {
    const known = addresses.get(mediaId);
    if (known) return known;
    const url = load(mediaId);
    addresses.set(mediaId, url);
    return url;
  }

  return {
    missing,
    isDownloading: () => Date.now() - missingSince < SLOW_MS,
    address,
    /** Returns null if the image can't be loaded. */
    async read(mediaId: string): Promise<Blob | null> {
      await address(mediaId);
      return images.get(mediaId) ?? null;
    },
    async dispose(): Promise<void> {
      isClosed = true;
      checks.cancel();
      for (const url of await Promise.all(addresses.values())) if (url) URL.revokeObjectURL(url);
      addresses.clear();
      images.clear();
    },
  };
}
