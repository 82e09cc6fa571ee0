import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createPages } from './index.ts';
import { createPageDrafts } from './pageDrafts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const text = (words: string): PageBlock[] => [
  { type: 'paragraph', content: [{ type: 'text', text: words, styles: {} }], children: [] },
];

/** A server with one page, which windows of two people open. */
function createServer() {
  const page = { id: 'p', boardId: 'b', title: 'T', revision: 1, content: text('old'), contentLoaded: true };
  const stored = new Map<string, string>();
  const server = {
    page,
    stored,
    holder: null as string | null,
    next: 'answer' as 'answer' | 'lose-answer' | 'lose-request',
    isOffline: false,
    isStorageFull: false,
    isForbidden: false,
    delayMs: 0,
  };

  function answer(channel: string, sent: { content?: PageBlock[]; revision?: number }, me: string): object {
    const locked = server.holder !== null && server.holder !== me;
    const profile = { displayName: server.holder, email: null, avatarDataUrl: null };
    if (channel === 'pages:get') return { success: true, page: structuredClone(page) };
    if (channel === 'pages:edit-status')
      return { success: true, locked, heldByCurrentUser: server.holder?.[0] === me[0], holderProfile: profile };
    if (channel === 'pages:acquire-edit') {
      if (server.isForbidden) return { success: false, error: 'page_edit_forbidden' };
      if (!locked) server.holder = me;
      return { success: true, granted: !locked, locked, error: null };
    }
    if (server.holder !== me) return { success: false, error: 'page_edit_lease_lost' };
    if (channel === 'pages:release-edit') server.holder = null;
    if (channel !== 'pages:update-content') return { success: true, released: true, error: null };
    if (sent.revision !== page.revision) return { success: false, error: 'page_revision_conflict' };
    Object.assign(page, { content: sent.content, revision: page.revision + 1 });
    return { success: true, page: structuredClone(page) };
  }

  /** The first letter of a name is the account. */
  function openWindow(me: string) {
    let isRunning = true;
    const invoke = async (channel: string, sent: object) => {
      if (!isRunning) return new Promise(() => {});
      const { next } = server;
      server.next = 'answer';
      if (server.delayMs) await new Promise((resolve) => setTimeout(resolve, server.delayMs));
      if (next === 'lose-request' || server.isOffline) throw new Error('offline');
      const answered = answer(channel, sent, me);
      if (next === 'lose-answer') throw new Error('offline');
      return answered;
    };
    const storage = {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => {
        if (server.isStorageFull) throw new Error('quota');
        stored.set(key, value);
      },
      removeItem: (key: string) => void stored.delete(key),
    };
    const drafts = createPageDrafts({ storage: () => storage, userId: () => me.charAt(0) });
    const window = createPages({ invoke: invoke as unknown as InvokeMain, drafts });
    window.detail.watch();
    const kill = () => {
      isRunning = false;
    };
    return { ...window, kill, state: window.store.getState };
  }
  return Object.assign(server, { openWindow });
}

test('what is written reaches the server, also when answers are lost on the way', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  detail.change(text('one'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.revision, state().contentSaveStatus]).toEqual([2, 'saved']);

  server.next = 'lose-answer';
  detail.change(text('two'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect([server.page.revision, state().contentSaveStatus]).toEqual([3, 'waiting']);
  detail.change(text('three'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect([server.page.content, state().contentSaveStatus]).toEqual([text('three'), 'saved']);
});

test.each(['lose-request', 'lose-answer'] as const)('a killed program goes on where it was (%s)', async (next) => {
  const server = createServer();
  const killed = server.openWindow('a1');
  await killed.detail.openPage('p');
  server.next = next;
  killed.detail.change(text('last'));
  await vi.advanceTimersByTimeAsync(900);
  killed.detail.change(text('last words'));
  await vi.advanceTimersByTimeAsync(300);
  killed.kill();

  const again = server.openWindow('a2');
  await again.detail.openPage('p');
  expect(again.state()).toMatchObject({ editLeaseStatus: 'locked', editLeaseHolder: { heldByCurrentUser: true } });
  server.holder = null; // It has run out.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(again.state().editLeaseStatus).toBe('editing');
  expect(again.detail.blocks()).toEqual(text('last words'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(server.page.content).toEqual(text('last words'));
});

test('words that were written while somebody else took over are kept, and never overwrite theirs unasked', async () => {
  const server = createServer();
  const mine = server.openWindow('a1');
  await mine.detail.openPage('p');
  server.holder = null; // The computer has slept.
  const theirs = server.openWindow('b1');
  await theirs.detail.openPage('p');
  mine.detail.change(text('mine'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(mine.state()).toMatchObject({
    editLeaseStatus: 'locked',
    editLeaseHolder: { displayName: 'b1' },
    contentSaveStatus: 'conflict',
    contentSaveError: 'page_edit_locked',
  });
  theirs.detail.change(text('theirs'));
  await theirs.detail.finishEditing();
  expect(theirs.state().editLeaseStatus).toBe('view-only');
  await vi.advanceTimersByTimeAsync(6_000);
  expect(mine.state()).toMatchObject({
    editLeaseStatus: 'editing',
    contentSaveStatus: 'conflict',
    contentSaveError: 'page_revision_conflict',
  });
  expect([server.page.content, mine.detail.blocks()]).toEqual([text('theirs'), text('mine')]);
  await mine.detail.resolveConflict('mine');
  expect(server.page.content).toEqual(text('mine'));
});

test.each(['mine', 'theirs'] as const)(
  'words that somebody overtook are asked about at every opening, until "%s" is chosen',
  async (choice) => {
    const server = createServer();
    const { detail, state } = server.openWindow('a1');
    await detail.openPage('p');
    server.isOffline = true;
    detail.change(text('mine'));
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
    expect([state().contentSaveStatus, detail.blocks(), server.stored.size]).toEqual(['idle', text(choice), 0]);
  },
);

test('a draft does not grow with every try, and none is left of words that are saved', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  server.isOffline = true;
  for (let count = 0; count < 20; count += 1) {
    detail.change(text(`${'long '.repeat(2_000)}${count}`));
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect([...server.stored.values()].join().length).toBeLessThan(15_000);

  Object.assign(server, { isOffline: false, delayMs: 10 });
  void detail.flush();
  detail.change(text('typed while it saves'));
  await vi.advanceTimersByTimeAsync(500);
  expect([server.page.content, server.stored.size]).toEqual([text('typed while it saves'), 0]);
});

test('words that neither the server nor the storage takes are told of, hold the window, and outlast the page', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { isOffline: true, isStorageFull: true });
  detail.change(text('mine'));
  await expect(detail.pauseEditing()).rejects.toThrow('close_save_pending');
  void detail.flush();
  expect(state()).toMatchObject({ contentSaveStatus: 'saving', isUnkept: true });
  expect(await detail.closePage()).toEqual({ success: false, error: 'page_draft_refused' });

  server.isOffline = false;
  await detail.openPage('p');
  await detail.pauseEditing();
  expect([server.page.content, state().isUnkept]).toEqual([text('mine'), false]);
});

test('whoever may no longer write is told so, not left waiting for a connection', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  Object.assign(server, { holder: null, isForbidden: true });
  detail.change(text('late'));
  await detail.flush();
  expect(state()).toMatchObject({ contentSaveStatus: 'conflict', contentSaveError: 'page_edit_forbidden' });
});

test('a window that stays while its last words are on their way goes on writing', async () => {
  const server = createServer();
  const { detail } = server.openWindow('a1');
  await detail.openPage('p');
  server.delayMs = 100;
  detail.change(text('one'));
  void detail.pauseEditing();
  detail.resumeEditing();
  await vi.advanceTimersByTimeAsync(500);
  detail.change(text('two'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(server.page.content).toEqual(text('two'));
});

test('a list that cannot be read leaves the open page alone', async () => {
  const server = createServer();
  const { detail, lists, state } = server.openWindow('a1');
  await detail.openPage('p');
  server.next = 'lose-request';
  await lists.loadPages('b');
  expect(state()).toMatchObject({ error: 'offline', detailError: null });
});

test('editing ends by itself after a long time without a change, and a page that is left is free', async () => {
  const server = createServer();
  const { detail, state } = server.openWindow('a1');
  await detail.openPage('p');
  await vi.advanceTimersByTimeAsync(9 * 60_000);
  expect(server.holder).toBe('a1');
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  expect(server.holder).toBe(null);
  expect(state()).toMatchObject({ editLeaseStatus: 'view-only', idleCloseNotice: 'p' });
  await detail.edit();
  detail.change(text('quit'));
  await detail.pauseEditing();
  expect([server.page.content, server.holder]).toEqual([text('quit'), null]);
  detail.resumeEditing();
  await vi.advanceTimersByTimeAsync(10);
  expect(state().editLeaseStatus).toBe('editing');
  detail.change(text('bye'));
  await detail.closePage();
  expect([server.page.content, server.holder, state().selectedPageId]).toEqual([text('bye'), null, null]);
});

test('leaving the writing of a page that is not open only releases it', async () => {
  const server = createServer();
  const { detail, state, store } = server.openWindow('a1');
  const before = state();
  expect(await detail.endExplicitEdit(null)).toMatchObject({ success: true, released: false, skipped: true });
  expect(await detail.endExplicitEdit('p')).toMatchObject({ error: 'page_edit_lease_lost' });
  expect(state()).toBe(before);
  await detail.openPage('p');
  const { contentReloadToken } = state();
  expect(await detail.endExplicitEdit('p')).toMatchObject({ released: true });
  await detail.endExplicitEdit('p');
  expect(state().contentReloadToken).toBe(contentReloadToken + 1);
  store.resetForAccountCleanup();
  expect(state()).toMatchObject({ selectedPageId: null, pagesByBoard: {}, contentReloadToken: contentReloadToken + 1 });
});
