/**
 * Stores the thumbnails of cards on this computer. Each is downloaded once, because the file behind it never changes.
 */

import type { SchemeAnswer, SchemeRequest } from '../../../../desktop/contract.ts';
import { createPermits } from '../../../../shared/async/permits.ts';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isCardPicture, PREVIEW_MAX_BYTES } from '../../../../shared/fileLibrary/transferParts.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { forEachIndependently } from '../../../utils/independentItems.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { canMakeCardPicture, makeCardPicture } from './cardPicture.ts';
import type { LibraryDownloads, LibraryItem } from './downloads.ts';
import type { LibraryServer, SignedInScope } from './libraryServer.ts';
import type { HttpClient } from './partUploads.ts';

export interface CardPicturesOptions {
  server: LibraryServer;
  downloads: Pick<LibraryDownloads, 'previewTargets' | 'fillPreview'>;
  fetch: HttpClient;
  /** The folder with one subfolder for each account. */
  folder: string;
  /**
   * Only handle uses this, because a scheme request carries no scope of its own.
   */
  captureAccountScope?: () => AccountScope;
  /**
   * The total size for all accounts together. It is applied once, when the object is created, and
   * not while thumbnails are added.
   */
  maxBytes?: number;
}

const MAX_ITEMS = 200;
const NOT_REMOVED = '[library] thumbnail not removed:';
/**
 * A full list of 200 files from one board therefore needs four requests, one after the other.
 */
const SIGN_BATCH = 50;
const FETCH_MS = 30_000;

/**
 * Keeps what is known in memory and the pictures in one folder for each account. Trimming starts
 * immediately, and ensure and fill wait for it before they use the folder.
 */
export function createCardPictures({
  server,
  downloads,
  fetch,
  folder,
  captureAccountScope = authSessionProvider.captureAccountScope,
  maxBytes = 300 * 1024 * 1024,
}: CardPicturesOptions) {
  /** Results of this run by account and file: true if the thumbnail is on this computer, false if there is none. */
  const known = new Map<string, boolean>();
  // Files for which fill has started. A key stays here even if the attempt fails, so each photo is
  // tried at most once in a run.
  const filled = new Set<string>();
  const fetching = createSingleFlight<void>();
  // The limit is shared by all boards and calls, not applied to each batch.
  const fetches = createPermits(4);
  // The catch turns a failed cleanup into a warning, so waiting for this promise doesn't make
  // ensure or fill fail.
  const trimmed = trim(folder, maxBytes).catch((error) => console.warn('[file-library] card pictures:', error));

  const pathOf = (userId: string, id: string) => files.join(folder, userId, `${id}.webp`);
  const keyOf = ({ userId }: SignedInScope, id: string) => `${userId}/${id}`;

  // Only true is taken from the map without a look at the disk. After false or no entry, the file
  // is checked again, so a thumbnail that exists counts despite an earlier negative result.
  async function isHere(scope: SignedInScope, id: string): Promise<boolean> {
    const key = keyOf(scope, id);
    if (!known.get(key) && (await files.exists(pathOf(scope.userId, id)))) known.set(key, true);
    return known.get(key) === true;
  }

  // Returns nothing: the results go into known, where ensure reads them. A failed batch or picture
  // doesn't stop the others.
  async function fetchBoard(scope: SignedInScope, boardId: ProjectId, ids: readonly string[]): Promise<void> {
    for (let start = 0; start < ids.length; start += SIGN_BATCH) {
      const batch = ids.slice(start, start + SIGN_BATCH);
      const targets = await downloads.previewTargets(scope, boardId, batch).catch(() => null);
      // The ids of this batch get no entry in known, so a later call of ensure requests them
      // again.
      if (!targets) continue;
      const urls = new Map(targets.map(({ id, url }) => [id, url]));
      await Promise.all(
        batch.map(async (id) => {
          // No URL means that previewTargets returned none for this file. That is noted as false,
          // which stops further requests in this run.
          const url = urls.get(id);
          const picture = url && (await fetches.run(() => fetchPicture(url)).catch(() => null));
          if (picture) await keep(scope, id, picture).catch(() => false);
          // Don't note failed requests: the next list asks again.
          else if (!url && server.isCurrent(scope)) known.set(keyOf(scope, id), false);
        }),
      );
    }
  }

  async function fetchPicture(url: string): Promise<Uint8Array | null> {
    const response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(FETCH_MS) });
    // A missing header gives Number(null), which is 0 and fails the check below. The size is thus
    // checked before the body is read into memory.
    const length = Number(response.headers.get('content-length'));
    if (response.ok && length >= 1 && length <= PREVIEW_MAX_BYTES) return new Uint8Array(await response.arrayBuffer());
    // The body is not read, so cancel it to release the connection.
    await response.body?.cancel();
    return null;
  }

  // The account can change during a download, so it is checked again before writing. The entry in
  // known is set last, because it must not announce a file that could not be written.
  async function keep(scope: SignedInScope, id: string, picture: Uint8Array): Promise<boolean> {
    if (!isCardPicture(picture) || !server.isCurrent(scope)) return false;
    const path = pathOf(scope.userId, id);
    await durableFiles.openFolder(files.dirname(path), { create: true, unsafe: 'file_library_preview_path_invalid' });
    await durableFiles.replace(path, picture);
    known.set(keyOf(scope, id), true);
    return true;
  }

  return {
    /** Downloads the thumbnails that the server has, and returns which files have one on this computer. */
    async ensure(
      scope: SignedInScope,
      items: readonly LibraryItem[],
      { cachedOnly = false }: { cachedOnly?: boolean } = {},
    ): Promise<string[]> {
      server.requireScope(scope);
      const isValid = Array.isArray(items) && items.length <= MAX_ITEMS && items.every((item) => isItem(item));
      if (!isValid) throw codedError('file_library_input_invalid');
      // Otherwise a thumbnail could be reported as present just before the cleanup deletes it.
      await trimmed;
      const missing: LibraryItem[] = [];
      for (const item of items) {
        // An entry of false means that there is none, so the file is not requested again. Only
        // files without an entry are missing. isHere must run first, because it can add the entry.
        const isMissing = !(await isHere(scope, item.id)) && known.get(keyOf(scope, item.id)) === undefined;
        if (isMissing && !cachedOnly) missing.push(item);
      }
      const boards = Map.groupBy(missing, ({ boardId }) => boardId);
      await Promise.all(
        [...boards].map(([boardId, own]) => {
          const ids = [...new Set(own.map(({ id }) => id))];
          // Calls with the same account, board and ids in the same order share one running fetch.
          return fetching.run(`${keyOf(scope, boardId)}/${ids.join()}`, () => fetchBoard(scope, boardId, ids));
        }),
      );
      // The account may have changed while the downloads ran, and its results must not go to the
      // new one.
      server.requireScope(scope);
      return [...new Set(items.map(({ id }) => id))].filter((id) => known.get(keyOf(scope, id)) === true);
    },

    /** Creates the missing thumbnail of an older photo, after its file was downloaded for the viewer. */
    async fill(
      scope: SignedInScope,
      { boardId, id, fileName }: LibraryItem & { fileName: string },
      { file, sizeBytes }: { file: string; sizeBytes: number },
    ): Promise<void> {
      const key = keyOf(scope, id);
      // An entry of false doesn't stop this, because a photo without a thumbnail on the server is
      // the case to handle here.
      if (filled.has(key) || known.get(key) || !canMakeCardPicture(fileName)) return;
      // Set this before the first await, so that a second call at the same time returns above.
      filled.add(key);
      await trimmed;
      const picture = await makeCardPicture(file, { fileName, sizeBytes });
      if (!picture || !server.isCurrent(scope)) return;
      // The server gets the thumbnail first. If it refuses, this throws and nothing is stored
      // here.
      await downloads.fillPreview(scope, { boardId, id }, picture);
      await keep(scope, id, picture);
    },

    /** Reads only from the folder of the signed-in account. */
    async handle({ url, method }: SchemeRequest): Promise<SchemeAnswer> {
      if (method !== 'GET' && method !== 'HEAD') return { status: 405 };
      // The path is a slash and the id. An invalid URL gives undefined, which isUuid turns into a
      // 404 below, as it does with a path that would lead out of the folder.
      const id = URL.parse(url)?.pathname.slice(1);
      const { userId } = captureAccountScope();
      if (!userId || !isUuid(id)) return { status: 404 };
      const picture = await files.readFile(pathOf(userId, id)).catch(() => null);
      if (!picture || !isCardPicture(picture)) return { status: 404 };
      const headers = {
        'Content-Type': 'image/webp',
        'Content-Length': String(picture.length),
        'Cache-Control': 'no-store',
        'X-Content-Type-Options': 'nosniff',
      };
      return { status: 200, headers, body: method === 'GET' ? picture : null };
    },
  };
}

/**
 * The list is checked at run time, so an item can be null here. The id must be a UUID because it
 * becomes a file name.
 */
function isItem(item: Partial<LibraryItem> | null): boolean {
  return typeof item?.boardId === 'string' && item.boardId !== '' && isUuid(item.id);
}

/** Deletes incomplete files that a crash has left, and the oldest thumbnails if there are too many. */
async function trim(folder: string, maxBytes: number): Promise<void> {
  await files.ensureDir(folder);
  const pictures: { path: string; size: number; time: number }[] = [];
  for (const account of await files.readDir(folder, { withFileTypes: true })) {
    if (!account.isDirectory()) continue;
    const names = await files.readDir(files.join(folder, account.name));
    await forEachIndependently(names, NOT_REMOVED, async (name) => {
      const path = files.join(folder, account.name, name);
      const { size, mtimeMs } = await files.lstat(path);
      if (name.endsWith('.webp')) pictures.push({ path, size, time: mtimeMs });
      else await files.removeFile(path);
    });
  }
  let total = pictures.reduce((sum, { size }) => sum + size, 0);
  // With the default of 300 MB, nothing is deleted up to 240 MB. Above that, the oldest files go
  // until the total is 240 MB or less.
  if (total <= maxBytes * 0.8) return;
  const oldestFirst = pictures.sort((first, second) => first.time - second.time);
  await forEachIndependently(oldestFirst, NOT_REMOVED, async ({ path, size }) => {
    if (total <= maxBytes * 0.8) return;
    await files.removeFile(path);
    // Subtract only after the deletion, so that a file that could not be removed still counts.
    total -= size;
  });
}
