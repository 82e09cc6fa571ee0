/** For tests: a server with one page, and the windows of the people who use it. */
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import type { DraftDatabase } from '../../../platform/drafts/draftDatabase.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { createPages } from './index.ts';

export const text = (words: string): PageBlock[] => [
  { type: 'paragraph', content: [{ type: 'text', text: words, styles: {} }], children: [] },
];

export type TestPageServer = ReturnType<typeof createPageServer>;

/** A server with one page that two people open in several windows. Each person's computer has its own storage. */
export function createPageServer() {
  const page = { id: 'p', boardId: 'b', title: 'T', revision: 1, content: text('old'), contentLoaded: true };
  const storages = new Map<string, Map<string, unknown>>();
  /** The open pages of other tests are locked until the process ends. */
  const draftKind = `page ${crypto.randomUUID()}`;
  const server = {
    page,
    draftsOf: (person: string) => [...(storages.get(person)?.values() ?? [])],
    draftIdsOf: (person: string) => [...(storages.get(person)?.keys() ?? [])].map((key) => key.split(',').at(-1) ?? ''),
    holder: null as string | null,
    next: 'answer' as 'answer' | 'lose-answer' | 'lose-request',
    isOffline: false,
    isStorageFull: false,
    isForbidden: false,
    isDeleted: false,
    delayMs: 0,
    /** How long the content of a page is on its way. */
    readMs: 0,
    /** How long the answer about the lease is on its way. */
    leaseStatusMs: 0,
    /** How long it takes before and after a draft is read from the disk. */
    draftReadMs: [0, 0] as [before: number, after: number],
  };

  function answer(channel: string, sent: Record<string, unknown>, me: string): object {
    const locked = server.holder !== null && server.holder !== me;
    const profile = { displayName: server.holder, email: null, avatarDataUrl: null };
    if (server.isDeleted) return { success: false, error: 'page_not_found' };
    if (channel === 'pages:get') return { success: true, page: structuredClone(page) };
    if (channel === 'pages:list') return { success: true, pages: [structuredClone(page)] };
    // The server doesn't know which window asks, so it also reports the user's own lease as a lock.
    if (channel === 'pages:edit-status')
      return {
        success: true,
        locked: server.holder !== null,
        heldByCurrentUser: server.holder?.[0] === me[0],
        holderProfile: profile,
      };
    if (channel === 'pages:acquire-edit') {
      if (server.isForbidden) return { success: false, error: 'page_edit_forbidden' };
      if (!locked) server.holder = me;
      return { success: true, granted: !locked, locked, error: null };
    }
    if (server.holder !== me) return { success: false, error: 'page_edit_lease_lost' };
    if (channel === 'pages:release-edit') server.holder = null;
    if (channel === 'pages:rename') Object.assign(page, { title: sent.title });
    if (channel === 'pages:update-content') {
      if (sent.revision !== page.revision) return { success: false, error: 'page_revision_conflict' };
      Object.assign(page, { content: sent.content, revision: page.revision + 1 });
    }
    return { success: true, released: true, error: null, page: structuredClone(page) };
  }

  /** Connects a window to the server and to the storage of its computer. The first letter identifies the person. */
  function connect(me: string) {
    const person = me.charAt(0);
    const stored = storages.get(person) ?? new Map<string, unknown>();
    storages.set(person, stored);
    let isRunning = true;
    const connection = { isOffline: false };
    const invoke = async (channel: string, sent: Record<string, unknown>) => {
      if (!isRunning) return new Promise(() => {});
      const { next } = server;
      server.next = 'answer';
      if (server.delayMs) await new Promise((resolve) => setTimeout(resolve, server.delayMs));
      if (next === 'lose-request' || server.isOffline || connection.isOffline) throw new Error('offline');
      const answered = answer(channel, sent, me);
      const answerMs = { 'pages:get': server.readMs, 'pages:edit-status': server.leaseStatusMs }[channel];
      if (answerMs) await new Promise((resolve) => setTimeout(resolve, answerMs));
      if (next === 'lose-answer') throw new Error('offline');
      return answered;
    };
    const database: DraftDatabase = {
      async read(key) {
        const [before, after] = server.draftReadMs;
        if (before) await new Promise((resolve) => setTimeout(resolve, before));
        const content = stored.get(key.join());
        if (after) await new Promise((resolve) => setTimeout(resolve, after));
        return content;
      },
      async write(key, content) {
        if (server.isStorageFull) throw new Error('quota');
        if (isRunning) stored.set(key.join(), structuredClone(content));
      },
      async remove(key) {
        if (isRunning) stored.delete(key.join());
      },
      async removeAllOf() {},
    };
    // The people use different computers, which don't share their locks.
    const drafts = createDrafts(`${draftKind} ${person}`, database);
    const holds: (() => void)[] = [];
    const hold = (id: string) => {
      const end = drafts.hold(id);
      holds.push(end);
      return end;
    };
    const kill = () => {
      isRunning = false;
      for (const end of holds) end();
    };
    return { invoke, drafts: { ...drafts, hold }, connection, kill };
  }

  function openWindow(me: string) {
    const { invoke, drafts, connection, kill } = connect(me);
    const window = createPages({ invoke: invoke as unknown as InvokeMain, drafts });
    window.detail.watch();
    return { ...window, connection, kill, state: window.store.getState };
  }
  return Object.assign(server, { connect, openWindow });
}
