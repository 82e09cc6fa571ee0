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

/** Smaller packs are written again with the next tiles, so that there are never many of them. */
const SMALL_PACK_BYTES = 4_000_000;
const LARGEST_PACK_BYTES = 32_000_000;
/** Beyond, old packs that hold only a few needed tiles are written anew. */
const MAX_PACKS = 200;

/** Keeps the large packs, and puts all other tiles into new ones. */
export function arrangeTiles(packs: readonly TilePack[], needed: ReadonlyMap<string, number>) {
  const isNeeded = ({ assetId }: PackedTile) => needed.has(assetId);
  const large = packs.filter((pack) => sizeOf(pack.tiles) >= SMALL_PACK_BYTES && pack.tiles.some(isNeeded));
  const kept = large.length > MAX_PACKS ? [] : large;
  const stored = new Set(kept.flatMap(({ tiles }) => tiles.map(({ assetId }) => assetId)));
  const added: PackedTile[][] = [];
  let room = 0;
  for (const [assetId, bytes] of needed) {
    if (stored.has(assetId)) continue;
    if (bytes > room) {
      added.push([]);
      room = LARGEST_PACK_BYTES;
    }
    added.at(-1)?.push({ assetId, bytes });
    room -= bytes;
  }
  return { kept, added };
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
