import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { cancelAddition } from '../clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { putPageOnBoard } from './documentActions.ts';
import { closePages } from './documentPages.ts';
import { putAllPagesOnBoard } from './extractPages.ts';
import type { PdfPages } from './pdfRenderer.ts';

vi.mock('./documentActions.ts', () => ({ putPageOnBoard: vi.fn(async () => {}) }));

const catalog: BoardNode = { id: 'catalog', type: 'documentFileNode', position: { x: 0, y: 0 }, data: {} };

function open() {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [catalog] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const destroy = vi.fn(async () => {});
  return {
    canvas: createCanvas({ board, assets: createMemoryAssets(), features: [] }),
    destroy,
    pages: { numPages: 3, loadingTask: { destroy } } as unknown as PdfPages,
  };
}

test('puts all pages on the board although the user closes the document at once', async () => {
  const { canvas, pages, destroy } = open();
  const put = vi.mocked(putPageOnBoard).mockImplementation(async () => expect(destroy).not.toHaveBeenCalled());
  put.mockClear();
  const extraction = putAllPagesOnBoard(canvas, catalog, pages);
  await closePages(pages);
  await extraction;
  expect(put.mock.calls.map(([, { number }]) => number)).toEqual([1, 2, 3]);
  expect(destroy).toHaveBeenCalledOnce();
});

test('stops putting pages on the board when the user undoes it', async () => {
  const { canvas, pages } = open();
  const put = vi.mocked(putPageOnBoard).mockImplementation(async () => void cancelAddition(canvas.board));
  put.mockClear();
  await putAllPagesOnBoard(canvas, catalog, pages);
  expect(put).toHaveBeenCalledOnce();
});
