// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { coreFeature } from '../coreFeature.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { followClipboard } from './boardClipboard.ts';

vi.mock('../canvas/notices.ts', () => ({ showBoardNotice: vi.fn() }));

test('copies selected words of a comment, but the selected item after a click or another page', () => {
  // Node.js does not have this function yet.
  Object.assign(Object.getPrototypeOf(new TextEncoder().encode()), { toBase64: () => 'clip' });
  const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: { textHtml: 'Oak' } };
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [note] } }),
  });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div><p tabindex="0">Comment</p></main>';
  const [element, comment] = [...document.querySelectorAll<HTMLElement>('div, p')] as [HTMLElement, HTMLElement];
  // Ctrl+A on the previous page.
  getSelection()?.selectAllChildren(document.body);
  const stop = followClipboard(canvas, element);
  canvas.select({ nodes: ['note'] });
  const setData = vi.fn();
  const copy = () =>
    comment.dispatchEvent(Object.assign(new Event('copy', { bubbles: true }), { clipboardData: { setData } }));
  copy();
  expect(setData).toHaveBeenCalledWith('text/plain', 'Oak');
  setData.mockClear();
  // The key press has already moved the focus to the board.
  element.focus();
  getSelection()?.selectAllChildren(comment);
  copy();
  expect(setData).not.toHaveBeenCalled();
  element.dispatchEvent(new Event('pointerdown'));
  copy();
  expect(setData).toHaveBeenCalledWith('text/plain', 'Oak');
  stop();
});

test.each([
  ['drop', 'dataTransfer'],
  ['paste', 'clipboardData'],
])('shows a notice after a %s on a board that cannot be edited', (type, transfer) => {
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } }),
    readOnly: true,
  });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
  document.body.innerHTML = '<main><div tabindex="0"></div></main>';
  const element = document.querySelector('div') as HTMLElement;
  const stop = followClipboard(canvas, element);
  vi.mocked(showBoardNotice).mockClear();
  const data = { types: ['text/plain'], getData: () => 'Oak' };
  element.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { [transfer]: data }));
  expect(showBoardNotice).toHaveBeenCalledOnce();
  stop();
});
