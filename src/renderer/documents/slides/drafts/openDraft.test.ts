/*
 * Checks what `openDraft` leaves behind when something goes wrong on the way. The server calls are
 * mocked, and each test supplies its own answers. The first test keeps a list of pages that the
 * answers change, so it can compare the pages at the end. The others record the calls, because the
 * last one shows whether the draft was finished or released.
 */
import { expect, test, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { openDraft } from './openDraft.ts';

vi.mock('../session/drawingCalls.ts');
// Drawing text needs a browser.
vi.mock('./draftObjects.ts', () => ({ draftImagePlaceholder: () => [] }));
// An empty storage means that no draft counts as already opened, so each test really goes through
// creating the slides.
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });

test('a draft that fails half-way leaves no pages in existing slides', async () => {
  let pages: { id: string; importBatchId?: unknown }[] = [{ id: 'page_1' }];
  const pageSetup = { width: 1920, height: 1080 };
  const documentWith = (activePageId: unknown = 'page_1') => ({
    id: 'drawing_1',
    revision: 1,
    activePageId,
    pages,
    pageSetup,
  });
  const answers: Record<string, (request: Record<string, unknown>) => object> = {
    'ai-draft-claim': () => ({
      draft: { format: 'tarvexbrd.slides.v1', pages: [{}, {}] },
      documentId: 'drawing_1',
      afterPageId: null,
    }),
    'ai-draft-release': () => ({}),
    // The requested page becomes the active one, because `openDraft` loads each page it has
    // created and then saves to the active page.
    load: ({ pageId }) => ({ document: documentWith(pageId) }),
    'server-status': () => ({ status: { state: 'synced' } }),
    save({ operation, importBatchId, activePageId }) {
      if (operation === 'create-page') {
        // The draft has two pages. The first is added to the existing one, and the second request
        // then finds two pages and fails, so there is something to roll back.
        if (pages.length === 2) throw codedError('drawing_document_revision_conflict');
        pages = [...pages, { id: 'page_2', importBatchId }];
      }
      // The existing page has no batch id and therefore stays.
      if (operation === 'rollback-pdf-import') pages = pages.filter((page) => page.importBatchId !== importBatchId);
      return { document: documentWith(activePageId) };
    },
  };
  vi.mocked(callDrawings).mockImplementation(async (channel, request) => {
    const answer = answers[channel.replace('drawing-document:', '')];
    return answer?.(request as never) as never;
  });
  await expect(openDraft('board', 'draft', 'missing')).rejects.toThrow('drawing_document_revision_conflict');
  expect(pages).toEqual([{ id: 'page_1' }]);
});

test.each([
  ['is deleted', 'remote_missing', 'made'],
  ['cannot be read at the moment', 'remote_unavailable', 'board_document_source_load_failed'],
])('a draft whose picture %s', async (_, failureCode, outcome) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Every picture fails to load with the code of the row. Only a deleted picture may be replaced
  // by a placeholder; the other code must stop the opening.
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ ok: false, failureCode }) });
  const image = { type: 'image', x: 0, y: 0, w: 100, h: 100, assetId: 'a'.repeat(64) };
  const page = { id: 'page_1' };
  const masterPage = { revision: 1, overlayJson: {} };
  const pageSetup = { width: 1920, height: 1080 };
  const document = { id: 'made', revision: 1, activePageId: page.id, pages: [page], masterPage, pageSetup };
  const draft = { format: 'tarvexbrd.slides.v1', pages: [{ elements: [image] }] };
  const calls: string[] = [];
  vi.mocked(callDrawings).mockImplementation(async (channel) => {
    calls.push(channel.replace('drawing-document:', ''));
    // One answer serves all requests, since each caller picks the fields it needs. `documentId:
    // null` leads to new slides.
    return { draft, documentId: null, afterPageId: null, document } as never;
  });
  // Turns a failure into its message, so that one comparison covers both rows.
  const opened = await openDraft('board', 'draft', 'missing').catch(({ message }) => message);
  expect(opened).toBe(outcome);
  // Only a finished draft is deleted on the server.
  expect(calls.at(-1)).toBe(outcome === 'made' ? 'ai-draft-finish' : 'ai-draft-release');
});

test('adds no pages to slides that somebody else is editing, and releases the draft', async () => {
  const calls: string[] = [];
  const draft = { format: 'tarvexbrd.slides.v1', pages: [{}] };
  vi.mocked(callDrawings).mockImplementation(async (channel, request) => {
    // Saves are recorded by their operation and other requests by their channel, so that a new
    // page would show up as "create-page".
    calls.push(('operation' in request && request.operation) || channel.replace('drawing-document:', ''));
    const document = { id: 'drawing_1', revision: 1, activePageId: 'page_1', pages: [{ id: 'page_1' }] };
    return { draft, documentId: document.id, afterPageId: null, document, status: { state: 'locked' } } as never;
  });
  await expect(openDraft('board', 'draft', 'missing')).rejects.toThrow('markup_edit_locked');
  expect(calls).not.toContain('create-page');
  expect(calls.at(-1)).toBe('ai-draft-release');
});
