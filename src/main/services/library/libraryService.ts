/** The library service for the rest of the program. The modules for items are loaded with the first request. */
import type { AppWindow, Desktop } from '../../../desktop/contract.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type AppChannels, sendEvent } from '../../bridge/channels.ts';
import { getDb } from '../../db/index.ts';
import { authSessionProvider, userIdOf } from '../../supabase/auth/authSessionProvider.ts';
import { drawingDocuments } from '../drawing/drawingDocuments.ts';
import { createBoardCanvasTransferRelay } from './boardCanvasTransferRelay.ts';
import { createDocumentWindows } from './documentWindows.ts';
import type { LibraryOperations } from './libraryCoordinator.ts';
import { createLibraryWindowKeeper } from './libraryWindow.ts';
import { createProjectCatalog, projectKindOf } from './projectCatalog.ts';

export interface LibraryServiceParts {
  desktop: Pick<Desktop, 'windows' | 'dialogs'>;
  developmentServer: string | null;
  /** Returns null before the window is created and after it is closed. */
  getMainWindow: () => AppWindow | null;
}

/** Each channel calls the coordinator's operation of the same name. */
const ITEM_CHANNELS: readonly (keyof LibraryOperations)[] = [
  'library:get-all',
  'library:list-folders',
  'library:item-counts',
  'library:list-items',
  'library:save-item',
  'library:add-folder',
  'library:rename-folder',
  'library:rename-item',
  'library:delete-folder',
  'library:delete-item',
  'library:move-item',
  'library:send-to-board',
  'library:write-temp-glb',
  'library:set-favorite',
  'library:read-thumb',
  'library:get-asset-path',
  'library:read-asset',
  'library:export-item',
  'library:scan-broken-items',
  'library:download-online-item',
];

/**
 * The windows, relay and catalog exist from the start, while the repository and coordinator are
 * created by the first request on one of `ITEM_CHANNELS`. `register` connects them all to the
 * channels.
 */
export function createLibraryService({ desktop, developmentServer, getMainWindow }: LibraryServiceParts) {
  // A function rather than a value, so that each call sees who is signed in at that moment.
  const currentUser = () => userIdOf(authSessionProvider.getCurrentSession());
  // The coordinator must get this same relay, because `register` passes the results that pages
  // send back to it.
  const relay = createBoardCanvasTransferRelay();
  const catalog = createProjectCatalog({ currentUser });
  const window = createLibraryWindowKeeper({
    windows: desktop.windows,
    developmentServer,
    getMainWindow,
    currentUser,
  });
  const documents = createDocumentWindows({
    windows: desktop.windows,
    developmentServer,
    getMainWindow,
    currentUser,
    editHolderOf: async (request) => (await drawingDocuments()).editHolderOf({ ...request }),
  });
  // Holds the promise rather than the result, so that requests arriving while the modules load
  // share one repository. Its asset locks work only within one instance.
  let opened: Promise<LibraryOperations> | null = null;

  async function open(): Promise<LibraryOperations> {
    const [{ createLibraryCoordinator }, { createLibraryRepository }] = await Promise.all([
      import('./libraryCoordinator.ts'),
      import('./libraryRepository.ts'),
    ]);
    const { notifyLibraryWindow } = window;
    // The service calls `getDb` only here and in `migrate`, so creating it doesn't need the
    // database yet.
    const repository = createLibraryRepository(getDb());
    return createLibraryCoordinator({
      repository,
      currentUser,
      getMainWindow,
      notifyLibraryWindow,
      relay,
      host: desktop,
    });
  }

  // Throws instead of answering, unlike the checks for the project and the main window, which
  // return `success: false`.
  function requireUser(): string {
    const userId = currentUser();
    if (!userId) throw codedError('not_authenticated');
    return userId;
  }

  return {
    relay,

    // Loads only the module for files and leaves the repository to the first request.
    async init(): Promise<void> {
      await (await import('./libraryFiles.ts')).ensureLibraryFolders();
    },
    migrate: async () => (await import('./olderLibrary.ts')).importOlderLibrary(getDb()),

    register(channels: AppChannels): void {
      for (const name of ITEM_CHANNELS) {
        channels.handle(name, async (argument, event) => {
          // No `await` stands between the test and the assignment, so a second request can't start
          // another `open`.
          opened ??= open();
          // TypeScript can't pair the argument type with `name` inside a loop over many channels,
          // hence the casts to `never`. The type of `ITEM_CHANNELS` ensures that each name is an
          // operation.
          return (await opened)[name](argument as never, event) as never;
        });
      }
      channels.on('library:add-to-canvas-result', (payload, { sender }) =>
        relay.handleBoardCanvasTransferResult(payload, sender),
      );

      channels.on('library:pending-changes', ({ isPending }, { sender }) => window.notePending(sender, isPending));
      channels.handle('open-library-window', (options) => window.openLibraryWindow(options));
      channels.handle('library:open-page-document', (request) => documents.openPageDocument(request));
      channels.handle('library:page-document-ready', (shown, { sender }) => documents.pageDocumentReady(sender, shown));
      channels.handle('library:open-slide-document', (request, { sender }) =>
        documents.openSlideDocument(request, sender),
      );
      channels.handle('library:close-document', (_nothing, { sender }) => documents.closeDocument(sender));
      channels.handle('library:keep-document-open', (_nothing, { sender }) => documents.keepOpen(sender));
      channels.handle('library:take-pending-tab', () => window.takePendingLibraryTab());
      channels.handle('library:open-project', (link) => {
        // Comes before the check of the link, so a signed-out user gets this error whatever was
        // sent.
        requireUser();
        // A missing link gives undefined ids, which are refused below as `invalid_project`.
        const { projectId, boardId, kind } = link ?? {};
        const isNamed = (id: unknown) => typeof id === 'string' && id !== '';
        if (!isNamed(projectId) || !isNamed(boardId)) return { success: false, error: 'invalid_project' };
        const main = getMainWindow();
        if (!main) return { success: false, error: 'Main window not found' };
        // Only the two checked ids and the kind returned by `projectKindOf` are sent on; other
        // fields of the link are dropped.
        sendEvent(main.page, 'library:open-project-request', { projectId, boardId, kind: projectKindOf(kind) });
        if (main.minimized) main.restore();
        main.focus();
        return { success: true };
      });
      channels.handle('library:project-catalog', () => {
        const userId = requireUser();
        const main = getMainWindow();
        return main ? catalog.readProjectCatalog(userId, main) : { success: false, error: 'Main window not found' };
      });
      // Must reach the same `catalog` object as the request above, which hands the main window to
      // `readProjectCatalog`.
      channels.on('library:project-catalog-reply', (reply, { sender }) => catalog.receiveProjectCatalog(reply, sender));
    },

    closeDocumentWindows: documents.closeAll,
    finishLibraryChanges: window.finishChanges,
    schedulePrewarmWindow: window.schedulePrewarmLibraryWindow,
    releaseWindowForShutdown: window.releaseLibraryWindowForShutdown,
  };
}
