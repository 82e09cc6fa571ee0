/*
 * Checks when copies of image documents are requested from the server, in what order, and which
 * outcome a failure leads to. The server, the bridge and the list of open boards are mocked, while
 * the boards are real ones on a memory back end. The tested module remembers finished, outdated
 * and waiting copies across tests, so the tests use separate ids for the copies they create. A
 * failed request is queued up with a one-time rejection, after which the mock succeeds again.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { BOARD_ID, node } from '../../../shared/board/testBoards.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { openBoards } from '../../project/index.ts';
import {
  copyBeforeSaving,
  copyDocument,
  copyPastedDocuments,
  followCopiedDocuments,
  separateSharedDocument,
} from './copiedDocuments.ts';
import { loadImageDoc, requestImageDoc } from './saving/saveDocument.ts';

vi.mock('./saving/saveDocument.ts', () => ({ requestImageDoc: vi.fn(), loadImageDoc: vi.fn(async () => null) }));
vi.mock('../../project/index.ts', () => ({ openBoards: { get: vi.fn() } }));
// The signed-in user is "mina". Only nodes whose source names this user are copied; others are
// skipped without a request.
vi.mock('../../bridge/index.ts', () => ({
  currentExpectedUserId: vi.fn(() => 'mina'),
  currentAccount: () => ({}),
  onMainEvent: () => () => {},
  invokeMain: vi.fn(async () => ({})),
}));

test('copies the document of a node that was pasted offline once the connection is back', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = vi.mocked(requestImageDoc).mockRejectedValueOnce(new Error('offline'));
  const events = new EventTarget();
  // The code calls these globals without an object, so they must be bound to the event target. The
  // test can then send "online" itself instead of waiting for the retry timer.
  vi.stubGlobal('addEventListener', events.addEventListener.bind(events));
  vi.stubGlobal('removeEventListener', events.removeEventListener.bind(events));
  const own = { docId: 'own', saveId: 's' };
  const copyOf = (id: string, userId: string) =>
    node(id, { type: 'imageDocNode', data: { imageDocRef: own, imageDocSource: { docId: 'original', userId } } });
  // This node is on the board from the start, so following the board looks at it at once. It must
  // cause no request, because "jun" has copied it.
  const backEnd = createMemoryBackEnd({ boardId: BOARD_ID, body: { nodes: [copyOf('of-somebody-else', 'jun')] } });
  const board = createOpenBoard({ boardId: BOARD_ID, backEnd, account: () => ({ userId: 'mina' }) });
  const stop = followCopiedDocuments(board);
  expect(server).not.toHaveBeenCalled();

  // Adding a node raises the node count, which is what makes the subscription try the copies
  // again.
  board.edit([{ type: 'nodes.add', nodes: [copyOf('copy', 'mina')] }]);
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(1));
  // The failed first attempt did not mark the document as copied, so this event leads to a second
  // request for the same id.
  events.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(2));
  expect(server).toHaveBeenLastCalledWith(BOARD_ID, { operation: 'copy', sourceDocId: 'original', ...own });
  // Ends the subscription, the retry interval and the listener, which would otherwise outlive the
  // test.
  stop();
});

test('copies a document that was duplicated offline before its original is saved again', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = vi.mocked(requestImageDoc).mockRejectedValueOnce(new Error('offline'));
  const own = { docId: 'variant', saveId: 's' };
  const imageDocSource = { docId: 'edited-later', userId: 'mina' };
  // The rejected request leaves "variant" in the waiting list, where the calls below find it by
  // the id of its original.
  await copyDocument(BOARD_ID, node('copy', { data: { imageDocRef: own, imageDocSource } }));
  // While the server can't be reached, saving must not go ahead: it would replace the only version
  // from which the copy can still be made.
  server.mockRejectedValueOnce(codedError('network_unavailable'));
  await expect(copyBeforeSaving('edited-later', BOARD_ID)).rejects.toThrow('image_doc_unavailable');
  // A copy that the server refuses, for example because its project is full, must not block the original.
  server.mockRejectedValueOnce(codedError('project_quota_exceeded'));
  await copyBeforeSaving('edited-later', BOARD_ID);
  server.mockClear();
  // The refused copy is still waiting, so this call creates it and takes it off the list. The next
  // call finds nothing to do, which is why exactly one request is expected.
  await copyBeforeSaving('edited-later', BOARD_ID);
  await copyBeforeSaving('edited-later', BOARD_ID);
  expect(server).toHaveBeenCalledExactlyOnceWith(BOARD_ID, { operation: 'copy', sourceDocId: 'edited-later', ...own });
});

test('gives a duplicate that a guest has made its own layers before the original is saved', async () => {
  const server = vi.mocked(requestImageDoc).mockClear();
  const data = { imageDocRef: { docId: 'shared', saveId: 's' } };
  // Both nodes refer to the same document, so saving one would also change what the other shows.
  const nodes = ['original', 'duplicate'].map((id) => node(id, { type: 'imageDocNode', data }));
  const backEnd = createMemoryBackEnd({ boardId: BOARD_ID, body: { nodes } });
  const board = createOpenBoard({ boardId: BOARD_ID, backEnd, account: () => ({ userId: 'mina' }) });
  // Lets copyBeforeSaving find the board by its id, so that it separates the shared document
  // before it looks for waiting copies.
  vi.mocked(openBoards.get).mockReturnValue({ board } as never);
  // A guest without an account can't create the copy, so the board must stay unchanged.
  vi.mocked(currentExpectedUserId).mockReturnValueOnce(null);
  separateSharedDocument(board, 'shared');
  expect(board.store.getState().content.nodes.map((each) => each.data)).toEqual([data, data]);
  // The window also saves the original while it is closing.
  windowClose.store.setState({ closing: 'window' });
  onTestFinished(windowClose.thaw);
  // The separation goes through editEvenIfClosing, so it must still reach a frozen board while the
  // window closes.
  board.freeze();
  // The separation registers the new copy as waiting before this call collects the waiting ones.
  // The copy is thus started twice, but the queue for its id lets the second run see that it is
  // done, so one request is sent.
  await copyBeforeSaving('shared', BOARD_ID);
  await copyBeforeSaving('shared', BOARD_ID);
  // The first node in board order keeps the document; only later ones get a new id.
  const [original, duplicate] = board.store.getState().content.nodes;
  expect(original?.data).toEqual(data);
  expect(duplicate?.data.imageDocRef).not.toEqual(data.imageDocRef);
  const copy = { operation: 'copy', sourceDocId: 'shared', ...(duplicate?.data.imageDocRef as object) };
  expect(server).toHaveBeenCalledExactlyOnceWith(BOARD_ID, copy);
});

test('first creates an original that was itself copied offline, because its node may have been cut since', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = vi.mocked(requestImageDoc).mockRejectedValueOnce(new Error('offline'));
  const copyOf = (source: string, docId: string) =>
    node('image', { data: { imageDocRef: { docId, saveId: 's' }, imageDocSource: { docId: source, userId: 'mina' } } });
  // Fails offline, so the document "on-second-board" is known only to the waiting list.
  await copyDocument(BOARD_ID, copyOf('on-first-board', 'on-second-board'));
  server.mockRejectedValueOnce(codedError('project_quota_exceeded'));
  // The rejection hits the request for the original, not the one for the new copy. Its outcome is
  // passed on, and the server is never asked for "on-third-board".
  expect(await copyDocument(BOARD_ID, copyOf('on-second-board', 'on-third-board'))).toBe('refused');
  server.mockClear();
  await copyDocument(BOARD_ID, copyOf('on-second-board', 'on-third-board'));
  // The order matters: the second request names a document that exists only after the first has
  // succeeded.
  expect(server.mock.calls).toMatchObject([
    [BOARD_ID, { sourceDocId: 'on-first-board', docId: 'on-second-board' }],
    [BOARD_ID, { sourceDocId: 'on-second-board', docId: 'on-third-board' }],
  ]);
});

test('copies the pictures first if the document belongs to a team or contains pictures of other users', async () => {
  const assetId = 'a'.repeat(64);
  // A small document can have the same image as a tile and as its preview. The main process rejects repeated ids.
  const layers = [{ type: 'raster', pixels: { tiles: [{ assetId }] } }];
  const doc = { docId: 'original', width: 8, height: 8, layers };
  const original = { doc, saveId: 'first', preview: { assetId } };
  // Returning null for the id of the copy says that it does not exist yet. Otherwise the refused
  // request would count as done, and no pictures would be copied.
  vi.mocked(loadImageDoc).mockImplementation(async (_, docId) => (docId === 'original' ? (original as never) : null));
  // This code makes the client try another way: it loads the original, copies its pictures to the
  // target board and then sends a "create" request.
  const server = vi.mocked(requestImageDoc).mockRejectedValueOnce(codedError('image_doc_not_found'));
  const imageDocSource = { docId: 'original', userId: 'mina', boardId: 'teamboard_lobby' };
  const own = { docId: 'copy-of-team', saveId: 's' };
  expect(await copyDocument(BOARD_ID, node('copy', { data: { imageDocRef: own, imageDocSource } }))).toBe('copied');
  expect(invokeMain).toHaveBeenCalledWith(
    'asset:materialize-shared-to-board',
    expect.objectContaining({ sourceBoardId: 'teamboard_lobby', targetBoardId: BOARD_ID, sourceAssetIds: [assetId] }),
  );
  // The new document takes over the size and layers of the original, but its own document id must
  // replace the old one inside the document as well.
  const copied = { operation: 'create', ...own, doc: { ...doc, docId: own.docId }, preview: { assetId } };
  expect(server).toHaveBeenLastCalledWith(BOARD_ID, copied);
});

test.each(['image_doc_not_found', 'image_doc_board_not_found'])(
  'accepts a copy that exists already if its original can no longer be read: %s',
  async (code) => {
    // The id contains the code, so the second run does not find its copy already marked as done by
    // the first.
    const own = { docId: `copied-before-${code}`, saveId: 's' };
    vi.mocked(loadImageDoc).mockImplementation(async (_, docId) => {
      // Only the existence of the copy is checked, so an empty object is enough.
      if (docId === own.docId) return {} as never;
      throw codedError(code);
    });
    vi.mocked(requestImageDoc).mockRejectedValueOnce(codedError('image_doc_not_found'));
    // With a save id, the original is loaded first to compare versions. That load fails with the
    // given code, which counts as "not saved again", so the copy request is still sent.
    const imageDocSource = { docId: 'deleted', saveId: 'last', userId: 'mina', boardId: 'teamboard_lobby' };
    expect(await copyDocument(BOARD_ID, node('copy', { data: { imageDocRef: own, imageDocSource } }))).toBe('copied');
  },
);

test.each([
  ['board_of_mina', true],
  ['teamboard_lobby', false],
])('offline, lets nodes of %s be pasted: %s', async (boardId, isPasted) => {
  vi.mocked(requestImageDoc).mockRejectedValueOnce(new Error('offline'));
  const own = { docId: `from-${boardId}`, saveId: 's' };
  const copy = node('copy', {
    data: { imageDocRef: own, imageDocSource: { docId: 'original', userId: 'mina', boardId } },
  });
  // Turns the result into a boolean: a paste goes ahead if the promise resolves. Offline, it
  // rejects only for a source on a team board, since documents of the account itself can be copied
  // later.
  const outcome = copyPastedDocuments(BOARD_ID, [copy]).then(
    () => true,
    () => false,
  );
  expect(await outcome).toBe(isPasted);
});

test('does not copy the layers if the original was saved again since the user has copied it', async () => {
  const server = vi.mocked(requestImageDoc).mockClear();
  const load = vi.mocked(loadImageDoc);
  const copyFrom = (saveId: string) => {
    // Each save id gets a copy of its own, because an outdated copy is remembered and would be
    // refused without another comparison.
    const data = { imageDocRef: { docId: `copy-of-${saveId}`, saveId: 's' } };
    const imageDocSource = { docId: 'original', saveId, userId: 'mina', boardId: BOARD_ID };
    return copyDocument(BOARD_ID, node('copy', { data: { ...data, imageDocSource } }));
  };
  // The server holds version "second". A node copied at "first" no longer matches it and must not
  // get the newer layers, while one copied at "second" does match.
  load.mockImplementation(async (_, docId) => (docId === 'original' ? ({ saveId: 'second' } as never) : null));
  expect(await copyFrom('first')).toBe('source-changed');
  expect(server).not.toHaveBeenCalled();
  expect(await copyFrom('second')).toBe('copied');
  expect(server).toHaveBeenCalledOnce();
});
