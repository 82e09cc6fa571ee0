/*
 * Runs the board commands against replaced project actions, navigation and failure messages, and
 * checks which calls they make. A failed action ends in the mocked showChangeFailure, and the
 * tests take `retry` from the third argument of its last call to play the second try. The conflict
 * tests use a real open board over a memory back end, with a hand-made session that has just the
 * members the command reads. The hoisted mocks are shared by the tests, so a test that counts
 * their calls clears them first.
 */
import { expect, it, vi } from 'vitest';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { i18n } from '../../locales/index.ts';
import { createProject } from '../../project/commands/projectCommands.ts';
import { projectActions } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { noteCanvases } from '../../project/state/canvasLists.ts';
import { copyBoard, createBoard, keepAsNewProject, moveBoard } from './boardCommands.ts';

/**
 * Vitest moves vi.mock calls above the imports, so what their factories use has to be created in
 * vi.hoisted. An ordinary constant would not be initialised yet.
 */
const { opened, showChangeFailure, keepFilesOfOthers } = vi.hoisted(() => ({
  opened: vi.fn(),
  showChangeFailure: vi.fn(),
  keepFilesOfOthers: vi.fn(async () => {}),
}));
vi.mock('../../board/clipboard/clipboardDocuments.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  keepFilesOfOthers,
}));
// Both ways to open a page end in the same mock: openPageFromHere returns it, and openPage is the
// mock itself.
vi.mock('../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => opened, openPage: opened }));
vi.mock('../../project/commands/changeFailure.ts', () => ({ isRetryable: () => true, showChangeFailure }));

it.each([
  ['project', 'createProject', () => createProject('folder')],
  ['board', 'createBoard', () => createBoard('project')],
] as const)('a double click creates one %s, and a later click another one', async (_, action, click) => {
  opened.mockClear();
  vi.spyOn(projectActions, 'renameBoard').mockResolvedValue(undefined as never);
  const create = vi.spyOn(projectActions, action).mockResolvedValue('new' as never);
  // The second click starts before the first has finished. createBoard runs in a single flight
  // with the project id as its key, so overlapping calls lead to one action and one opened page.
  await Promise.all([click(), click()]);
  expect([create.mock.calls.length, opened.mock.calls.length]).toEqual([1, 1]);
  // The first run has ended and its key is free again, so the count rises from 1 to 2.
  await click();
  expect(create).toHaveBeenCalledTimes(2);
});

it('numbers further copies of a board', async () => {
  // Every text becomes ' copy', including the messages, which this test ignores.
  vi.spyOn(i18n, 'getFixedT').mockReturnValue((() => ' copy') as never);
  const copy = vi.spyOn(projectActions, 'copyBoard').mockResolvedValue({ canvasId: null, isWhole: true } as never);
  const kitchen = { id: 'a', name: 'Kitchen', position: 0, backupOfCanvasId: null };
  // 'Kitchen copy' is taken, so the next free name is 'Kitchen copy 2'. Cutting off the 7 letters
  // of 'Kitchen' leaves the suffix ' copy 2'.
  noteCanvases('project', [kitchen, { ...kitchen, id: 'b', name: 'Kitchen copy' }]);
  await copyBoard('project', kitchen, { id: 'project', name: 'House' } as never);
  expect(copy).toHaveBeenCalledWith(expect.objectContaining({ name: 'Kitchen', copySuffix: ' copy 2' }));
});

it('sends the current list of boards when a move is tried again', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const list = (...ids: string[]) =>
    noteCanvases(
      'project',
      ids.map((id, position) => ({ id, name: id, position, backupOfCanvasId: null })),
    );
  list('hall', 'kitchen');
  // The first attempt is refused because a third board has appeared. The list changes before the
  // error is thrown, so the retry already finds 'bath' in it.
  const order = vi.spyOn(projectActions, 'orderBoards').mockImplementationOnce(async () => {
    list('hall', 'kitchen', 'bath');
    throw new Error('board_canvas_order_stale');
  });
  order.mockResolvedValue(null);
  // Takes 'hall' out of index 0 and inserts it at 0 + 1, which gives kitchen, hall.
  await moveBoard('project', 'hall', 1);
  await showChangeFailure.mock.lastCall?.[2].retry();
  // The retry repeats the whole step on the new list: without 'hall' it is kitchen, bath, and
  // inserting at index 1 gives kitchen, hall, bath. Sending the ids of the first attempt again
  // would leave out 'bath'.
  expect(order.mock.calls.map(([, ids]) => ids)).toEqual([
    ['kitchen', 'hall'],
    ['kitchen', 'hall', 'bath'],
  ]);
});

it('blocks edits while a conflict is saved as a new project, also at the second try', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const isEditable = () => board.store.getState().editable;
  const during: boolean[] = [];
  vi.spyOn(projectActions, 'createProject').mockImplementation(async () => {
    // `push` returns the new length, so only the first call throws. Both calls record whether the
    // board could be edited at that moment.
    if (during.push(isEditable()) === 1) throw new Error('fetch failed');
    return 'copy';
  });
  const resolveConflict = vi.fn(async () => {});
  const saving = { getState: () => ({ status: 'newer-elsewhere' }) };
  const session = { boardId: 'board', canvasId: 'canvas', board, saving, resolveConflict, projectName: () => 'House' };
  await keepAsNewProject(session as unknown as BoardSession);
  // The failed try has thawed the board again and left the conflict unresolved, so the user can go
  // on editing.
  expect([isEditable(), resolveConflict.mock.calls.length]).toEqual([true, 0]);
  await showChangeFailure.mock.lastCall?.[2].retry();
  // The board was frozen during both tries. It is editable again at the end, and the conflict was
  // resolved once, after the project had been created.
  expect([during, isEditable(), resolveConflict.mock.calls.length]).toEqual([[false, false], true, 1]);
});

it('opens a board that was closed after a failed try, instead of overwriting its newer edits', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const board = createOpenBoard({ boardId: 'closed', backEnd: createMemoryBackEnd({ boardId: 'closed', body: {} }) });
  // If the method is still spied on, spyOn returns the same spy with its earlier calls. The reset
  // makes the count below start at zero.
  const create = vi.spyOn(projectActions, 'createProject').mockReset().mockRejectedValueOnce(new Error('fetch failed'));
  const resolveConflict = vi.fn(async () => {});
  const saving = { getState: () => ({ status: 'newer-elsewhere' }) };
  const session = { boardId: 'closed', canvasId: 'canvas', board, saving, resolveConflict, projectName: () => 'House' };
  await keepAsNewProject(session as unknown as BoardSession);
  // Closing between the two tries makes the retry stop at isClosed(), before it freezes or saves
  // anything.
  board.close();
  await showChangeFailure.mock.lastCall?.[2].retry();
  // The one creation is the failed first try. The retry adds none and does not resolve the
  // conflict, but opens the board page.
  expect([create.mock.calls.length, resolveConflict.mock.calls.length]).toEqual([1, 0]);
  expect(opened).toHaveBeenLastCalledWith('board', { id: 'closed', canvas: 'canvas' });
});

it('saves a deleted board of others with its images, and reports no failure after closing it', async () => {
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const steps: string[] = [];
  // Records the order: the images have to be kept before the project is created from the content.
  keepFilesOfOthers.mockImplementationOnce(async () => void steps.push('images'));
  vi.spyOn(projectActions, 'createProject').mockImplementation(async () => {
    steps.push('project');
    return 'copy';
  });
  // With the status 'deleted-elsewhere' the command removes the local copy instead of resolving
  // the conflict. The mock also closes the board, as part of the removal.
  vi.spyOn(projectActions, 'removeLocalCopy').mockImplementation(async () => {
    board.close();
    // A shared document can't be read after its connection was closed.
    vi.spyOn(backEnd, 'content', 'get').mockImplementation(() => {
      throw new Error('board_collaboration_not_connected');
    });
    return { removed: true };
  });
  showChangeFailure.mockClear();
  const saving = { getState: () => ({ status: 'deleted-elsewhere' }) };
  // There is no resolveConflict here, so taking the wrong branch would throw and be reported as a
  // failure.
  const session = { boardId: 'board', canvasId: 'canvas', board, saving, projectName: () => 'House' };
  await keepAsNewProject(session as unknown as BoardSession);
  // The command must not thaw a board that is closed by now. An error after the closing would
  // appear as a call in the second list.
  expect([steps, showChangeFailure.mock.calls]).toEqual([['images', 'project'], []]);
});
