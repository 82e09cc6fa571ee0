import { expect, it, onTestFinished, vi } from 'vitest';
import { board as boardOf, node } from '../../../shared/board/testBoards.ts';
import { createTestLocalBodies, textBoard } from '../saving/testRow.ts';
import { createTestWindow } from '../testWindow.ts';
import { createRowStorage, createWorkSession } from './boardSession.ts';

it('stays connected while its page or a result that is being placed needs it', () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  const place = { userId: 'u', boardId: 'b', canvasId: 'b' };
  const row = () => ({ name: 'House', projectId: 'p' });
  const opened = { content: textBoard('sofa'), revision: 1, ancestors: [] };
  const { rows } = createTestWindow([{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'House', revision: 1 }] }]);
  const storage = createRowStorage({ place, row, rows, opened, localBodies: createTestLocalBodies() } as never);
  const setShown = vi.fn();
  const session = createWorkSession({ place, row }, { ...storage, setShown });
  onTestFinished(session.end);

  const closePage = session.show();
  const endPlacing = session.show();
  endPlacing();
  expect(setShown).toHaveBeenLastCalledWith(true);
  closePage();
  expect(setShown).toHaveBeenLastCalledWith(false);
});

it('keeps unsynced words in a text that a colleague deleted before sharing has ended', () => {
  const written = (textHtml: string) => boardOf({ nodes: [node('note', { data: { textHtml } })] });
  const opened = { content: boardOf({ nodes: [] }), revision: 1, ancestors: [] };
  const place = { userId: 'u', boardId: 'b', canvasId: 'b' };
  const { rows } = createTestWindow([{ id: 'p', name: 'P', boards: [{ id: 'b', name: 'House', revision: 1 }] }]);
  const row = () => ({ name: 'House', projectId: 'p' });
  const { body, backEnd } = createRowStorage({
    place,
    row,
    rows,
    opened,
    localBodies: createTestLocalBodies(),
  } as never);
  onTestFinished(body.close);
  body.takeEdits({ base: written('sofa'), mine: written('red sofa') });
  expect(backEnd.content).toEqual(written('red sofa'));
});
