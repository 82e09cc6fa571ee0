import { beforeEach, expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { addPicturesBeside } from '../clipboard/addPicturesBeside.ts';
import { cancelAddition } from '../clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { drawPage } from './documentActions.ts';
import { closePages } from './documentPages.ts';
import { putAllPagesOnBoard } from './extractPages.ts';
import type { PdfPages } from './pdfRenderer.ts';

vi.mock('./documentActions.ts', () => ({ drawPage: vi.fn() }));
vi.mock('../clipboard/addPicturesBeside.ts', () => ({ addPicturesBeside: vi.fn() }));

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

beforeEach(() => void vi.clearAllMocks());

test('puts all pages on the board at once although the user closes the document', async () => {
  const { canvas, pages, destroy } = open();
  vi.mocked(drawPage).mockImplementation(async (_node, _pages, number) => {
    expect(destroy).not.toHaveBeenCalled();
    return new File([], `${number}.png`);
  });
  const extraction = putAllPagesOnBoard(canvas, catalog, pages);
  await closePages(pages);
  await extraction;
  const added = vi.mocked(addPicturesBeside).mock.calls.map(([, , pictures]) => pictures.map(({ name }) => name));
  expect(added).toEqual([['1.png', '2.png', '3.png']]);
  expect(destroy).toHaveBeenCalledOnce();
});

test('stops rendering pages when the user undoes it', async () => {
  const { canvas, pages } = open();
  vi.mocked(drawPage).mockImplementation(async () => {
    cancelAddition(canvas.board);
    return null;
  });
  await putAllPagesOnBoard(canvas, catalog, pages);
  expect(drawPage).toHaveBeenCalledOnce();
  expect(addPicturesBeside).not.toHaveBeenCalled();
});
