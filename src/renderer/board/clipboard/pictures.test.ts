// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { overlaps, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createTable } from '../../../shared/board/table/tableModel.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { selectAll } from '../actions/selectionEdits.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { coreFeature } from '../coreFeature.ts';
import type { BoardDocuments } from '../files/boardDocuments.ts';
import { handleBoardKey } from '../keyboard/boardKeys.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { addPicturesBeside } from './addPicturesBeside.ts';
import { type BoardClip, clipSelection } from './boardClip.ts';
import { followClipboard } from './boardClipboard.ts';
import { cutItems } from './cutItems.ts';
import { addFiles, bringDocuments } from './files.ts';
import { startAddition } from './pendingAdditions.ts';
import { addPictures } from './pictures.ts';

// Vitest moves these calls above the imports, so the canvas modules already load the replacements.
vi.mock('../assets/readStoredFile.ts');
vi.mock('../canvas/notices.ts', () => ({ showBoardNotice: vi.fn() }));

const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };

/** `whileSaving` is called once, while the first image is being saved. */
function openBoard(whileSaving?: () => void) {
  // Reports 40 by 30 pixels for every URL, without loading anything. The microtask lets a handler
  // still be called if it is assigned right after `src`.
  vi.stubGlobal(
    'Image',
    class {
      naturalWidth = 40;
      naturalHeight = 30;
      onload?: () => void;
      set src(_url: string) {
        queueMicrotask(() => this.onload?.());
      }
    },
  );
  // Every call rejects, so the tests also show that images are added when no bitmap can be made
  // from them.
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no preview')));
  // Node.js does not have this function yet.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Buffer.from(text, 'base64') });
  // jsdom does not implement object URLs.
  Object.assign(URL, { createObjectURL: () => 'blob:1', revokeObjectURL() {} });
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } });
  const assets = createMemoryAssets();
  const canvas = createCanvas({
    board: createOpenBoard({ boardId: 'board', backEnd }),
    assets: {
      ...assets,
      // The callback runs before the image is stored, so whatever it does happens while the
      // addition is pending. It is then cleared, so that later saves, including those of an import
      // it has started, do not call it again.
      saveImage(image, place) {
        whileSaving?.();
        whileSaving = undefined;
        return assets.saveImage(image, place);
      },
    },
    features: [coreFeature],
  });
  // Undo and redo go through the key handling, because `board.undo()` alone would not cancel
  // additions that are still pending.
  const press = (key: string) => handleBoardKey(canvas, new KeyboardEvent('keydown', { key, ctrlKey: true }));
  return {
    canvas,
    types: () => canvas.content().nodes.map(({ type }) => type),
    dropImage: (count = 1) => {
      const images = Array.from({ length: count }, () => new Blob(['image'], { type: 'image/png' }));
      return addPictures(canvas, images, { x: 500, y: 500 });
    },
    undo: () => press('z'),
    redo: () => press('y'),
  };
}

/** Returns the function that stops following the clipboard. */
function dropHtml(canvas: BoardCanvasCore, html: string): () => void {
  // The element does not have to be in the document, because the event is dispatched on it
  // directly. The import goes on after this function returns, so the tests wait for the nodes to
  // appear.
  const element = document.createElement('div');
  const stop = followClipboard(canvas, element);
  const dataTransfer = { types: [], items: [], getData: (type: string) => (type === 'text/html' ? html : '') };
  element.dispatchEvent(Object.assign(new Event('drop'), { clientX: 0, clientY: 0, dataTransfer }));
  return stop;
}

test('ends editing a text or a table cell when something is dropped, so that Delete removes the dropped item', async () => {
  const { canvas, types, dropImage } = openBoard();
  const table = { ...note, id: 'table', type: 'tableNode', data: { table: createTable(1, 1) } };
  canvas.edit([{ type: 'nodes.add', nodes: [note, table] }]);
  canvas.editText(note.id);
  canvas.selectCells(table.id, { mode: 'editing' });
  // Empty HTML adds nothing. This shows that the drop itself ends the editing, not the arrival of
  // an item.
  dropHtml(canvas, '')();
  expect(canvas.state.getState()).toMatchObject({ editing: null, cells: null });
  await dropImage();
  // The new image must be the selected item now. If the text or the cell were still being edited,
  // the key would not remove the image.
  handleBoardKey(canvas, new KeyboardEvent('keydown', { key: 'Delete' }));
  expect(types()).toEqual(['stickerNode', 'tableNode']);
});

test('lets the user redo an edit that was undone while a dropped image was being saved', async () => {
  const { canvas, types, dropImage, undo, redo } = openBoard();
  const added = dropImage();
  // This edit is newer than the start of the addition, so Undo must revert it and leave the image
  // pending.
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  undo();
  expect(types()).toEqual([]);
  expect(await added).toBe(true);
  // The image has arrived since the undo. It must not have cleared the redo steps, as an ordinary
  // new edit would.
  redo();
  expect(types().sort()).toEqual(['referenceNode', 'stickerNode']);
});

test.each([
  ['an image', '<img src="https://a.example/oak.png">', ['referenceNode']],
  ['an image with its text', '<p>Oak</p><img src="https://a.example/oak.png">', ['textNode', 'referenceNode']],
])('adds %s from a website as one undo step', async (_case, html, expected) => {
  const { canvas, types, undo } = openBoard();
  // Replaced before the drop, so that no request reaches the network.
  canvas.assets.fetchImage = async () => new Blob(['image'], { type: 'image/png' });
  const stop = dropHtml(canvas, html);
  await vi.waitFor(() => expect(types()).toEqual(expected));
  // A single undo has to remove the image and, in the second case, also its text.
  undo();
  expect(types()).toEqual([]);
  stop();
});

test('leaves out a missing image also if the user has cut something else before', async () => {
  vi.stubGlobal('tarvexbrdBridge', {
    flags: {},
    on: () => () => {},
    // Requests that name source assets are rejected, and all others report a broken reference, so
    // the image "gone" cannot be obtained either way.
    async invoke(_channel: string, { sourceAssetIds }: { sourceAssetIds?: string[] }) {
      if (sourceAssetIds) throw new Error('board_asset_source_missing');
      return { ok: false, failureCode: 'broken_reference' };
    },
  });
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  // Has to come before `fromBase64` is replaced below, because `openBoard` installs a version of
  // its own.
  const { canvas, types } = openBoard();
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  canvas.select({ nodes: ['note'] });
  // Removes the only note. The sticker that is expected at the end can therefore only be the
  // pasted one.
  await cutItems(canvas.board, clipSelection(canvas) as BoardClip);
  const nodes: BoardNode[] = [
    { ...note, id: 'copied' },
    { ...note, id: 'gone', type: 'referenceNode', data: { assetId: 'gone' } },
  ];
  // The clip names the signed-in user but a different board, so its image does not belong to the
  // board it is dropped on.
  const clip = { userId: 'u', boardId: 'teamboard_1', scope: null, nodes, edges: [], strokes: [] };
  // Node.js does not have this function yet.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  const copied = Buffer.from(JSON.stringify(clip)).toString('base64');
  const stop = dropHtml(canvas, `<div data-board-clip="${copied}"></div>`);
  await vi.waitFor(() => expect(types()).toEqual(['stickerNode']));
  stop();
  // The account is shared by the whole module, so it is reset for the tests that follow.
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

test.each([
  ['a drag', (canvas: BoardCanvasCore) => Object.assign(canvas.isGestureRunning, { current: true })],
  ['typing', (canvas: BoardCanvasCore) => canvas.editText('note')],
])('keeps the view and the selection during %s when dropped images appear', async (_case, begin) => {
  const { canvas, types, dropImage } = openBoard();
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  canvas.viewport.setFrame({ x: 0, y: 0, width: 400, height: 300 });
  // The order matters: the image is dropped first, and the user selects the note and starts the
  // gesture or the typing while it is being saved.
  const added = dropImage();
  canvas.select({ nodes: ['note'] });
  begin(canvas);
  // Read after `begin`, so that only a change made by the arriving image can fail the comparison.
  const view = canvas.viewport.get();
  await added;
  expect(types()).toContain('referenceNode');
  expect(canvas.viewport.get()).toEqual(view);
  expect([...canvas.state.getState().selection.nodes]).toEqual(['note']);
});

test('places images beside those of another import that are still being saved', async () => {
  let second: Promise<boolean> | undefined;
  const { canvas, dropImage } = openBoard(() => {
    // Starts at the same point while none of the first 20 images is stored yet. The second import
    // can avoid them only if it knows the places reserved for them.
    second = dropImage();
  });
  await dropImage(20);
  await second;
  const { items } = canvas.state.getState().scene;
  // Compares each item with all the others. The expected result is 20 + 1 = 21 items, none of them
  // covered.
  const covered = items.filter((item) => items.some((other) => other !== item && overlaps(item, other)));
  expect([items.length, covered]).toEqual([21, []]);
});

test('adds the pages of a document beside it as one block, in reading order', async () => {
  const { canvas } = openBoard();
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  const pages = Array.from({ length: 24 }, (_, index) => new File(['page'], `${index + 1}.png`, { type: 'image/png' }));
  await addPicturesBeside(canvas, 'note', pages);
  // The note was added first, so it is the first item of the scene. The rest are the pages.
  const [source, ...items] = canvas.state.getState().scene.items;
  // Sorts by row and then by column. Pages of one row need exactly the same `y`, or this order
  // would differ from that of the files.
  const inReadingOrder = items.toSorted((one, other) => one.y - other.y || one.x - other.x);
  expect(inReadingOrder.map(({ node }) => node.data.fileName)).toEqual(pages.map(({ name }) => name));
  const block = unionOf(items);
  // If the note or the block were missing, the expression would be undefined or null instead of
  // false, and the test would fail too.
  expect(source && block && overlaps(source, block)).toBe(false);
});

test('tells how many images are still being saved when everything is selected', async () => {
  // The first selection happens when the first image is about to be saved, so all 20 are still
  // missing.
  const { canvas, dropImage } = openBoard(() => selectAll(canvas));
  await dropImage(20);
  selectAll(canvas);
  // The complete list of calls is compared, so the second selection, made when everything has
  // arrived, must not show a notice.
  const notice = ['canvas:notices.notSelectedYet', { type: 'warning' }, { count: 20 }];
  expect(vi.mocked(showBoardNotice).mock.calls).toEqual([notice]);
});

test('undoes a dropped image that is still being saved instead of the edit before', async () => {
  // The arrow function delays the access to `undo`, which is assigned only after `openBoard` has
  // returned.
  const { canvas, types, dropImage, undo, redo } = openBoard(() => undo());
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  await dropImage();
  // The note is still the latest step, as it was when the addition started. Undo therefore cancels
  // the image and leaves the note.
  expect(types()).toEqual(['stickerNode']);
  // Nothing is awaited between the redo and the check, so the canceled image has to be back at
  // once.
  redo();
  expect(types().sort()).toEqual(['referenceNode', 'stickerNode']);
});

test('cancels the newest of several additions first, even if an older one arrives before it', () => {
  const { canvas, types, undo } = openBoard();
  const older = startAddition(canvas.board);
  const newer = startAddition(canvas.board);
  // Shares the merge key of `newer`, so both are canceled together.
  const part = startAddition(canvas.board, { merge: newer.merge });
  const canceled = () => [older, newer, part].map((addition) => addition.isCanceled());
  // The older addition arrives first. Its step is ignored when the newer one is looked up, because
  // its key was already pending when that one started.
  canvas.edit([{ type: 'nodes.add', nodes: [note] }], { merge: older.merge, keepsRedo: true });
  // Cancels `newer` and its part. They have put nothing on the board, so the note of the older
  // addition stays.
  undo();
  expect([canceled(), types()]).toEqual([[false, true, true], ['stickerNode']]);
  // Now only `older` is pending, and the latest step has its merge key. It is canceled and its
  // note is removed.
  undo();
  expect([canceled(), types()]).toEqual([[true, true, true], []]);
});

test('keeps a document that waits for a connection while newer edits and those before it are undone', () => {
  const { canvas, types, undo } = openBoard();
  const arriving = createStore<readonly object[]>(() => []);
  const documents = {
    arriving,
    // `true` replaces the state. Without it, zustand would merge the array into a plain object,
    // which has no `length`.
    bring: () => arriving.setState([{ id: 'plan', state: 'waiting' }], true),
    giveUp: () => arriving.setState([], true),
  };
  Object.assign(canvas.assets, { documents });
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  bringDocuments(canvas, [], { x: 0, y: 0 });
  canvas.edit([{ type: 'nodes.add', nodes: [{ ...note, id: 'newer' }] }]);
  undo();
  // The first undo reverts "newer" and this one reverts the note from before the document. Neither
  // may give up the waiting document, so one entry remains.
  undo();
  expect([types(), arriving.getState().length]).toEqual([[], 1]);
});

test('undoes images and documents that were dropped together in one step', async () => {
  const { canvas, types, undo } = openBoard();
  const arriving = createStore<readonly object[]>(() => []);
  const [plan, drawing] = ['plan.pdf', 'drawing.dwg'].map((name) => new File([name], name));
  const documents: Pick<BoardDocuments, 'bring' | 'giveUp'> = {
    bring(files, _about, { merge = '' } = {}) {
      // The plan is on the board while the drawing is still being uploaded.
      const placed = files.includes(plan!) ? [{ ...note, id: 'plan' }] : [];
      // Uses the merge key it was given, as the image does. That is what joins the plan and the
      // image into one undo step.
      if (placed.length) canvas.edit([{ type: 'nodes.add', nodes: placed }], { merge, keepsRedo: true });
      arriving.setState([{ id: 'drawing', state: 'uploading' }], true);
      return 0;
    },
    // Stands for stopping the upload. The empty list at the end shows that Undo has called it.
    giveUp() {
      arriving.setState([], true);
      return drawing;
    },
  };
  Object.assign(canvas.assets, { documents: { ...documents, arriving } });
  await addFiles(canvas, [plan!, drawing!, new File(['image'], 'oak.png', { type: 'image/png' })], { x: 0, y: 0 });
  // One undo has to deal with three states: the plan and the image are on the board, and the
  // drawing is still being uploaded.
  undo();
  expect([types(), arriving.getState()]).toEqual([[], []]);
});

test('deselects other items when a document is added, because Delete would remove them', () => {
  const { canvas } = openBoard();
  const documents = { arriving: createStore<readonly object[]>(() => []), bring: () => 0 };
  Object.assign(canvas.assets, { documents });
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  canvas.select({ nodes: [note.id] });
  // The document puts nothing on the board yet, so the selection has to be cleared when it is
  // brought in, not when it appears.
  bringDocuments(canvas, [new File(['plan'], 'plan.pdf')], { x: 0, y: 0 });
  expect(canvas.selectedIds()).toBe('');
});

test('pastes the words and photos of a page beside each other, as one undo step', async () => {
  const { canvas, types, undo } = openBoard();
  // The content is only filler, because the fake `Image` reports the same size for every source.
  const photo = `<img alt="photo" src="data:image/png;base64,${'A'.repeat(4_000)}">`;
  const stop = dropHtml(canvas, `<p>Living room</p>${photo}<p>Kitchen</p>${photo}`);
  // Three nodes, not four: the two paragraphs become one text, joined by a line break, and each
  // photo has its own node.
  await vi.waitFor(() => expect(canvas.content().nodes).toHaveLength(3));
  expect(canvas.content().nodes[0]?.data.textHtml).toBe('Living room<br>Kitchen');
  const places = canvas.state.getState().scene.items;
  expect(places.filter((place) => places.some((other) => other !== place && overlaps(place, other)))).toEqual([]);
  undo();
  expect(types()).toEqual([]);
  stop();
});

test('pastes a table together with a photo', async () => {
  const { canvas, types } = openBoard();
  const photo = `<img alt="photo" src="data:image/png;base64,${'A'.repeat(4_000)}">`;
  const stop = dropHtml(canvas, `<table><tr><td>Oak</td><td>12</td></tr></table>${photo}`);
  // The order matters: the table is added first, and the photo follows when it has been read.
  await vi.waitFor(() => expect(types()).toEqual(['tableNode', 'referenceNode']));
  stop();
});

// The first image is embedded in the page and the second has to be fetched. Both wait for the same
// promise below.
test.each([
  ['texts and photos of a page', `<p>Living room</p><img src="data:image/png;base64,${'A'.repeat(4_000)}">`],
  ['a text and an image of a website', '<p>Living room</p><img src="https://example.com/room.png">'],
])('pastes %s although the user leaves the board while the images are read', async (_case, html) => {
  const { canvas, types } = openBoard();
  const image = Promise.withResolvers<Blob>();
  let running = 0;
  // A board that the user has left accepts edits only until all imports have finished.
  const closeIfIdle = () => running || canvas.board.freeze();
  Object.assign(canvas.assets, {
    fetchImage: () => image.promise,
    // Counts the running imports. `finally` also lowers the count when an import fails, so the
    // board is frozen in either case.
    bringIn(work: () => Promise<unknown>) {
      running += 1;
      return work().finally(() => {
        running -= 1;
        closeIfIdle();
      });
    },
  });
  // Taken after `openBoard`, so this is the fake class, which `SlowImage` extends.
  const { Image } = globalThis;
  const SlowImage = class extends Image {
    override set src(url: string) {
      // Passes the URL on only when the promise is resolved, so `onload` cannot be called before
      // that.
      void image.promise.then(() => {
        super.src = url;
      });
    }
  };
  vi.stubGlobal('Image', SlowImage);
  const stop = dropHtml(canvas, html);
  // A timer runs after the pending microtasks, so the import has started and is waiting for the
  // image.
  await new Promise((resolve) => setTimeout(resolve));
  // The user leaves here. If the import had not been registered through `bringIn` by now, the
  // count would be 0 and the board would be frozen before the text is placed.
  closeIfIdle();
  image.resolve(new Blob(['image'], { type: 'image/png' }));
  await vi.waitFor(() => expect(types()).toEqual(['textNode', 'referenceNode']));
  stop();
});
