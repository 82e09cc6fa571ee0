/*
 * Checks how photos are turned into a frame and cards, using plans computed from plain node
 * arrays. The helpers build photos with valid ids, so a test only states the fields that matter to
 * it. Several tests pass the nodes created by one plan, or changed copies of them, as the board of
 * the next, which is how repeated uploads to the same day are simulated.
 */
import { expect, it } from 'vitest';
import type { BoardNode } from '../model.ts';
import { type Photo, photoCardId, photoDateKey, planPhotoDrop, planPhotoDropByDate } from './boardPhotoDrop.ts';

/**
 * Twelve padded digits complete an id that `isPhotoItemId` accepts. With a shorter one, the photo
 * would be dropped as invalid.
 */
const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`;
const photo = (index: number, fields: Partial<Photo> = {}): Photo => ({
  itemId: idOf(index),
  assetId: 'a'.repeat(64),
  mimeType: 'image/jpeg',
  width: 4000,
  height: 3000,
  ...fields,
});
const photos = (count: number, from = 0) => Array.from({ length: count }, (_, index) => photo(from + index));
const plan = (nodes: readonly BoardNode[], added: readonly Photo[]) =>
  planPhotoDrop({ nodes, dateKey: '20261116', frameLabel: '11-16', photos: added });
const placesOf = (nodes: readonly BoardNode[]) => nodes.map(({ position: { x, y } }) => [x, y]);

// Nine hours later, 15:30 UTC is already 00:30 of the next day, while 14:59 is still 23:59 of the
// same day.
it('uses the date in Korea', () => {
  const keys = ['2026-11-15T15:30Z', '2026-11-15T14:59Z', 'never'].map((time) => photoDateKey(Date.parse(time)));
  expect(keys).toEqual(['20261116', '20261115', null]);
});

// The width is 2 × 40 + 4 × 320 + 3 × 24 = 1432, and two rows are 744 high. Cards are 240 high in
// cells of 320, so the first starts at 40 + 40 = 80 and the fifth one step of 344 below.
it('arranges photos in a frame with rows of four', () => {
  const { creates, placedItemIds } = plan([], photos(5));
  const [frame, ...cards] = creates;
  expect(frame).toMatchObject({ id: 'photos-20261116', zIndex: -1, position: { x: 0, y: 0 } });
  expect(frame?.style).toEqual({ width: 1432, height: 744 });
  expect([placesOf(cards)[0], placesOf(cards)[4]]).toEqual([
    [40, 80],
    [40, 424],
  ]);
  expect(cards[0]?.style).toEqual({ width: 320, height: 240 });
  expect(placedItemIds).toHaveLength(5);
});

// The repeated photo is square and would be 320 high if its later size were used.
it('places a photo that is listed twice once, with its first size', () => {
  const { creates } = plan([], [photo(0), photo(1), photo(0, { height: 4000 })]);
  expect(creates.slice(1).map(({ style }) => style?.height)).toEqual([240, 240]);
});

it('names cards after their files', () => {
  const dataOf = (fileName?: string) =>
    plan([], [photo(0, fileName === undefined ? {} : { fileName })]).creates[1]?.data;
  expect(dataOf('hall.jpeg')).toMatchObject({ label: 'hall', fileName: 'hall.jpeg' });
  // Everybody on the board could read an image whose id another program adds to it.
  expect(dataOf(`${'b'.repeat(64)}.jpeg`)?.label).toBe(`${'b'.repeat(63)} b`);
  expect(dataOf('')).toEqual({
    label: 'Photo',
    assetId: 'a'.repeat(64),
    mimeType: 'image/jpeg',
    photoDate: '20261116',
  });
});

// Photo 3 is on the board already, so only photo 4 is placed. It opens a second row, for which the
// frame grows from 400 to 744.
it('adds later photos to free cells and enlarges the frame', () => {
  const board = plan([], photos(4)).creates;
  const later = plan(board, photos(2, 3));
  expect([later.skippedItemIds, later.placedItemIds]).toEqual([[idOf(3)], [idOf(4)]]);
  expect(placesOf(later.creates)).toEqual([[40, 424]]);
  expect(later.resizes).toEqual([
    { nodeId: 'photos-20261116', position: { x: 0, y: 0 }, size: { width: 1432, height: 744 } },
  ]);
  const large = board.map((node) =>
    node.type === 'frameNode' ? { ...node, style: { width: 2000, height: 2000 } } : node,
  );
  expect(plan(large, photos(1, 9)).resizes).toEqual([]);
});

// The text node ends at x = 110, and the new frame keeps a distance of 160 from it, hence 270.
it('recognizes photo cards of older boards and keeps other nodes with the id of a frame', () => {
  const at = { position: { x: 10, y: 20 }, style: { width: 100, height: 50 }, data: {} };
  const card = { id: String(photoCardId(idOf(0))), type: 'mediaNode', ...at };
  expect(plan([card], photos(1))).toMatchObject({ creates: [], skippedItemIds: [idOf(0)] });
  const [frame] = plan([{ id: 'photos-20261116', type: 'textNode', ...at }], photos(1)).creates;
  expect(frame).toMatchObject({ id: 'photos-20261116-b', position: { x: 270, y: 20 } });
});

// Photo 2 fails the check of the date and photo 3 that of the image type. The second frame starts
// at 1432 + 160 = 1592, because the first one is already taken into account.
it('starts with the oldest day and skips invalid photos', () => {
  const waiting = (index: number, photoDate: string, fields: Partial<Photo> = {}) => {
    const { itemId: id, ...file } = photo(index, fields);
    return { ...file, id, photoDate };
  };
  const { creates, placedIds } = planPhotoDropByDate(
    [],
    [
      waiting(0, '20261116'),
      waiting(1, '20261115'),
      waiting(2, '2026'),
      waiting(3, '20261115', { mimeType: 'video/mp4' }),
    ],
  );
  const frames = creates.filter(({ type }) => type === 'frameNode');
  expect(frames.map(({ id, position }) => [id, position.x])).toEqual([
    ['photos-20261115', 0],
    ['photos-20261116', 1592],
  ]);
  expect(placedIds).toEqual([idOf(1), idOf(0)]);
});
