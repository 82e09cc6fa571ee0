/** Detects which tiles are new, and encodes only those. */
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type Canvas, createCanvas, penOf } from '../surfaces.ts';
import type { CutTile, EncodedTile, TileTasks } from './tileMessages.ts';

serveTasks<TileTasks>({
  async encode({ tiles, known }, { transfer, signal }) {
    const stored = new Map(known);
    const encoded: EncodedTile[] = [];
    for (const tile of tiles) {
      const { pixels, width, height, col, row } = tile;
      const place = { col, row };
      signal.throwIfAborted();
      const sha256 = await fingerprintOf(tile);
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

/**
 * A simple checksum of colors and alpha is not enough: tiles of black ink only differ in their alpha values. The size is
 * included, because a wide and a high tile of one color have the same bytes.
 */
async function fingerprintOf({ pixels, width, height }: CutTile): Promise<string> {
  const colors = new Uint8Array(await crypto.subtle.digest('SHA-256', pixels));
  const size = new TextEncoder().encode(`${width}x${height}`);
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', new Uint8Array([...colors, ...size])));
  return digest.toBase64({ alphabet: 'base64url', omitPadding: true });
}

async function pngOf(canvas: Canvas): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
}
