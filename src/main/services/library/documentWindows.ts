/**
 * Opens windows that show one page or one set of slides, in addition to the main window. Slides can be edited in one
 * window only, so the window that already edits them is brought to the front.
 */

import type { AppWindow, Desktop, Page } from '../../../desktop/contract.ts';
import type { LibraryCalls, PageDocumentAction } from '../../../shared/channels/library.ts';
import { PAGE_FILES } from '../../../shared/constants/pageFiles.ts';
import type { DrawingSpace } from '../../../shared/drawing/drawingDocument.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { slideExtensionOf } from '../../../shared/files/slideSources.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { installDevToolsShortcut } from '../../bootstrap/devTools.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { rendererWindowWebPreferences } from '../../security/rendererBridgePolicy.ts';
import { closeOnAccountChange } from '../window/accountFollow.ts';
import { reloadAfterCrash } from '../window/reloadAfterCrash.ts';

export interface DocumentWindowParts {
  windows: Pick<Desktop['windows'], 'all' | 'create' | 'fromPage'>;
  developmentServer: string | null;
  getMainWindow: () => AppWindow | null;
  currentUser: () => string | null;
  /** Returns the id of the window page that edits the slides. */
  editHolderOf: (request: object) => Promise<number | null>;
  now?: () => number;
}

interface Opened {
  window: AppWindow;
  userId: string;
}

interface OpenedPage extends Opened {
  boardId: ProjectId;
  isReady: boolean;
  pending: PageDocumentAction | null;
}

interface OpenedSlides extends Opened {
  openedAt: number;
}

type SlidesAnswer = LibraryCalls['library:open-slide-document']['answer'];

const PAGE_WINDOW = { width: 980, height: 1000, minWidth: 640, minHeight: 480 };
const SLIDE_WINDOW = { width: 1280, height: 860, minWidth: 800, minHeight: 560 };
/** The time that a new window needs before it counts as editing its slides. */
const OPENING_MS = 15_000;
/**
 * If the page has not answered after this time, its window is closed without it: at the next attempt, or together with
 * the main window. Longer than the 20 seconds after which a page gives up saving, for example because an image is still
 * being uploaded. Otherwise the window would close before the user is asked.
 */
const SAVE_TIMEOUT_MS = 25_000;
const LONGEST_TITLE = 120;
const LONGEST_FILE_NAME = 255;

const PLAIN_ID = /^[\w-]{1,200}$/;
const SLIDES_ID = /^drawing_[\w-]{1,200}$/;
const PLAIN_FILE_NAME = /^[^/\u0000-\u001f]{1,250}\.\w+$/;

export function createDocumentWindows({
  windows,
  developmentServer,
  getMainWindow,
  currentUser,
  editHolderOf,
  now = Date.now,
}: DocumentWindowParts) {
  const pages = new Map<string, OpenedPage>();
  const slides = new Map<string, OpenedSlides>();
  /** When each window was asked to close, until its page answers. */
  const closeRequests = new WeakMap<AppWindow, number>();
  /** Called if a window stays open that should close together with the main window. */
  const onKeptOpen = new WeakMap<AppWindow, () => void>();
  let closingAll: Promise<boolean> | null = null;

  function create(
    role: 'pageDocument' | 'slideDocument',
    userId: string,
    { title, ...query }: Record<string, string>,
  ): AppWindow {
    const parent = getMainWindow();
    const isPage = role === 'pageDocument';
    const window = windows.create({
      ...(isPage ? PAGE_WINDOW : SLIDE_WINDOW),
      ...rendererWindowWebPreferences(role),
      title: title || 'Tarvexbrd',
      backgroundColor: '#F7F4EE',
      ...(parent && { parent }),
    });
    installDevToolsShortcut(window);
    closeOnAccountChange(window, { userId, keepWhenExpired: true });
    saveBeforeClose(window);
    reloadAfterCrash(window, { now });
    const address = { ...query, ...(title && { title }), mode: isPage ? 'page-document' : 'slide-document' };
    window.page.load(developmentServer ?? PAGE_FILES.app, address).catch((error: unknown) => {
      if (!window.destroyed) console.warn('[library] a document window failed to load:', messageOf(error));
    });
    return window;
  }

  /** Asks the page to save its document. The page then requests that the window is closed. */
  function saveBeforeClose(window: AppWindow): void {
    window.on('close', (request) => {
      const askedAt = closeRequests.get(window) ?? now();
      if (now() - askedAt > SAVE_TIMEOUT_MS) return;
      request.prevent();
      closeRequests.set(window, askedAt);
      sendEvent(window.page, 'library:document-close-request');
    });
    // A page that has crashed can't answer until it is reloaded.
    window.page.on('gone', () => closeRequests.set(window, Number.NEGATIVE_INFINITY));
    window.page.on('did-finish-load', () => closeRequests.delete(window));
  }

  /** Returns false if the window stays open. A page that hangs doesn't prevent the program from quitting. */
  function closeWithMainWindow(window: AppWindow): Promise<boolean> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, SAVE_TIMEOUT_MS, true);
      window.once('closed', () => {
        clearTimeout(timer);
        resolve(true);
      });
      onKeptOpen.set(window, () => {
        clearTimeout(timer);
        resolve(false);
      });
      window.close();
    });
  }

  async function closeAllOpened(): Promise<boolean> {
    const opened = windows.all().filter(({ destroyed, page }) => !destroyed && isDocumentPage(page));
    return (await Promise.all(opened.map(closeWithMainWindow))).every(Boolean);
  }

  function remember<Entry extends Opened>(map: Map<string, Entry>, key: string, entry: Entry): void {
    map.set(key, entry);
    entry.window.once('closed', () => {
      if (map.get(key) === entry) map.delete(key);
    });
  }

  function openNewSlides(key: string, userId: string, query: Record<string, string>): SlidesAnswer {
    remember(slides, key, { window: create('slideDocument', userId, query), userId, openedAt: now() });
    return { success: true, reused: false };
  }

  const isOpening = ({ openedAt }: OpenedSlides) => now() - openedAt < OPENING_MS;

  function focusHolder(holder: number): void {
    const window = windows.all().find(({ page, destroyed }) => !destroyed && page.id === holder);
    if (window) bringToFront(window);
  }

  return {
    openPageDocument(request: unknown): LibraryCalls['library:open-page-document']['answer'] {
      const userId = currentUser();
      if (!userId) return { success: false, error: 'auth_required' };
      const { boardId, pageId, action: wanted, title } = recordOf(request);
      const action: PageDocumentAction = wanted === 'pdf' ? 'pdf' : 'open';
      if (!isId(boardId) || !isId(pageId)) return { success: false, error: 'invalid_page' };
      const opened = liveEntry(pages, pageId);
      if (opened?.userId === userId && opened.boardId === boardId) {
        bringToFront(opened.window);
        if (opened.isReady) sendEvent(opened.window.page, 'library:page-document-action', { action });
        else if (action === 'pdf' || !opened.pending) opened.pending = action;
        return { success: true, reused: true };
      }
      opened?.window.close();
      const window = create('pageDocument', userId, { boardId, pageId, action, title: titleOf(title) });
      remember(pages, pageId, { window, userId, boardId, isReady: false, pending: null });
      return { success: true, reused: false };
    },

    /** Returns the action that was requested while the page was loading. */
    pageDocumentReady(
      sender: Page,
      shown: { boardId: ProjectId; pageId: string },
    ): { action: PageDocumentAction | null } {
      const found = [...pages].find(([, { window }]) => !window.destroyed && window.page === sender);
      if (!found) return { action: null };
      const [firstPageId, opened] = found;
      const { pending: action } = opened;
      Object.assign(opened, { isReady: true, pending: null, boardId: shown.boardId });
      // After "Keep both", the window shows the copy. Opening the original must not bring the copy to the front.
      if (shown.pageId !== firstPageId) {
        pages.delete(firstPageId);
        remember(pages, shown.pageId, opened);
      }
      return { action };
    },

    async openSlideDocument(request: unknown, sender: Page): Promise<SlidesAnswer> {
      const userId = currentUser();
      if (!userId) return { success: false, error: 'auth_required' };
      const { space: wantedSpace, boardId, documentId, action, title, libraryItemId, fileName } = recordOf(request);
      const space = wantedSpace === 'team' ? 'team' : 'personal';
      if (!isId(boardId)) return { success: false, error: 'invalid_slide' };
      const query = { space, boardId, title: titleOf(title) };

      if (action === 'library') {
        const name = textOf(fileName).trim().slice(0, LONGEST_FILE_NAME);
        const isSlideSource = PLAIN_FILE_NAME.test(name) && slideExtensionOf(name) !== null;
        if (!isId(libraryItemId) || !isSlideSource) return { success: false, error: 'invalid_slide' };
        const key = [space, boardId, 'library', libraryItemId].join(':');
        const opened = liveEntry(slides, key);
        if (opened?.userId !== userId || !isOpening(opened)) {
          return openNewSlides(key, userId, { ...query, libraryItemId, fileName: name });
        }
        bringToFront(opened.window);
        return { success: true, reused: true };
      }

      if (typeof documentId !== 'string' || !SLIDES_ID.test(documentId)) {
        return { success: false, error: 'invalid_slide' };
      }
      const documentSpace: DrawingSpace = space === 'team' ? { kind: 'team', boardId } : { kind: 'personal' };
      const holder = await editHolderOf({ id: documentId, documentSpace, expectedAccountUserId: userId });
      // There must be no `await` from here on. Otherwise two simultaneous requests could open two windows.
      const key = [space, boardId, documentId].join(':');
      const opened = liveEntry(slides, key);
      const isOwn = opened?.userId === userId;

      if (action === 'check') {
        if (holder === null && opened && isOwn && isOpening(opened)) {
          bringToFront(opened.window);
          return { success: false, error: 'open_elsewhere' };
        }
        if (holder === null) return { success: true, free: true };
        // Two screens in one window could both edit the slides, and the later save would overwrite the other one.
        if (holder === sender.id) return { success: false, error: 'open_here' };
        focusHolder(holder);
        return { success: false, error: 'open_elsewhere' };
      }
      if (opened && !isOwn) opened.window.close();
      if (opened && isOwn) {
        if (holder === opened.window.page.id || (holder === null && isOpening(opened))) {
          bringToFront(opened.window);
          return { success: true, reused: true };
        }
        // That window shows other slides by now.
        slides.delete(key);
      }
      if (holder !== null) {
        focusHolder(holder);
        return { success: false, error: 'open_elsewhere' };
      }
      return openNewSlides(key, userId, { ...query, documentId });
    },

    /**
     * Closes a document window at the request of its page, which has saved its document. Other windows are not closed.
     */
    closeDocument(sender: Page): void {
      if (isDocumentPage(sender)) windows.fromPage(sender)?.destroy();
    },

    /**
     * The page can't save its document and asks the user. It has answered the request, so a later one must not close the
     * window without it.
     */
    keepOpen(sender: Page): void {
      const window = windows.fromPage(sender);
      if (!window) return;
      closeRequests.delete(window);
      bringToFront(window);
      onKeptOpen.get(window)?.();
    },

    /**
     * Call this before the main window closes, because that destroys the document windows. Returns false if a document
     * can't be saved. Its window then asks the user, and the main window has to stay open.
     */
    closeAll(): Promise<boolean> {
      // The user may click "Sign out" again while a document is still being saved. Both calls need the same answer.
      closingAll ??= closeAllOpened().finally(() => {
        closingAll = null;
      });
      return closingAll;
    },
  };
}

function liveEntry<Entry extends Opened>(map: ReadonlyMap<string, Entry>, key: string): Entry | null {
  const entry = map.get(key);
  return entry && !entry.window.destroyed ? entry : null;
}

function isDocumentPage({ url }: Page): boolean {
  return /[?&]mode=(?:page|slide)-document/.test(url);
}

function bringToFront(window: AppWindow): void {
  if (window.minimized) window.restore();
  window.focus();
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && PLAIN_ID.test(value);
}

function titleOf(value: unknown): string {
  return textOf(value).trim().slice(0, LONGEST_TITLE);
}
