// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { createTableNode } from '../../../../shared/board/nodes/nodeFactories.ts';
import { createMemoryAssets } from '../../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../../board/canvas/canvas.ts';
import { createMemoryBackEnd } from '../../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../board/store/openBoard.ts';
import { createDocumentCards } from './documentCards.ts';

const cards = createDocumentCards({ type: 'noteNode', idField: 'pageId', idPrefix: 'note' });

function openCanvas() {
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  return createCanvas({ board, assets: createMemoryAssets(), features: [] });
}

it('adds no id of a picture to the board that somebody has used as the title of a document', () => {
  const canvas = openCanvas();
  for (const title of ['Offer', 'a1'.repeat(32), `x ${'b'.repeat(130)}`]) cards.place(canvas, { id: 'page', title });
  const { nodes } = canvas.content();
  expect(nodes.map(({ data }) => data.title)).toContain('Offer');
  expect(JSON.stringify(nodes)).not.toMatch(/[0-9a-f]{64}/);
});

it('goes on editing a table cell when the card of an uploaded file appears', () => {
  const canvas = openCanvas();
  const table = createTableNode({});
  canvas.edit([{ type: 'nodes.add', nodes: [table] }]);
  canvas.select({ nodes: [table.id] });
  canvas.selectCells(table.id, { row: 0, column: 0, mode: 'editing' });
  cards.place(canvas, { id: 'page', title: 'Offer' });
  expect(canvas.content().nodes).toHaveLength(2);
  expect(canvas.state.getState().cells?.selection.mode).toBe('editing');
});
