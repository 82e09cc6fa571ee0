import { expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { createDocumentCards } from './documentCards.ts';

const added: BoardNode[] = [];
vi.mock('../../../board/gestures/freePlace.ts', () => ({ findFreePlace: () => ({ x: 0, y: 0 }) }));
vi.mock('../../../board/gestures/placeGesture.ts', () => ({
  addNode: (_canvas: unknown, node: BoardNode) => added.push(node),
}));

it('adds no id of a picture to the board that somebody has used as the title of a document', () => {
  const cards = createDocumentCards({ type: 'noteNode', idField: 'pageId', idPrefix: 'note' });
  const canvas = { board: { boardId: 'board' } } as BoardCanvasCore;
  for (const title of ['Offer', 'a1'.repeat(32), `x ${'b'.repeat(130)}`]) cards.place(canvas, { id: 'page', title });
  expect(added.map(({ data }) => data.title)).toContain('Offer');
  expect(JSON.stringify(added)).not.toMatch(/[0-9a-f]{64}/);
});
