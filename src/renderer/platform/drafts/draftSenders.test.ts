import { expect, test, vi } from 'vitest';
import { pause } from '../../../shared/async/pause.ts';
import { listLostDrafts, noteClosingDocument, registerDraftSenders, sendDrafts } from './draftSenders.ts';

const drafts = vi.hoisted(() => [] as string[][]);
vi.mock('./draftDatabase.ts', () => ({ listDrafts: async () => [...drafts] }));

test.each([
  ['lists', () => listLostDrafts('user')],
  ['sends', () => sendDrafts('user', ['page_left'])],
])('%s the draft of a page that is still being closed', async (_case, read) => {
  drafts.length = 0;
  const draft = { title: 'Kitchen', copyTo: vi.fn(), remove: vi.fn() };
  registerDraftSenders({
    page: async () => ({
      sendDraft: async () => false,
      hasDraftConflict: () => false,
      readProjectId: async () => null,
      readDraft: async () => draft,
    }),
  });
  noteClosingDocument(pause(20).then(() => drafts.push(['user', 'page', 'page_left'])));
  expect(await read()).toMatchObject([{ documentId: 'page_left' }]);
});
