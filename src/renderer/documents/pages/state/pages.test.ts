import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../../bridge/account.ts';
import { delayCopiesDuring } from '../../../project/files/runningImports.ts';
import { isDocumentEditable } from '../../items/session/documentKind.ts';
import type { PageContent } from './pageKind.ts';
import { createPageServer as createServer, text } from './testPageServer.ts';

type Window = ReturnType<ReturnType<typeof createServer>['openWindow']>;

beforeEach(() => {
  vi.useFakeTimers();
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
});
afterEach(() => {
  vi.useRealTimers();
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

test('sends edits to the server, also after a lost answer', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.revision, state().contentSaveStatus]).toEqual([2, 'saved']);

  server.next = 'lose-answer';
  detail.change(() => text('two'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.revision, state().contentSaveStatus]).toEqual([3, 'waiting']);
  detail.change(() => text('three'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([server.page.content, state().contentSaveStatus]).toEqual([text('three'), 'saved']);
});

test('keeps an edit that was saved while an older version was still being read', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.readMs = 3_000;
  void detail.edit();
  await vi.advanceTimersByTimeAsync(100);
  detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect([detail.blocks(), server.page.revision]).toEqual([text('one'), 2]);
  detail.change(() => text('two'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.content, state().contentSaveStatus]).toEqual([text('two'), 'saved']);
});

test('tells readers that somebody else has deleted the page, and shows it again when it is restored', async () => {
  const server = createServer();
  const [reader, editor, late] = ['a1', 'b1', 'c1'].map(server.openWindow) as [Window, Window, Window];
  await reader.detail.openPage('p');
  await editor.detail.openPage('p');
  server.isDeleted = true;
  editor.detail.change(() => text('discarded'));
  await vi.advanceTimersByTimeAsync(10_000);
  await editor.detail.resolveConflict('theirs');
  await late.detail.openPage('p');
  const errors = () => [reader, editor, late].map(({ state }) => state().detailError);
  expect(errors()).toEqual(Array(3).fill('page_not_found'));

  server.isDeleted = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(errors()).toEqual([null, null, null]);
  for (const { detail } of [reader, editor, late]) expect(detail.blocks()).toEqual(server.page.content);
});

test('saves changes to a deleted page when somebody restores it', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.isDeleted = true;
  detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state().contentSaveStatus).toBe('conflict');
  server.isDeleted = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([state().contentSaveStatus, server.page.content]).toEqual(['saved', text('mine')]);
});

test('can edit at once after the window was reloaded', async () => {
  const server = createServer();
  const before = server.openWindow('a1');
  await before.detail.openPage('p');
  before.detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(1_000);
  before.kill();
  const after = server.openWindow('a1');
  await after.detail.openPage('p');
  expect([after.state().editLeaseStatus, server.holder]).toEqual(['idle', null]);
});

test('saves a long sentence a few times, not with every letter', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  server.delayMs = 20;
  for (let letters = 1; letters <= 100; letters += 1) {
    detail.change(() => text('x'.repeat(letters)));
    await vi.advanceTimersByTimeAsync(100);
  }
  await vi.advanceTimersByTimeAsync(1_000);
  expect(server.page.content).toEqual(text('x'.repeat(100)));
  expect(server.page.revision).toBeLessThan(6);
});

test('takes the lease with the first edit, and shows a reader what the editor saves', async () => {
  const server = createServer();
  const [owner, reader] = [server.openWindow('a1'), server.openWindow('b1')];
  await reader.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(server.holder).toBe(null);

  await owner.detail.openPage('p');
  owner.detail.change(() => text('from the owner'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reader.state()).toMatchObject({ editLeaseStatus: 'locked', editLeaseHolder: { displayName: 'a1' } });
  expect(reader.detail.blocks()).toEqual(text('from the owner'));

  // The owner pauses, and the reader can edit without asking.
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  expect(reader.state().editLeaseStatus).toBe('idle');
  reader.detail.change(() => text('from the reader'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(owner.detail.blocks()).toEqual(text('from the reader'));
});

test('shows a page only when it is known whether a colleague is editing it', async () => {
  const server = createServer();
  const [owner, reader] = [server.openWindow('a1'), server.openWindow('b1')];
  await owner.detail.openPage('p');
  owner.detail.change(() => text('new'));
  await vi.advanceTimersByTimeAsync(10_000);
  server.leaseStatusMs = 3_000;
  const shown: string[] = [];
  reader.store.subscribe(({ selectedPageId, detailLoading, editLeaseStatus }) => {
    if (selectedPageId && !detailLoading) shown.push(editLeaseStatus);
  });
  void reader.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(new Set(shown)).toEqual(new Set(['locked']));
});

test('stays editable if the lease of somebody else ends with the first edit', async () => {
  const server = createServer();
  const { detail, store } = server.openWindow('a1');
  await detail.openPage('p');
  const shown = new Set<string>();
  store.subscribe(({ editLeaseStatus }) => shown.add(editLeaseStatus));
  server.holder = 'b1';
  server.delayMs = 100;
  detail.change(() => text('o'));
  await vi.advanceTimersByTimeAsync(150);
  server.holder = null;
  await vi.advanceTimersByTimeAsync(100);
  detail.change(() => text('oak'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect([shown.has('locked'), server.page.content]).toEqual([false, text('oak')]);
});

test("unlocks a page only when it shows the colleague's last words", async () => {
  const server = createServer();
  const [owner, reader] = [server.openWindow('a1'), server.openWindow('b1')];
  await Promise.all([owner.detail.openPage('p'), reader.detail.openPage('p')]);
  owner.detail.change(() => text('first'));
  await vi.advanceTimersByTimeAsync(10_000);
  const shownWhenUnlocked: unknown[] = [];
  reader.store.subscribe(({ editLeaseStatus }, before) => {
    if (editLeaseStatus !== before.editLeaseStatus) shownWhenUnlocked.push(reader.detail.blocks());
  });
  owner.detail.change(() => text('last'));
  await owner.detail.finishEditing();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shownWhenUnlocked).toEqual([text('last')]);
});

test('keeps the lease after "Done" until all images are in the page', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  detail.change(() => text('photos'));
  const upload = Promise.withResolvers<void>();
  void delayCopiesDuring('p', upload.promise).then(() => detail.change(() => text('photos and an image')));
  const done = detail.finishEditing();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(server.holder).toBe('a1');
  upload.resolve();
  await vi.advanceTimersByTimeAsync(5_000);
  await done;
  expect([server.holder, server.page.content]).toEqual([null, text('photos and an image')]);
});

test.each(['the last save has failed', 'another change arrives'])(
  'releases the lease after "Done" if %s',
  async (reason) => {
    const server = createServer();
    const { detail, store } = server.openWindow('a1');
    await detail.openPage('p');
    detail.change(() => text('first'));
    server.isOffline = reason === 'the last save has failed';
    const done = detail.finishEditing();
    await vi.advanceTimersByTimeAsync(5_000);
    await done;
    expect(store.getState().editLeaseStatus).toBe('view-only');
    server.isOffline = true;
    detail.change(() => text('last'));
    await vi.advanceTimersByTimeAsync(5_000);
    expect(store.getState().editLeaseError, 'without a connection, the user may still edit').toBeNull();
    server.isOffline = false;
    await vi.advanceTimersByTimeAsync(20_000);
    expect([server.holder, server.page.content]).toEqual([null, text('last')]);
    expect(store.getState().editLeaseStatus).toBe('view-only');
    await detail.edit();
    expect([server.holder, store.getState().editLeaseStatus]).toEqual(['a1', 'editing']);
  },
);

test.each(['lose-request', 'lose-answer'] as const)('continues without a question after a crash (%s)', async (next) => {
  const server = createServer();
  const killed = server.openWindow('a1');
  await killed.detail.openPage('p');
  killed.detail.change(() => text('first'));
  await vi.advanceTimersByTimeAsync(1_000);
  server.next = next;
  killed.detail.change(() => text('last'));
  await vi.advanceTimersByTimeAsync(900);
  killed.detail.change(() => text('last words'));
  await vi.advanceTimersByTimeAsync(300);
  killed.kill();

  const again = server.openWindow('a2');
  await again.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(10);
  expect(again.detail.blocks()).toEqual(text('last words'));
  expect(again.state()).toMatchObject({ editLeaseStatus: 'locked', contentSaveStatus: 'waiting' });
  server.holder = null; // The lease of the killed program has expired.
  await vi.advanceTimersByTimeAsync(6_000);
  expect([again.state().editLeaseStatus, server.page.content]).toEqual(['editing', text('last words')]);
});

test('shows no conflict in a second window that was opened while the first one was sending changes', async () => {
  const server = createServer();
  const [first, second] = [server.openWindow('a1'), server.openWindow('a2')];
  await first.detail.openPage('p');
  first.detail.change(() => text('half'));
  await vi.advanceTimersByTimeAsync(500);
  await second.detail.openPage('p');
  first.detail.change(() => text('half a sentence'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([second.detail.blocks(), second.state().contentSaveStatus]).toEqual([text('half a sentence'), 'idle']);
});

test.each([
  ['and the other one is not edited', false],
  ['and the other one is edited at once', true],
])('keeps the changes of a window that is closed in a conflict, %s', async (_case, isEdited) => {
  const server = createServer();
  const [first, second] = [server.openWindow('a1'), server.openWindow('a2')];
  await first.detail.openPage('p');
  server.isOffline = true;
  first.detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  Object.assign(server.page, { content: text('theirs'), revision: 9 });
  server.isOffline = false;
  await second.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(10_000);
  expect([first.state().contentSaveStatus, second.detail.blocks()]).toEqual(['conflict', text('theirs')]);
  await first.detail.closePage();
  if (isEdited) second.detail.change(() => text('theirs, and a letter'));
  await vi.advanceTimersByTimeAsync(5_000);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([second.detail.blocks(), second.state().contentSaveStatus]).toEqual([text('mine'), 'conflict']);
  expect(server.page.content).toEqual(text(isEdited ? 'theirs, and a letter' : 'theirs'));
});

test.each([
  ['after a pause', 2_000],
  ['at once', 0],
])('keeps the unsent changes of both windows after a crash if they are saved %s', async (_case, pauseMs) => {
  const server = createServer();
  const windows = [server.openWindow('a1'), server.openWindow('a2')];
  for (const { detail } of windows) await detail.openPage('p');
  server.isOffline = true;
  for (const [index, { detail }] of windows.entries()) {
    detail.change(() => text(`window ${index}`));
    await vi.advanceTimersByTimeAsync(pauseMs);
    await detail.flush();
  }
  const [home, ids] = [server.openWindow('a3'), server.draftIdsOf('a')];
  const offered = await Promise.all(ids.map(home.detail.readUnsent));
  expect(offered, 'the windows still save these changes themselves').toEqual([null, null]);
  for (const { kill } of windows) kill();
  expect(JSON.stringify(server.draftsOf('a'))).toMatch(/window 0.*window 1/);
});

test('continues with unsent changes when the user returns to a page that another window shows, too', async () => {
  const server = createServer();
  const [writer, reader] = ['a1', 'a2'].map(server.openWindow) as [Window, Window];
  for (const { detail } of [writer, reader]) await detail.openPage('p');
  server.isOffline = true;
  writer.detail.change(() => text('mine'));
  await writer.detail.closePage();
  await vi.advanceTimersByTimeAsync(10_000);
  await writer.detail.openPage('p');
  const shown = writer.detail.blocks();
  writer.detail.change(() => [...shown, ...text('and more')]);
  await vi.advanceTimersByTimeAsync(10_000);
  server.isOffline = false;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(server.page.content).toEqual([...text('mine'), ...text('and more')]);
  expect([reader.detail.blocks(), server.draftsOf('a')]).toEqual([server.page.content, []]);
});

test('never overwrites what another window of the same person has saved', async () => {
  const server = createServer();
  const [first, second] = ['a1', 'a2'].map(server.openWindow) as [Window, Window];
  await first.detail.openPage('p');
  first.detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(2_000);
  first.connection.isOffline = true;
  first.detail.change(() => text('one two'));
  await vi.advanceTimersByTimeAsync(2_000);
  await second.detail.openPage('p');
  second.connection.isOffline = true;
  first.connection.isOffline = false;
  await vi.advanceTimersByTimeAsync(10_000);
  await first.detail.closePage();
  second.detail.change(() => text('one, and mine'));
  second.connection.isOffline = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([server.page.content, second.state().contentSaveStatus]).toEqual([text('one two'), 'conflict']);
});

test('sends the changes of a second window later if it is closed after the first one has saved', async () => {
  const server = createServer();
  const [first, second, home] = ['a1', 'a2', 'a3'].map(server.openWindow) as [Window, Window, Window];
  for (const { detail, connection } of [first, second]) {
    await detail.openPage('p');
    connection.isOffline = true;
  }
  for (const { detail } of [first, second]) {
    detail.changeTitle('Lobby');
    await vi.advanceTimersByTimeAsync(2_000);
  }
  second.detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(2_000);
  first.connection.isOffline = false;
  await vi.advanceTimersByTimeAsync(10_000);
  await first.detail.closePage();
  await second.detail.closePage();
  expect([await home.detail.sendDraft('p'), server.page.content, server.draftsOf('a')]).toEqual([
    true,
    text('mine'),
    [],
  ]);
});

test('offers the changes of both windows on the page if they were closed without a connection', async () => {
  const server = createServer();
  const windows = ['a1', 'a2'].map(server.openWindow) as [Window, Window];
  for (const { detail } of windows) await detail.openPage('p');
  server.isOffline = true;
  for (const [index, { detail }] of windows.entries()) {
    detail.change(() => text(`window ${index}`));
    await vi.advanceTimersByTimeAsync(2_000);
  }
  for (const { detail } of windows) await detail.closePage();
  server.isOffline = false;
  const again = server.openWindow('a3');
  for (let round = 0; round < 2; round += 1) for (const id of server.draftIdsOf('a')) await again.detail.sendDraft(id);
  expect([server.page.content, again.detail.hasDraftConflict('p')]).toEqual([text('window 0'), true]);
  await again.detail.openPage('p');
  expect([again.detail.blocks(), again.state().contentSaveStatus]).toEqual([text('window 1'), 'conflict']);
});

test('asks once about the changes of a closed window if the other one had a separate draft', async () => {
  const server = createServer();
  const [closed, other] = ['a1', 'a2'].map(server.openWindow) as [Window, Window];
  for (const { detail } of [closed, other]) await detail.openPage('p');
  server.isOffline = true;
  for (const [words, { detail }] of [['closed', closed] as const, ['other', other] as const]) {
    detail.change(() => text(words));
    await vi.advanceTimersByTimeAsync(2_000);
  }
  await closed.detail.closePage();
  server.isOffline = false;
  await vi.advanceTimersByTimeAsync(40_000);
  expect([server.page.content, other.detail.blocks()]).toEqual([text('other'), text('closed')]);
  await other.detail.resolveConflict('theirs');
  await vi.advanceTimersByTimeAsync(40_000);
  expect([other.state().contentSaveStatus, other.detail.blocks()]).toEqual(['idle', text('other')]);
  expect(server.draftsOf('a')).toEqual([]);
});

test('keeps the last words if a slow computer reads a draft that was sent in the meantime', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { delayMs: 500, draftReadMs: [900, 2_500] });
  detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(1_900);
  detail.change(() => text('one two'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([detail.blocks(), server.page.content]).toEqual([text('one two'), text('one two')]);
  expect([state().contentSaveStatus, server.draftsOf('a')]).toEqual(['saved', []]);
});

test('continues with the last words of a killed window whose own draft was read slowly', async () => {
  const server = createServer();
  const [killed, other] = [server.openWindow('a1'), server.openWindow('a2')];
  for (const { detail } of [killed, other]) await detail.openPage('p');
  Object.assign(server, { delayMs: 200, draftReadMs: [900, 500] });
  killed.detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(5_000);
  Object.assign(server, { isOffline: true, draftReadMs: [0, 0] });
  killed.detail.change(() => text('one two'));
  void killed.detail.closePage();
  await vi.advanceTimersByTimeAsync(100);
  killed.kill();
  Object.assign(server, { isOffline: false, holder: null });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(other.detail.blocks()).toEqual(text('one two'));
});

test.each([
  // The user is asked about it later.
  ['read', 1_200, ['old draft']],
  ['sent', 2_000, []],
])('keeps what the user types while the draft of a killed window is being %s', async (_, ms, draftsLeft) => {
  const server = createServer();
  const [killed, other] = [server.openWindow('a1'), server.openWindow('a2')];
  for (const { detail } of [killed, other]) await detail.openPage('p');
  server.isOffline = true;
  killed.detail.change(() => text('old draft'));
  void killed.detail.closePage();
  await vi.advanceTimersByTimeAsync(100);
  killed.kill();
  Object.assign(server, { isOffline: false, holder: null, delayMs: 500 });
  await vi.advanceTimersByTimeAsync(ms);
  other.detail.change(() => text('typed'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect([other.detail.blocks(), server.page.content]).toEqual([text('typed'), text('typed')]);
  expect(server.draftsOf('a').map((draft) => /old draft|typed/.exec(String(draft))?.[0])).toEqual(draftsLeft);
});

test('leaves no draft that could look like a conflict when a page is shown as saved', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  detail.change(() => text('one'));
  // `vi.waitUntil` gives up after one second of real time, which is too short on a busy computer.
  for (let ms = 0; ms < 2_000 && state().contentSaveStatus !== 'saved'; ms += 10) await vi.advanceTimersByTimeAsync(10);
  expect([state().contentSaveStatus, server.draftsOf('a')]).toEqual(['saved', []]);
});

test('shows unsent changes at once while the server does not answer', async () => {
  const server = createServer();
  const killed = server.openWindow('a1');
  await killed.detail.openPage('p');
  server.isOffline = true;
  killed.detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  killed.kill();

  Object.assign(server, { isOffline: false, holder: null, readMs: 7_000 });
  const again = server.openWindow('a2');
  void again.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(100);
  expect([again.state().detailLoading, again.detail.blocks()]).toEqual([false, text('mine')]);
  again.detail.change(() => text('mine, continued'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([server.page.content, again.state().contentSaveStatus]).toEqual([text('mine, continued'), 'saved']);
});

test('shows a page at once that is opened again while its changes are still being sent', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { isOffline: true, delayMs: 7_000 });
  detail.change(() => text('mine'));
  for (const words of ['mine, continued', 'mine, completed']) {
    void detail.closePage();
    await vi.advanceTimersByTimeAsync(2_000);
    void detail.openPage('p');
    await vi.advanceTimersByTimeAsync(0);
    expect(state()).toMatchObject({ detailLoading: false, selectedPageId: 'p' });
    const shown = detail.blocks();
    detail.change(() => [...shown, ...text(words)]);
    await vi.advanceTimersByTimeAsync(500);
  }
  await vi.advanceTimersByTimeAsync(30_000);
  Object.assign(server, { isOffline: false, delayMs: 10 });
  await vi.advanceTimersByTimeAsync(30_000);
  const written = ['mine', 'mine, continued', 'mine, completed'].flatMap(text);
  expect([server.page.content, state().contentSaveStatus, server.holder]).toEqual([written, 'saved', 'a1']);
  await Promise.all([detail.closePage(), vi.advanceTimersByTimeAsync(1_000)]);
  expect([server.holder, server.draftsOf('a')]).toEqual([null, []]);
});

test('keeps a title that was typed offline', async () => {
  const server = createServer();
  const killed = server.openWindow('a1');
  await killed.detail.openPage('p');
  server.isOffline = true;
  killed.detail.changeTitle('Lobby');
  await vi.advanceTimersByTimeAsync(1_000);
  killed.kill();

  Object.assign(server, { isOffline: false, holder: null });
  const again = server.openWindow('a2');
  await again.detail.openPage('p');
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.title, server.page.revision, again.state().unsentTitle]).toEqual(['Lobby', 1, null]);
  expect(again.state().pagesByBoard.b).toMatchObject([{ title: 'Lobby' }]);
});

test('keeps the title of a page that is deleted before its changes could be sent', async () => {
  const server = createServer();
  const killed = server.openWindow('a1');
  await killed.detail.openPage('p');
  server.isOffline = true;
  killed.detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  killed.kill();
  Object.assign(server, { isOffline: false, isDeleted: true });
  const unsent = await server.openWindow('a2').detail.readUnsent('p');
  expect(unsent).toMatchObject({ title: server.page.title, content: text('mine') });
});

test('keeps no draft of changes that were saved elsewhere while the server was still refusing them', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { isDeleted: true, delayMs: 3_000 });
  detail.change(() => text('mine'));
  const closing = detail.closePage();
  const saved = detail.readUnsent('p').then((unsent) => unsent?.remove());
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all([closing, saved]);
  expect(server.draftsOf('a')).toEqual([]);
});

test('sends a page that was closed offline, unless it is open in another window or somebody has changed it', async () => {
  const server = createServer();
  const [first, other] = [server.openWindow('a1'), server.openWindow('a2')];
  const typeOffline = async ({ detail }: typeof first, words: string) => {
    await detail.openPage('p');
    server.isOffline = true;
    detail.change(() => text(words));
    await vi.advanceTimersByTimeAsync(1_000);
  };
  await typeOffline(first, 'mine');
  server.isOffline = false;
  const sent = other.detail.sendDraft('p');
  await vi.advanceTimersByTimeAsync(7_000);
  expect([await sent, server.page.content]).toEqual([false, text('old')]);
  server.isOffline = true;
  await first.detail.closePage();
  Object.assign(server, { isOffline: false, holder: null, isDeleted: true });
  expect(await other.detail.sendDraft('p')).toBe(false);
  server.isDeleted = false;
  expect(await other.detail.sendDraft('p')).toBe(true);
  expect([server.page.content, server.holder, server.draftsOf('a')]).toEqual([text('mine'), null, []]);

  await typeOffline(first, 'mine again');
  await first.detail.closePage();
  Object.assign(server, { isOffline: false, holder: null });
  Object.assign(server.page, { content: text('theirs'), revision: 9 });
  expect(await other.detail.sendDraft('p')).toBe(false);
  expect(other.detail.hasDraftConflict('p')).toBe(true);
  expect([server.page.content, server.holder, server.draftsOf('a').length]).toEqual([text('theirs'), null, 1]);
  expect([await other.detail.sendDraft('p'), other.detail.hasDraftConflict('p')]).toEqual([false, true]);
  // While the other person is still editing, the server only reports the lease.
  server.holder = 'b1';
  const late = server.openWindow('a3');
  expect([await late.detail.sendDraft('p'), late.detail.hasDraftConflict('p')]).toEqual([false, true]);
  server.holder = null;

  // The user decides in the first window, and goes on writing there.
  await first.detail.openPage('p');
  await first.detail.resolveConflict('theirs');
  await typeOffline(first, 'later');
  await first.detail.closePage();
  Object.assign(server, { isOffline: false, holder: null });
  expect(await other.detail.sendDraft('p')).toBe(true);
  expect([server.page.content, other.detail.hasDraftConflict('p')]).toEqual([text('later'), false]);
  expect(await other.detail.sendDraft('p'), 'nothing is unsent').toBe(true);
});

test('waits for the last words of another window before a page is copied', async () => {
  const server = createServer();
  const [writer, list] = ['a1', 'a2'].map(server.openWindow) as [Window, Window];
  await writer.detail.openPage('p');
  writer.detail.change(() => text('last words'));
  const contentOfCopy = list.detail.sendDraft('p').then((isSent) => isSent && server.page.content);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await contentOfCopy).toEqual(text('last words'));
});

test.each([0, 3_000])(
  'keeps a sentence that was begun just after a colleague had started (answers in %i ms)',
  async (delayMs) => {
    const server = createServer();
    const { detail, store, state } = server.openWindow('a1');
    await detail.openPage('p');
    Object.assign(server, { holder: 'b1', delayMs });
    const seen: unknown[] = [];
    store.subscribe((now) => seen.push(isDocumentEditable(now)));
    let typed = '';
    for (const letter of 'payable after completion') {
      typed += letter;
      const sentence = text(typed);
      detail.change(() => sentence);
      await vi.advanceTimersByTimeAsync(300);
    }
    await vi.advanceTimersByTimeAsync(10_000);
    expect(state()).toMatchObject({ contentSaveStatus: 'conflict', editLeaseStatus: 'locked' });
    expect(new Set(seen)).toEqual(new Set([true]));
    const createCopy = vi.fn(async () => ({ id: 'copy', revision: 1 }));
    const resolved = detail.resolveConflict('copy', createCopy);
    await vi.advanceTimersByTimeAsync(10_000);
    await resolved;
    expect(createCopy).toHaveBeenCalledWith(text('payable after completion'));
    expect([detail.blocks(), isDocumentEditable(state())]).toEqual([text('old'), false]);
  },
);

test('saves what is typed while the changes are sent that had waited for a colleague', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { holder: 'b1', delayMs: 500 });
  detail.change(() => text('o'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(state().contentSaveStatus).toBe('conflict');
  server.holder = null;
  for (const typed of Array.from({ length: 100 }, (_, count) => 'o'.repeat(count + 2))) {
    detail.change(() => text(typed));
    await vi.advanceTimersByTimeAsync(300);
  }
  await vi.advanceTimersByTimeAsync(10_000);
  expect([state().contentSaveStatus, server.page.content]).toEqual(['saved', text('o'.repeat(101))]);
});

test('never overwrites what somebody else saved while this window had lost its lease', async () => {
  const server = createServer();
  const mine = server.openWindow('a1');
  await mine.detail.openPage('p');
  mine.detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  server.holder = null; // The computer has slept.
  const theirs = server.openWindow('b1');
  await theirs.detail.openPage('p');
  theirs.detail.change(() => text('theirs'));
  await vi.advanceTimersByTimeAsync(1_000);
  mine.detail.change(() => text('mine again'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(mine.state()).toMatchObject({
    editLeaseStatus: 'locked',
    editLeaseHolder: { displayName: 'b1' },
    contentSaveStatus: 'conflict',
    contentSaveError: 'page_edit_locked',
  });
  await theirs.detail.finishEditing();
  expect(theirs.state().editLeaseStatus).toBe('view-only');
  await vi.advanceTimersByTimeAsync(6_000);
  expect(mine.state()).toMatchObject({ contentSaveStatus: 'conflict', contentSaveError: 'page_revision_conflict' });
  expect([server.page.content, mine.detail.blocks()]).toEqual([text('theirs'), text('mine again')]);
  await mine.detail.resolveConflict('mine');
  expect(server.page.content).toEqual(text('mine again'));
});

test.each(['mine', 'theirs'] as const)(
  'asks about a conflict at every opening until "%s" is chosen',
  async (choice) => {
    const server = createServer();
    const { detail, state } = server.openWindow('a1');
    await detail.openPage('p');
    server.isOffline = true;
    detail.change(() => text('mine'));
    expect(await detail.closePage()).toMatchObject({ success: false });
    Object.assign(server, { isOffline: false, holder: null });
    Object.assign(server.page, { content: text('theirs'), revision: 2 });

    for (let opening = 0; opening < 2; opening += 1) {
      await detail.closePage();
      await detail.openPage('p');
      expect([state().contentSaveStatus, detail.blocks()]).toEqual(['conflict', text('mine')]);
      expect(server.page.content).toEqual(text('theirs'));
    }
    await detail.resolveConflict(choice);
    await detail.openPage('p');
    expect([state().contentSaveStatus, detail.blocks()]).toEqual(['idle', text(choice)]);
    expect(server.draftsOf('a')).toEqual([]);
  },
);

test('keeps the edits of a page that is opened while another one is copied', async () => {
  const { detail } = createServer().openWindow('a1');
  await detail.openPage('p');
  await detail.resolveConflict('copy', async () => {
    await detail.openPage('next');
    detail.change(() => text('typed'));
    return { id: 'copy', revision: 1 };
  });
  expect(detail.blocks()).toEqual(text('typed'));
});

test('adds to the copy what the user writes while it is created', async () => {
  const { detail } = createServer().openWindow('a1');
  await detail.openPage('p');
  detail.change(() => text('mine'));
  await detail.resolveConflict('copy', async () => {
    detail.change(() => text('mine, and more'));
    return { id: 'copy', revision: 1, adapt: async (content: PageContent) => [...content, ...text('adapted')] };
  });
  expect(detail.blocks()).toEqual(text('old'));
  await detail.openPage('copy');
  expect(detail.blocks()).toEqual([...text('mine, and more'), ...text('adapted')]);
});

test('adds to the copy what the user types while the other version is read', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  let typed = text('mine');
  detail.change(() => typed);
  server.readMs = 1_000;
  const createCopy = async () => ({ id: 'copy', revision: 1 });
  const resolved = detail.resolveConflict('copy', createCopy, async () => detail.change(() => typed));
  await vi.advanceTimersByTimeAsync(500);
  typed = text('mine, and more');
  await vi.advanceTimersByTimeAsync(1_000);
  await resolved;
  server.readMs = 0;
  await detail.openPage('copy');
  expect(detail.blocks()).toEqual(text('mine, and more'));
});

test('keeps one draft of a page, however often it is sent', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  server.isOffline = true;
  for (let count = 0; count < 20; count += 1) {
    detail.change(() => text(`${'long '.repeat(2_000)}${count}`));
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect(JSON.stringify(server.draftsOf('a')).length).toBeLessThan(15_000);

  Object.assign(server, { isOffline: false, delayMs: 10 });
  void detail.flush();
  detail.change(() => text('typed while it saves'));
  await vi.advanceTimersByTimeAsync(500);
  expect([server.page.content, server.draftsOf('a')]).toEqual([text('typed while it saves'), []]);
});

test('warns, and refuses to close the window, when neither the server nor the storage takes an edit', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { isOffline: true, isStorageFull: true });
  detail.change(() => text('mine'));
  await expect(detail.prepareForClose()).rejects.toThrow('close_save_pending');
  void detail.flush();
  await vi.advanceTimersByTimeAsync(0);
  expect(state()).toMatchObject({ isUnkept: true });
  expect(await detail.closePage()).toEqual({ success: false, error: 'document_draft_refused' });

  server.isOffline = false;
  await detail.openPage('p');
  await detail.prepareForClose();
  expect([server.page.content, state().isUnkept]).toEqual([text('mine'), false]);
});

test('reports a lost right to edit instead of waiting for a connection', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.isForbidden = true;
  detail.change(() => text('late'));
  await detail.flush();
  expect(state()).toMatchObject({ contentSaveStatus: 'conflict', contentSaveError: 'page_edit_forbidden' });
  await detail.resolveConflict('theirs');
  expect([detail.blocks(), state().contentSaveStatus]).toEqual([text('old'), 'idle']);
});

test('shows the text of a colleague after a conflict that was only about the title', async () => {
  const server = createServer();
  const [mine, theirs] = [server.openWindow('a1'), server.openWindow('b1')];
  await mine.detail.openPage('p');
  await theirs.detail.openPage('p');
  theirs.detail.change(() => text('theirs'));
  mine.detail.changeTitle('Lobby');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(mine.state().contentSaveStatus).toBe('conflict');
  server.holder = null;
  await mine.detail.resolveConflict('mine');
  expect([server.page.title, mine.detail.blocks()]).toEqual(['Lobby', text('theirs')]);
  const next = [...mine.detail.blocks(), ...text('and mine')];
  mine.detail.change(() => next);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(server.page.content).toEqual([...text('theirs'), ...text('and mine')]);
});

test('shows what a colleague saved just before this window took the lease for a new title', async () => {
  const server = createServer();
  const [mine, theirs] = [server.openWindow('a1'), server.openWindow('b1')];
  await mine.detail.openPage('p');
  await theirs.detail.openPage('p');
  theirs.detail.change(() => text('theirs'));
  await theirs.detail.finishEditing();
  mine.detail.changeTitle('Lobby');
  await vi.advanceTimersByTimeAsync(6_000);
  expect([server.page.title, mine.detail.blocks()]).toEqual(['Lobby', text('theirs')]);
});

test('lets others edit the page while a conflict waits for a decision', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.isOffline = true;
  detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  Object.assign(server.page, { content: text('theirs'), revision: 2 });
  server.isOffline = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([state().contentSaveStatus, server.holder]).toEqual(['conflict', null]);
  // A sheet reports that the user has started to type into a cell.
  await detail.edit();
  detail.change(() => text('mine'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([state().contentSaveStatus, server.holder]).toEqual(['conflict', null]);

  await detail.resolveConflict('mine');
  expect([server.page.content, state().contentSaveStatus]).toEqual([text('mine'), 'saved']);
});

test('saves and releases the lease when the window closes, and takes edits again if it stays open', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  server.delayMs = 100;
  detail.change(() => text('one'));
  const prepared = detail.prepareForClose();
  await vi.advanceTimersByTimeAsync(1_000);
  await prepared;
  expect([server.page.content, server.holder]).toEqual([text('one'), null]);
  detail.change(() => text('two'));
  await vi.advanceTimersByTimeAsync(2_000);
  expect([server.page.content, server.holder]).toEqual([text('two'), 'a1']);
});

test('keeps the open page when the list cannot be read', async () => {
  const server = createServer();
  const { detail, lists, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.next = 'lose-request';
  await lists.loadPages('b');
  expect(state()).toMatchObject({ error: 'offline', detailError: null });
});

test('calls a page deleted only after reading the list again', async () => {
  const server = createServer();
  const { lists } = server.openWindow('a1');
  expect(await lists.isDeleted('p', ['b']), 'just created by somebody else').toBe(false);
  server.isOffline = true;
  expect(await lists.isDeleted('gone', ['b'])).toBe(false);
  server.isOffline = false;
  expect(await lists.isDeleted('gone', ['b'])).toBe(true);
});

test('releases the lease after a pause and when the page is closed', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  detail.change(() => text('one'));
  await vi.advanceTimersByTimeAsync(60_000);
  // A sheet reports that the user has started to type into a cell.
  await detail.edit();
  await vi.advanceTimersByTimeAsync(90_000);
  expect(server.holder).toBe('a1');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server.holder).toBe(null);
  expect(state()).toMatchObject({ editLeaseStatus: 'idle', idleCloseNotice: 'p' });
  detail.change(() => text('bye'));
  await detail.closePage();
  expect([server.page.content, server.holder, state().selectedPageId]).toEqual([text('bye'), null, null]);
});

test('only releases the lease when editing ends on a page that is not open', async () => {
  const server = createServer();
  const { detail, state, store } = server.openWindow('a1');
  const before = state();
  expect(await detail.endExplicitEdit(null)).toMatchObject({ success: true, released: false, skipped: true });
  expect(await detail.endExplicitEdit('p')).toMatchObject({ error: 'page_edit_lease_lost' });
  expect(state()).toBe(before);
  await detail.openPage('p');
  await detail.edit();
  const { contentReloadToken } = state();
  expect(await detail.endExplicitEdit('p')).toMatchObject({ released: true });
  await detail.endExplicitEdit('p');
  expect(state().contentReloadToken).toBe(contentReloadToken + 1);
  store.resetForAccountCleanup();
  expect(state()).toMatchObject({ selectedPageId: null, pagesByBoard: {}, contentReloadToken: contentReloadToken + 1 });
});
