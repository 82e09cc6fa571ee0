// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { BoardId } from '../../../shared/ids.ts';
import { openBoards } from '../../project/index.ts';
import { openSavedDocument } from '../document/session.ts';
import ImageEditorPage from './ImageEditorPage.tsx';

vi.mock('../document/session.ts', () => ({ openSavedDocument: vi.fn(() => new Promise(() => {})) }));
vi.mock('../document/documentOnBoard.ts', () => ({ showDocumentOnBoard: () => new Promise(() => {}) }));
vi.mock('./OpenedDocument.tsx', () => ({ OpenedDocument: () => null }));
vi.mock('../../project/session/useOpenBoard.ts', () => ({
  useOpenBoard: (_: string, canvasId: BoardId) => ({ status: 'open', session: { canvasId, show() {} } }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const root = createRoot(document.createElement('div'));
afterEach(() => act(async () => root.render(null)));

const open = (canvas: string, doc: string) =>
  act(async () =>
    root.render(createElement(ImageEditorPage, { params: { id: 'board_house', canvas, document: doc } })),
  );

test('saves an image on its own board after an image of another board of the project was opened', async () => {
  await open('cv_kitchen', 'sofa');
  await open('cv_garden', 'tree');
  const boards = vi.mocked(openSavedDocument).mock.calls.map(([docId, options]) => [docId, options.canvasId?.()]);
  expect(boards).toEqual([
    ['sofa', 'cv_kitchen'],
    ['tree', 'cv_garden'],
  ]);
});

test('reports at once that a colleague has deleted the board, because the server never confirms the save', async () => {
  const saving = { getState: () => ({ status: 'deleted-elsewhere' }) };
  const session = { canvasId: 'cv_kitchen', saving, loadLatest: async () => {} };
  vi.spyOn(openBoards, 'open').mockResolvedValue({ ok: true, session } as never);
  await open('cv_kitchen', 'lamp');
  const saved = vi.mocked(openSavedDocument).mock.lastCall?.[1].showOnBoard({} as never, { isCopy: false });
  await expect(saved).rejects.toMatchObject({ code: 'image_editor_board_deleted' });
});
