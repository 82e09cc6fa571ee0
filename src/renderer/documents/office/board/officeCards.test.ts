// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from 'vitest';
import { createMemoryAssets } from '../../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../../board/canvas/canvas.ts';
import { cancelAddition } from '../../../board/clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../board/store/openBoard.ts';
import { boardSessions, windowClose } from '../../../platform/closing/index.ts';
import { addOfficeFiles } from './officeCards.ts';

const IDENTITY = {
  boardId: 'board',
  sessionEpoch: 1,
  documentId: null,
  connectionGeneration: null,
  sessionKey: null,
  connectionId: null,
  providerGeneration: null,
  providerSessionKey: null,
};

it('saves the card of a file whose upload ends while the window is closing', async () => {
  const upload = Promise.withResolvers<object>();
  const invoke = async (channel: string) =>
    channel === 'office-files:import-bytes' ? upload.promise : { success: true, files: [] };
  vi.stubGlobal('tarvexbrdBridge', { invoke, getPathForFile: () => '/Offer.docx' });
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  let savedNodes: readonly object[] = [];
  const drain = async () => {
    savedNodes = canvas.content().nodes;
  };
  const session = boardSessions.open(IDENTITY, { freeze: board.freeze, thaw: board.thaw, drain });
  onTestFinished(() => {
    windowClose.thaw();
    session.close();
  });
  void addOfficeFiles(canvas, [new File([], 'Offer.docx')], { x: 0, y: 0 });
  const closing = windowClose.freezeAndDrain();
  upload.resolve({ success: true, file: { id: `office_${'a'.repeat(24)}`, title: 'Offer', kind: 'docx' } });
  expect(await closing).toBeNull();
  expect(savedNodes).toMatchObject([{ data: { title: 'Offer' } }]);
});

it('cancels files that are still being uploaded when the user presses undo', async () => {
  const uploads: { name: string; finish: () => void }[] = [];
  const removed: string[] = [];
  const invoke = (channel: string, { name, fileId }: { name: string; fileId: string }) => {
    if (channel === 'office-files:delete') removed.push(fileId);
    if (channel !== 'office-files:import-bytes') return Promise.resolve({ success: true, files: [] });
    const { promise, resolve } = Promise.withResolvers<object>();
    const file = { id: `office_${String(uploads.length).repeat(24)}`, title: name, kind: 'docx' };
    uploads.push({ name, finish: () => resolve({ success: true, file }) });
    return promise;
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, getPathForFile: (file: File) => `/${file.name}` });
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const titles = () => canvas.content().nodes.map(({ data }) => data.title);
  const files = ['Offer', 'Plan', 'Bill'].map((name) => new File([], name));
  const finish = async (count: number) => {
    await vi.waitFor(() => expect(uploads).toHaveLength(count));
    uploads[count - 1]?.finish();
  };
  const adding = addOfficeFiles(canvas, files, { x: 0, y: 0 });
  await finish(1);
  await vi.waitFor(() => expect(uploads).toHaveLength(2));
  expect(titles()).toEqual(['Offer']);
  expect(cancelAddition(board)).toBe(true);
  await finish(2);
  await adding;
  expect([titles(), uploads.length, removed]).toEqual([[], 2, [`office_${'1'.repeat(24)}`]]);
});
