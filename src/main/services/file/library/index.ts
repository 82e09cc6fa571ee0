/** The channels of the file library. Paths, signed URLs and bytes stay in the main process. */
import { randomUUID } from 'node:crypto';
import { privateTempFolder } from '../../../../desktop/application/privateFolder.ts';
import type { AppWindow, ChannelEvent, Desktop } from '../../../../desktop/contract.ts';
import type {
  FileLibraryCalls,
  LibraryAnswer,
  LibraryScope,
  UploadAnswer,
} from '../../../../shared/channels/fileLibrary.ts';
import { IPC_CHANNELS } from '../../../../shared/constants/ipcChannels.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { isOfficeDesktopEnabled } from '../../../../shared/office/officeDesktopSwitch.ts';
import type { AppChannels } from '../../../bridge/channels.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { httpFetch } from '../../../utils/http.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { unfinishedFiles } from '../../storage/unfinishedFiles.ts';
import { isChosenFile } from '../localFileAccess.ts';
import { makeCardPicture } from './cardPicture.ts';
import { createCardPictures } from './cardPictures.ts';
import { sortChosenFiles } from './chosenFiles.ts';
import { downloadNameOf, freeDownloadPath } from './downloadNames.ts';
import { createFileLibrary, type FileLibrary } from './fileLibrary.ts';
import { createFileViews } from './fileViews.ts';
import { importRuleOf } from './importedFiles.ts';
import { createLibraryServer, type SignedInScope } from './libraryServer.ts';
import { createTransferJournal } from './transferJournal.ts';

export type FileLibraryHost = Pick<Desktop, 'dialogs' | 'windows' | 'shell' | 'schemes'>;

const VIEW_SCHEME = 'tarvexbrd-view';
const ALL_FILES = [{ name: 'Files', extensions: ['*'] }];
const MAX_QUEUED_AT_ONCE = 20;
const MAX_SELECTED = 100;

let library: FileLibrary | null = null;

/** Functions for closing the main window. They also work before the library has started. */
export const fileLibraryShutdown = {
  movingUploads: () => library?.movingUploads() ?? 0,
  movingDownloads: () => library?.movingDownloads() ?? 0,
  prepareForShutdown: async ({ mainLeaseFence }: { mainLeaseFence: { deadlineAt: number } }) =>
    library ? library.prepareForShutdown(mainLeaseFence.deadlineAt) : { ready: true as const },
};

export function registerFileLibraryHandlers(channels: AppChannels, host: FileLibraryHost): void {
  const { FILE_LIBRARY } = IPC_CHANNELS;
  const { dialogs, windows, shell, schemes } = host;
  const server = createLibraryServer();
  const open = createFileLibrary({
    server,
    fetch: httpFetch,
    journal: createTransferJournal(PATHS.FILE_TRANSFER_DIR()),
    unfinished: unfinishedFiles,
    makePreview: (source) => makeCardPicture(source.sourcePath, source),
  });
  library = open;
  const { downloads } = open;

  let pictures: ReturnType<typeof createCardPictures> | null = null;
  /**
   * Created when it is first needed, so that a program run without the library does not read the folder of thumbnails.
   */
  function cardPictures() {
    pictures ??= createCardPictures({ server, downloads, fetch: httpFetch, folder: PATHS.FILE_PREVIEW_DIR() });
    return pictures;
  }
  const views = createFileViews({
    server,
    downloads,
    folder: PATHS.FILE_VIEW_DIR(),
    addressOf: (key) => schemes.pageAddress(`${VIEW_SCHEME}://file/${key}`),
    onViewed: (...viewed) => {
      cardPictures()
        .fill(...viewed)
        .catch((error) => console.warn('[file-library] no card picture was stored:', codeOf(error)));
    },
  });
  schemes.handle(VIEW_SCHEME, (request) =>
    URL.parse(request.url)?.host === 'preview' ? cardPictures().handle(request) : views.handle(request),
  );

  /** Refuses calls from a window that belongs to an earlier sign-in. */
  function requireAccount(scope: LibraryScope | undefined): SignedInScope {
    const current = server.capture(scope?.userId);
    if (current.generation !== scope?.generation) throw codedError('file_library_account_changed');
    return current;
  }

  async function upload(
    { scope, paths, ...place }: FileLibraryCalls['file-library:drop-upload']['argument'],
    isChosen: (path: string) => boolean,
  ): Promise<UploadAnswer> {
    const account = requireAccount(scope);
    const isOfficeEnabled = isOfficeDesktopEnabled(process.env);
    const { accepted, counts, leftOut } = await sortChosenFiles(paths, { isOfficeEnabled, isChosen });
    const ids: string[] = [];
    const fitting = accepted.slice(0, await open.uploads.countFreeRows(account));
    // Any number of files can be selected in the dialog, but the queue takes only a limited number at once.
    for (let from = 0; from < fitting.length; from += MAX_QUEUED_AT_ONCE) {
      const some = fitting.slice(from, from + MAX_QUEUED_AT_ONCE);
      ids.push(...(await open.enqueue(account, { ...place, paths: some })));
    }
    const tooMany = accepted.slice(fitting.length).map((path) => files.basename(path));
    return {
      ids,
      ...counts,
      ...(tooMany[0] && { full: tooMany.length, firstLeftOut: tooMany[0] }),
      leftOut: [...leftOut, ...tooMany],
    };
  }

  const windowOf = ({ sender }: ChannelEvent): AppWindow | null => windows.fromPage(sender);

  channels.handle(
    FILE_LIBRARY.SNAPSHOT,
    answer(({ userId, watching }) => open.snapshot(userId, watching === true)),
  );
  channels.handle(
    FILE_LIBRARY.REQUEST,
    answer(({ scope, action, body }) => open.request(scope, action, body)),
  );

  channels.handle(
    FILE_LIBRARY.PICK_UPLOAD,
    answer(async (target, event) => {
      requireAccount(target.scope);
      const paths = await dialogs.open({ window: windowOf(event), multiple: true, filters: ALL_FILES });
      return paths.length === 0 ? { ids: [] } : upload({ ...target, paths }, () => true);
    }),
  );

  channels.handle(
    FILE_LIBRARY.DROP_UPLOAD,
    answer(async (target) => {
      requireAccount(target.scope);
      const { paths } = target;
      const isValid =
        Array.isArray(paths) &&
        paths.length >= 1 &&
        paths.length <= MAX_QUEUED_AT_ONCE &&
        paths.every((path) => typeof path === 'string' && files.isAbsolute(path));
      if (!isValid) throw codedError('file_library_input_invalid');
      // A page can name any path, but only files that the user has dropped or selected may be uploaded.
      return upload(target, isChosenFile);
    }),
  );

  channels.handle(
    FILE_LIBRARY.ACTION,
    answer(async ({ scope, id, action }, event) => {
      const account = requireAccount(scope);
      if (action === 'show') {
        const path = downloads.downloadedFile(account, id);
        if (!(await files.exists(path))) throw codedError('file_library_download_missing');
        shell.showInFolder(path);
        return { shown: true };
      }
      if (action !== 'reselect') {
        await open.action(account, id, action);
        return null;
      }
      const [path] = await dialogs.open({ window: windowOf(event), filters: ALL_FILES });
      if (path) await open.action(requireAccount(scope), id, 'resume', path);
      return null;
    }),
  );

  channels.handle(
    FILE_LIBRARY.DOWNLOAD,
    answer(async (request, event) => {
      const { scope, boardId, boardName, id, fileName, waitForCheck } = request;
      const account = requireAccount(scope);
      const name = downloadNameOf(fileName);
      const item = { boardId, boardName, id };
      if (request.open === true) {
        if (!name) throw codedError('file_library_name_invalid');
        const destination = files.join(privateTempFolder('tarvexbrd-library-open'), randomUUID(), name);
        const onWritten = (path: string) => void shell.openPath(path);
        // Nobody would find edits in the temporary folder again. A read-only file makes the other program ask where to
        // save them.
        const { checked } = downloads.download(account, [{ ...item, destination, onWritten, readOnly: true }]);
        if (waitForCheck === true) await checked;
        return { accepted: true, opening: true };
      }
      const destination = await dialogs.save({ window: windowOf(event), defaultPath: name ?? 'download' });
      if (!destination) return { cancelled: true };
      const { checked } = downloads.download(requireAccount(scope), [{ ...item, destination }]);
      if (waitForCheck === true) await checked;
      return { accepted: true };
    }),
  );

  channels.handle(
    FILE_LIBRARY.DOWNLOAD_MANY,
    answer(async ({ scope, items, ...target }, event) => {
      requireAccount(scope);
      const isValid = Array.isArray(items) && items.length >= 1 && items.length <= MAX_SELECTED;
      if (!isValid) throw codedError('file_library_input_invalid');
      const [folder] = await dialogs.open({ window: windowOf(event), folder: true });
      if (!folder) return { cancelled: true };
      const taken = new Set<string>();
      const wanted = [];
      for (const { id, fileName, ...own } of items) {
        const destination = await freeDownloadPath(folder, fileName, taken);
        const { boardId, boardName } = own.boardId ? own : target;
        wanted.push({ id, boardId: boardId ?? '', boardName, destination, keepExisting: true });
      }
      return { ids: downloads.download(requireAccount(scope), wanted).ids };
    }),
  );

  channels.handle(
    FILE_LIBRARY.READ_FOR_MARKUP,
    answer(async ({ scope, boardId, id, kind = 'pdf' }) => {
      const { maxBytes, mismatch, matches } = importRuleOf(kind);
      const bytes = await downloads.readForImport(requireAccount(scope), { boardId, id }, maxBytes);
      if (!(await matches(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)))) throw codedError(mismatch);
      requireAccount(scope);
      return { bytes, kind };
    }),
  );

  channels.handle(
    FILE_LIBRARY.VIEW_OPEN,
    answer(({ scope, boardId, id, fileName, fillPreview }) =>
      views.start(requireAccount(scope), { boardId, id, fileName, fillPreview: fillPreview === true }),
    ),
  );
  channels.handle(
    FILE_LIBRARY.VIEW_STATUS,
    answer(({ scope, viewId }) => views.status(scope, viewId)),
  );
  channels.handle(
    FILE_LIBRARY.VIEW_CANCEL,
    answer(({ scope, viewId }) => {
      views.cancel(scope, viewId);
      return { cancelled: true };
    }),
  );
  channels.handle(
    FILE_LIBRARY.PREVIEWS,
    answer(async ({ userId, items, cachedOnly }) => {
      const ready = await cardPictures().ensure(server.capture(userId), items, { cachedOnly: cachedOnly === true });
      return { ready: ready.map((id) => ({ id, url: schemes.pageAddress(`${VIEW_SCHEME}://preview/${id}`) })) };
    }),
  );
}

/** Returns errors to the pages as answers with a code. */
function answer<Argument, Value>(work: (argument: Argument, event: ChannelEvent) => Value | Promise<Value>) {
  return async (argument: Argument, event: ChannelEvent): Promise<LibraryAnswer<Value>> => {
    try {
      return { ok: true, value: await work(argument, event) };
    } catch (error) {
      const code = codeOf(error);
      if (!code || code.startsWith('file_library_journal')) console.error('[file-library] a call failed:', error);
      return { ok: false, code: code ?? 'file_library_request_failed' };
    }
  };
}
