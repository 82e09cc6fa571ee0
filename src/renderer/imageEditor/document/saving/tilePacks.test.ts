/*
 * Checks how tiles are distributed over packs, and that joining and splitting a pack are inverse
 * steps. The sizes are chosen around the limits of 4 MB per full pack and 201 packs in total.
 */
import { expect, test } from 'vitest';
import { arrangeTiles, joinTiles, splitTiles, type TilePack } from './tilePacks.ts';

const MB = 1_000_000;
const pack = (id: string, ...tiles: [string, number][]): TilePack => ({
  id,
  tiles: tiles.map(([assetId, bytes]) => ({ assetId, bytes })),
});
const idsOf = (packs: readonly (readonly { assetId: string }[])[]) =>
  packs.map((tiles) => tiles.map(({ assetId }) => assetId).join(''));

test('writes a small pack after a small change, and keeps a large pack while one of its tiles is needed', () => {
  // 'large' stays because of 'b', although 'a' is no longer needed. 'old' is full but unneeded,
  // and 'small' is below 4 MB, so 'd' is packed again with 'e'.
  const packs = [pack('large', ['a', 3 * MB], ['b', 2 * MB]), pack('old', ['c', 5 * MB]), pack('small', ['d', MB])];
  const needed = new Map([
    ['b', 2 * MB],
    ['d', MB],
    ['e', MB],
  ]);
  const { kept, added } = arrangeTiles(packs, needed);
  expect(kept.map(({ id }) => id)).toEqual(['large']);
  expect(idsOf(added)).toEqual(['de']);
});

test('never creates more files than a working copy can have', () => {
  const needed = new Map(Array.from({ length: 5_000 }, (_, index) => [`t${index}`, MB / 4] as const));
  // 1250 MB divided by 200 gives packs of 6.25 MB, which hold 25 tiles each.
  expect(arrangeTiles([], needed).added.length).toBeLessThanOrEqual(201);
  // Each pack is just full and has a needed tile, but 260 exceed the limit, so all are dissolved.
  const many = Array.from({ length: 260 }, (_, index) => pack(`p${index}`, [`t${index}`, 4 * MB]));
  const { kept, added } = arrangeTiles(many, needed);
  expect(kept).toEqual([]);
  expect(added.flat()).toHaveLength(5_000);
});

test('returns the same tiles that were packed', () => {
  const bytes = new Map([
    ['a', Uint8Array.of(1, 2)],
    ['b', Uint8Array.of(3)],
  ]);
  // The sizes must match the arrays above, because `splitTiles` cuts only by them.
  const both = pack('both', ['a', 2], ['b', 1]);
  const joined = joinTiles(both, bytes);
  expect(splitTiles(both, joined ?? new Uint8Array())).toEqual(bytes);
  expect(joinTiles(both, new Map())).toBeNull();
});
