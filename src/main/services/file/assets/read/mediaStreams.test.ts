/*
 * Tests the media handler without a window, a network or a real store. `openStreams` captures the
 * handler that `createMediaStreams` registers, and `ask` calls it as a player would. The arrays
 * `read` and `cached` record what reached the store and the download. `signIn` changes the account
 * that later calls see, so an address can be made under one account and requested under another.
 */
import { expect, it } from 'vitest';
import type { SchemeRequest, Schemes } from '../../../../../desktop/contract.ts';
import { createMediaStreams, type MediaStreamsOptions } from './mediaStreams.ts';

const VIDEO = 'a'.repeat(64);
const PICTURE = 'b'.repeat(64);

/** Simulates a store with one video and one image, and no local files. */
function openStreams(stored: Partial<MediaStreamsOptions> = {}) {
  // Set while `createMediaStreams` runs, because it registers its handler at once.
  let handler: Parameters<Schemes['handle']>[1] | undefined;
  const read: { assetId: string; sharedBoardId?: string | null; range: string | null }[] = [];
  const cached: unknown[] = [];
  let userId = 'mina';
  const media = createMediaStreams({
    schemes: {
      handle(_scheme, answer) {
        handler = answer;
      },
      pageAddress: (url) => url,
    },
    accounts: { captureAccountScope: () => ({ userId, generation: 1 }) },
    // Without a local file, requests have to go to the store.
    findFile: async () => null,
    async open({ assetId, sharedBoardId }, { range }) {
      read.push({ assetId, range, ...(sharedBoardId && { sharedBoardId }) });
      const type = assetId === VIDEO ? 'video/mp4' : 'image/png';
      // The last header stands for those that must not be passed on to the page.
      const headers = { 'content-type': type, 'content-range': 'bytes 5-9/10', 'x-amz-id': 'secret' };
      return { ok: true, isOwn: !sharedBoardId, response: new Response('later', { status: 206, headers }) };
    },
    async cache({ assetId }) {
      cached.push(assetId);
      // The handler only attaches a `catch` to this promise, so the value doesn't matter.
      return {} as never;
    },
    ...stored,
  });
  const ask = (url: string | null, range?: string) => {
    const request: SchemeRequest = { url: url ?? '', method: 'GET', headers: range ? { range } : {} };
    return handler?.(request);
  };
  const signIn = (next: string) => {
    userId = next;
  };
  return { media, ask, read, cached, signIn };
}

it('loads the part that the player requests, through the board that permits it', async () => {
  const { media, ask, read, cached } = openStreams();
  // The space in the board id checks the round trip: it is encoded in the address and must arrive
  // decoded in `read`.
  const answer = await ask(media.addressOf({ assetId: VIDEO, sharedBoardId: 'board 1' }), 'bytes=5-');
  expect(answer).toMatchObject({
    status: 206,
    headers: { 'content-range': 'bytes 5-9/10', 'content-type': 'video/mp4' },
  });
  expect(answer?.headers).not.toHaveProperty('x-amz-id');
  expect(read).toEqual([{ assetId: VIDEO, sharedBoardId: 'board 1', range: 'bytes=5-' }]);
  // Videos of other users are not stored here.
  expect(cached).toEqual([]);
  // Without a board, the fake store reports the asset as the account's own, which starts the
  // download.
  await ask(media.addressOf({ assetId: VIDEO }));
  expect(cached).toEqual([VIDEO]);
});

it('refuses the page of an earlier account, and files that are not videos', async () => {
  const { media, ask, read, signIn } = openStreams();
  expect(await ask(media.addressOf({ assetId: PICTURE }))).toEqual({ status: 415 });
  const address = media.addressOf({ assetId: VIDEO });
  signIn('jun');
  expect(await ask(address)).toEqual({ status: 403 });
  // The single read is the picture's, whose type is known only once the store answers. The 403
  // comes before the store is asked.
  expect(read).toHaveLength(1);
});
