/*
 * Checks how photos are placed into day frames, how the day of a file is determined, and how
 * `createPhotoUploads` sends, fails, stores and retries files. The board that receives them is a
 * small stub handed over by `openLiveBoard`, and unsent photos are kept in closures or a `Map`, so
 * no real board or database takes part in those cases. The account set by `setCurrentAccount` is
 * not reset, so later tests inherit it.
 */
import { expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { readPictures } from '../../board/clipboard/importPictures.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { photoDateOf } from './photoDate.ts';
import { photoDropEdits } from './photoDropEdits.ts';
import { createPhotoUploads } from './photoUploads.ts';
import type { UnsentPhoto, UnsentPhotos } from './unsentPhotos.ts';

// With `spy` the module keeps its real behaviour, and a single test can still replace
// `readPictures`.
vi.mock('../../board/clipboard/importPictures.ts', { spy: true });

/**
 * A single digit completes the last group of the id, so indexes 0 to 9 give a well-formed UUID.
 * The shared `photoDate` puts these photos into the same frame.
 */
const photo = (index: number) => ({
  id: `00000000-0000-4000-8000-00000000000${index}`,
  assetId: 'a'.repeat(64),
  mimeType: 'image/jpeg',
  photoDate: '20261116',
});

const nodesOf = (edits: ReturnType<typeof photoDropEdits>) =>
  edits.flatMap((edit) => (edit.type === 'nodes.add' ? edit.nodes : []));

it('puts photos into the frame of their day, beside those that are in it', () => {
  // The frame must come before its photo in the edits, because the destructuring takes it by
  // position.
  const [frame, first] = nodesOf(photoDropEdits([], [photo(1)])) as [BoardNode, BoardNode];
  expect(first).toMatchObject({ parentId: frame.id, position: { x: 40, y: 40 } });
  // The user has moved the frame with the photo.
  const moved = { ...frame, position: { x: 5000, y: -300 } };
  // Photo 1 is on the board already and the frame exists, so only photo 2 may be added. Positions
  // count from the frame, which is why moving it to 5000, -300 changes nothing: the photos stand
  // at x 40 and x 384 in the same row.
  expect(nodesOf(photoDropEdits([moved, first], [photo(1), photo(2)]))).toMatchObject([
    { id: `photo-${photo(2).id}`, parentId: frame.id, position: { x: 384, y: 40 } },
  ]);
});

it.each([
  ['the camera recorded, not an editor', '2026:11:20 08:00:00\0 2026:11:15 23:30:00\0', '20261115'],
  ['the file was changed if the camera recorded none', 'GPS 2026:11:01\0', '20261218'],
])('uses the day that %s', async (_case, content, date) => {
  // The first content holds two dates, and the later one in the text, 15 November, wins. The
  // second holds a date without a time, which doesn't count, so `lastModified` decides. 16:00 UTC
  // on 17 December gives 20261218, so the day is not counted in UTC.
  const file = new File([content], 'hall.jpg', { lastModified: Date.parse('2026-12-17T16:00Z') });
  expect(await photoDateOf(file)).toBe(date);
});

it('returns the outcome even if the board cannot be closed yet', async () => {
  const close = () => Promise.reject(new Error('close_image_preparation_pending'));
  // `close` rejects after the sending is over. The error must not replace the outcome that `send`
  // resolves with.
  const photos = createPhotoUploads({ openLiveBoard: async () => ({ session: { assets: {} } as never, close }) });
  const sent = await photos.send({ boardId: 'board_1', canvasId: 'canvas_1' }, [new File(['?'], 'hall.jpg')]);
  expect(sent).toMatchObject([{ fileName: 'hall.jpg', state: 'failed' }]);
});

it('keeps a shared board editable until all photos are on it', async () => {
  const stateWhenReleased: (string | undefined)[] = [];
  const bringIn = async (work: () => Promise<unknown>) => {
    // The state is read as soon as the work ends. 'failed' shows that the photo had its final
    // state before `bringIn` released the board, and the single entry that it was called once.
    await work();
    stateWhenReleased.push(photos.store.getState().items[0]?.state);
  };
  const live = { session: { assets: { bringIn } } as never, close: async () => {} };
  const photos = createPhotoUploads({ openLiveBoard: async () => live });
  await photos.send({ boardId: 'board_1', canvasId: 'canvas_1' }, [new File(['?'], 'hall.jpg')]);
  expect(stateWhenReleased).toEqual(['failed']);
});

it('reports photos as failed if the server refuses them', async () => {
  // The file name becomes the content of the image, `saveImage` returns that content as the asset
  // id, and `uploads` looks it up. So each file name selects its own upload state below.
  vi.mocked(readPictures).mockImplementation(async (files) => {
    const read = (file: File) => {
      return { image: new Blob([file.name]), natural: { width: 4, height: 3 }, fileName: file.name, file };
    };
    return { pictures: (files as File[]).map(read), others: [] };
  });
  const uploads = {
    store: { getState: () => new Map(Object.entries({ 'hall.jpg': 'teamFull', 'attic.jpg': 'failed' })) },
  };
  const saveImage = async (image: Blob) => ({ assetId: await image.text(), mimeType: 'image/jpeg' });
  // Adding the nodes succeeds, so a failure can come only from the upload state. `bath.jpg` has no
  // entry there, which counts as sent.
  const board = { store: { getState: () => ({ content: { nodes: [] } }) }, edit: () => ({ ok: true }) };
  const session = { assets: { uploads, saveImage }, board } as never;
  const photos = createPhotoUploads({ openLiveBoard: async () => ({ session, close: async () => {} }) });
  const chosen = ['hall.jpg', 'attic.jpg', 'bath.jpg'].map((name) => new File(['?'], name));
  expect(await photos.send({ boardId: 'board_1', canvasId: 'canvas_1' }, chosen)).toMatchObject([
    { fileName: 'hall.jpg', state: 'failed', errorCode: 'team_storage_quota_exceeded' },
    { fileName: 'attic.jpg', state: 'failed' },
    { fileName: 'bath.jpg', state: 'sent' },
  ]);
  vi.mocked(readPictures).mockRestore();
});

it.each([
  'network_unavailable',
  'asset_upload_put_uncertain',
  'asset_upload_finalize_response_uncertain',
  'asset_upload_server_account_changed',
  'photo_board_in_use',
  'bridge_closed',
  'board_not_found',
  'photo_board_gone',
])('finds photos again that could not be sent before the program was closed: %s', async (code) => {
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  // Stands for the storage that outlasts the program. Each `start` creates new uploads with empty
  // memory on top of it.
  const kept = new Map<string, UnsentPhoto>();
  const unsent: UnsentPhotos = {
    list: async () => [...kept.values()],
    write: async (_userId, photo) => void kept.set(photo.id, photo),
    remove: async (_userId, id) => void kept.delete(id),
  };
  const start = (failure: string) =>
    createPhotoUploads({ unsent, openLiveBoard: () => Promise.reject(new Error(failure)) });
  const target = { boardId: 'board_1', canvasId: 'canvas_1' };
  await start(code).send(target, [new File(['?'], 'hall.jpg')]);
  // This failure is final, unlike the codes listed above: after the retry the photo must leave the
  // storage.
  const next = start('board_read_only');
  const found = await next.findUnsent(() => true);
  expect(found).toMatchObject([{ ...target, fileName: 'hall.jpg' }]);
  // The first call has taken the photo over, so a second one must not offer it again and send it
  // twice.
  expect(await next.findUnsent(() => true)).toEqual([]);
  await next.retry(found.map(({ id }) => id));
  await expect.poll(() => kept.size).toBe(0);
});

it('stores photos before it knows the first board of the project', async () => {
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  const write = vi.fn(async () => {});
  const unsent: UnsentPhotos = { list: async () => [], write, remove: async () => {} };
  const found = Promise.withResolvers<string>();
  const openLiveBoard = vi.fn(async () => null);
  const photos = createPhotoUploads({ unsent, openLiveBoard, findFirstCanvas: () => found.promise });
  const sending = photos.send({ boardId: 'board_1', canvasId: null }, [new File(['?'], 'hall.jpg')]);
  // Nothing was awaited since `send`, so the photo must be written before the search for the board
  // ends, still with `canvasId: null`.
  expect(write).toHaveBeenCalledWith('user', expect.objectContaining({ boardId: 'board_1', canvasId: null }));
  found.resolve('canvas_2');
  await sending;
  expect(openLiveBoard).toHaveBeenCalledWith({ boardId: 'board_1', canvasId: 'canvas_2' });
});

it('keeps unsent photos until their project takes them again', async () => {
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  const unsentFile = (type: string): UnsentPhoto => {
    const file = new File(['?'], 'hall', { type });
    return { id: type, boardId: 'board_1', canvasId: 'canvas_1', fileName: 'hall', file };
  };
  const removed: string[] = [];
  const unsent: UnsentPhotos = {
    list: async () => ['video/mp4', 'image/jpeg'].map(unsentFile),
    write: async () => {},
    remove: async (_userId, id) => void removed.push(id),
  };
  const photos = createPhotoUploads({ unsent, openLiveBoard: async () => null });
  // The video is refused by the filter. It must be neither removed nor marked as taken, so that
  // the second call still finds it, now without the image.
  expect(await photos.findUnsent(({ id }) => id === 'image/jpeg')).toMatchObject([{ id: 'image/jpeg' }]);
  expect(removed).toEqual([]);
  expect(await photos.findUnsent(() => true)).toMatchObject([{ id: 'video/mp4' }]);
});

it('sends a photo only once if the user chooses it again after a failure', async () => {
  const photos = createPhotoUploads({ openLiveBoard: () => Promise.reject(new Error('network_unavailable')) });
  // The fixed `lastModified` makes both files look the same. The second choice replaces the first
  // failed entry, so retrying both ids sends one photo.
  const send = () =>
    photos.send({ boardId: 'board_1', canvasId: 'canvas_1' }, [new File(['?'], 'hall.jpg', { lastModified: 1 })]);
  const ids = [...(await send()), ...(await send())].map(({ id }) => id);
  expect(await photos.retry(ids)).toMatchObject([{ id: ids[1] }]);
});
