// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../../board/canvas/canvas.ts';
import { cancelAddition } from '../../board/clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { putMedia } from './libraryMedia.ts';
import { useShownToLibrary } from './libraryOnBoard.ts';
import { copyOnlineItem } from './onlineItems.ts';
import { shownBoard } from './shownBoard.ts';

// Keeps the real `isLibraryMedia`, which decides whether an item goes to `putMedia` or is read as
// a file.
vi.mock('./libraryMedia.ts', async (original) => ({ ...(await original<object>()), putMedia: vi.fn() }));
vi.mock('./onlineItems.ts', () => ({ copyOnlineItem: vi.fn(async () => null) }));
// Stands in for an undo while the pictures are being saved: the pending addition is canceled
// before `addPictures` resolves.
vi.mock('../../board/clipboard/pictures.ts', async (original) => ({
  ...(await original<object>()),
  addPictures: async ({ board }: BoardCanvasCore) => cancelAddition(board),
}));

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Board({ canvas }: { canvas: BoardCanvasCore }) {
  useShownToLibrary(canvas);
  return null;
}

/**
 * Rendering inside `act` runs the effect of the hook, so `shownBoard()` already returns this board
 * afterwards. Unmounting at the end of the test takes it away again.
 */
function showNewBoard() {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(createElement(Board, { canvas })));
  onTestFinished(() => act(() => root.unmount()));
  return board;
}

test('undo cancels a video, too, while the photos that were added with it are being saved', async () => {
  showNewBoard();
  const video = { assetId: 'tour', name: 'Tour', fileExt: '.mp4' } as never;
  // Without a place, both items wait in the same gathering and share one pending addition. That is
  // why canceling the photo reaches the video.
  const added = [new File(['photo'], 'sofa.png'), video].map((item) => shownBoard()?.putDown(item));
  // A canceled item is not a refusal, so both calls resolve to null.
  expect(await Promise.all(added)).toEqual([null, null]);
  expect(putMedia).not.toHaveBeenCalled();
});

test('adds online items that were selected together side by side, as one undo step', async () => {
  showNewBoard();
  await Promise.all(['oak', 'teak', 'ash'].map((id) => shownBoard()?.copyOnlineItem(id)));
  const drops = vi.mocked(copyOnlineItem).mock.calls.map(([, , drop]) => drop);
  const [first, ...others] = drops.map(({ at }) => at);
  // Measured from the first item, since the free place itself doesn't matter here. The steps are
  // 384 wide, so the third item is at 2 × 384 = 768.
  expect(others.map(({ x, y }) => [x - (first?.x ?? 0), y - (first?.y ?? 0)])).toEqual([
    [384, 0],
    [768, 0],
  ]);
  // The set compares by identity: size 1 means that all three copies got the same addition object,
  // which undo cancels as a whole.
  expect(new Set(drops.map(({ addition }) => addition)).size).toBe(1);
});

test('undo cancels the online items that have not arrived yet', async () => {
  const board = showNewBoard();
  // The mock still holds the calls of the previous test, which would be counted below.
  vi.mocked(copyOnlineItem).mockClear();
  vi.mocked(copyOnlineItem).mockImplementation(async (id) => {
    // Cancels during the second copy. The loop checks before each item, so "teak" has been
    // requested but "ash" never is.
    if (id === 'teak') cancelAddition(board);
    return null;
  });
  onTestFinished(() => void vi.mocked(copyOnlineItem).mockImplementation(async () => null));
  const copied = () => vi.mocked(copyOnlineItem).mock.calls.map(([id]) => id);
  await Promise.all(['oak', 'teak', 'ash'].map((id) => shownBoard()?.copyOnlineItem(id)));
  expect(copied()).toEqual(['oak', 'teak']);
});
