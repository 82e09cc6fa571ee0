/*
 * Runs the document windows against fake windows and checks when a window is reused, refused,
 * asked to save or closed. The tests steer the outcome through shared variables for the clock, the
 * signed-in user and the page that edits the slides, which the injected functions read at each
 * call. All of them are reset before each test. Windows are addressed by the order in which they
 * were opened. The clock variable doesn't move real timers, so tests that wait for the timeout of
 * closeAll also need fake timers.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { WindowOptions } from '../../../desktop/contract.ts';
import { createFakeWindow } from '../window/fakeWindow.ts';
import { createDocumentWindows } from './documentWindows.ts';

type Fake = ReturnType<typeof createFakeWindow> & { id: number; focused: number; query: Record<string, string> };

const SLIDES = { space: 'personal', boardId: 'board_1', documentId: 'drawing_1' };
const PAGE = { boardId: 'board_1', pageId: 'page_1' };

let opened: Fake[];
/**
 * The page id that editHolderOf reports, or null if no window edits the slides.
 */
let holder: number | null;
let now: number;
let user: string | null;
let documents: ReturnType<typeof createDocumentWindows>;

function create(_options: WindowOptions) {
  // Ids start at 1, so a holder of 1 means the window at index 0.
  const id = opened.length + 1;
  const fake: Fake = Object.assign(createFakeWindow(), { id, focused: 0, query: {} });
  // The url must contain the mode, because closeDocument and closeAll recognize document windows
  // by it.
  const load = async (_file: string, query: Record<string, string>) => {
    fake.query = query;
    fake.page.url = `http://app.localhost/?mode=${query.mode}`;
  };
  Object.assign(fake.page, { id, load });
  Object.assign(fake.window, {
    focus: () => {
      fake.focused += 1;
    },
  });
  opened.push(fake);
  return fake.window;
}
/**
 * Gives undefined while no window is open. That is enough for calls that don't read the sender.
 */
const pageOf = (index: number) => opened[index]?.window.page as never;

beforeEach(() => {
  opened = [];
  holder = null;
  now = 0;
  user = 'mina';
  documents = createDocumentWindows({
    windows: {
      create,
      // Destroyed windows stay in this list, so the code under test has to skip them itself.
      all: () => opened.map(({ window }) => window),
      fromPage: (page) => opened.find(({ window }) => window.page === page)?.window ?? null,
    },
    developmentServer: null,
    getMainWindow: () => null,
    currentUser: () => user,
    editHolderOf: async () => holder,
    now: () => now,
  });
});

test('opens each page in one window, and keeps a PDF request until the page is ready', () => {
  expect(documents.openPageDocument({ ...PAGE, title: ' Offer ' })).toEqual({ success: true, reused: false });
  expect(opened[0]?.query).toEqual({ ...PAGE, action: 'open', title: 'Offer', mode: 'page-document' });
  expect(documents.openPageDocument({ ...PAGE, action: 'pdf' })).toEqual({ success: true, reused: true });
  // A plain open must not replace the PDF request that is still waiting.
  documents.openPageDocument(PAGE);
  expect(documents.pageDocumentReady(pageOf(0), PAGE)).toEqual({ action: 'pdf' });
  // The waiting action is handed over once. A second report must not start the PDF again.
  expect(documents.pageDocumentReady(pageOf(0), PAGE)).toEqual({ action: null });
  documents.openPageDocument({ ...PAGE, action: 'pdf' });
  expect(opened[0]?.sent).toEqual([{ channel: 'library:page-document-action', payload: { action: 'pdf' } }]);
  // The page id is the same but the board differs, so the existing window doesn't count as a
  // match.
  expect(documents.openPageDocument({ ...PAGE, boardId: 'board_2' })).toEqual({ success: true, reused: false });
});

test('opens the original page again after its window has switched to a copy', () => {
  const copy = { ...PAGE, pageId: 'page_copy' };
  documents.openPageDocument(PAGE);
  // The page reports another page id than the one it was opened for, which moves its entry to the
  // copy.
  documents.pageDocumentReady(pageOf(0), copy);
  expect(documents.openPageDocument(copy)).toEqual({ success: true, reused: true });
  expect(documents.openPageDocument(PAGE)).toEqual({ success: true, reused: false });
});

test('allows editing slides in one window only', async () => {
  const open = (action?: string) => documents.openSlideDocument({ ...SLIDES, action }, pageOf(0));
  expect(await open('check')).toEqual({ success: true, free: true });
  // Both calls wait for the holder first. The first one to continue registers its window before
  // the second one looks for it.
  expect(await Promise.all([open(), open()])).toEqual([
    { success: true, reused: false },
    { success: true, reused: true },
  ]);
  // No holder is reported yet, but the window was opened 0 ms ago and counts as editing for its
  // first 15 seconds.
  expect(await open('check')).toEqual({ success: false, error: 'open_elsewhere' });
  // The window shows other slides by now.
  now = 15_000;
  // 15000 - 0 is no longer less than 15000, so the old entry is dropped and a second window opens.
  expect(await open()).toEqual({ success: true, reused: false });
  expect(opened).toHaveLength(2);
  // The first window edits the slides, not the window that was opened for them.
  holder = 1;
  // The sender is the first window and its id is the holder, so the slides are already open in the
  // window that asks.
  expect(await open('check')).toEqual({ success: false, error: 'open_here' });
  const { focused = 0 } = opened[0] ?? {};
  // The entry belongs to the second window, but the holder is the first one. The first window is
  // focused and no third one opens.
  expect(await open()).toEqual({ success: false, error: 'open_elsewhere' });
  expect(opened[0]?.focused).toBe(focused + 1);
});

test('saves before closing, and closes a page that does not answer when asked again', () => {
  documents.openPageDocument(PAGE);
  documents.openPageDocument({ ...PAGE, pageId: 'page_2' });
  const [first, second] = opened.map(({ window }) => window);
  first?.close();
  // The close was prevented, and the page was asked to save instead.
  expect([first?.destroyed, opened[0]?.sent.at(-1)?.channel]).toEqual([false, 'library:document-close-request']);
  documents.closeDocument(pageOf(0));
  expect(first?.destroyed).toBe(true);
  second?.close();
  // The page may still be saving.
  now = 20_000;
  second?.close();
  // 20 seconds are within the limit of 25, so this attempt is prevented as well. It doesn't
  // restart the wait, which still counts from 0.
  expect(second?.destroyed).toBe(false);
  now = 26_000;
  second?.close();
  expect(second?.destroyed).toBe(true);
});

test('asks the page again after it has kept its window open because of unsaved changes', () => {
  documents.openPageDocument(PAGE);
  const { window, sent } = opened[0] as Fake;
  window.close();
  // Clears the time of the first request. Otherwise the attempt after 60 seconds would close the
  // window without asking.
  documents.keepOpen(pageOf(0));
  now = 60_000;
  window.close();
  expect([window.destroyed, sent.length]).toEqual([false, 2]);
});

test('reloads a crashed page once, and saves it again before closing', () => {
  documents.openPageDocument(PAGE);
  const { window, page, sent, emitFromPage } = opened[0] as Fake;
  page.crash();
  // Loading again ends the crashed state, so the next close asks the page instead of closing at
  // once.
  emitFromPage('did-finish-load');
  window.close();
  expect([page.reloads, window.destroyed, sent.length]).toEqual([1, false, 1]);
  // The clock hasn't moved since the first crash, so the page isn't reloaded again. It can't
  // answer, and the window closes without it.
  page.crash();
  window.close();
  expect([page.reloads, window.destroyed]).toEqual([1, true]);
});

test('the main window closes only after all documents are saved', async () => {
  documents.openPageDocument(PAGE);
  await documents.openSlideDocument(SLIDES, pageOf(0));
  documents.openPageDocument({ ...PAGE, pageId: 'page_2' });
  opened[2]?.page.crash();
  // The windows have already been asked when this call returns, so the answers below reach a
  // running request.
  const closing = documents.closeAll();
  documents.closeDocument(pageOf(0));
  documents.keepOpen(pageOf(1));
  // One window that stays open makes the whole answer false, even though the other two were
  // closed.
  expect(await closing).toBe(false);
  expect(opened.map(({ window }) => window.destroyed)).toEqual([true, false, true]);
  const again = documents.closeAll();
  documents.closeDocument(pageOf(1));
  expect(await again).toBe(true);
});

test('the main window waits until a document gives up saving, but not for a page that hangs', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  documents.openPageDocument(PAGE);
  const slow = documents.closeAll();
  await vi.advanceTimersByTimeAsync(20_000);
  // The refusal after 20 seconds comes before the timeout of 25 seconds and therefore counts.
  documents.keepOpen(pageOf(0));
  expect(await slow).toBe(false);
  const hanging = documents.closeAll();
  await vi.advanceTimersByTimeAsync(25_000);
  // Without an answer, the timeout counts as consent.
  expect(await hanging).toBe(true);
});

test('a second request to close all documents does not turn a refusal into a success', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  documents.openPageDocument(PAGE);
  // Both calls must share one run. A second run would replace the callback for the refusal, and
  // the first would then end with true at its timeout.
  const answers = Promise.all([documents.closeAll(), documents.closeAll()]);
  documents.keepOpen(pageOf(0));
  await vi.advanceTimersByTimeAsync(25_000);
  expect(await answers).toEqual([false, false]);
});

test('refuses unsafe ids, and requests while nobody is signed in', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const open = (request: object) => documents.openSlideDocument({ ...SLIDES, ...request }, pageOf(0));
  const file = { action: 'library', libraryItemId: 'item_1' };
  expect(documents.openPageDocument({ ...PAGE, pageId: '../page' })).toEqual({ success: false, error: 'invalid_page' });
  // The first id lacks the drawing_ prefix, the second file isn't a slide format, and the third
  // name contains a slash.
  for (const request of [{ documentId: 'page_1' }, { ...file, fileName: 'a.docx' }, { ...file, fileName: 'a/b.pdf' }]) {
    expect(await open(request)).toEqual({ success: false, error: 'invalid_slide' });
  }
  // The name is trimmed before the check, and an extension in capitals is accepted.
  expect(await open({ ...file, fileName: ' Deck.PPTX ' })).toEqual({ success: true, reused: false });
  user = null;
  expect(await open({})).toEqual({ success: false, error: 'auth_required' });
});
