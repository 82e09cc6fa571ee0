/*
 * Runs the coordinator on real files below one root folder, with a fake account and a fake server
 * sync. The sync records the name of each call and then runs the function that a test has put into
 * `sync`, so tests can check both the order of the calls and the reaction to their results. Before
 * each test the folder is emptied and a new coordinator is made, because claims, queues and
 * repositories live in its memory. Some sync calls start only after the reply, so tests that
 * expect them wait with `vi.waitFor`.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { DRAWING_TEAM_ACCOUNTS_DIR, drawingAccountStorageKey, drawingBoardStorageKey } from './drawingAccountScope.ts';
import { createDrawingDocumentCoordinator, type DrawingCoordinator } from './drawingCoordinator.ts';
import type { DrawingServerSync, DrawingServerSyncOptions } from './syncContract.ts';
import { createCrashingFiles } from './testCrashes.ts';
import { BATCH, latest, newRoot, testPicture, textOverlay } from './testDocuments.ts';

const rootDir = newRoot();
const personal = { documentSpace: { kind: 'personal' } };
const [WINDOW_A, WINDOW_B] = [1, 2];
/**
 * Tests raise `generation` to imitate a new sign-in. `captureAccountScope` returns a copy, so a
 * scope captured earlier keeps its old number and stops being current.
 */
const account = { userId: 'user_1', generation: 1 };
const accounts = {
  captureAccountScope: () => ({ ...account }),
  isAccountScopeCurrent: ({ generation }: { generation: number }) => generation === account.generation,
};
const localFiles = createCrashingFiles(Math.random).files;

let calls: string[];
let sync: Partial<DrawingServerSync>;
let options: DrawingServerSyncOptions;
let documents: DrawingCoordinator;
beforeEach(() => {
  rmSync(rootDir, { recursive: true, force: true });
  account.generation = 1;
  calls = [];
  sync = {};
  // Records every call and runs the function that the test has set.
  const recorded = new Proxy({} as DrawingServerSync, {
    // Looks the function up at the time of the call, so a test can set or replace it after the
    // coordinator exists. A function that isn't set resolves to undefined, which the coordinator
    // treats as no server rows and no changes.
    get:
      (_target, name: keyof DrawingServerSync) =>
      async (...given: never[]) => {
        calls.push(name);
        return (sync[name] as ((...given: never[]) => unknown) | undefined)?.(...given);
      },
  });
  documents = createDrawingDocumentCoordinator({
    accounts,
    rootDir,
    localFiles,
    // Keeps the options so that a test can call `runExclusive` as the server sync would.
    createServerSync: (given) => {
      options = given;
      return recorded;
    },
  });
});
afterAll(() => rmSync(rootDir, { recursive: true, force: true }));

/**
 * Turns an error reply into an exception, so a failed setup stops the test at once and callers get
 * a plain document.
 */
async function create(payload: object = {}): Promise<PublicDrawingDocument> {
  const reply = await documents.createDocument({ ...personal, ...payload });
  if (!reply.ok) throw new Error(reply.error);
  return reply.document;
}

/**
 * `changes` comes last, so a test can override the operation, the revisions or the overlay.
 */
const save = (document: PublicDrawingDocument, window: number | null, changes: object = {}) =>
  documents.saveDocument({ ...personal, ...latest(document), overlayJson: textOverlay('saved'), ...changes }, window);

test('keeps documents separate by account and space', async () => {
  const team = (boardId: string) => ({ documentSpace: { kind: 'team', boardId } });
  await create({ title: 'Own' });
  // The coordinator sets `boardId` to null for documents in a team space, so `elsewhere` must not
  // show up in the list below.
  await create({ ...team('board_1'), title: 'Team', boardId: 'elsewhere' });
  const titles = async (space: object) => {
    const reply = await documents.listSummaries({ ...space });
    return reply.ok && reply.documents.map(({ title, boardId }) => [title, boardId]);
  };
  expect(await titles(personal)).toEqual([['Own', null]]);
  // The id is trimmed before it is hashed, so the padded one leads to the same folder.
  expect(await titles(team(' board_1 '))).toEqual([['Team', null]]);
  expect(await titles(team('board_2'))).toEqual([]);
  for (const [payload, error] of [
    [{}, 'drawing_document_space_required'],
    [{ documentSpace: 'personal' }, 'drawing_document_space_invalid'],
    [{ documentSpace: { kind: 'Team', boardId: 'b' } }, 'drawing_document_space_invalid'],
    [team(' '), 'drawing_document_space_invalid'],
    [{ ...personal, expectedAccountUserId: 'user_2' }, 'drawing_document_account_changed'],
  ] as const) {
    expect(await documents.createDocument(payload)).toEqual({ ok: false, error });
  }
});

test('copies unsent documents of a lost team board to a project, and keeps them on the server', async () => {
  const lost = { documentSpace: { kind: 'team', boardId: 'lost' } };
  const { id } = await create({ ...lost, title: 'Offer', overlayJson: textOverlay('unsent') });
  const teamFolders = join(rootDir, DRAWING_TEAM_ACCOUNTS_DIR, drawingAccountStorageKey('user_1'));
  writeFileSync(join(teamFolders, '.DS_Store'), ''); // The Finder of macOS adds such files.
  // Reports the document for as long as its entry is in the folder of a space. The second
  // `listUnsent` can therefore be empty only if the local document is really gone; the copy has
  // another id and doesn't count.
  sync.unsentDocuments = async (folder) =>
    existsSync(folder) && readdirSync(folder).includes(id) ? [{ id, boardId: 'lost' }] : [];
  // The board id comes from the server sync, since the document itself was stored with null.
  const unsent = { id, title: 'Offer', boardId: 'lost', ...lost };
  expect(await documents.listUnsent({})).toEqual({ ok: true, documents: [unsent] });

  const removed = await documents.removeUnsent({ ...unsent, targetBoardId: 'new' }, WINDOW_A);
  expect(await documents.listUnsent({})).toEqual({ ok: true, documents: [] });
  const copies = await documents.listSummaries(personal);
  expect(copies).toMatchObject({ documents: [{ title: 'Offer', boardId: 'new' }] });
  expect(removed).toEqual({ ok: true, copyId: copies.ok && copies.documents[0]?.id });
  expect(calls).toContain('afterLocalCreate');
  // `beforeLocalDelete` belongs to a normal deletion, which also concerns the server copy. Here
  // only the local files may go.
  expect(calls).not.toContain('beforeLocalDelete');
});

test('sends unsent edits and deletions of all spaces', async () => {
  const team = (boardId: string) => ({ documentSpace: { kind: 'team', boardId } });
  const { id } = await create(team('edited'));
  for (const boardId of ['deleted', 'unchanged']) await create(team(boardId));
  const folderOf = (boardId: string) => drawingBoardStorageKey(boardId);
  // Gives each board another state: `edited` has an unsent document, `deleted` has only deletions,
  // and `unchanged` has neither, so its folder is done without a call of `sendUnsent`.
  sync.unsentDocuments = async (folder) => (folder.endsWith(folderOf('edited')) ? [{ id, boardId: 'edited' }] : []);
  sync.boardOfDeletions = async (folder) => (folder.endsWith(folderOf('deleted')) ? 'deleted' : null);
  const sent: unknown[] = [];
  sync.sendUnsent = async ({ scope }, ids) => {
    sent.push([scope?.space.boardId, ...ids]);
    return scope?.space.boardId !== 'deleted';
  };
  // One space that could not be sent is enough for false, though the others were sent.
  expect(await documents.sendUnsent()).toBe(false);
  // The personal space is sent even without unsent ids, hence `[null]`. Sorting makes the check
  // independent of the order in which the folders are handled.
  expect(sent.sort()).toEqual([[null], ['deleted'], ['edited', id]]);
  sync.sendUnsent = async () => true;
  expect(await documents.sendUnsent()).toBe(true);
  vi.spyOn(console, 'warn').mockReturnValue();
  // A folder that can't be read stays in the set of those left, so the result is false and not a
  // rejection.
  sync.unsentDocuments = () => Promise.reject(new Error('another program has locked the file'));
  expect(await documents.sendUnsent()).toBe(false);
});

test('allows one window at a time to edit a document', async () => {
  const document = await create();
  const claim = (window: number, changes: object = {}) =>
    documents.claimEdit({ ...personal, id: document.id, editToken: 'screen', ...changes }, window);
  const elsewhere = { ok: false, error: 'drawing_document_open_elsewhere' };
  expect(await claim(WINDOW_A)).toEqual({ ok: true });
  expect(await claim(WINDOW_B)).toEqual(elsewhere);
  expect(await save(document, WINDOW_B)).toEqual(elsewhere);
  expect(await documents.deleteDocument({ ...personal, id: document.id }, WINDOW_B)).toEqual(elsewhere);
  // With `onlyIfFree`, even the window that already holds the document is refused.
  expect(await claim(WINDOW_A, { onlyIfFree: true })).toEqual(elsewhere);
  expect(documents.editHolderOf({ ...personal, id: document.id })).toBe(WINDOW_A);

  // Another screen of the window takes over, so the release of the first one is ignored.
  await claim(WINDOW_A, { editToken: 'other' });
  await documents.releaseEdit({ editToken: 'screen' }, WINDOW_A);
  expect(await save(document, WINDOW_A)).toMatchObject({ ok: true });
  const next = await create();
  // The token `other` moves to the next document, which frees the first one.
  await claim(WINDOW_A, { id: next.id, editToken: 'other' });
  expect(documents.editHolderOf({ ...personal, id: document.id })).toBeNull();
  documents.releaseHolder(WINDOW_A);
  expect(await claim(WINDOW_B, { id: next.id })).toEqual({ ok: true });
  // One lease is dropped when the token moves on, the other by `releaseHolder`. Both calls run in
  // the background, so the test has to wait for them.
  await vi.waitFor(() => expect(calls.filter((name) => name === 'dropLease')).toHaveLength(2));
});

test('notifies the server sync before a change is written, and sends the change after the reply', async () => {
  const document = await create({ boardId: 'board_1' });
  // Creation awaits this call before it replies, so no waiting is needed here, unlike after a
  // save.
  expect(calls).toEqual(['afterLocalCreate']);
  const revisions: number[] = [];
  // Loads the document inside the hook: revision 1 shows that the save has not been written yet.
  // The error that follows must only be logged, so the save still reaches revision 2.
  sync.noteLocalWrite = async ({ repository }) => {
    revisions.push((await repository.load(document.id)).revision);
    throw new Error('The disk is full.');
  };
  expect(await save(document, WINDOW_A)).toMatchObject({ ok: true, document: { revision: 2 } });
  expect(revisions).toEqual([1]);
  await vi.waitFor(() => expect(calls).toEqual(['afterLocalCreate', 'noteLocalWrite', 'afterLocalSave']));
});

test('runs the server sync and the saves of a document one after another', async () => {
  const document = await create();
  // Rebuilds the `repositoryKey` from the folder name, as in `user_<hash>:personal`. The pull and
  // the save share a queue only if this prefix is exactly the same.
  const operationPrefix = `${readdirSync(join(rootDir, 'accounts'))[0]}:personal`;
  const release = Promise.withResolvers<void>();
  const pull = options.runExclusive({ operationPrefix } as never, document.id, () => release.promise);
  const saving = save(document, WINDOW_A);
  // Loading doesn't wait in the queue. If it did, the test would hang here, because the pull is
  // released only afterwards.
  expect(await documents.loadDocument({ ...personal, id: document.id })).toMatchObject({ document: { revision: 1 } });
  release.resolve();
  await pull;
  expect(await saving).toMatchObject({ ok: true });
});

test('requires a server copy to move a document to the trash, and withdraws the request if deleting fails', async () => {
  const { id } = await create();
  const remove = (trash: boolean) => documents.deleteDocument({ ...personal, id, trash }, null);
  sync.beforeLocalDelete = async () => false;
  expect(await remove(true)).toEqual({ ok: false, error: 'drawing_document_not_restorable' });
  sync.beforeLocalDelete = async ({ repository }) => {
    // The message contains a path, but the reply may carry only the code.
    const busy = Object.assign(new Error('EBUSY: resource busy, rmdir /slides'), { code: 'EBUSY' });
    // Replaces the method on the shared repository while the deletion is running; the coordinator
    // calls `remove` only after this hook, so it meets the failure.
    repository.remove = () => Promise.reject(busy);
    return true;
  };
  expect(await remove(true)).toEqual({ ok: false, error: 'EBUSY' });
  expect(calls.at(-1)).toBe('withdrawLocalDelete');
});

test('opens an unreadable page after the server sync has restored it', async () => {
  const { id, page } = await create();
  const [folder] = readdirSync(rootDir, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('/pages'),
  );
  const file = readdirSync(join(rootDir, String(folder)), { encoding: 'utf8' }).find((name) => name.includes(page.id));
  const path = join(rootDir, String(folder), String(file));
  const stored = readFileSync(path);
  writeFileSync(path, 'damaged');
  const load = () => documents.loadDocument({ ...personal, id });
  // The hook does nothing yet, so the second attempt to load fails like the first.
  expect(await load()).toEqual({ ok: false, error: 'drawing_document_page_not_found' });
  sync.restoreDamagedPages = async () => writeFileSync(path, stored);
  expect(await load()).toMatchObject({ ok: true, document: { id } });
});

test('completes a save during an account change, and sends nothing', async () => {
  const document = await create();
  // The change comes after the request has captured its scope but before the write. The write
  // still finishes in the old account's folder, and the check after the queue then refuses the
  // reply.
  sync.noteLocalWrite = async () => {
    account.generation = 2;
  };
  expect(await save(document, null)).toEqual({ ok: false, error: 'drawing_document_account_changed' });
  // The user id is the same, so the new sign-in reads the same folder and finds revision 2.
  expect(await documents.loadDocument({ ...personal, id: document.id })).toMatchObject({ document: { revision: 2 } });
  expect(calls).not.toContain('afterLocalSave');
});

test('saves a preview with the document, and ignores an invalid one', async () => {
  const picture = await testPicture('#345', { width: 2000, height: 1000 });
  const previewDataUrl = `data:image/png;base64,${picture.toString('base64')}`;
  const document = await create({ previewDataUrl });
  expect(document.previewUrl).toMatch(/preview\.webp\?v=/);
  const file = new URL(document.previewUrl ?? '').pathname;
  const { default: sharp } = await import('sharp');
  // The width shrinks from 2000 to 512, a factor of 0.256, which turns the height of 1000 into
  // 256.
  expect(await sharp(file).metadata()).toMatchObject({ format: 'webp', width: 512, height: 256 });
  // An invalid preview must not cost the user the edit, so the save succeeds and reports the
  // problem in `previewError`.
  const saved = await save(document, null, { previewDataUrl: 'data:image/gif;base64,AAAA' });
  expect(saved).toMatchObject({ ok: true, previewError: 'drawing_document_source_invalid', document: { revision: 2 } });

  // A preview alone is not an edit. A preview of an older page is refused.
  calls.length = 0;
  const preview = (expectedPageRevision: number) =>
    save(document, null, { operation: 'save-preview', pageId: document.page.id, expectedPageRevision, previewDataUrl });
  // Taken before the preview is saved, to show that the preview leaves the time of the last edit
  // alone.
  const { updatedAt } = (saved.ok && saved.document.page) || {};
  expect(await preview(2)).toMatchObject({
    previewError: null,
    document: { revision: 2, page: { revision: 2, updatedAt } },
  });
  // The page is at revision 2 since the save above, so a preview drawn for revision 1 no longer
  // fits.
  expect(await preview(1)).toEqual({ ok: false, error: 'drawing_document_page_revision_conflict' });
  expect(calls).not.toContain('noteLocalWrite');

  // An imported page is used as its own preview.
  const page = { operation: 'import-pdf-page', sourceBuffer: picture, importBatchId: BATCH, expectedRevision: 2 };
  const imported = await save(document, null, page);
  expect(imported.ok && imported.document.thumbnailUrl).toMatch(/preview\.webp/);
  // Plain objects inherit a property called `constructor`, so a simple lookup by name could find
  // it. It must be refused like any unknown operation.
  expect(await save(document, null, { operation: 'constructor' })).toEqual({
    ok: false,
    error: 'drawing_document_operation_invalid',
  });
  // The first page's preview must outlive the import of another page.
  expect(existsSync(file)).toBe(true);
});
