/*
 * Runs the board and drawing procedures of a real back end through vitest, signed in as an owner,
 * a guest and a stranger to one shared board. Most tests build small program objects that call the
 * procedures over each account's client and carry the lease token from one call to the next.
 * Direct SQL creates situations the tests can't wait for or reach through the procedures, such as
 * an expired lease. All tests share one database, so documents stay behind for later tests, and a
 * test that changes the board or its memberships has to put them back.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BOARD, startWithBoard, type TestAccount } from './testBoard.ts';
import type { TestBackEnd } from './testing.ts';

/**
 * The pictures test first pins this asset id while nothing is stored under it, then inserts an
 * object row with the same id. Both must use the same value, or the second pin would still report
 * it as missing.
 */
const PICTURE = 'a'.repeat(64);

let cloud: TestBackEnd;
let owner: TestAccount;
let guest: TestAccount;
let stranger: TestAccount;

beforeAll(async () => {
  ({ cloud, owner, guest, stranger } = await startWithBoard());
});
afterAll(() => cloud.stop());

/**
 * Queries run here don't go through an account's client, so a test can inspect or change rows in
 * the api schema that accounts can't select themselves.
 */
const sql = (text: string, values: readonly unknown[] = []) => cloud.backEnd.database.sql(text, values);

/**
 * There are two kinds of failure. An error from the call itself is thrown and fails the test,
 * while a refusal by the procedure arrives as ordinary data with an error field, which the tests
 * compare.
 */
async function ask({ client }: TestAccount, procedure: string, parameters: object = {}) {
  const { data, error } = await client.rpc(procedure, parameters);
  if (error) throw error;
  return data;
}

/**
 * Removing the four hyphens of a UUID leaves 32 hex digits after the prefix. A fresh id for each
 * test keeps documents apart in the shared database.
 */
const newId = () => `drawing_${randomUUID().replaceAll('-', '')}`;
const manifestOf = (id: string, pages: string[], title = 'Plan') => ({
  id,
  boardId: BOARD,
  title,
  pages: pages.map((page) => ({ id: page })),
});

/** Simulates a program of an account. It remembers its latest lease. */
function programOf(account: TestAccount, id: string, boardId = BOARD) {
  const document = { p_document_id: id };
  // The session id is drawn once per programOf call. Two programs of the same account and document
  // therefore count as different holders, while all calls of one program share a holder.
  const holder = { ...document, p_holder_session_id: randomUUID() };
  let token = '';
  // This is a function so that the token is read at the time of each call. An object built once
  // would keep the empty token from before create or acquire.
  const held = () => ({ ...holder, p_lease_token: token });
  return {
    // The first key must be the master, because slice(1) leaves it out of the manifest while its
    // body is still sent. With master, page_1 and page_2, three bodies are sent and the manifest
    // lists page_1 and page_2.
    async create(bodies: Record<string, object> = { master: {}, page_1: {} }) {
      const pages = Object.entries(bodies).map(([pageId, body]) => ({ pageId, body: { documentId: id, ...body } }));
      const answer = await ask(account, 'rpc_markup_document_create', {
        ...holder,
        p_board_id: boardId,
        p_manifest: manifestOf(id, Object.keys(bodies).slice(1)),
        p_pages: pages,
      });
      // A refused create has no lease in its answer, so the earlier token is kept. The test of
      // repeated requests relies on this: it trashes the document after a second create was
      // refused.
      token = answer.lease?.leaseToken ?? token;
      return answer;
    },
    // Here the token is at the top level of the answer, whereas create returns it inside lease. An
    // answer without a token leaves the old one in place, so a program that lost its lease goes on
    // sending the outdated token.
    async acquire() {
      const answer = await ask(account, 'rpc_markup_edit_acquire', holder);
      token = answer.leaseToken ?? token;
      return answer;
    },
    renew: () => ask(account, 'rpc_markup_edit_renew', held()),
    release: () => ask(account, 'rpc_markup_edit_release', held()),
    status: () => ask(account, 'rpc_markup_edit_status', document),
    // Pages holds changes only, so an empty list saves just the manifest. The default manifest
    // lists page_1 alone, so a save that adds or keeps other pages must pass its own.
    save: (revision: number, pages: object[] = [], manifest = manifestOf(id, ['page_1'])) =>
      ask(account, 'rpc_markup_document_save', {
        ...held(),
        p_expected_revision: revision,
        p_manifest: manifest,
        p_pages: pages,
      }),
    pin: (assetIds: string[]) => ask(account, 'rpc_markup_media_sync', { ...held(), p_asset_ids: assetIds }),
    trash: () => ask(account, 'rpc_markup_document_trash', held()),
    read: () => ask(account, 'rpc_markup_document_read', document),
    readPages: (pageIds: string[]) => ask(account, 'rpc_markup_pages_read', { ...document, p_page_ids: pageIds }),
  };
}

/**
 * The result is undefined if the answer has no documents, which lets a test tell a refusal from an
 * empty list.
 */
const listedBy = async (account: TestAccount, procedure = 'rpc_markup_owned_documents_list', parameters = {}) =>
  (await ask(account, procedure, parameters)).documents?.map(({ id }: { id: string }) => id);

test('lets one program at a time write a document, and tells others who it is', async () => {
  const id = newId();
  const [first, second] = [programOf(owner, id), programOf(guest, id)];
  expect(await first.create()).toMatchObject({ success: true, revision: 1, lease: { granted: true } });
  expect(await second.acquire()).toMatchObject({ granted: false, locked: true, revision: 1, holderEmail: owner.email });
  expect(await second.status()).toMatchObject({ success: true, locked: true, holderEmail: owner.email });
  // The revision is right, so the refusal comes from the lease alone: this program was never
  // granted one and sends an empty token.
  expect(await second.save(1)).toMatchObject({ error: 'markup_edit_lease_lost' });
  expect(await first.renew()).toMatchObject({ success: true });
  // Simulates a crash: the lease is never released.
  await sql("update api.edit_leases set expires_at = now() - interval '1 s' where item_id = $1", [id]);
  expect(await second.acquire()).toMatchObject({ granted: true });
  // Once another program has taken over the expired lease, the old token can neither renew nor
  // save, even though the document is still at revision 1.
  expect(await first.renew()).toMatchObject({ success: false });
  expect(await first.save(1)).toMatchObject({ error: 'markup_edit_lease_lost' });
  await second.release();
  expect(await first.status()).toMatchObject({ locked: false });
});

test('saves only changed pages, on top of the expected revision', async () => {
  const id = newId();
  const program = programOf(owner, id);
  await program.create({ master: {}, page_1: { text: 'one' }, page_2: { text: 'two' } });
  // Each change names the revision of the page it is based on. A page that doesn't exist yet uses
  // 0, and a deletion has no body.
  const changes = [
    { pageId: 'page_1', baseRevision: 1, body: { text: 'changed' } },
    { pageId: 'page_2', baseRevision: 1, deleted: true },
    { pageId: 'page_3', baseRevision: 0, body: { text: 'new' } },
  ];
  const saved = await program.save(1, changes, manifestOf(id, ['page_1', 'page_3'], 'Renamed'));
  expect(saved).toMatchObject({ success: true, revision: 2 });
  // Sorting makes the comparison independent of the order in which pages are returned. Pages count
  // their own revisions: page_1 and the deleted page_2 go from 1 to 2, while the new page_3 starts
  // at 1 although the document is at 2.
  expect(
    saved.pages.toSorted((a: { pageId: string }, b: { pageId: string }) => (a.pageId < b.pageId ? -1 : 1)),
  ).toEqual([
    { pageId: 'page_1', revision: 2, deleted: false },
    { pageId: 'page_2', revision: 2, deleted: true },
    { pageId: 'page_3', revision: 1, deleted: false },
  ]);
  // Two cases give this same answer: a save that expects document revision 1 when it is already 2,
  // and a save with the right document revision whose page_1 is still based on page revision 1.
  const conflict = { success: false, error: 'markup_revision_conflict', revision: 2 };
  expect(await program.save(1, changes)).toEqual(conflict);
  expect(await program.save(2, [{ pageId: 'page_1', baseRevision: 1, body: {} }])).toEqual(conflict);
  expect(await program.read()).toMatchObject({
    document: { revision: 2, boardId: BOARD, manifest: { title: 'Renamed' } },
    pages: expect.arrayContaining([{ pageId: 'page_2', revision: 2, deleted: true }]),
  });
  // A deleted page is still returned, with a null body, so a reader can learn of the deletion. The
  // unknown page_9 is left out without an error.
  expect((await program.readPages(['page_1', 'page_2', 'page_9'])).pages).toEqual([
    { pageId: 'page_1', revision: 2, deleted: false, body: { text: 'changed' } },
    { pageId: 'page_2', revision: 2, deleted: true, body: null },
  ]);
});

test('applies the access rights of the board to its documents', async () => {
  const id = newId();
  await programOf(guest, id).create();
  const outside = programOf(stranger, id);
  expect(await outside.create()).toMatchObject({ error: 'board_not_found' });
  expect(await outside.read()).toMatchObject({ error: 'board_not_found' });
  expect(await outside.readPages(['master'])).toMatchObject({ error: 'board_not_found' });
  expect(await outside.status()).toMatchObject({ error: 'board_not_found' });
  expect(await outside.acquire()).toMatchObject({ error: 'markup_edit_forbidden' });
  expect(await listedBy(stranger, 'rpc_markup_documents_list', { p_board_id: BOARD })).toBeUndefined();
  expect(await listedBy(owner, 'rpc_markup_documents_list', { p_board_id: BOARD })).toContain(id);
  // The default procedure lists by creator, not by board: the guest made this document, so it is
  // missing from the list of the board's owner.
  expect(await listedBy(guest)).toContain(id);
  expect(await listedBy(owner)).not.toContain(id);
  // Even the owner can't select from the table directly, so accounts have to go through the
  // procedures.
  const { error } = await owner.client.schema('api').from('drawing_documents').select('id');
  expect(error).toBeTruthy();

  // The update has no condition and changes every membership. It must be set back to active below,
  // because later tests need the guest to have access.
  const revoke = (status: string) => sql('update board_memberships set status = $1', [status]);
  await revoke('revoked');
  expect(await listedBy(guest)).not.toContain(id);
  expect(await programOf(guest, id).acquire()).toMatchObject({ error: 'markup_edit_forbidden' });
  await revoke('active');

  // Moving a board to the trash hides its documents, and restoring it shows them again.
  await sql('update boards set deleted_at = now() where id = $1', [BOARD]);
  expect(await programOf(owner, id).acquire()).toMatchObject({ error: 'board_not_found' });
  await sql('update boards set deleted_at = null where id = $1', [BOARD]);
});

test('keeps the pictures of a document once all are stored, and releases them in the trash', async () => {
  const id = newId();
  const program = programOf(guest, id);
  await program.create();
  const pinned = () => sql('select asset_id from api.asset_references where ref_id = $1', [id]);
  expect(await program.pin([PICTURE])).toEqual({
    success: false,
    error: 'markup_media_missing',
    missingAssetIds: [PICTURE],
  });
  // Only the database row is added, with no file behind it. That is enough for the next pin to
  // succeed.
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, 'key', 'png', 'image/png', 3)`,
    [PICTURE, guest.userId],
  );
  expect(await program.pin([PICTURE])).toEqual({ success: true });
  // Pinning pictures leaves the document at revision 1, so it doesn't make a pending save
  // conflict.
  expect(await program.read()).toMatchObject({ mediaAssetIds: [PICTURE], document: { revision: 1 } });
  expect(await pinned()).toHaveLength(1);

  expect(await program.trash()).toEqual({ success: true });
  expect(await pinned()).toEqual([]);
  expect(await program.status()).toMatchObject({ error: 'markup_document_not_found' });
  const { items } = await ask(owner, 'rpc_board_item_trash_list', { p_board_ids: [BOARD] });
  // Matching an array also checks its length, so this document must be the only item in the
  // board's trash. Earlier tests may not leave trashed items behind.
  expect(items).toMatchObject([{ kind: 'slides', id, title: 'Plan', teamBoard: false }]);
  const restore = (account: TestAccount) => ask(account, 'rpc_board_item_restore', { p_kind: 'slides', p_item_id: id });
  expect(await restore(stranger)).toMatchObject({ error: 'item_not_in_trash' });
  expect(await restore(owner)).toEqual({ success: true });
  expect(await pinned()).toHaveLength(1);
  // Restoring an item that is already back succeeds for a member, so two people can do it at once.
  // The stranger gets the same error before and after, which doesn't reveal whether the item
  // exists.
  expect(await restore(guest), 'a colleague restores it at the same time').toEqual({ success: true });
  expect(await restore(stranger)).toMatchObject({ error: 'item_not_in_trash' });
});

test('returns the existing document for a repeated request, and restores a deleted one', async () => {
  const id = newId();
  const program = programOf(owner, id);
  await program.create();
  const exists = { success: false, error: 'markup_document_exists', sameBoard: true };
  expect(await program.create()).toEqual(exists);
  await program.trash();
  // The answer is the same as for a live document, though this time the call also takes it out of
  // the trash. Only the read below shows that.
  expect(await program.create()).toEqual(exists);
  expect(await program.read()).toMatchObject({ success: true });
});

test('creates independent documents when a document or its project is copied', async () => {
  const id = newId();
  await programOf(owner, id).create();
  const copy = { p_kind: 'slides', p_item_id: id, p_target_board_id: BOARD, p_title: 'Second' };
  const copied = await ask(owner, 'rpc_board_item_copy', copy);
  expect(copied).toMatchObject({ success: true, boardId: BOARD, title: 'Second', teamBoard: false });
  const second = programOf(owner, copied.id);
  expect((await second.read()).document.manifest).toMatchObject({ id: copied.id, title: 'Second' });
  // The copy starts again at page revision 1, and the document id inside the page body is replaced
  // too, not just the one in the manifest.
  expect((await second.readPages(['page_1'])).pages).toMatchObject([{ revision: 1, body: { documentId: copied.id } }]);
  expect(await ask(stranger, 'rpc_board_item_copy', copy)).toMatchObject({ error: 'markup_edit_forbidden' });

  await sql(
    "insert into board_canvases (id, board_id, name, position, nodes_json) values ('cv_12345678', $1, 'Board', 0, $2)",
    [BOARD, [{ id: 'n', type: 'slideDocumentNode', data: { documentId: id } }]],
  );
  // Remove the guest's picture from the document. Only the program can copy pictures of other accounts.
  await sql("update api.drawing_documents set media_asset_ids = '{}'");
  const project = { p_source_board_id: BOARD, p_new_board_id: 'board_copy', p_title: 'Copy' };
  expect(await ask(owner, 'rpc_project_duplicate', project)).toMatchObject({ success: true });
  const [card] = await sql(
    "select nodes_json -> 0 -> 'data' ->> 'documentId' as id from board_canvases where board_id = 'board_copy'",
  );
  // The card on the copied canvas must point to the new document. If it kept the old id, both
  // projects would edit the same one.
  expect(card?.id).not.toBe(id);
  expect((await programOf(owner, String(card?.id)).read()).document).toMatchObject({
    boardId: 'board_copy',
    manifest: { id: card?.id, boardId: 'board_copy' },
  });
});

test('keeps review comments out of copies in other projects', async () => {
  const id = newId();
  // Three of these objects belong to reviews and one is an ordinary shape. The empty object added
  // to the page has no sornTool at all, and must survive the filtering too.
  const [pin, callout, stamp, wall] = ['review-pin', 'review-callout', 'review-stamp', 'shape'].map((sornTool) => ({
    sornTool,
  }));
  const program = programOf(owner, id);
  await program.create({
    master: {},
    page_1: { overlayJson: { version: '6', objects: [pin, wall, callout, stamp, {}] } },
  });
  const reviews = { reviews: [{ id: 'r', author: 'Mina' }], reviewCount: 1, reviewMaxNumber: 1 };
  // The page entry is replaced as a whole, because manifestOf can only produce pages with an id.
  const saved = { ...manifestOf(id, [], 'Reviewed'), pages: [{ id: 'page_1', ...reviews }] };
  expect(await program.save(1, [], saved)).toMatchObject({ success: true });
  const project = { p_source_board_id: BOARD, p_new_board_id: 'board_client', p_title: 'Client' };
  expect(await ask(owner, 'rpc_project_duplicate', project)).toMatchObject({ success: true });
  const { documents } = await ask(owner, 'rpc_markup_documents_list', { p_board_id: 'board_client' });
  // The new project also receives documents that earlier tests left on the board, so the right one
  // is found by the title that only this test uses.
  const duplicate = documents.find(({ title }: { title: string }) => title === 'Reviewed');
  const copyTo = async (target: string): Promise<string> => {
    const copy = { p_kind: 'slides', p_item_id: id, p_target_board_id: target, p_title: 'Copy' };
    return (await ask(owner, 'rpc_board_item_copy', copy)).id;
  };
  const pasteCard = async (): Promise<string> => {
    const card = { p_document_ids: [id], p_source_board_id: BOARD, p_target_board_id: 'board_client' };
    return (await ask(owner, 'rpc_board_documents_copy', { ...card, p_key: 'key' })).newIds[id];
  };
  // Review data sits in two places, the page entry of the manifest and the objects drawn on the
  // page, so both are returned for comparison.
  const contentOf = async (documentId: string) => {
    const reader = programOf(owner, documentId);
    const { manifest } = (await reader.read()).document;
    return [manifest.pages[0], (await reader.readPages(['page_1'])).pages[0].body.overlayJson];
  };
  const complete = [
    { id: 'page_1', ...reviews },
    { version: '6', objects: [pin, wall, callout, stamp, {}] },
  ];
  // In another project the review list is empty, both numbers are 0 and the three review objects
  // are gone. Of five objects, the shape and the empty one remain, in their old order.
  const withoutReviews = [
    { id: 'page_1', reviews: [], reviewCount: 0, reviewMaxNumber: 0 },
    { version: '6', objects: [wall, {}] },
  ];
  expect(await contentOf(await copyTo(BOARD))).toEqual(complete);
  expect(await contentOf(await copyTo('board_client'))).toEqual(withoutReviews);
  expect(await contentOf(duplicate.id)).toEqual(withoutReviews);
  expect(await contentOf(await pasteCard())).toEqual(withoutReviews);
  // Reading the source last shows that none of the copies removed reviews from the original.
  expect(await contentOf(id)).toEqual(complete);
});

test("gives a waiting draft to one program, and releases it if that program doesn't respond", async () => {
  const draftId = randomUUID();
  await sql(
    `insert into api.slide_drafts (id, board_id, client_name, title, page_count, draft)
     values ($1, $2, 'Sketcher', 'Concept', 2, '{"pages": []}')`,
    [draftId, BOARD],
  );
  const sessionOf = (account: TestAccount) => {
    // One session id serves all calls of this object, because a claim belongs to a session and
    // finish must come from the one that holds it.
    const session = { p_session_id: randomUUID() };
    const call = (verb: string) => (more?: object) =>
      ask(account, `rpc_markup_ai_draft_${verb}`, { p_draft_id: draftId, ...session, ...more });
    return {
      list: async () => (await ask(account, 'rpc_markup_ai_drafts_list_v2', { p_board_id: BOARD, ...session })).drafts,
      claim: call('claim'),
      release: call('release'),
      finish: call('finish'),
      discard: call('discard'),
    };
  };
  const [first, second, outside] = [sessionOf(owner), sessionOf(guest), sessionOf(stranger)];
  await sql('update boards set deleted_at = now() where id = $1', [BOARD]);
  expect(await second.claim(), 'the project is in the trash').toMatchObject({ error: 'markup_ai_draft_not_found' });
  await sql('update boards set deleted_at = null where id = $1', [BOARD]);
  expect(await first.claim()).toMatchObject({ success: true, boardId: BOARD, draft: { pages: [] }, documentId: null });
  // Busy depends on who asks: the session holding the claim sees false, and another member sees
  // true. The stranger gets an empty list, not an error.
  expect(await first.list()).toMatchObject([{ id: draftId, clientName: 'Sketcher', pageCount: 2, busy: false }]);
  expect(await second.list()).toMatchObject([{ busy: true }]);
  expect(await outside.list()).toEqual([]);
  expect(await outside.claim()).toMatchObject({ error: 'markup_ai_draft_not_found' });
  expect(await second.discard()).toMatchObject({ error: 'markup_ai_draft_busy' });
  // Moving the claim 11 minutes back replaces waiting for it to lapse. The second session can then
  // take it over, and the first can no longer finish the draft.
  await sql("update api.slide_drafts set claimed_at = now() - interval '11 minutes'");
  expect(await second.claim()).toMatchObject({ success: true });
  const document = { p_document_id: newId() };
  expect(await first.finish(document)).toMatchObject({ error: 'markup_ai_draft_not_claimed' });
  expect(await second.finish(document)).toEqual({ success: true });
  // Repeating finish with the same document id succeeds again, so a program can safely retry. The
  // draft is gone from the list afterwards.
  expect(await second.finish(document), 'its answer may have been lost').toEqual({ success: true });
  expect(await second.list()).toEqual([]);
});
