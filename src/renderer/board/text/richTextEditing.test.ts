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

it('undoes a cell in one step with its first letter, and keeps what was typed into other fields', () => {
  document.body.innerHTML = '<textarea></textarea><input>';
  const [cell, prompt] = document.querySelectorAll<HTMLTextAreaElement>('textarea, input');
  if (!cell || !prompt) throw new Error('no fields');
  // The browser has one history for all fields. A new step begins after the first letter.
  const steps = [[cell, '', 's'] as const, [cell, 's', 'sofa'] as const, [prompt, '', 'oak'] as const];
  let done = steps.length;
  document.execCommand = (command) => {
    const isUndo = command === 'undo';
    const step = steps[isUndo ? done - 1 : done];
    if (!step) return false;
    done += isUndo ? -1 : 1;
    step[0].focus();
    step[0].value = step[isUndo ? 1 : 2];
    return step[0].dispatchEvent(new Event('input', { bubbles: true }));
  };
  [cell.value, prompt.value] = ['sofa', 'oak'];
  cell.focus();
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const textsAfter = (key: string) => {
    const text = { element: cell, board, isItsStep: () => true, firstLetter: 's' };
    undoInText(text, new KeyboardEvent('keydown', { key, ctrlKey: true }));
    expect(document.activeElement).toBe(cell);
    return [cell.value, prompt.value];
  };
  expect(['z', 'z', 'y'].map(textsAfter)).toEqual([
    ['', 'oak'],
    ['', 'oak'],
    ['sofa', 'oak'],
  ]);
});
