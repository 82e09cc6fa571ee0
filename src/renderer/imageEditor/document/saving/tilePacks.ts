/**
 * Packs several tiles into one file of a working copy: a copy may name 260 files, but a document has thousands of tiles.
 */

export interface PackedTile {
  assetId: string;
  bytes: number;
}

/** A file with the tiles one after the other. */
export interface TilePack {
  /** Stands for the content, as asset ids do. */
  id: string;
  tiles: readonly PackedTile[];
}

/**
 * Sending a larger one would hold up the window. Smaller ones are written again with the next tiles, so that there are never many
 * of them.
 */
const PACK_BYTES = 4_000_000;
const MAX_PACKS = 200;

/** Keeps the full packs that are still needed, and puts all other tiles into new ones. */
export function arrangeTiles(packs: readonly TilePack[], needed: ReadonlyMap<string, number>) {
  const kept = packs.filter(
    ({ tiles }) => sizeOf(tiles) >= PACK_BYTES && tiles.some(({ assetId }) => needed.has(assetId)),
  );
  const added = fillPacks(kept, needed);
  // Many old packs may have a single needed tile each.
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

/** Null if the bytes of a tile are missing. */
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
