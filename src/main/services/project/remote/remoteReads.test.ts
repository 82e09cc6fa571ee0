/*
 * Runs the remote reads, the deletion of folders and the project repository against a simulated
 * server. Each test passes a function that answers requests by table or procedure name and query,
 * and `testParts` builds the client and account around it. The recorded `calls` let tests check
 * how many requests were sent and with which filters. The cases cover answers that are limited,
 * refused, incomplete or contradictory, and a sign-in that changes while a read is running.
 */
import { expect, it, vi } from 'vitest';
import { createProjectReadRepository } from '../projectReadRepository.ts';
import { type TestAnswer, testParts } from '../testClient.ts';
import { fetchRemoteDeletedBoardIds } from './boardEvidence.ts';
import { deleteRemoteProject } from './folderDeletion.ts';
import { fetchRemoteBoardDetail, fetchRemoteProjects } from './projectReads.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

/**
 * Returns the client and user id that the remote functions take, plus the list of recorded
 * requests. The list is the same array that the simulated server fills, so a test can also empty
 * it in place.
 */
function contextOf(answer: Parameters<typeof testParts>[0]) {
  const { account, calls } = testParts(answer);
  return { ...account.getUserReadContext()!, calls };
}

it('reads all pages from a server that limits its answers', async () => {
  // The padding makes the order of the ids as text equal to their numeric order. Without it,
  // `board_9` would come after `board_10`, and paging by id would not follow the index.
  const boards = Array.from({ length: 25 }, (_, index) => ({
    id: `board_${String(index).padStart(2, '0')}`,
    project_id: 'proj_a',
    updated_at: `2026-01-01T00:00:${index % 2 ? '9' : '1'}0+00:00`,
  }));
  // Gives at most 10 boards after the requested id, and reports how many remain from there. The
  // totals are 25, 15 and 5, so reading goes on while a page is shorter than its total and ends
  // with the third page, which holds all 5.
  const { client, userId } = contextOf(({ name, query }) => {
    if (name === 'projects') return [{ id: 'proj_a', name: 'A', board_count: 5 }];
    if (name !== 'boards') return [];
    const after = query.get('id')?.replace('gt.', '') ?? '';
    const rest = boards.filter(({ id }) => id > after);
    return Response.json(rest.slice(0, 10), { headers: { 'content-range': `0-9/${rest.length}` } });
  });
  const { projects } = await fetchRemoteProjects(client, userId);
  // The folder row claims 5 boards, so 25 shows that the count comes from the boards that were
  // read.
  expect(projects).toMatchObject([{ boardCount: 25 }]);
  expect(projects[0]?.boards[0]?.updatedAt).toContain(':90');
});

it('repeats a request to an older server without the columns that it lacks', async () => {
  // Refuses the newer columns and answers the repeated request without them. The code alone must
  // trigger the repetition, because the message names no column of workspaces.
  const { client, userId } = contextOf(({ name, query }) => {
    if (name === 'projects') return [{ id: 'proj_a', name: 'A' }];
    if (name !== 'boards') return [];
    return query.get('select')?.includes('real_project_id')
      ? Response.json({ code: '42703', message: 'no such column' }, { status: 400 })
      : [{ id: 'board_1', project_id: 'proj_a' }];
  });
  const { projects } = await fetchRemoteProjects(client, userId);
  // Without the newer columns, the folder of the board is taken from `project_id`.
  expect(projects[0]?.boards).toMatchObject([
    { boardFolderId: 'proj_a', realProjectId: null, collaborationSharingMetadataStatus: 'unavailable' },
  ]);
});

it('never combines an older body with a newer revision', async () => {
  const canvas = { id: 'cv1_b', board_id: 'b', name: 'b' };
  // The row of the board has revision 4. `guessRevision` is the revision that arrives together
  // with the body that was requested early.
  const detail = (guessRevision: number) => {
    const { client, userId, calls } = contextOf(({ name, query }) => {
      if (name === 'boards') return [{ id: 'b', project_id: 'p', revision: 4, planning_json: {} }];
      const columns = query.get('select') ?? '';
      if (!columns.includes('nodes_json')) return [canvas];
      // The early request for the body is recognized by its column `revision`, which it needs for
      // the comparison. The later request does without it.
      const isGuess = columns.includes('revision');
      return [{ ...canvas, nodes_json: [isGuess ? 'guessed' : 'read later'], boards: { revision: guessRevision } }];
    });
    return fetchRemoteBoardDetail(client, userId, 'b', null, { canvasesWithRow: true }).then((row) => [
      row?.nodes_json,
      calls.length,
    ]);
  };
  // If both revisions are 4, the early body is used and 3 requests suffice. If the body belongs to
  // revision 3, it is discarded and read again, which makes 4 requests.
  expect(await detail(4)).toEqual([['guessed'], 3]);
  expect(await detail(3)).toEqual([['read later'], 4]);
});

it('returns no board instead of an empty one if its canvases are missing', async () => {
  // The row of the board exists, but the list of its canvases is empty. An empty board in the
  // result could be mistaken for real content.
  const { client, userId } = contextOf(({ name }) => (name === 'boards' ? [{ id: 'b', project_id: 'p' }] : []));
  await expect(fetchRemoteBoardDetail(client, userId, 'b')).rejects.toMatchObject({ code: 'board_canvas_not_found' });
});

it('rejects incomplete answers about unlisted boards', async () => {
  // With 200 ids per request, 450 ids need three: 200, 200 and 50. The third one fails, and the
  // ids found by the others must not be returned as if they were complete.
  const ids = Array.from({ length: 450 }, (_, index) => `board_${index}`);
  const { client, userId, calls } = contextOf(() =>
    calls.length === 3 ? Response.json({ message: 'broken' }, { status: 500 }) : [{ id: 'board_1' }],
  );
  await expect(fetchRemoteDeletedBoardIds(client, userId, ids)).rejects.toThrow('broken');
  // Empties the shared array in place, so that the next request is number 1 again and does not
  // meet the simulated failure.
  calls.length = 0;
  expect(await fetchRemoteDeletedBoardIds(client, userId, ['a","b', '', 3, 'a","b'])).toEqual(['board_1']);
  // Of the four values, only one distinct text remains. Its quotes are escaped, so the filter
  // holds one odd id and not the two ids a and b.
  expect(calls.map(({ query }) => query.get('id'))).toEqual(['in.("a\\",\\"b")']);
});

/**
 * A receipt for the folder `old`, which the cases below repeat or alter.
 */
const deleted = { deleted_project_id: 'old', moved_board_count: 0, target_board_count: 0, target_node_count: 0 };
// Each case has a name, the answer to the deletion, whether the folder is gone afterwards, and the
// expected outcome. An unusable receipt is tolerated only if a later look shows that the folder is
// gone. The result then admits that the receipt is unconfirmed and the moved boards are unknown.
it.each<[string, TestAnswer, boolean, object]>([
  ['two rows, and the folder is gone', [deleted, deleted], true, { deleteReceiptConfirmed: false, movedBoards: null }],
  ['another folder, and this one is still there', [{ ...deleted, deleted_project_id: 'x' }], false, Error],
  ['one row', [deleted], true, { deleteReceiptConfirmed: true, movedBoardReceiptsComplete: true, warnings: [] }],
])('accepts a deletion that was answered with %s: %o', async (_name, answer, isGone, expected) => {
  let sent = false;
  const { client, userId } = contextOf(({ name, query }) => {
    if (name === 'boards') return [];
    // The query with `or` looks for the home folder, and any other asks for the folder to be
    // deleted. That one is found until the deletion was sent, and afterwards only if the case says
    // that it stays.
    if (name === 'projects')
      return query.has('or') || !(sent && isGone) ? [{ id: query.has('or') ? 'home' : 'old' }] : [];
    sent = true;
    return answer;
  });
  // An error is turned into a value, so that successful and failed cases share this one path.
  const outcome = await deleteRemoteProject(client, userId, 'old').catch((error) => error);
  if (expected === Error) expect(outcome).toMatchObject({ code: 'project_delete_unconfirmed' });
  else expect(outcome).toMatchObject({ projectId: 'old', targetProjectId: 'home', ...expected });
});

it.each([false, true])(
  'returns no projects if another sign-in follows while they are read: %s',
  async (isSignedInAgain) => {
    const { account, signInAgain } = testParts(({ name }) => {
      if (name === 'read_document_edit_times') return { board_1: '2027-01-02T00:00:00Z' };
      if (name === 'projects') return [{ id: 'proj_a', name: 'A' }];
      return name === 'boards' ? [{ id: 'board_1', project_id: 'proj_a' }] : [];
    });
    // Replaces only the two cache methods that this read needs. They behave the same in both cases
    // except for the new sign-in, so only that can explain a different answer.
    const cache = {
      beginList: () => () => true,
      // Called after the list was read, while the times of the documents may still be on their way.
      cacheRemoteProjectsToSqlite: async () => void (isSignedInAgain && signInAgain()),
    };
    const answer = await createProjectReadRepository({ account, cache: cache as never }).readAllProjects();
    // The time comes from the separate request for document edits and is matched to the board by
    // its id.
    const projects = [{ boards: [{ id: 'board_1', documentsEditedAt: '2027-01-02T00:00:00Z' }] }];
    expect(answer).toMatchObject(isSignedInAgain ? { success: false } : projects);
  },
);

it('asks for the edits of documents once for the lists that are read after each other', async () => {
  const { account, calls, signInAgain } = testParts(() => []);
  const cache = { beginList: () => () => true, cacheRemoteProjectsToSqlite: async () => {} };
  const { readAllProjects } = createProjectReadRepository({ account, cache: cache as never });
  // Counts only the requests for edit times, since the lists themselves cause other requests.
  const countRequests = () => calls.filter(({ name }) => name === 'read_document_edit_times').length;
  await readAllProjects();
  await readAllProjects({ sharedOnly: true, expectedUserId: 'user-1' });
  // The read of shared projects reuses the times from the full read just before it.
  expect(countRequests()).toBe(1);
  await readAllProjects();
  signInAgain();
  await readAllProjects({ sharedOnly: true, expectedUserId: 'user-1' });
  // The second full read asks again, which makes 2. The new sign-in makes those times unusable for
  // the next shared read, which makes 3.
  expect(countRequests()).toBe(3);
});
