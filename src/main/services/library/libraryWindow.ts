/**
 * The library window. It is created hidden in advance, so that the first click shows it immediately. Its content
 * belongs to one account, so it is closed when the account changes.
 */
import type { AppWindow, Desktop, Page } from '../../../desktop/contract.ts';
import { withDeadline } from '../../../shared/async/deadline.ts';
import type { LibraryCalls, LibraryEvents, LibraryTab } from '../../../shared/channels/library.ts';
import { PAGE_FILES } from '../../../shared/constants/pageFiles.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { installDevToolsShortcut } from '../../bootstrap/devTools.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { rendererWindowWebPreferences } from '../../security/rendererBridgePolicy.ts';
import { closeOnAccountChange } from '../window/accountFollow.ts';
import { reloadAfterCrash } from '../window/reloadAfterCrash.ts';
import { TITLE_BAR_THEMES } from '../window/titleBar.ts';

const LIBRARY_WINDOW = {
  title: 'My Library',
  width: 1600,
  height: 900,
  minWidth: 1000,
  minHeight: 600,
  backgroundColor: '#F7F4EE',
  titleBar: TITLE_BAR_THEMES.dark,
};
const PREWARM_DELAY_MS = 4_000;
/** After this time, the user is asked whether to close the window although files are still being added. */
const FINISH_TIMEOUT_MS = 5_000;
const OPEN_TABS: readonly unknown[] = ['projectMaterials'];

type Scheduled = { ok: true } | { ok: false; reason: string };

export interface LibraryWindowParts {
  windows: Pick<Desktop['windows'], 'create'>;
  /** Address of the development server that serves the pages, or null for the built pages. */
  developmentServer: string | null;
  getMainWindow: () => AppWindow | null;
  currentUser: () => string | null;
}

export function createLibraryWindowKeeper(parts: LibraryWindowParts) {
  const { windows, developmentServer, getMainWindow, currentUser } = parts;
  let current: { window: AppWindow; userId: string } | null = null;
  /** Resolved when all changes are saved. */
  let pending: PromiseWithResolvers<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | null = null;
  let pendingTab: LibraryTab | null = null;

  const openWindow = () => (current && !current.window.destroyed ? current : null);

  function endPending(): void {
    pending?.resolve();
    pending = null;
  }

  function create(userId: string, { show }: { show: boolean }): void {
    cancelPrewarmLibraryWindow();
    const parent = getMainWindow();
    // As a child window, it closes with the main window. Otherwise the hidden window would keep the program running.
    const window = windows.create({
      ...LIBRARY_WINDOW,
      ...rendererWindowWebPreferences('library'),
      show,
      ...(parent && { parent }),
    });
    current = { window, userId };
    endPending();
    installDevToolsShortcut(window);
    closeOnAccountChange(window, { userId, keepWhenExpired: true });
    reloadAfterCrash(window);
    window.page.on('gone', endPending);
    window.on('close', (request) => {
      // Files that are not added yet would be missing without any message, and deleted items would be back. The hidden
      // window finishes these changes.
      if (!pending) return;
      request.prevent();
      window.hide();
      sendEvent(window.page, 'library:finish-removals');
    });
    window.once('closed', () => {
      if (current?.window === window) {
        current = null;
        endPending();
      }
      schedulePrewarmLibraryWindow();
    });
    window.page.load(developmentServer ?? PAGE_FILES.app, { mode: 'library' }).catch((error: unknown) => {
      if (!window.destroyed) console.warn('[library] window failed to load:', messageOf(error));
    });
  }

  function prewarmLibraryWindow(): Scheduled {
    const userId = currentUser();
    if (!userId) return { ok: false, reason: 'not_authenticated' };
    if (openWindow()) return { ok: false, reason: 'already_open' };
    if (!getMainWindow()) return { ok: false, reason: 'main_window_unavailable' };
    create(userId, { show: false });
    return { ok: true };
  }

  function schedulePrewarmLibraryWindow({ delayMs = PREWARM_DELAY_MS, onStart = () => {} } = {}): Scheduled {
    cancelPrewarmLibraryWindow();
    if (!getMainWindow()) return { ok: false, reason: 'main_window_unavailable' };
    timer = setTimeout(() => {
      timer = null;
      try {
        if (prewarmLibraryWindow().ok) onStart();
      } catch (error) {
        console.warn('[library] prewarm failed:', messageOf(error));
      }
    }, delayMs);
    timer.unref();
    return { ok: true };
  }

  function cancelPrewarmLibraryWindow(): void {
    if (timer) clearTimeout(timer);
    timer = null;
  }

  return {
    schedulePrewarmLibraryWindow,

    openLibraryWindow({ tab }: { tab?: unknown } = {}): LibraryCalls['open-library-window']['answer'] {
      const userId = currentUser();
      if (!userId) return { ok: false, error: 'not_authenticated' };
      pendingTab = OPEN_TABS.includes(tab) ? (tab as LibraryTab) : null;
      const opened = openWindow();
      if (opened?.userId === userId) {
        const { window } = opened;
        if (pendingTab) sendEvent(window.page, 'library:select-tab', { tab: pendingTab });
        if (window.minimized) window.restore();
        window.show();
        window.focus();
        return { ok: true, prewarmed: true };
      }
      opened?.window.destroy();
      create(userId, { show: true });
      return { ok: true, prewarmed: false };
    },

    notePending(sender: Page, isPending: boolean): void {
      if (openWindow()?.window.page !== sender) return;
      if (isPending) pending ??= Promise.withResolvers();
      else endPending();
    },

    /**
     * Call this before the main window closes, because that destroys the library window. Returns false if files are still
     * being added after a few seconds.
     */
    async finishChanges(): Promise<boolean> {
      const opened = openWindow();
      if (!opened || !pending) return true;
      sendEvent(opened.window.page, 'library:finish-removals');
      const { promise } = pending;
      const deadline = { ms: FINISH_TIMEOUT_MS, code: 'library_changes_pending' };
      return withDeadline(() => promise, deadline).then(
        () => true,
        () => false,
      );
    },

    /** Returns the tab that was requested before the page was loaded. */
    takePendingLibraryTab(): LibraryTab | null {
      const tab = pendingTab;
      pendingTab = null;
      return tab;
    },

    notifyLibraryWindow(change?: LibraryEvents['library:data-changed']): void {
      const opened = openWindow();
      if (opened) sendEvent(opened.window.page, 'library:data-changed', change);
    },

    /** Called when the main window has closed. A visible library window closes with it automatically. */
    releaseLibraryWindowForShutdown(): boolean {
      cancelPrewarmLibraryWindow();
      const opened = openWindow();
      if (opened?.window.visible) return false;
      current = null;
      opened?.window.destroy();
      return opened !== null;
    },
  };
}
