/** A document that a colleague is editing can't be deleted, whatever its kind: their edits would be lost with it. */
import { expect, test } from 'vitest';
import { signUp } from './support/program.ts';
import { openCloud, openProgram, signOut } from './support/screens.ts';

const BOARD = 'board_first';
const password = 'correct horse 1';

test('refuses to delete documents of all kinds while a colleague edits them', async () => {
  const cloud = await openCloud();
  const [program] = await openProgram({ cloud });
  // The colleague signs up first and signs out again, so that the same window can then serve the
  // second account. Of the colleague, only the user id is needed from here on.
  const colleague = await signUp(program, { email: 'jun@example.com', password });
  await signOut(program);
  const { userId } = await signUp(program, { email: 'mina@example.com', password });
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_first', name: 'First' });
  const board = { id: BOARD, name: BOARD, nodes: [] } as never;
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_first', board });

  const space = { documentSpace: { kind: 'personal' }, expectedAccountUserId: userId } as const;
  const overlayJson = { schemaVersion: 1, objects: [] };
  const snapshot = { sheetOrder: ['one'], sheets: { one: { id: 'one', name: 'One' } } } as never;
  const page = await program.invoke('pages:create', { boardId: BOARD, title: 'Notes' });
  // Sheets get their id from the caller. The ids of the page, the slides and the office file are
  // read from the answers below.
  const sheetId = `sheet_${crypto.randomUUID()}`;
  await program.invoke('sheets:create', { sheetId, boardId: BOARD, title: 'Costs', snapshot });
  const slides = await program.invoke('drawing-document:create', {
    ...space,
    title: 'Plan',
    boardId: BOARD,
    overlayJson,
  });
  const office = await program.invoke('office-files:create-docx', { boardId: BOARD, title: 'Offer' });
  // The "in" checks narrow each answer to its successful form before the id is read.
  const pageId = 'page' in page ? String(page.page?.id) : '';
  const slidesId = 'document' in slides ? slides.document.id : '';
  const fileId = 'file' in office ? office.file.id : '';
  // Gives back the leases of the account that created the documents, so that the leases inserted
  // later are the only ones in the table.
  await program.invoke('pages:release-edit', { pageId });
  await program.invoke('sheets:release-edit', { sheetId });
  // The query selects no columns, because only the number of rows counts.
  const isListed = () => cloud.sql('select from api.drawing_documents where id = $1', [slidesId]);
  await expect.poll(isListed).toHaveLength(1);
  const leases = () => cloud.sql('select from api.edit_leases', []);
  await expect.poll(leases).toHaveLength(0);

  // Pages and sheets need a lease before they can be deleted, so a colleague's lease already stops
  // them at that step, and the refusal is returned in place of a deletion. Slides and office files
  // are refused by the deletion itself.
  const deletions = {
    page: async () => {
      const lease = await program.invoke('pages:acquire-edit', { pageId });
      return lease.error ? lease : program.invoke('pages:soft-delete', { pageId });
    },
    sheet: async () => {
      const lease = await program.invoke('sheets:acquire-edit', { sheetId });
      return lease.error ? lease : program.invoke('sheets:delete', { sheetId });
    },
    slides: () => program.invoke('drawing-document:delete', { ...space, id: slidesId, trash: true }),
    'office file': () => program.invoke('office-files:delete', { fileId }),
  };
  const deleteAll = async () => {
    const answers: Record<string, unknown> = {};
    // Runs one deletion after the other. An answer counts as a refusal only if its error has a
    // value; an empty error field counts as deleted.
    for (const [kind, remove] of Object.entries(deletions)) {
      const answer = await remove();
      answers[kind] = 'error' in answer && answer.error ? answer.error : 'deleted';
    }
    return answers;
  };

  await cloud.sql(
    'insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, gen_random_uuid())',
    [BOARD, colleague.userId],
  );
  // Each lease lasts an hour, far longer than the test, so none can expire before the deletions
  // are tried.
  for (const id of [pageId, sheetId, slidesId, fileId]) {
    await cloud.sql(
      `insert into api.edit_leases (item_id, user_id, holder_session_id, lease_token, generation, expires_at)
       values ($1, $2, gen_random_uuid(), 'token', 1, now() + interval '1 hour')`,
      [id, colleague.userId],
    );
  }
  // These refusals must leave all four documents in place, since the same deletions run again at
  // the end.
  expect(await deleteAll()).toEqual({
    page: 'page_edit_locked',
    sheet: 'sheet_edit_locked',
    slides: 'markup_edit_locked',
    'office file': 'office_file_edit_locked',
  });
  // The same account has the file open on another computer. Deleted Office files can't be restored.
  await cloud.sql('update api.edit_leases set user_id = $2 where item_id = $1', [fileId, userId]);
  expect(await deletions['office file']()).toMatchObject({ error: 'office_file_own_lease' });
  // Without leases, the same four calls with the same ids succeed. This shows that the leases
  // caused the refusals above, not wrong ids or a lack of rights.
  await cloud.sql('delete from api.edit_leases', []);
  const deleted = { page: 'deleted', sheet: 'deleted', slides: 'deleted', 'office file': 'deleted' };
  expect(await deleteAll()).toEqual(deleted);
});
