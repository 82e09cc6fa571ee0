/*
 * Runs two or more simulated computers against one simulated server and compares what each of them
 * and the server end up with. Time is faked, so a test decides when pushes, retries and checks of
 * the server are due, while file work runs on real turns of the event loop. Server faults and
 * broken connections are injected to lose requests or answers at a chosen call. The tests then
 * look at document texts, reported statuses and recorded server calls. What they protect
 * throughout is that no edit is lost, sent twice or mixed with another user's version.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { listOf } from '../../../../shared/records/looseValues.ts';
import { localFileStorageService as disk, type LocalFileStorage } from '../../storage/localFileStorageService.ts';
import { testPicture, textOverlay } from '../testDocuments.ts';
import { BOARD, openComputer, type TestComputer, until } from './testComputer.ts';
import { createTestServer, type TestServer } from './testServer.ts';

const COPY = 'Plan (충돌 사본)';

let server: TestServer;
let first: TestComputer;
let second: TestComputer;

beforeEach(() => {
  // Pushes and polls run only when a test lets time pass.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  server = createTestServer();
  first = openComputer(server);
  second = openComputer(server);
});
afterEach(() => vi.useRealTimers());

/** The first edit takes the lease. */
async function startEditing(computer: TestComputer, id: string): Promise<void> {
  await computer.sync.holdLease(computer.scoped, id);
  await computer.write(id, 'typing');
  await computer.push(id);
}

/** Lets background work end that may or may not change something. */
async function settle(): Promise<void> {
  // A fixed number of turns, because there is no condition to wait for when possibly nothing
  // happens. `setImmediate` is not faked, so these turns are real.
  for (let turn = 0; turn < 200; turn += 1) await nextTurn();
}

/** Waits for the next check of the server. On a busy computer, one can already be running that began before the change. */
async function untilChecked(condition: () => unknown): Promise<void> {
  // Passes at most 100 times 5 seconds of faked time. The final `until` then makes the test fail
  // if the condition still does not hold.
  for (let checks = 0; checks < 100 && !condition(); checks += 1) {
    await vi.advanceTimersByTimeAsync(5_000);
    await settle();
  }
  await until(condition);
}

/**
 * Gives each document's title and the texts found in the second entry of its stored pages; the
 * first entry is skipped. Texts of later entries do not appear, so tests that edit other pages
 * must read them with `textOf`.
 */
const textsOnServer = () =>
  [...server.documents.values()].map(({ manifest, pages }) => {
    const [, page] = [...pages.values()];
    return [
      manifest.title,
      ...Array.from(JSON.stringify(page?.body).matchAll(/"text":"([^"]*)"/g), ([, text]) => text),
    ];
  });

test('transfers a document to the second computer, its first page at once and the others afterwards', async () => {
  const id = await first.create();
  const pages: string[] = [];
  // Adds pages 2 to 22, so `pages[19]` is page 21 and the last entry is page 22.
  for (let page = 2; page <= 22; page += 1) pages.push(await first.addPage(id, `page ${page}`));
  expect(await first.push(id)).toMatchObject({ ok: true, created: true });

  expect(await second.sync.serverOnlyDocuments(second.scoped, new Set(), { boardId: null })).toMatchObject([
    { id, title: 'Plan', pageCount: 22, serverOnly: true },
  ]);
  expect(await second.open(id)).toMatchObject({ ok: true, pulled: true });
  expect(await second.textOf(id)).toBe('first');
  const last = pages.at(-1);
  // Asking for a page by its id must provide it at once, without waiting for the background
  // download to reach it.
  await second.open(id, last);
  expect(await second.textOf(id, last)).toBe('page 22');
  // Page 21 was not asked for, so it can come only from the background download. Until it has
  // arrived, reading it may throw, which counts as not yet.
  await until(() => second.textOf(id, pages[19]).catch(() => null));
  // Check that nothing is sent back.
  const calls = server.calls.length;
  // Downloaded content must not look like a local edit. The number of calls stays the same, so the
  // push finds this out without asking the server.
  expect(await second.push(id)).toMatchObject({ ok: true, unchanged: true });
  expect(server.calls).toHaveLength(calls);
});

test.each(['refuse', 'silence'] as const)('reports an incomplete list after the fault "%s"', async (fault) => {
  await first.push(await first.create());
  const list = () => second.sync.serverOnlyDocuments(second.scoped, new Set(), { boardId: null });
  const isComplete = () => second.sync.hasServerLists(second.scoped, null);
  server.fault('documents_list', fault);
  // Not awaited yet: after "silence" the listing ends only when the test lets time pass.
  const listing = list();
  await until(() => server.calls.at(-1)?.procedure.endsWith('documents_list'));
  if (fault === 'silence') await vi.advanceTimersByTimeAsync(5_000);
  // The listing resolves with no rows instead of throwing. `hasServerLists` is what tells an
  // incomplete list from a project that really has no slides.
  expect([(await listing).length, isComplete()]).toEqual([0, false]);
  // After 30 seconds the list is requested again, and the fault is used up by then.
  await vi.advanceTimersByTimeAsync(30_000);
  expect([(await list()).length, isComplete()]).toEqual([1, true]);
});

test('lists slides that another computer has changed with their new page count, and without the old preview', async () => {
  const ids = [await first.create('Changed'), await first.create('Edited on both'), await first.create('Unchanged')];
  for (const id of ids) {
    await first.push(id);
    await second.open(id);
  }
  const [changed = '', edited = ''] = ids;
  for (const id of [changed, edited]) {
    await first.addPage(id, 'page 2');
    await first.push(id);
  }
  // The second computer has its own unsent edit here, so the row must keep describing the local
  // version: one page and its preview.
  await second.edit(edited, 'not sent yet');
  const list = async () => {
    // Lets enough time pass for the server's list to be fetched again, instead of an earlier
    // answer being reused.
    await vi.advanceTimersByTimeAsync(30_000);
    // Gives every local row a recognizable preview, so that the result shows which rows lost it.
    const local = (await second.repository.list()).map((row) => ({ ...row, thumbnailUrl: 'old' }));
    const options = { boardId: BOARD };
    await second.sync.serverOnlyDocuments(second.scoped, new Set(ids), options);
    const rows = await second.sync.withServerChanges(second.scoped, local, options);
    return Object.fromEntries(rows.map(({ title, pageCount, thumbnailUrl }) => [title, [pageCount, thumbnailUrl]]));
  };
  const others = { 'Edited on both': [1, 'old'], Unchanged: [1, 'old'] };
  expect(await list()).toEqual({ ...others, Changed: [2, null] });
  // A reader's opening is enough to download the new version. The row is then local again and
  // keeps the preview it is given, with 2 pages.
  await second.open(changed, null, { isEditor: false });
  expect(await list()).toEqual({ ...others, Changed: [2, 'old'] });
});

test('downloads fewer pages at once after a timeout', async () => {
  const id = await first.create();
  for (let page = 2; page <= 8; page += 1) await first.addPage(id, `page ${page}`);
  await first.push(id);
  const sizes = () =>
    server.calls
      .filter(({ procedure }) => procedure === 'rpc_markup_pages_read')
      .map(({ parameters }) => listOf(parameters.p_page_ids).length);
  // The first read is answered normally, and its callback arms the silence for the second one. The
  // opening succeeds, and the background download is what times out.
  server.fault('pages_read', () => server.fault('pages_read', 'silence'));
  await second.open(id);
  await until(() => sizes().length === 2);
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => second.statuses.at(-1)?.state === 'offline');
  await second.sync.fetchAllPages(second.scoped, id);
  // The opening reads 2 pages and the background asks for the other 7, which times out. The retry
  // starts with 1 and doubles: 1 + 2 + 4 are the same 7.
  expect(sizes()).toEqual([2, 7, 1, 2, 4]);
  expect((await second.repository.cloneDocument({ cloneDocumentFromId: id })).pages).toHaveLength(8);
});

test('completes a partly downloaded document before copying it', async () => {
  const id = await first.create();
  for (let page = 2; page <= 4; page += 1) await first.addPage(id, `page ${page}`);
  await first.push(id);
  await second.open(id);
  // Opening guarantees just the page that is shown. This call must wait for the remaining ones, or
  // the copy would have fewer than 4 pages.
  await second.sync.fetchAllPages(second.scoped, id);
  expect((await second.repository.cloneDocument({ cloneDocumentFromId: id })).pages).toHaveLength(4);
});

test('sends several saves in a row once, with only the changed page', async () => {
  const id = await first.create();
  await first.addPage(id, 'other');
  await first.push(id);
  for (const text of ['a', 'ab', 'abc']) {
    await first.write(id, text);
    await vi.advanceTimersByTimeAsync(500);
  }
  const saves = () => server.calls.filter(({ procedure }) => procedure === 'rpc_markup_document_save');
  // By now 1,500 ms have passed since the first edit, but only 500 since the last. Nothing may
  // have been sent yet, because the user is still typing.
  expect(saves()).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(1_000);
  await until(() => first.statuses.at(-1)?.state === 'synced');
  expect(saves()).toHaveLength(1);
  // The document has two pages, but the other one is unchanged and must not be sent with the edit.
  expect(saves()[0]?.parameters.p_pages).toHaveLength(1);
  expect(textsOnServer()).toEqual([['Plan', 'abc']]);
});

test('downloads a page again if all its files are damaged, without delaying the next edits', async () => {
  const id = await first.create();
  const other = await first.addPage(id, 'other');
  await first.push(id);
  // Overwrites every file whose name contains the page's id, so no older version is left to fall
  // back on.
  const damage = () => {
    const folder = join(first.rootDir, id, 'pages');
    for (const name of readdirSync(folder)) if (name.includes(other)) writeFileSync(join(folder, name), 'damaged');
  };
  damage();
  await expect(first.textOf(id, other)).rejects.toThrow('drawing_document_page_not_found');
  await first.sync.restoreDamagedPages(first.scoped, id);
  expect(await first.textOf(id, other)).toBe('other');

  // The second time, no separate repair is requested. The push must send the edit and bring the
  // page back, and must not take the unreadable page for a deleted one.
  damage();
  await first.write(id, 'edited');
  expect(await first.push(id)).toMatchObject({ ok: true });
  expect(await first.textOf(id, other)).toBe('other');
  expect(textsOnServer()).toEqual([['Plan', 'edited']]);
});

test('removes the previews of pages that another user has changed', async () => {
  const id = await first.create();
  const other = await first.addPage(id, 'other');
  await first.push(id);
  await second.open(id);
  await second.open(id, other);
  const { pages } = await second.repository.load(id);
  const picture = await testPicture('#777');
  // Makes the change on the first computer, gives both pages a preview on the second, and then
  // transfers the change. The result tells for each page whether its preview has survived.
  const previewsAfter = async (change: () => Promise<unknown>) => {
    await change();
    for (const page of pages) await second.repository.writePagePreview(id, page.id, picture);
    await first.push(id);
    await second.open(id);
    return (await second.repository.load(id)).pages.map(({ thumbnailUrl }) => thumbnailUrl !== null);
  };
  expect(await previewsAfter(() => first.write(id, 'changed'))).toEqual([false, true]);
  const changeMaster = async () => {
    const { revision: expectedRevision, masterPage } = await first.repository.load(id);
    const revisions = { expectedRevision, expectedMasterRevision: masterPage.revision };
    // The repository is used directly here, so the test must announce the write itself:
    // `noteLocalWrite` before the save, and `afterLocalSave` after it.
    await first.sync.noteLocalWrite(first.scoped, id);
    await first.repository.saveMaster({ id, ...revisions, overlayJson: textOverlay('logo') });
    await first.sync.afterLocalSave(first.scoped, id);
  };
  // The master page is part of how each page looks, so changing it makes both previews outdated.
  expect(await previewsAfter(changeMaster)).toEqual([false, false]);
});

test('creates a conflict copy after edits on two computers, and sends it to the server', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  await first.write(id, 'from the first');
  await first.push(id);
  await second.write(id, 'from the second');
  // Opening finds that both sides have changed since the common version. The server's version
  // keeps the id and the title, and the local edit moves to a new document.
  await second.open(id);
  expect(await second.documents()).toEqual({ Plan: 'from the first', [COPY]: 'from the second' });
  // The id of the copy is known only from the status, which is also how a window learns of it.
  const status = second.statuses.findLast(({ conflictCopyId }) => conflictCopyId);
  expect(status).toMatchObject({ documentId: id, conflictCopyTitle: COPY });
  await second.push(String(status?.conflictCopyId));
  expect(textsOnServer()).toEqual([
    ['Plan', 'from the first'],
    [COPY, 'from the second'],
  ]);
});

test('shows the newer version of a page that was edited and deleted on this computer meanwhile', async () => {
  const id = await first.create();
  const other = await first.addPage(id, 'other');
  await first.push(id);
  await second.open(id, other);
  // Three local saves against one on the first computer: a count of saves cannot tell which
  // version is newer. The page is then deleted as well, and the server's version must still win.
  for (const text of ['draft 1', 'draft 2', 'draft 3']) await second.write(id, text, other);
  const { revision } = await second.repository.load(id);
  await second.sync.noteLocalWrite(second.scoped, id);
  await second.repository.deletePage({ id, pageId: other, expectedRevision: revision });
  await first.write(id, 'newer', other);
  await first.push(id);
  await second.open(id);
  expect(await second.textOf(id, other)).toBe('newer');
  // The local deletion has been given up, so it must not reach the server afterwards.
  expect(await second.push(id)).toMatchObject({ ok: true, unchanged: true });
});

test('replaces the content below an open editor only if the editor itself loads it', async () => {
  const id = await first.create();
  const other = await first.addPage(id, 'other');
  await first.push(id);
  await second.open(id);
  await second.open(id, other);
  // Both computers have the document open in an editor. The second one's open editor is what keeps
  // its local content from being replaced.
  await first.sync.holdLease(first.scoped, id);
  await second.sync.holdLease(second.scoped, id);
  await first.write(id, 'newer');
  await first.push(id);
  // Thumbnails, previews and exports read the document like this.
  for (const page of [null, other]) await second.open(id, page, { isEditor: false });
  expect(await second.textOf(id)).toBe('first');
  // The regular check of the server notices the newer version and asks the window to load it; it
  // does not replace the content itself.
  await vi.advanceTimersByTimeAsync(5_000);
  await until(() => second.statuses.at(-1)?.reload);
  // Even after that request, a thumbnail must not replace the content below the editor. The
  // opening by the editor two lines further down may do so.
  await second.open(id, null, { isEditor: false });
  expect(await second.textOf(id)).toBe('first');
  await second.open(id);
  expect(await second.textOf(id)).toBe('newer');
});

test('asks the windows of readers to load a version that a thumbnail has downloaded', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  await first.write(id, 'newer');
  await first.push(id);
  // No editor is open on the second computer, so here a thumbnail may replace the content. Windows
  // that show the old version must then be told.
  await second.open(id, null, { isEditor: false });
  expect(await second.textOf(id)).toBe('newer');
  expect(second.statuses.some(({ reload }) => reload)).toBe(true);
});

test('treats the same edit on two computers as no conflict', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  const { page } = await first.repository.load(id);
  const overlayJson = { schemaVersion: 1, objects: [{ type: 'i-text', text: 'same' }] };
  // Saves identical content on both computers separately. Revisions and times may differ, but the
  // content hashes are equal, so opening must not create a copy.
  for (const { repository, sync, scoped } of [first, second]) {
    await sync.noteLocalWrite(scoped, id);
    const expectedPageRevision = (await repository.load(id)).page.revision;
    await repository.savePage({ id, pageId: page.id, expectedPageRevision, overlayJson });
  }
  await first.push(id);
  await second.open(id);
  expect(await second.documents()).toEqual({ Plan: 'same' });
});

test.each(['rpc_markup_document_save', 'rpc_markup_document_create'])(
  'continues from its own version when the answer of %s is lost',
  async (procedure) => {
    const id = await first.create();
    // A save needs a document that is already on the server; for the other case, the first push is
    // itself the creation.
    if (procedure.endsWith('save')) {
      await first.push(id);
      await first.write(id, 'sent');
    }
    // The server carries out the request, but its answer does not arrive. The computer cannot know
    // whether its edit was stored.
    server.fault(procedure, 'drop-answer');
    expect(await first.push(id)).toMatchObject({ ok: false });
    await first.write(id, 'written since');
    // The program may also have ended in between.
    for (const computer of [first, openComputer(server, { rootDir: first.rootDir })]) {
      expect(await computer.push(id)).toMatchObject({ ok: true });
    }
    expect(await first.documents()).toEqual({ Plan: 'written since' });
    // One document with the latest text: the version stored by the lost request was recognized as
    // its own, and no conflict copy was made.
    expect(textsOnServer()).toEqual([['Plan', 'written since']]);
  },
);

test('sends a large new document in parts, each of which others can open', async () => {
  // Five pages of 900,000 characters are 4.5 million in total, more than the 3.5 million that one
  // request must stay below at the end of this test. They have to be sent in parts.
  const id = await first.create('Plan', 'x'.repeat(900_000));
  const pages: string[] = [];
  for (const name of ['a', 'b', 'c', 'd']) pages.push(await first.addPage(id, name.repeat(900_000)));
  // The creation with the first part succeeds, and the part that follows is refused. What is on
  // the server by then must still open as a document with fewer pages.
  server.fault('document_save', 'refuse');
  expect(await first.push(id)).toMatchObject({ ok: false });
  expect(await second.open(id)).toMatchObject({ pulled: true });
  expect((await second.repository.load(id)).pages.length).toBeLessThan(5);

  // Now a later part is stored but its answer is lost. The next push has to continue from there
  // without making a conflict copy of its own pages.
  server.fault('document_save', 'drop-answer');
  expect(await first.push(id)).toMatchObject({ ok: false });
  expect(await first.push(id)).toMatchObject({ ok: true });
  expect(first.statuses.at(-1)).toMatchObject({ state: 'synced' });
  await second.open(id);
  expect((await second.repository.load(id)).pages).toHaveLength(5);
  expect(await second.textOf(id, pages[3])).toHaveLength(900_000);
  expect(await first.repository.list()).toHaveLength(1);
  const sizes = server.calls.map(({ parameters }) => JSON.stringify(parameters).length);
  expect(Math.max(...sizes)).toBeLessThan(3_500_000);
});

test('does not change an open document, but asks its window once to open it again', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  await second.sync.holdLease(second.scoped, id);
  expect(second.statuses.at(-1)).toMatchObject({ state: 'synced' });
  // The lease was lost for a while, and another user has saved.
  const stored = server.documents.get(id);
  if (stored) stored.lease = null;
  await first.write(id, 'newer');
  await first.push(id);
  await second.write(id, 'mine');
  // The server has a newer version, so the push must not overwrite it. The text on this computer
  // stays until the window opens the document again.
  expect(await second.push(id)).toMatchObject({ ok: false, error: 'markup_server_reload_required' });
  expect(await second.textOf(id)).toBe('mine');
  // A repeated request would make the window reload more than once for the same version.
  expect(second.statuses.filter(({ reload }) => reload)).toHaveLength(1);
  await second.open(id);
  expect(await second.documents()).toEqual({ Plan: 'newer', [COPY]: 'mine' });
});

test('opens the newest version, no matter how long the lease takes', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  // Starts the opening after 0 to 14 turns of the event loop, so that it meets the unfinished
  // lease request at a different point each time.
  for (let turns = 0; turns < 15; turns += 1) {
    await first.write(id, `after ${turns} turns`);
    await first.push(id);
    const held = second.sync.holdLease(second.scoped, id);
    for (let turn = 0; turn < turns; turn += 1) await nextTurn();
    await second.open(id);
    expect(await second.textOf(id)).toBe(`after ${turns} turns`);
    await held;
    // Gives the lease up, so that the next round again begins without one.
    await second.sync.dropLease(id);
  }
});

test('asks the window again if the connection broke while it opened the newer version', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  await second.sync.holdLease(second.scoped, id);
  const stored = server.documents.get(id);
  if (stored) stored.lease = null;
  await first.write(id, 'newer');
  await first.push(id);
  await second.write(id, 'mine');
  await second.push(id);
  const reloads = () => second.statuses.filter(({ reload }) => reload).length;
  // The window has reacted to the first request, but its opening cannot ask the server and shows
  // the local version. The request would be lost if it were not repeated.
  server.fault('edit_status', 'refuse');
  expect(await second.open(id)).toEqual({ ok: true, offline: true });
  expect(reloads()).toBe(1);
  await vi.advanceTimersByTimeAsync(10_000);
  // The second request comes from a later check of the server, after the connection works again.
  await until(() => reloads() === 2);
  await second.open(id);
  expect(await second.documents()).toEqual({ Plan: 'newer', [COPY]: 'mine' });
});

// Two ways in which the last edit can be under way when the window closes: just announced as
// saved, or already being pushed.
test.each([
  ['saved', (id: string) => first.sync.afterLocalSave(first.scoped, id)],
  ['being sent', (id: string) => first.push(id)],
])('tells a second editor who holds the document, and unlocks it after edits that are %s', async (_state, send) => {
  const id = await first.create();
  await startEditing(first, id);
  const guest = openComputer(server, { email: 'guest@example.com' });
  await guest.open(id);
  await guest.sync.holdLease(guest.scoped, id);
  // The guest sees the account that holds the lease, not merely that somebody does.
  const holder = { displayName: null, email: 'designer@example.com' };
  await vi.advanceTimersByTimeAsync(1_000);
  await until(() => guest.statuses.at(-1)?.state === 'locked');
  expect(guest.statuses.at(-1)).toEqual({ documentId: id, state: 'locked', holder });
  await vi.advanceTimersByTimeAsync(4_000);
  await first.edit(id, 'last words');
  // The window closes right after its last save, and the second editor checks again a moment later.
  void send(id);
  // Called while the last edit is still on its way, because `send` is not awaited. The edit has to
  // reach the server before the guest loads the document.
  await first.sync.dropLease(id);
  await untilChecked(() => guest.statuses.some(({ reload }) => reload));
  await guest.open(id);
  expect(await guest.textOf(id)).toBe('last words');
});

test('tells users who only read a document whether somebody is editing it', async () => {
  const id = await first.create();
  await first.push(id);
  const guest = openComputer(server, { email: 'guest@example.com' });
  await guest.open(id);
  // Opens the document again each time and holds no lease, because a reader has no regular check
  // to learn of changes from.
  const stateNow = async () => {
    await guest.open(id);
    return (await guest.sync.serverStatus(guest.scoped, id)).state;
  };
  await startEditing(first, id);
  expect(await stateNow()).toBe('locked');
  await first.sync.dropLease(id);
  expect(await stateNow()).toBe('synced');
});

test.each([
  ['edit_acquire', 'drop-answer'],
  ['edit_release', 'refuse'],
  ['edit_release', 'drop-answer'],
] as const)('does not lock users out of a document by their own lease after %s: %s', async (procedure, fault) => {
  const id = await first.create();
  await first.push(id);
  await first.sync.holdLease(first.scoped, id);
  server.fault(procedure, fault);
  await first.write(id, 'typing');
  await first.open(id);
  await vi.advanceTimersByTimeAsync(20_000);
  await until(() => first.statuses.at(-1)?.state === 'synced');
  // Looks at all statuses since the start, because even a short "locked" would shut users out of
  // their own document.
  expect(first.statuses.filter(({ state }) => state === 'locked')).toEqual([]);
});

test('lets others edit while somebody only reads, and shows the reader their edits', async () => {
  const id = await first.create();
  await first.push(id);
  const guest = openComputer(server, { email: 'guest@example.com' });
  await guest.open(id);
  // Opening an editor does not yet take the lease on the server. It is taken by the first edit, so
  // the first user can start editing below.
  await guest.sync.holdLease(guest.scoped, id);

  await startEditing(first, id);
  await untilChecked(() => guest.statuses.some(({ reload }) => reload));
  expect(guest.statuses.at(-1)).toMatchObject({ state: 'locked' });
  await guest.open(id);
  expect(await guest.textOf(id)).toBe('typing');
  // The first user keeps the slides open without another edit.
  await vi.advanceTimersByTimeAsync(600_000);
  await settle();
  expect(server.documents.get(id)?.lease).toMatchObject({ email: 'designer@example.com' });

  await first.sync.dropLease(id);
  await untilChecked(() => guest.statuses.at(-1)?.state === 'synced');
  // The guest's window is open, but without an edit it leaves the lease free.
  expect(server.documents.get(id)?.lease).toBeNull();
  await guest.write(id, 'by the guest');
  // Advancing by 0 ms runs only what is due at once. The first edit must not wait for a pause in
  // typing, because it also takes the lease.
  await vi.advanceTimersByTimeAsync(0);
  await until(() => textsOnServer()[0]?.[1] === 'by the guest');
  expect(server.documents.get(id)?.lease).toMatchObject({ email: 'guest@example.com' });
});

test.each(['open', 'just closed'])(
  'sends the last edits of a document that is %s before the program ends',
  async (state) => {
    const id = await first.create();
    await first.push(id);
    await first.sync.holdLease(first.scoped, id);
    await first.write(id, 'last words');
    // Not awaited, so `flush` meets a closing that is still running and has to wait for its edits
    // too.
    if (state === 'just closed') void first.sync.dropLease(id);
    await first.sync.flush();
    expect(textsOnServer()).toEqual([['Plan', 'last words']]);
  },
);

test('sends an edit that was saved right before the user signs out', async () => {
  const id = await first.create();
  await first.push(id);
  await first.edit(id, 'last words');
  // Not awaited either: `flush` must include a save whose follow-up work has only just begun.
  void first.sync.afterLocalSave(first.scoped, id);
  await first.sync.flush();
  expect(textsOnServer()).toEqual([['Plan', 'last words']]);
});

test.each(['edit_acquire', 'document_save'])(
  'sends edits at once when a document may be edited again after %s was refused',
  async (procedure) => {
    const id = await first.create();
    await first.push(id);
    await first.sync.holdLease(first.scoped, id);
    // The refusal is used up by one call, so the next attempt finds the document editable again.
    server.fault(procedure, { success: false, error: 'markup_edit_forbidden' });
    await first.write(id, 'allowed again');
    await vi.advanceTimersByTimeAsync(0);
    await until(() => first.statuses.at(-1)?.state === 'readonly');
    // The readonly state is checked again within 30 seconds. It turns to "pending" because the
    // edit was kept, and the edit is then sent without a further delay.
    await vi.advanceTimersByTimeAsync(30_000);
    await until(() => first.statuses.at(-1)?.state === 'pending');
    await vi.advanceTimersByTimeAsync(0);
    await until(() => textsOnServer()[0]?.[1] === 'allowed again');
  },
);

test.each([
  ['the account had lost the project', 'markup_edit_forbidden'],
  ['the slides were in the trash', 'markup_document_not_found'],
])('sends the edits of closed slides when they are back after %s', async (_name, error) => {
  const id = await first.create();
  await first.push(id);
  server.fault('edit_acquire', { success: false, error });
  await first.write(id, 'last words');
  // Tries to send the edit and is refused. The slides have no open window, so no renewal will try
  // again later.
  await first.sync.flush();
  // Unsent edits are found in the folder, and `sendUnsent` is then given their ids, as for slides
  // that nobody has opened.
  const unsent = await first.sync.unsentDocuments(first.rootDir);
  await first.sync.sendUnsent(first.scoped, new Set(unsent.map((one) => one.id)));
  await vi.advanceTimersByTimeAsync(0);
  await until(() => textsOnServer()[0]?.[1] === 'last words');
});

test('renews the lease of a document that is opened while its server copy is being created', async () => {
  let opening: Promise<unknown> | undefined;
  // Intercepts the moment at which the sync state is moved into place after the creation. The
  // document is opened exactly then and once, and the move waits until that is finished.
  const rename: LocalFileStorage['rename'] = async (source, destination) => {
    if (server.documents.size > 0 && destination.endsWith('server-sync.json')) {
      opening ??= computer.sync.holdLease(computer.scoped, id);
      await opening;
    }
    return disk.rename(source, destination);
  };
  const computer = openComputer(server, { files: { ...disk, rename } });
  const id = await computer.create();
  await computer.push(id);
  // Proves that the interception took place; otherwise the test would pass without checking
  // anything.
  expect(opening).toBeDefined();
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => server.calls.some(({ procedure }) => procedure === 'rpc_markup_edit_renew'));
});

test('saves locally without a connection, and sends the edits with the next renewal', async () => {
  const id = await first.create();
  await first.push(id);
  await first.sync.holdLease(first.scoped, id);
  // Refuses all procedures whose names contain this text, and without a limit, until `clearFaults`
  // is called.
  server.fault('rpc_', 'refuse', Infinity);
  await first.write(id, 'offline');
  expect(await first.push(id)).toMatchObject({ ok: false });
  // A document that is on this computer must open without a connection.
  expect(await first.open(id)).toMatchObject({ ok: true });
  expect(await first.sync.serverStatus(first.scoped, id)).toMatchObject({
    state: 'offline',
    error: 'network_unavailable',
  });
  server.clearFaults();
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => first.statuses.at(-1)?.state === 'synced');
  expect(textsOnServer()).toEqual([['Plan', 'offline']]);
});

test.each(['during an outage', 'right after an outage', 'while a colleague edits'])(
  'sends offline edits as a conflict copy if the slides are closed %s',
  async (closed) => {
    const id = await first.create();
    await startEditing(first, id);
    const guest = openComputer(server, { email: 'guest@example.com' });
    await guest.open(id);
    // Passes time in steps of 5 seconds and lets both computers finish their work in each, so that
    // their checks and saves alternate as they would in reality.
    const pass = async (seconds: number) => {
      for (let passed = 0; passed < seconds; passed += 5) {
        await vi.advanceTimersByTimeAsync(5_000);
        await settle();
        await Promise.all([first.sync.flush(), guest.sync.flush()]);
      }
    };

    // Breaks the connection of one computer, unlike a server fault, so the guest can go on working
    // with the same server.
    first.connection.isBroken = true;
    await first.write(id, 'offline');
    if (closed === 'during an outage') await first.sync.dropLease(id);
    const stored = server.documents.get(id);
    if (stored) stored.lease = null; // It expires.
    await guest.sync.holdLease(guest.scoped, id);
    await guest.write(id, 'by the guest');
    await pass(60);
    first.connection.isBroken = false;
    // In this case the first computer is back online for 15 seconds while the guest holds the
    // lease, and closes the slides after that.
    if (closed === 'while a colleague edits') await pass(15);
    await first.sync.dropLease(id);

    await pass(35);
    // Runs timers that are already due before each look, because sending the copy can schedule
    // work with no delay.
    await until(async () => {
      await vi.advanceTimersByTimeAsync(0);
      return textsOnServer().flat().includes('offline');
    });
    // The guest's version keeps the document, since it was stored first; the offline edit arrives
    // beside it instead of overwriting it.
    expect(textsOnServer()).toEqual([
      ['Plan', 'by the guest'],
      [COPY, 'offline'],
    ]);
    expect(first.statuses.some(({ conflictCopyId }) => conflictCopyId)).toBe(true);
  },
);

test('sends edits that were made offline although the clock was set back meanwhile', async () => {
  const id = await first.create();
  await first.push(id);
  server.fault('rpc_', 'refuse', Infinity);
  await first.write(id, 'offline');
  expect(await first.push(id)).toMatchObject({ ok: false });
  server.clearFaults();
  // One hour back. A retry time that was noted by the old clock would now lie an hour ahead, but
  // the edit has to be sent within 10 seconds.
  vi.setSystemTime(Date.now() - 3_600_000);
  await first.write(id, 'online');
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => textsOnServer()[0]?.[1] === 'online');
});

test('delays only one opening when the server never answers, and not for long', async () => {
  const id = await first.create();
  await first.push(id);
  server.fault('rpc_', 'silence', Infinity);
  const opening = first.open(id);
  await until(() => server.calls.at(-1)?.procedure.endsWith('status'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await opening).toEqual({ ok: true, offline: true });
  // No time is passed here. If this opening waited for the server as well, it would not end,
  // because the timers are faked.
  expect(await first.open(id)).toEqual({ ok: true, offline: true });
  server.clearFaults();
  // After a while the server is asked again, and the answer no longer contains `offline`.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await first.open(id)).toEqual({ ok: true });
});

test('loads a newer version as soon as a server that was silent answers again', async () => {
  const id = await first.create();
  await first.push(id);
  await second.open(id);
  await first.write(id, 'newer');
  await first.push(id);
  server.fault('edit_status', 'silence');
  const opening = second.open(id);
  await until(() => server.calls.at(-1)?.procedure.endsWith('status'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await opening).toEqual({ ok: true, offline: true });
  // The lease request is the next contact with the server. It reveals the version that the silent
  // opening missed, so the window is asked to reload at once.
  await second.sync.holdLease(second.scoped, id);
  expect(second.statuses.at(-1)).toMatchObject({ reload: true });
  await second.open(id);
  expect(await second.textOf(id)).toBe('newer');
});

// A refusal decides how the document goes on: no right to edit, no server copy, an unknown final
// error, or a state that may pass. In each case the local text must remain.
test.each([
  ['markup_edit_forbidden', 'readonly'],
  ['markup_document_not_found', 'local'],
  ['markup_something_final', 'error'],
  ['board_not_found', 'offline'],
])('keeps the edits when a save is refused with %s, and sets the status to %s', async (error, state) => {
  const id = await first.create();
  await first.push(id);
  await first.write(id, 'kept');
  server.fault('document_save', { success: false, error });
  await first.push(id);
  expect(first.statuses.at(-1)).toMatchObject({ state });
  expect(await first.textOf(id)).toBe('kept');
});

test('sends new slides of a project in the trash as soon as the project is restored', async () => {
  const id = await first.create();
  server.fault('document_create', { success: false, error: 'board_not_found' });
  await first.push(id);
  // Shown as "offline" rather than as an error, because the push is to be repeated until the
  // project is back.
  expect(first.statuses.at(-1)).toMatchObject({ state: 'offline', error: 'board_not_found' });
  server.clearFaults();
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => server.documents.has(id));
});

test('writes nothing when the account has changed before the answer arrives', async () => {
  const id = await first.create();
  await first.push(id);
  // Changes the signed-in account while the pages are being read, after the request was sent and
  // before its answer is used.
  server.fault('pages_read', () => {
    second.signedIn.generation += 1;
  });
  await expect(second.open(id)).rejects.toThrow('drawing_document_account_changed');
  // Neither files nor statuses of the first account may appear under the next one.
  expect(await second.repository.hasLocalCopy(id)).toBe(false);
  expect(second.statuses).toEqual([]);
});

test('shows nothing of a retry after another account has signed in', async () => {
  const id = await first.create();
  await first.push(id);
  await first.write(id, 'unsent');
  first.signedIn.userId = 'next@example.com';
  // Remembers how many statuses there were before, so that only those caused by the retry are
  // compared.
  const { length } = first.statuses;
  await vi.advanceTimersByTimeAsync(2_000);
  await first.sync.flush();
  expect(first.statuses.slice(length)).toEqual([]);
});

test('opens a document and keeps its link while the sync state is unreadable for a moment', async () => {
  let isLocked = false;
  // Refuses just the file with the sync state, as when another program holds it for a moment. The
  // slides themselves stay readable.
  const readFile = async (path: string) => {
    if (isLocked && path.endsWith('server-sync.json')) throw codedError('EBUSY');
    return disk.readFile(path);
  };
  const computer = openComputer(server, { files: { ...disk, readFile: readFile as LocalFileStorage['readFile'] } });
  const id = await computer.create();
  await computer.push(id);
  isLocked = true;
  expect(await computer.open(id)).toEqual({ ok: true, offline: true });
  // The push must fail here. Treating the unreadable state as absent would make the document look
  // as if it had never been sent.
  await expect(computer.push(id)).rejects.toMatchObject({ code: 'EBUSY' });
  isLocked = false;
  // "unchanged" shows that the link to the server copy is still known, and that no second copy was
  // created.
  expect(await computer.push(id)).toMatchObject({ ok: true, unchanged: true });
});

test('sends all edits although the sync state of one document was locked', async () => {
  let locked = '';
  const readFile = async (path: string) => {
    // Locks the state of one document; while `locked` is empty, every file can be read.
    if (locked && path.endsWith(join(locked, 'server-sync.json'))) throw codedError('EBUSY');
    return disk.readFile(path);
  };
  const files = { ...disk, readFile: readFile as LocalFileStorage['readFile'] };
  const isSent = async (title: string, edit: string) => {
    await vi.advanceTimersByTimeAsync(100);
    return textsOnServer().some(([name, text]) => name === title && text === edit);
  };
  const { create, edit, push, rootDir } = openComputer(server, { files });
  const ids = [await create('One'), await create('Two')];
  for (const id of ids) await push(id);
  // `edit` saves without announcing it to the sync, so both edits are still unsent when the
  // program starts again.
  for (const id of ids) await edit(id, 'offline');

  // The next start of the program sends unsynced edits when a list is opened.
  const restarted = openComputer(server, { rootDir, files });
  [locked = ''] = ids;
  await restarted.sync.serverOnlyDocuments(restarted.scoped, new Set(ids), { boardId: null });
  // The unreadable state of the first document must not stop the others from being sent.
  await until(() => isSent('Two', 'offline'));

  // Saving has to work while the state is locked. Once the file can be read again, the newest text
  // is sent, without another edit.
  await restarted.write(locked, 'saved while locked');
  locked = '';
  await until(() => isSent('One', 'saved while locked'));
});
