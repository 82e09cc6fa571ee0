/*
 * Tests the copy service with a fake server and fake extensions that write their names into one
 * list of steps. The tests compare this list to check the order of preparation, requests and
 * repetitions, and look at the answer to check what the caller is told. Each test queues the
 * server's answers in advance; when the queue is empty, the server reports a successful copy.
 */
import { expect, it, vi } from 'vitest';
import { type ProjectExtensions, projectExtensions } from '../projectExtensions.ts';
import { refusal, type TestAnswer, testParts } from '../testClient.ts';
import { createProjectCopyService } from './projectCopyService.ts';

// Keeps the warnings of failed preparation steps out of the test output.
vi.spyOn(console, 'warn').mockImplementation(() => {});
const canvases = [{ id: 'cv1_board_new1', name: 'Plan' }];
/**
 * The text "2" and the negative number check how counts are cleaned up.
 */
const copied = { success: true, boardId: 'board_new1', canvases, replay: false, counts: { pages: '2', sheets: -1 } };
const input = { sourceBoardId: 'board_old', title: ' Again ', newBoardId: 'board_new1' };

/**
 * The steps contain each procedure name that reaches the server and a short word for each
 * extension. With failed set to 1, the only wanted picture is not copied.
 */
function serviceAnswering(answers: TestAnswer[], { failed = 0 } = {}) {
  const steps: string[] = [];
  const parts = testParts(({ name }) => {
    steps.push(name);
    return answers.shift() ?? copied;
  });
  const extensions: ProjectExtensions = {
    ...projectExtensions,
    assetReferences: { replayPendingBoardReferenceSyncs: async () => void steps.push('replay') } as never,
    sendDocumentChanges: async () => void steps.push('slides'),
    // Only this board has office edits that were not uploaded, so the other tests get answers
    // without that mark.
    hasUnsyncedFiles: async ({ boardId }) => boardId === 'board_edited',
    forgetSlideLists: async (boardId) => void steps.push(`forget the slides of ${boardId}`),
    prepareOfficeFileCopies: async () => void steps.push('office'),
    requestBoardSoloSettle: async () => {
      steps.push('fold');
      return { outcome: 'settled' };
    },
  };
  const assetTwins = {
    async prepare() {
      steps.push('pictures');
      // Two pictures are lost in every run; this alone must not prevent the copy.
      return { wanted: 1, copied: 1 - failed, reused: 0, failed, lost: 2, failure: null };
    },
  };
  return { service: createProjectCopyService({ ...parts, extensions, assetTwins }), steps, ...parts };
}

const pending = { success: false, error: 'project_copy_sync_pending' };
const foreign = { success: false, error: 'project_copy_foreign_assets' };
const ask = 'rpc_project_duplicate';
const forget = 'forget the slides of board_new1';

// Each row holds the name, the queued answers, the options, the expected steps, and the new board
// id or the error. The third row shows that a request is repeated only once for unmarked
// references.
it.each([
  ['at once', [], {}, ['slides', 'office', ask, forget], 'board_new1'],
  ['after the references were marked', [pending], {}, ['slides', 'office', ask, 'replay', ask, forget], 'board_new1'],
  ['never, while they stay unmarked', [pending, pending], {}, ['slides', 'office', ask, 'replay', ask], pending.error],
  [
    'once the pictures are the account’s own',
    [foreign],
    {},
    ['slides', 'office', ask, 'pictures', ask, forget],
    'board_new1',
  ],
  ['never without all pictures', [foreign], { failed: 1 }, ['slides', 'office', ask, 'pictures'], foreign.error],
])('copies a project %s', async (_name, answers, options, expected, outcome) => {
  // The service takes answers out of the array, so it gets a copy and the table stays intact.
  const { service, steps } = serviceAnswering([...answers], options);
  const answer = await service.duplicateProject(input);
  expect([steps, answer.success ? answer.boardId : answer.error]).toEqual([expected, outcome]);
});

it('lists the slides of a copied board in its new project at once', async () => {
  // This receipt lacks the board id, so the answer itself is refused. The slides are forgotten
  // before that check, which is why the steps still contain it.
  const { service, steps } = serviceAnswering([{ success: true, canvasId: 'cv_copy_of_plan', canvases }]);
  const canvas = { sourceBoardId: 'board_old', canvasId: 'cv1_board_old', targetBoardId: 'board_other', name: 'Plan' };
  await service.copyBoardCanvas({ ...canvas, newCanvasId: 'cv_copy_of_plan' });
  expect(steps.slice(-2)).toEqual(['rpc_board_canvas_copy', 'forget the slides of board_other']);
});

it('tells how many pictures a copy lacks because their files are lost', async () => {
  const { service } = serviceAnswering([foreign]);
  // The first request is refused because of the pictures, the second gets the default success. The
  // 2 comes from the fake picture step, and office is 0 because the receipt has no such count.
  expect(await service.duplicateProject(input)).toMatchObject({ success: true, skipped: { image: 2, office: 0 } });
});

it('tells if a copy lacks edits of office files that could not be uploaded', async () => {
  const { service } = serviceAnswering([]);
  expect(await service.duplicateProject(input)).not.toHaveProperty('lacksFileEdits');
  const edited = { ...input, sourceBoardId: 'board_edited' };
  expect(await service.duplicateProject(edited)).toMatchObject({ success: true, lacksFileEdits: true });
});

it('saves the newest edits of a private board before it looks for office files, every time', async () => {
  const { service, steps } = serviceAnswering([pending]);
  const answer = await service.duplicateProject({ ...input, sourceSharingMode: 'solo' });
  // For a solo board the whole preparation runs again before the repetition; the table above shows
  // that other boards repeat only the request.
  expect(steps).toEqual(['slides', 'fold', 'office', ask, 'replay', 'slides', 'fold', 'office', ask, forget]);
  // The receipt has no title, so the trimmed input is used.
  expect(answer).toMatchObject({ title: 'Again', counts: { pages: 2, sheets: 0, office: 0 } });
});

it('sends no invalid request, and rejects answers about another copy', async () => {
  const { service, steps, held } = serviceAnswering([
    { ...copied, boardId: 'board_other' },
    refusal('denied', '42501'),
  ]);
  // In turn: the source as its own copy, a control character, a blank title and a malformed id.
  for (const wrong of [{ newBoardId: 'board_old' }, { title: 'a\tb' }, { title: ' ' }, { newBoardId: 'x' }]) {
    expect(await service.duplicateProject({ ...input, ...wrong })).toEqual({
      success: false,
      error: 'project_copy_input_invalid',
    });
  }
  const canvas = { sourceBoardId: 'board_old', canvasId: 'cv1_board_old', targetBoardId: 'board_old', name: 'x' };
  // In turn: a blank suffix, a canvas of another board, and a new id that does not have the form
  // of a created canvas. The equal source and target are allowed here.
  for (const wrong of [{ copySuffix: ' ' }, { canvasId: 'cv1_board_x' }, { newCanvasId: 'cv1_board_old' }]) {
    expect(await service.copyBoardCanvas({ ...canvas, ...wrong })).toMatchObject({
      error: 'board_canvas_input_invalid',
    });
  }
  // Invalid input must be refused before anything is saved, uploaded or requested.
  expect(steps).toEqual([]);
  expect(await service.duplicateProject(input)).toMatchObject({ error: 'project_copy_response_invalid' });
  // The server's error code is passed on next to its message.
  expect(await service.duplicateProject(input)).toEqual({ success: false, error: 'denied', code: '42501' });
  // Now there is no account that may write, so the service refuses before it prepares anything.
  held.usable = false;
  expect(await service.duplicateProject(input)).toMatchObject({ error: 'project_copy_offline' });
});
