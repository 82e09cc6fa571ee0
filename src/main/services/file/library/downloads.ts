/** All reads from file libraries: downloads that the user sees, and reads for the viewer and for imports. */

import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { DownloadRow } from '../../../../shared/channels/fileLibrary.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { UnfinishedFiles } from '../../storage/unfinishedFiles.ts';
import {
  type DownloadTarget,
  type LibraryServer,
  readDownloadTarget,
  requireSignedUrl,
  type SignedInScope,
} from './libraryServer.ts';
import type { HttpClient } from './partUploads.ts';
import { downloadVerifiedFile, readVerifiedBytes } from './verifiedDownload.ts';

export interface LibraryItem {
  boardId: ProjectId;
  /** The id of the file in the library. */
  id: string;
}

export interface WantedDownload extends LibraryItem {
  boardName?: string;
  /**
   * Must be an absolute path, or download refuses the whole selection.
   */
  destination: string;
  /** Uses a free name instead of replacing an existing file. */
  keepExisting?: boolean;
  readOnly?: boolean;
  /**
   * Called after the file is complete, and only if the same account is still signed in.
   */
  onWritten?: (path: string) => void;
}

/** The location of a file for the viewer: an existing copy, or a new path. */
export type ViewLocation = { reuse: string } | { destination: string; temp: string };

export interface ViewRead {
  maxBytes: number;
  signal: AbortSignal;
  onProgress: (bytes: number) => void;
  /**
   * Called after the size check and before any bytes are read, so that an existing copy can save
   * the download.
   */
  place: (file: Pick<DownloadTarget, 'sizeBytes' | 'checksumSha256'>) => Promise<ViewLocation>;
}

/**
 * One row of the download list. The state goes from queued through checking, downloading and
 * publishing to registered, or ends as failed or cancelled. It returns from checking to queued if
 * the session becomes unusable.
 */
interface Entry extends WantedDownload {
  rowId: string;
  scope: SignedInScope;
  stop: AbortController;
  state: DownloadRow['state'];
  bytes: number;
  sizeBytes: number;
  errorCode: string | null;
  /**
   * The path of the complete file, which can differ from the destination if an existing file was
   * kept.
   */
  written: string | null;
  /** Resolves when the server has allowed the download, or when the download has ended before that. */
  checked: PromiseWithResolvers<void>;
}

export type LibraryDownloads = ReturnType<typeof createDownloads>;

/**
 * Applies only to the downloads in the list. Reads for the viewer and for imports don't wait for a
 * place.
 */
const MAX_ACTIVE = 2;
const MAX_PENDING = 100;
const KEPT_FINISHED = 50;

/**
 * The items stay unknown here and are checked one by one, so that one malformed item doesn't
 * invalidate the whole answer.
 */
const previews = z.object({ previews: z.array(z.unknown()) });
const preview = z.object({ id: z.string(), url: z.string() });

/**
 * Downloads wait in entries, and pump starts them in the order in which they were added. Each run
 * writes its progress into its entry, from which rows are built. Reads for the viewer and for
 * imports bypass this queue but use the same server calls.
 */
export function createDownloads({
  server,
  fetch,
  unfinished,
  isClosing,
}: {
  server: LibraryServer;
  fetch: HttpClient;
  unfinished: UnfinishedFiles;
  isClosing: () => boolean;
}) {
  const entries = new Map<string, Entry>();
  const running = new Map<Entry, Promise<void>>();
  const viewing = new Set<AbortController>();

  // Includes queued downloads, not only those that are running.
  const countMoving = () => entries.values().reduce((sum, entry) => sum + Number(!isFinished(entry)), 0);

  function requireOpen(scope: SignedInScope): void {
    server.requireScope(scope);
    if (isClosing()) throw codedError('file_library_shutting_down');
  }

  /** Removes old finished rows, and throws if too many downloads are pending. */
  function admit(scope: SignedInScope, count: number): void {
    requireOpen(scope);
    for (const [id, entry] of entries) if (isFinished(entry) && !server.isSameAccount(entry.scope)) entries.delete(id);
    const finished = [...entries.values()].filter(isFinished);
    // A Map keeps the order of insertion, so the first rows are the oldest. With 53 finished rows,
    // slice(0, 3) selects the three to delete.
    for (const { rowId } of finished.slice(0, Math.max(0, finished.length - KEPT_FINISHED))) entries.delete(rowId);
    // With 95 pending downloads, a selection of five is accepted and one of six is refused as a
    // whole.
    if (countMoving() + count > MAX_PENDING) throw codedError('file_library_download_busy');
  }

  // Starts queued downloads until all places are taken. It must be called whenever a place, a
  // download or the session becomes available.
  function pump(): void {
    for (const entry of entries.values()) {
      // Wait while the session is temporarily unusable.
      if (isClosing() || running.size >= MAX_ACTIVE || !server.isUsable()) return;
      if (entry.state !== 'queued') continue;
      // Change the state before run starts, so that another call of pump doesn't start the same
      // entry twice.
      entry.state = 'checking';
      running.set(
        entry,
        run(entry).finally(() => {
          // Free the place first, or pump would still count this download and not start the next
          // one.
          running.delete(entry);
          pump();
        }),
      );
    }
  }

  // Errors end up in the state of the entry and in checked, so the promise in running doesn't
  // reject for a failed download.
  async function run(entry: Entry): Promise<void> {
    const { scope, boardId, id, destination, stop, keepExisting, readOnly } = entry;
    try {
      const target = await requestTarget(scope, { boardId, id });
      // The server call gets no signal, so a cancellation during the check is noticed only here.
      stop.signal.throwIfAborted();
      entry.sizeBytes = target.sizeBytes;
      entry.state = 'downloading';
      entry.checked.resolve();
      const temp = unfinished.nameFor(destination);
      const download = () =>
        downloadVerifiedFile({
          target,
          destination,
          temp,
          fetch,
          renewUrl: renewalFor(scope, { boardId, id }),
          signal: stop.signal,
          keepExisting,
          readOnly,
          // The URL is signed already, so the download doesn't need the session.
          isCurrent: () => server.isSameAccount(scope),
          onProgress: (bytes) => {
            entry.bytes = bytes;
          },
          onPublishing: () => {
            entry.state = 'publishing';
          },
        });
      entry.written = await unfinished.withTemporaryFile(temp, download);
      entry.state = 'registered';
      if (server.isSameAccount(scope)) entry.onWritten?.(entry.written);
    } catch (error) {
      // Check this first: an abort also arrives as an error, and the row must show it as
      // cancelled, not as failed.
      if (stop.signal.aborted) return cancelled(entry);
      // Without a usable session, the server can't be asked for the URL. Wait for the session.
      if (entry.state === 'checking' && !server.isUsable() && server.isSameAccount(scope)) {
        // checked stays pending, so the caller keeps waiting. A later pump, for example after an
        // account change, starts the entry again.
        entry.state = 'queued';
        return;
      }
      entry.state = 'failed';
      entry.errorCode = codeOf(error) ?? 'file_library_download_failed';
      // Has no effect if the server had already allowed the download, because a promise settles
      // only once.
      entry.checked.reject(error);
    }
  }

  function cancelled(entry: Entry): void {
    entry.state = 'cancelled';
    entry.checked.reject(codedError('file_library_download_cancelled'));
  }

  // A queued entry has no run that could notice the abort, so it ends here. For the others, run
  // sets the final state when the abort reaches it.
  function cancel(entry: Entry): void {
    if (entry.state === 'queued') cancelled(entry);
    else entry.stop.abort();
  }

  // The checked entrance for reads outside the queue. Queued downloads were checked by admit and
  // call requestTarget directly.
  async function findTarget(scope: SignedInScope, { boardId, id }: LibraryItem): Promise<DownloadTarget> {
    requireOpen(scope);
    if (!boardId || !id) throw codedError('file_library_input_invalid');
    return requestTarget(scope, { boardId, id });
  }

  async function requestTarget(scope: SignedInScope, { boardId, id }: LibraryItem): Promise<DownloadTarget> {
    return readDownloadTarget(await server.call(scope, 'transfer/download', { boardId, id }));
  }

  // Each call of the returned function asks the server for a new signed URL of the same file.
  const renewalFor = (scope: SignedInScope, item: LibraryItem) => async () => (await requestTarget(scope, item)).url;

  server.onAccountChange(() => {
    for (const entry of entries.values()) {
      if (isFinished(entry)) continue;
      if (!server.isSameAccount(entry.scope)) cancel(entry);
    }
    // Cancelled entries have made room, and the session may be usable again.
    pump();
  });

  return {
    rows: (scope: SignedInScope): DownloadRow[] =>
      [...entries.values()].filter((entry) => isOf(entry, scope)).map(rowOf),

    moving: countMoving,

    /** `checked` resolves when the server has allowed all downloads. The bytes follow later. */
    download(scope: SignedInScope, wanted: readonly WantedDownload[]): { ids: string[]; checked: Promise<unknown> } {
      // One invalid item refuses the whole selection before any row is added.
      if (wanted.some(({ id, boardId, destination }) => !id || !boardId || !files.isAbsolute(destination))) {
        throw codedError('file_library_input_invalid');
      }
      admit(scope, wanted.length);
      const added = wanted.map((download): Entry => {
        const checked = Promise.withResolvers<void>();
        const entry: Entry = {
          ...download,
          scope,
          checked,
          rowId: randomUUID(),
          stop: new AbortController(),
          state: 'queued',
          bytes: 0,
          sizeBytes: 0,
          errorCode: null,
          written: null,
        };
        entries.set(entry.rowId, entry);
        return entry;
      });
      pump();
      const checked = Promise.all(added.map((entry) => entry.checked.promise));
      // This only prevents an unhandled rejection. A caller that awaits checked still gets the
      // error.
      checked.catch(() => {}); // The rows also show errors, and most callers use only them.
      return { ids: added.map(({ rowId }) => rowId), checked };
    },

    /** Returns false if the id is not a download of this account. */
    action(scope: SignedInScope, id: string, action: string): boolean {
      // An unknown id returns false, but an action that doesn't fit the state throws, such as
      // cancelling while the file is being published.
      const entry = entries.get(id);
      if (!entry || !isOf(entry, scope)) return false;
      if (action === 'dismiss' && isFinished(entry)) entries.delete(id);
      else if (action === 'cancel' && canCancel(entry)) cancel(entry);
      else throw codedError('file_library_action_invalid');
      return true;
    },

    downloadedFile(scope: SignedInScope, id: string): string {
      const entry = entries.get(id);
      if (!entry?.written || !isOf(entry, server.requireScope(scope))) {
        throw codedError('file_library_download_not_found');
      }
      return entry.written;
    },

    async readForImport(scope: SignedInScope, item: LibraryItem, maxBytes: number): Promise<Uint8Array> {
      const target = await findTarget(scope, item);
      if (target.sizeBytes > maxBytes) throw codedError('file_library_import_too_large');
      // This signal is never aborted, because an import has no way to cancel its read.
      const { signal } = new AbortController();
      const renewUrl = renewalFor(scope, item);
      return readVerifiedBytes({ target, signal, fetch, renewUrl, isCurrent: () => server.isSameAccount(scope) });
    },

    async readForView(scope: SignedInScope, item: LibraryItem, { maxBytes, signal, onProgress, place }: ViewRead) {
      requireOpen(scope);
      const stop = new AbortController();
      // Either the caller or stop can end the read.
      const stopped = AbortSignal.any([signal, stop.signal]);
      viewing.add(stop);
      try {
        const target = await findTarget(scope, item);
        if (target.sizeBytes > maxBytes) throw codedError('file_library_view_too_large');
        stopped.throwIfAborted();
        const { sizeBytes, checksumSha256 } = target;
        const chosen = await place({ sizeBytes, checksumSha256 });
        // Choosing the place can take time, so check again before the download starts.
        stopped.throwIfAborted();
        const isCurrent = () => server.isSameAccount(scope);
        const renewUrl = renewalFor(scope, item);
        const read = { target, fetch, renewUrl, signal: stopped, isCurrent, onProgress };
        const file = 'reuse' in chosen ? chosen.reuse : await downloadVerifiedFile({ ...chosen, ...read });
        return { sizeBytes, checksumSha256, file };
      } finally {
        viewing.delete(stop);
      }
    },

    async previewTargets(scope: SignedInScope, boardId: ProjectId, ids: readonly string[]) {
      requireOpen(scope);
      const answer = await server.call(scope, 'transfer/previews', { boardId, ids });
      // An answer of the wrong shape counts as an empty list, while a failed call still throws.
      return (previews.safeParse(answer).data?.previews ?? []).flatMap((entry) => {
        const { data } = preview.safeParse(entry);
        try {
          return data ? [{ id: data.id, url: requireSignedUrl(data.url) }] : [];
        } catch {
          return []; // One invalid URL must not hide the other images.
        }
      });
    },

    fillPreview(scope: SignedInScope, item: LibraryItem, webp: Uint8Array): Promise<unknown> {
      requireOpen(scope);
      return server.call(scope, 'transfer/previewFill', { ...item, preview: Buffer.from(webp).toString('base64') });
    },

    async stop(): Promise<void> {
      for (const entry of entries.values()) if (!isFinished(entry)) cancel(entry);
      for (const view of viewing) view.abort();
      // Waits for the listed downloads to finish their cleanup. Reads for the viewer are aborted
      // above but not awaited.
      await Promise.all(running.values());
    },
  };
}

/**
 * The generation must match too, so the same user id alone doesn't give access to a row.
 */
function isOf({ scope }: Entry, { userId, generation }: SignedInScope): boolean {
  return scope.userId === userId && scope.generation === generation;
}

function isFinished({ state }: Pick<Entry, 'state'>): boolean {
  return state === 'registered' || state === 'failed' || state === 'cancelled';
}

/**
 * Publishing is left out, so the user can't cancel at that stage.
 */
function canCancel({ state }: Pick<Entry, 'state'>): boolean {
  return state === 'queued' || state === 'checking' || state === 'downloading';
}

function rowOf(entry: Entry): DownloadRow {
  const { rowId, boardId, boardName = '', destination, written, state, bytes, sizeBytes, errorCode } = entry;
  return {
    id: rowId,
    boardId,
    boardName: boardName.slice(0, 200),
    state,
    bytes,
    sizeBytes,
    errorCode,
    // The actual name of the file.
    fileName: files.basename(written ?? destination),
    canCancel: canCancel(entry),
    canDismiss: isFinished(entry),
    canShow: written !== null,
  };
}
