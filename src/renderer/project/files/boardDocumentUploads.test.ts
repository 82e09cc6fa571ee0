import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type {
  BoardDocumentCompletion,
  BoardDocumentImportRequest,
  BoardDocumentKind,
} from '../../../shared/board/assets/boardDocuments.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { createBoardDocumentUploads } from './boardDocumentUploads.ts';
import { createWaitingDocuments } from './waitingDocuments.ts';

const FILE = new File(['AC1032'], 'Plan.dwg');

beforeEach(() => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/** A server that stores documents by their operation key, and windows that open the board one after the other. */
function createComputer(kind: BoardDocumentKind = 'dwg') {
  const stored = new Map<string, string>();
  const drafts = createDrafts('documents', {
    read: async (key) => stored.get(key.join()),
    write: async (key, content) => void stored.set(key.join(), content),
    remove: async (key) => void stored.delete(key.join()),
    removeAllOf: async () => stored.clear(),
  });
  const operations: string[] = [];
  const outcomes: string[] = [];
  const answers: (Error | Promise<void>)[] = [];
  /** Errors for the next calls that complete an upload. */
  const refusals: string[] = [];
  /** The uploads whose copies the main process may delete. */
  const forgotten: string[] = [];
  /** The number of nodes on the board each time it was sent before closing. */
  const sent: number[] = [];
  const invoke = (async (channel: string, input: BoardDocumentImportRequest & BoardDocumentCompletion) => {
    if (channel === 'board-document:forget-source') return void forgotten.push(input.operationKey);
    if (channel === 'board-document:complete-source') {
      const refusal = refusals.shift();
      if (refusal) throw new Error(refusal);
      return void outcomes.push(input.outcome);
    }
    operations.push(input.operationKey);
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    await answer;
    const { filePath: _, ...source } = input;
    return { ...source, assetId: 'a', assetObjectId: 'o', fileName: 'Plan.dwg', kind, sizeBytes: 6 };
  }) as unknown as InvokeMain;

  return {
    operations,
    outcomes,
    answers,
    refusals,
    forgotten,
    sent,
    async open(nodes: object[] = []) {
      const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
      const { documents, ...uploads } = createBoardDocumentUploads({
        place: { canvasId: 'c' },
        board,
        invoke,
        saveLocally: async () => true,
        saveBeforeClosing: async () => sent.push(board.store.getState().content.nodes.length),
        saveImage: () => Promise.reject(new Error('no pages')),
        readFile: () => Promise.reject(new Error('no pages')),
        pathOf: ({ name }) => (name === FILE.name ? '/plans/Plan.dwg' : ''),
        waiting: createWaitingDocuments('c', drafts),
      });
      await uploads.followUp();
      const shown = () => board.store.getState().content.nodes;
      return {
        ...uploads,
        board,
        documents,
        shown,
        states: () => documents.arriving.getState().map(({ state }) => state),
      };
    },
  };
}

it('continues an upload of an earlier window and adds the document only once', async () => {
  const computer = createComputer();
  const answer = Promise.withResolvers<void>();
  computer.answers.push(answer.promise);
  const first = await computer.open();
  expect(first.documents.bring([FILE, new File([''], 'pasted.pdf')], () => ({ x: 0, y: 0 }))).toBe(1);
  // The list is written asynchronously.
  await new Promise(setImmediate);
  first.close();
  answer.resolve();

  const second = await computer.open();
  await vi.waitFor(() => expect(second.shown()).toHaveLength(1));
  expect([first.shown(), second.states(), new Set(computer.operations).size]).toEqual([[], [], 1]);
  await vi.waitFor(async () => expect((await computer.open([...second.shown()])).states()).toEqual([]));
});

it.each([
  ['waits without a connection', 'account_write_lease_acquire_uncertain', 'waiting'],
  ['fails if the storage is full', 'board_document_upload_storage_full', 'failed'],
])('%s, and retries on request', async (_case, code, state) => {
  const computer = createComputer();
  computer.answers.push(new Error(code));
  const { documents, states, shown, close } = await computer.open();
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  await vi.waitFor(() => expect(states()).toEqual([state]));
  documents.retry(documents.arriving.getState()[0]?.id ?? '');
  await vi.waitFor(() => expect(shown()).toHaveLength(1));
  close();
});

it('deletes the stored document if the upload was canceled while it was running', async () => {
  const computer = createComputer();
  const answer = Promise.withResolvers<void>();
  computer.answers.push(answer.promise);
  const { documents, shown } = await computer.open();
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  documents.giveUp(documents.arriving.getState()[0]?.id ?? '');
  answer.resolve();
  await vi.waitFor(() => expect(computer.outcomes).toEqual(['aborted']));
  expect([shown(), (await computer.open()).states()]).toEqual([[], []]);
});

it('asks before the window closes while a document waits for a connection, and keeps its copy', async () => {
  const computer = createComputer();
  computer.answers.push(new Error('offline'));
  const { documents, states, close } = await computer.open();
  onTestFinished(close);
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  await vi.waitFor(() => expect(states()).toEqual(['waiting']));
  await expect(windowClose.flush()).rejects.toMatchObject({ code: 'close_document_upload_pending' });
  expect(computer.forgotten).toEqual([]);
  documents.giveUp(documents.arriving.getState()[0]?.id ?? '');
  await windowClose.flush();
  expect(computer.forgotten).toEqual(computer.operations);
});

it('places and sends a document whose upload ends while the window is closing', async () => {
  const computer = createComputer();
  const answer = Promise.withResolvers<void>();
  computer.answers.push(answer.promise);
  const { board, documents, shown, close } = await computer.open();
  onTestFinished(close);
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  board.freeze();
  windowClose.store.setState({ closing: 'window' });
  onTestFinished(windowClose.thaw);
  const closing = windowClose.flush();
  answer.resolve();
  await closing;
  expect([shown().length, board.store.getState().editable, computer.sent]).toEqual([1, false, [1]]);
});

it('does not retry an upload that was canceled before it failed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const computer = createComputer();
  computer.answers.push(new Error('offline'));
  const { documents } = await computer.open();
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  documents.giveUp(documents.arriving.getState()[0]?.id ?? '');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(computer.operations).toHaveLength(1);
});

it.each([
  ['deletes a canceled document when the connection is back', 'account_write_lease_acquire_uncertain', ['aborted']],
  ['does not delete a canceled document twice', 'board_document_desktop_completion_conflict', []],
])('%s', async (_case, refusal, outcomes) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const computer = createComputer();
  computer.refusals.push(refusal);
  const { documents } = await computer.open();
  documents.bring([FILE], () => ({ x: 0, y: 0 }));
  documents.giveUp(documents.arriving.getState()[0]?.id ?? '');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(computer.outcomes).toEqual(outcomes);
  expect(computer.refusals).toEqual([]);
});

it('renders the first pages of at most two documents at once', async () => {
  const rendering: PromiseWithResolvers<never>[] = [];
  const openPages = () => {
    const page = Promise.withResolvers<never>();
    rendering.push(page);
    return page.promise;
  };
  // Documents of earlier tests may still be waiting for this module. With the mock, they would be counted, too.
  await import('../../board/files/documentPages.ts');
  vi.doMock('../../board/files/documentPages.ts', () => ({ openPages, firstPageOf: openPages }));
  onTestFinished(() => void vi.doUnmock('../../board/files/documentPages.ts'));
  const { documents, shown } = await createComputer('pdf').open();
  documents.bring([FILE, FILE, FILE], () => ({ x: 0, y: 0 }));
  await vi.waitFor(() => expect([shown().length, rendering.length]).toEqual([3, 2]));
  await new Promise(setImmediate);
  expect(rendering).toHaveLength(2);
  rendering[0]?.reject(new Error('damaged'));
  await vi.waitFor(() => expect(rendering).toHaveLength(3));
});
