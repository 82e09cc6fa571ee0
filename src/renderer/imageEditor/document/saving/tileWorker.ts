/** Detects which tiles are new, and encodes only those. */
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type Canvas, createCanvas, penOf } from '../surfaces.ts';
import type { EncodedTile, TileTasks } from './tileMessages.ts';

serveTasks<TileTasks>({
  async encode({ tiles, known }, { transfer, signal }) {
    const stored = new Map(known);
    const encoded: EncodedTile[] = [];
    for (const { pixels, width, height, col, row } of tiles) {
      const place = { col, row };
      signal.throwIfAborted();
      // A simple checksum of colors and alpha is not enough: tiles of black ink only differ in their alpha values.
      const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', pixels));
      const sha256 = digest.toBase64({ alphabet: 'base64url', omitPadding: true });
      const known = stored.get(sha256);
      if (known) {
        encoded.push({ ...place, sha256, assetId: known, bytes: null });
        continue;
      }
      const canvas = createCanvas(width, height);
      penOf(canvas).putImageData(new ImageData(pixels, width, height), 0, 0);
      const bytes = await pngOf(canvas);
      const assetId = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex();
      stored.set(sha256, assetId);
      transfer(bytes.buffer);
      encoded.push({ ...place, sha256, assetId, bytes });
    }
    return encoded;
  },
});

async function pngOf(canvas: Canvas): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
}
