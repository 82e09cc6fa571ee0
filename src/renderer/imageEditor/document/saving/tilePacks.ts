/**
 * Combines several tiles into one file of a working copy. A working copy can have at most 260 files, but a document has
 * thousands of tiles.
 */

export interface PackedTile {
  assetId: string;
  bytes: number;
}

/** A file that contains several tiles one after the other. */
export interface TilePack {
  /** Identifies the content, like an asset id. */
  id: string;
  tiles: readonly PackedTile[];
}

/**
 * A larger pack would block the window while it is sent. Smaller packs are merged with the next tiles, so that their
 * number stays low.
 */
const PACK_BYTES = 4_000_000;
const MAX_PACKS = 200;

/** Keeps the full packs that are still needed, and puts all other tiles into new packs. */
export function arrangeTiles(packs: readonly TilePack[], needed: ReadonlyMap<string, number>) {
  const kept = packs.filter(
    ({ tiles }) => sizeOf(tiles) >= PACK_BYTES && tiles.some(({ assetId }) => needed.has(assetId)),
  );
  const added = fillPacks(kept, needed);
  // Many old packs may contain only one tile that is still needed. In that case, all tiles are packed again.
  return kept.length + added.length > MAX_PACKS + 1 ? { kept: [], added: fillPacks([], needed) } : { kept, added };
}

function fillPacks(kept: readonly TilePack[], needed: ReadonlyMap<string, number>): PackedTile[][] {
  const stored = new Set(kept.flatMap(({ tiles }) => tiles.map(({ assetId }) => assetId)));
  const missing = [...needed].flatMap(([assetId, bytes]) => (stored.has(assetId) ? [] : { assetId, bytes }));
  const packBytes = Math.max(PACK_BYTES, sizeOf(missing) / MAX_PACKS);
  const packs: PackedTile[][] = [];
  let room = 0;
  for (const tile of missing) {
    if (room <= 0) {
      packs.push([]);
      room = packBytes;
    }
    packs.at(-1)?.push(tile);
    room -= tile.bytes;
  }
  return packs;
}

export async function packOf(tiles: readonly PackedTile[]): Promise<TilePack> {
  const names = new TextEncoder().encode(tiles.map(({ assetId }) => assetId).join());
  return { id: await digestOf(names), tiles };
}

export async function digestOf(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex();
}

/** Returns null if the bytes of a tile are missing. */
export function joinTiles({ tiles }: TilePack, bytesOf: ReadonlyMap<string, Uint8Array>): Uint8Array | null {
  const joined = new Uint8Array(sizeOf(tiles));
  let at = 0;
  for (const { assetId } of tiles) {
    const bytes = bytesOf.get(assetId);
    if (!bytes) return null;
    joined.set(bytes, at);
    at += bytes.length;
  }
  return joined;
}

export function splitTiles({ tiles }: TilePack, joined: Uint8Array): Map<string, Uint8Array> {
  let at = 0;
  return new Map(
    tiles.map(({ assetId, bytes }) => {
      at += bytes;
      return [assetId, joined.subarray(at - bytes, at)];
    }),
  );
}

function sizeOf(tiles: readonly PackedTile[]): number {
  return tiles.reduce((sum, { bytes }) => sum + bytes, 0);
}
