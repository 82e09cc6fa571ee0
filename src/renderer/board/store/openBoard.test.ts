import { expect, test, vi } from 'vitest';
import type { BoardCommand, BoardNode } from '../../../shared/board/model.ts';
import { captureAccountScope, setCurrentAccount } from '../../bridge/account.ts';
import { createCommitPaths } from './commitPaths.ts';
import { createMemoryBackEnd } from './memoryBackEnd.ts';
import { createOpenBoard } from './openBoard.ts';

const node: BoardNode = { id: 'text', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: 'Oak' } };
const command = (more: Partial<BoardCommand> = {}) =>
  ({
    commandId: 'c',
    type: 'nodes.patch',
    patches: [{ id: 'text', set: { data: { textHtml: 'Linen' } } }],
    ...more,
  }) as BoardCommand;

function open(options: { persist?: () => never } = {}) {
  const account = { userId: 'mina' as string | null };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [node] }, ...options });
  const board = createOpenBoard({ boardId: 'board', backEnd, account: () => account });
  const words = () => board.store.getState().content.nodes[0]?.data.textHtml;
  return { account, backEnd, board, words };
}

test.each([
  ['another board', { boardId: 'other' }, 'board-mutation-board-changed'],
  ['an account that signed out', { accountUserId: 'jun' }, 'board-mutation-account-changed'],
])('refuses an edit for %s', (_case, envelope, reason) => {
  const { board, words } = open();
  const edit = { boardId: 'board', accountUserId: 'mina', commands: [command()], ...envelope };
  expect(board.commitBoardMutation(edit)).toEqual({ ok: false, reason });
  expect(words()).toBe('Oak');
});

test('refuses edits and undo while the board is frozen, and allows them again afterwards', () => {
  const { board, words } = open();
  const edit = () => board.edit([command()]);
  expect(edit()).toMatchObject({ ok: true, changed: true });
  board.freeze();
  expect(board.store.getState().editable).toBe(false);
  expect([board.undo(), edit()]).toEqual([
    { ok: false, reason: 'board_read_only' },
    { ok: false, reason: 'board_read_only' },
  ]);
  board.thaw();
  board.undo();
  expect([words(), board.store.getState().canRedo]).toEqual(['Oak', true]);
});

test('does not show a change that could not be persisted', () => {
  const persist = () => {
    throw new Error('full');
  };
  const { board, words } = open({ persist });
  expect(() => board.edit([command()])).toThrow('full');
  expect([words(), board.store.getState().canUndo]).toEqual(['Oak', false]);
});

test('reverts only local changes with undo', () => {
  const { backEnd, board } = open();
  board.edit([command()]);
  const content = backEnd.content;
  backEnd.adopt({ ...content, nodes: [...content.nodes, { ...node, id: 'theirs' }] });
  board.undo();
  expect(board.store.getState().content.nodes.map(({ id, data }) => [id, data.textHtml])).toEqual([
    ['text', 'Oak'],
    ['theirs', 'Oak'],
  ]);
});

test('tells that undo has changed nothing because somebody else has moved the same node', () => {
  const { backEnd, board } = open();
  board.edit([command({ patches: [{ id: 'text', set: { position: { x: 50, y: 0 } } }] })]);
  backEnd.adopt({ ...backEnd.content, nodes: [{ ...node, position: { x: 50, y: 90 } }] });
  expect(board.undo()).toMatchObject({ ok: true, changed: false, skipped: [['nodes', 'text', 'position']] });
  expect(board.store.getState().canRedo).toBe(false);
});

test('refuses the edit of a delayed tool after another account signed in or another board was opened', () => {
  const commitBoardMutation = vi.fn(() => ({ ok: false, reason: 'record-missing' }) as const);
  const paths = createCommitPaths({ boardId: () => 'board', renderedBoardId: () => 'board', commitBoardMutation });
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const accountScope = captureAccountScope();
  const updates = [{ nodeId: 'text', set: { data: { textHtml: 'Linen' } } }];
  const resizes = [{ nodeId: 'text', width: 9, height: 4 }];
  expect(paths.commitNodeUpdates({ updates, boardId: 'left' })).toMatchObject({
    reason: 'board-mutation-board-changed',
  });
  expect(paths.commitNodeResizes({ updates, resizes, accountScope })).toMatchObject({ reason: 'record-missing' });
  setCurrentAccount({ userId: 'jun', sessionIncarnation: 2 });
  expect(paths.commitNodeRemoval({ nodeIds: ['text'], accountScope })).toMatchObject({
    reason: 'board-mutation-account-changed',
  });
  expect(commitBoardMutation).toHaveBeenCalledTimes(1);
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

test('undoes a new link although its preview has been loaded, and keeps one that somebody else has edited', () => {
  const { backEnd, board } = open();
  const link: BoardNode = { id: 'link', type: 'linkNode', position: { x: 0, y: 0 }, data: { label: 'oak.com' } };
  const change = (set: object) => [{ type: 'nodes.patch', patches: [{ id: 'link', set }] }] as never;
  const ids = () => backEnd.content.nodes.map(({ id }) => id);
  board.edit([{ type: 'nodes.add', nodes: [link] }]);
  board.edit(change({ position: { x: 50, y: 0 } }));
  board.edit(change({ data: { label: 'Oak floors' }, style: { width: 320, height: 272 } }), 'with-addition');
  board.undo();
  expect(backEnd.content.nodes.at(-1)).toMatchObject({ position: { x: 0 }, data: { label: 'Oak floors' } });
  board.undo();
  expect(ids()).toEqual(['text']);
  board.redo();
  expect(backEnd.content.nodes.at(-1)).toMatchObject({ data: { label: 'Oak floors' }, style: { height: 272 } });
  const [text, added] = backEnd.content.nodes;
  backEnd.adopt({ nodes: [text, { ...added, data: { label: 'Linen' } }] });
  board.undo();
  expect(ids()).toEqual(['text', 'link']);
});

test('lets nodes be copied that an older version has copied from another project', () => {
  const copied = { ...node, boardId: 'first', data: { ...node.data, boardId: 'first' } };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [copied] } });
  const board = createOpenBoard({ boardId: 'board', backEnd, account: () => ({ userId: 'mina' }) });
  const nodes = board.store.getState().content.nodes.map((one) => ({ ...one, id: 'copy' }));
  expect(board.edit([{ type: 'nodes.add', nodes }])).toMatchObject({ ok: true, changed: true });
});
