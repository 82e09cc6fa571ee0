// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { undoInText } from './richTextEditing.ts';

it('undoes and redoes words on the board that the browser has forgotten, but not what the browser has undone', () => {
  const note = { id: 'note', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: 'Oak' } };
  const board = createOpenBoard({
    boardId: 'b',
    backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes: [note] } }),
  });
  const write = (data: { textHtml: string } | { label: string }, merge: string) =>
    board.edit([{ type: 'nodes.patch', patches: [{ id: 'note', set: { data } }] }], { merge });
  const element = document.body.appendChild(document.createElement('div'));
  element.tabIndex = 0;
  element.focus();
  // The browser has no steps.
  document.execCommand = () => false;
  const press = (key: string) => {
    const text = { element, board, isItsStep: (merge: string) => merge.startsWith('words') };
    undoInText(text, new KeyboardEvent('keydown', { key, ctrlKey: true }));
    return board.store.getState().content.nodes[0]?.data.textHtml;
  };

  write({ label: 'a' }, 'label');
  write({ textHtml: 'Oak floor' }, 'words 1');
  expect(['z', 'y', 'z', 'z'].map(press)).toEqual(['Oak', 'Oak floor', 'Oak', 'Oak']);
  expect(board.store.getState().content.nodes[0]?.data.label).toBe('a');

  write({ textHtml: 'Oak!' }, 'words 2');
  write({ label: 'b' }, 'label');
  write({ textHtml: 'Oak' }, 'words 2');
  expect(press('z')).toBe('Oak');
});
