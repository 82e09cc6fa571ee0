/**
 * Provides files of the library to the program's own viewer. Each file is downloaded to a separate folder and served to
 * windows with a random key, which is valid until the account changes or the program ends.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { SchemeAnswer, SchemeRequest } from '../../../../desktop/contract.ts';
import { answerWithFile } from '../../../../desktop/system/fileAnswer.ts';
import type { LibraryView } from '../../../../shared/channels/fileLibrary.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LibraryViewFormat, libraryViewFormat } from '../../../../shared/fileLibrary/viewFormats.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { LibraryDownloads, LibraryItem, ViewLocation } from './downloads.ts';
import type { DownloadTarget, LibraryServer, SignedInScope } from './libraryServer.ts';

export interface FileViewsOptions {
  server: LibraryServer;
  downloads: Pick<LibraryDownloads, 'readForView'>;
  /** Contains nothing else. Its content is deleted at each start. */
  folder: string;
  /** Returns the URL from which windows load the file with this key. */
  addressOf: (key: string) => string;
  /** Called for photos that have no thumbnail yet. */
  onViewed?: (
    scope: SignedInScope,
    item: LibraryItem & { fileName: string },
    fetched: { file: string; sizeBytes: number },
  ) => void;
  maxBytes?: number;
}

export interface ViewRequest extends LibraryItem {
  fileName: string;
  fillPreview: boolean;
}

interface CachedFile {
  key: string;
  file: string;
  sizeBytes: number;
  checksumSha256: string;
  mime: string;
  scope: SignedInScope;
}

interface View extends LibraryView {
  scope: SignedInScope;
  stop: AbortController;
}

const KEPT_VIEWS = 20;
const KEY = /^[0-9a-f]{48}$/;
/**
 * A vector drawing from another user could contain scripts, which would run with the permissions of the program's
 * pages.
 */
const NO_SCRIPTS = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; sandbox";

export function createFileViews({
  server,
  downloads,
  folder,
  addressOf,
  onViewed,
  maxBytes = 3 * 1024 ** 3,
}: FileViewsOptions) {
  /** Keys are account, board and file, ordered by last use, the oldest first. */
  const cache = new Map<string, CachedFile>();
  const views = new Map<string, View>();
  // The keys of an earlier run are gone, so nobody can open its files anymore.
  const emptied = files
    .removeDir(folder)
    .catch((error) => console.warn('[file-library] the viewed files could not be deleted:', messageOf(error)));

  function touch(cacheKey: string, cached: CachedFile): void {
    cache.delete(cacheKey);
    cache.set(cacheKey, cached);
  }

  function drop(cacheKey: string): void {
    const cached = cache.get(cacheKey);
    cache.delete(cacheKey);
    if (cached) files.removeDir(files.dirname(cached.file)).catch(() => {}); // A later start deletes it.
  }

  function trim(spared: string): void {
    let total = cache.values().reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
    for (const [cacheKey, { sizeBytes }] of [...cache]) {
      if (total <= maxBytes) return;
      if (cacheKey === spared) continue;
      drop(cacheKey);
      total -= sizeBytes;
    }
  }

  async function run(view: View, request: ViewRequest, { mime, maxBytes: limit, kind }: LibraryViewFormat) {
    const { scope } = view;
    const { boardId, id, fileName, fillPreview } = request;
    const cacheKey = JSON.stringify([scope.userId, boardId, id]);

    async function place({ sizeBytes, checksumSha256 }: Omit<DownloadTarget, 'url'>): Promise<ViewLocation> {
      view.sizeBytes = sizeBytes;
      const cached = cache.get(cacheKey);
      if (cached?.checksumSha256 === checksumSha256 && (await files.exists(cached.file))) return { reuse: cached.file };
      drop(cacheKey);
      const destination = files.join(folder, randomUUID(), `view.${/\/(\w+)/.exec(mime)?.[1]}`);
      return { destination, temp: `${destination}.part` };
    }

    // Otherwise, the new file could be deleted together with the old ones.
    await emptied;
    try {
      const fetched = await downloads.readForView(
        scope,
        { boardId, id },
        {
          maxBytes: limit,
          signal: view.stop.signal,
          place,
          onProgress: (bytes) => {
            view.bytes = bytes;
          },
        },
      );
      if (!server.isSameAccount(scope)) throw codedError('file_library_account_changed');
      const known = cache.get(cacheKey);
      const isKnown = known?.checksumSha256 === fetched.checksumSha256;
      // Two windows that open a file at the same time both download it. Keep the first copy, because its URL is already
      // in use.
      if (isKnown && known.file !== fetched.file) await files.removeDir(files.dirname(fetched.file)).catch(() => {});
      const cached = isKnown ? known : { ...fetched, mime, scope, key: randomBytes(24).toString('hex') };
      touch(cacheKey, cached);
      trim(cacheKey);
      const { file, sizeBytes } = cached;
      Object.assign(view, { state: 'ready', bytes: sizeBytes, sizeBytes, mime, url: addressOf(cached.key) });
      if (fillPreview && kind === 'image') onViewed?.(scope, { boardId, id, fileName }, { file, sizeBytes });
    } catch (error) {
      const isStopped = view.stop.signal.aborted;
      view.state = isStopped ? 'cancelled' : 'failed';
      view.errorCode = isStopped ? null : (codeOf(error) ?? 'file_library_view_failed');
    }
    const finished = [...views].filter(([, { state }]) => state !== 'loading');
    for (const [viewId] of finished.slice(0, -KEPT_VIEWS)) views.delete(viewId);
  }

  function find(scope: AccountScope, viewId: string): View {
    const view = views.get(viewId);
    if (view?.scope.userId !== scope?.userId || !view || !server.isSameAccount(view.scope)) {
      throw codedError('file_library_view_not_found');
    }
    return view;
  }

  server.onAccountChange(() => {
    for (const view of views.values()) if (!server.isSameAccount(view.scope)) view.stop.abort();
    for (const [cacheKey, { scope }] of [...cache]) if (!server.isSameAccount(scope)) drop(cacheKey);
  });

  return {
    start(scope: SignedInScope, request: ViewRequest): { viewId: string; kind: string } {
      server.requireScope(scope);
      if (!request.boardId || !request.id) throw codedError('file_library_input_invalid');
      const format = libraryViewFormat(request.fileName);
      if (!format) throw codedError('file_library_view_unsupported');
      const viewId = randomUUID();
      const view: View = {
        scope,
        stop: new AbortController(),
        state: 'loading',
        bytes: 0,
        sizeBytes: 0,
        url: null,
        mime: null,
        errorCode: null,
      };
      views.set(viewId, view);
      void run(view, request, format);
      return { viewId, kind: format.kind };
    },

    status(scope: AccountScope, viewId: string): LibraryView {
      const { state, bytes, sizeBytes, url, mime, errorCode } = find(scope, viewId);
      return { state, bytes, sizeBytes, url, mime, errorCode };
    },

    cancel(scope: AccountScope, viewId: string): void {
      const view = find(scope, viewId);
      if (view.state === 'loading') view.stop.abort();
    },

    async handle(request: SchemeRequest): Promise<SchemeAnswer> {
      const key = URL.parse(request.url)?.pathname.slice(1) ?? '';
      const found = KEY.test(key) ? [...cache].find(([, cached]) => cached.key === key) : undefined;
      if (!found || !server.isSameAccount(found[1].scope)) return { status: 404 };
      touch(...found);
      const answer = await answerWithFile(found[1].file, request, found[1].mime);
      return { ...answer, headers: { ...answer.headers, 'Content-Security-Policy': NO_SCRIPTS } };
    },
  };
}
