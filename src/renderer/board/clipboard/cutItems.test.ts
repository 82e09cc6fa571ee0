import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import type { BoardClip } from './boardClip.ts';
import { forgetCut, rememberCut, returnCutItems } from './cutItems.ts';

const node = (id: string): BoardNode => ({ id, type: 'textNode', position: { x: 0, y: 0 }, data: {} });

test.each<[string, (board: ReturnType<typeof createOpenBoard>) => void, boolean]>([
  ['the paste is refused', () => {}, true],
  ['the cut was undone before', (board) => board.undo(), false],
  ['another paste had worked', forgetCut, false],
  ['the board was closed, so that it would not be saved', (board) => board.close(), false],
])('returns cut items to their board if %s: %s', (_case, change, isReturned) => {
  const edges = [{ id: 'arrow', source: 'cut', target: 'other' }];
  const flowStrokes = [{ id: 'mark', points: [{ x: 0, y: 0 }] }];
  const body = { nodes: [node('cut'), node('other')], edges, flowStrokes };
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body }) });
  const content = () => {
    const { nodes, edges: arrows, flowStrokes: strokes } = board.store.getState().content;
    return [...nodes, ...arrows, ...strokes].map(({ id }) => id).sort();
  };
  const before = content();
  rememberCut(board, () =>
    board.edit([
      { type: 'nodes.remove', ids: ['cut'] },
      { type: 'strokes.remove', ids: ['mark'] },
    ]),
  );
  expect(content()).toEqual(['other']);
  change(board);
  const left = content();
  const clip = { boardId: 'board', nodes: [node('cut')], edges: [], strokes: flowStrokes } as unknown as BoardClip;
  expect(returnCutItems(clip)).toBe(isReturned);
  expect(content()).toEqual(isReturned ? before : left);
});
