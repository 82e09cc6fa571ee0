/** The uploads and downloads of this account. The main process runs them; this store polls their progress. */

import { useEffect } from 'react';
import { createStore } from 'zustand/vanilla';
import type { DownloadRow, LibraryFileAction, UploadAnswer, UploadRow } from '../../../shared/channels/fileLibrary.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { currentAccount, pathForFile, subscribeAccount } from '../../bridge/index.ts';
import { firstNames } from '../../locales/firstNames.ts';
import { textOf } from '../../locales/index.ts';
import { followDownloads } from '../../platform/downloads/downloadActivity.ts';
import { addToast } from '../../ui/index.ts';
import {
  callFileLibrary,
  downloadErrorText,
  libraryErrorText,
  libraryScope,
  notifyOnFailure,
  setLibraryScope,
} from './libraryCalls.ts';
import { distinctNames } from './uploadNames.ts';

interface Transfers {
  uploads: readonly UploadRow[];
  downloads: readonly DownloadRow[];
  /** Increases with every finished upload or copy, so that open lists know when to reload. */
  arrived: number;
}

const BUSY_MS = 700;
/** Interrupted uploads wait at least 10 s before they continue. */
const RETRYING_MS = 5_000;
const IDLE_MS = 15_000;
/** The maximum number of paths in one call. */
const MOST_PATHS = 20;
/** The maximum number of files in one download. */
const MOST_DOWNLOADED = 100;
/** Other programs add these to folders: previews, settings, and locks of open documents. */
const HIDDEN_FILE = /^(\.|~\$|thumbs\.db$|desktop\.ini$)/i;
/** The maximum number of names in the notice about files that were not uploaded. */
const MOST_NAMES = 5;
const ELSEWHERE = ['office', 'slides', 'images', 'unsupported', 'skipped', 'full'] as const;

export const transfers = createStore<Transfers>(() => ({ uploads: [], downloads: [], arrived: 0 }));

export function isActive({ state }: UploadRow | DownloadRow): boolean {
  return !['registered', 'cancelled', 'failed', 'paused'].includes(state);
}

/** Such an upload continues by itself, so its row must not go on saying that it has failed. */
function isRetrying({ state, errorCode }: UploadRow | DownloadRow): boolean {
  return state === 'failed' && ['file_library_retrying', 'file_library_cancel_retrying'].includes(errorCode ?? '');
}

export function noteNewFiles(): void {
  transfers.setState(({ arrived }) => ({ arrived: arrived + 1 }));
}

let pollNow: () => void = () => {};

/**
 * Uploads are retried without a connection. Each cause is reported only once per transfer, until the user changes it.
 */
const reportedFailures = new Set<string>();

const failureOf = ({ id, errorCode }: UploadRow | DownloadRow) => `${id} ${errorCode ?? ''}`;

/** Shows transfers that have failed since the last snapshot, because the list of transfers is usually closed. */
function showNewFailures(before: readonly (UploadRow | DownloadRow)[]): void {
  const { uploads, downloads } = transfers.getState();
  const known = new Set(before.flatMap((row) => (row.state === 'failed' ? failureOf(row) : [])));
  const isNew = (row: UploadRow | DownloadRow) =>
    row.state === 'failed' && !known.has(failureOf(row)) && !reportedFailures.has(failureOf(row));
  const [download, upload] = [downloads.findLast(isNew), uploads.findLast(isNew)];
  const failed = download ?? upload;
  if (!failed) return;
  for (const row of [...uploads, ...downloads]) if (row.state === 'failed') reportedFailures.add(failureOf(row));
  const message = (download ? downloadErrorText : libraryErrorText)(failed.errorCode ?? '');
  addToast({ type: 'error', title: failed.fileName, message, replaceKey: 'file-library' });
}

/** Polls the transfers. The first request also resumes uploads that the previous run did not finish. */
export function useFileTransfers(userId: string): void {
  useEffect(() => {
    const unfollowDownloads = followDownloads(userId);
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    /** The first snapshot contains the failures of earlier runs. */
    let isFirst = true;
    async function ask(): Promise<void> {
      clearTimeout(timer);
      const { uploads, downloads } = transfers.getState();
      try {
        const watching = uploads.some(isActive);
        const snapshot = await callFileLibrary('file-library:snapshot', { userId, watching });
        if (isOver) return;
        setLibraryScope(snapshot.scope);
        const before = new Set(uploads.filter(({ state }) => state === 'registered').map(({ id }) => id));
        const isNew = snapshot.transfers.some(({ id, state }) => state === 'registered' && !before.has(id));
        transfers.setState(({ arrived }) => ({
          uploads: snapshot.transfers,
          downloads: snapshot.downloads,
          arrived: arrived + Number(isNew),
        }));
        if (!isFirst) showNewFailures([...uploads, ...downloads]);
        isFirst = false;
      } catch (error) {
        console.warn('[file-library] the transfers could not be read:', error);
      }
      const current = transfers.getState();
      const rows = [...current.uploads, ...current.downloads];
      const delay = rows.some(isActive) ? BUSY_MS : rows.some(isRetrying) ? RETRYING_MS : IDLE_MS;
      clearTimeout(timer);
      if (!isOver) timer = setTimeout(() => void ask(), delay);
    }
    pollNow = () => void ask();
    pollNow();
    // After the same user has signed in again, the main process refuses the scope of the expired session.
    const unfollowAccount = subscribeAccount(() => currentAccount().signedIn && pollNow());
    return () => {
      isOver = true;
      pollNow = () => {};
      unfollowAccount();
      clearTimeout(timer);
      unfollowDownloads();
    };
  }, [userId]);
}

export function changeTransfer(id: string, action: LibraryFileAction): Promise<void> {
  return changeTransfers([id], action);
}

export async function changeTransfers(ids: readonly string[], action: LibraryFileAction): Promise<void> {
  for (const failure of reportedFailures) {
    if (ids.some((id) => failure.startsWith(`${id} `))) reportedFailures.delete(failure);
  }
  const changing = libraryScope().then((scope) =>
    Promise.all(ids.map((id) => callFileLibrary('file-library:action', { scope, id, action }))),
  );
  await notifyOnFailure(changing);
  pollNow();
}

export interface UploadPlace {
  boardId: ProjectId;
  boardName: string;
  categoryId: string | null;
}

/** Returns false if nothing is uploaded, for example because the user has canceled the dialog. */
export async function chooseUploads(place: UploadPlace): Promise<boolean> {
  const work = libraryScope().then((scope) => callFileLibrary('file-library:pick-upload', { scope, ...place }));
  const answer = await notifyOnFailure(work);
  showSkippedFiles(answer);
  return (answer?.ids.length ?? 0) > 0;
}

export async function dropUploads(place: UploadPlace, files: readonly File[]): Promise<void> {
  // Folders are read in any order. If not all files fit in the queue, users must be able to tell which ones are missing.
  const paths = files
    .filter(({ name }) => !HIDDEN_FILE.test(name))
    .map(pathForFile)
    .sort(new Intl.Collator(undefined, { numeric: true }).compare);
  showSkippedFiles(await notifyOnFailure(queueFiles(place, paths)));
}

async function queueFiles(place: UploadPlace, paths: readonly string[]): Promise<UploadAnswer> {
  const names = distinctNames(paths);
  const leftOut: string[] = [];
  const total: UploadAnswer = { ids: [], leftOut };
  for (let from = 0; from < paths.length; from += MOST_PATHS) {
    const scope = await libraryScope();
    const some = paths.slice(from, from + MOST_PATHS);
    const newNames = Object.fromEntries(some.flatMap((path) => (names[path] ? [[path, names[path]]] : [])));
    const answer = await callFileLibrary('file-library:drop-upload', { scope, ...place, paths: some, names: newNames });
    total.ids.push(...answer.ids);
    leftOut.push(...(answer.leftOut ?? []));
    for (const reason of ELSEWHERE) total[reason] = (total[reason] ?? 0) + (answer[reason] ?? 0);
    if (answer.firstLeftOut) total.firstLeftOut ??= answer.firstLeftOut;
  }
  return total;
}

function showSkippedFiles(answer: UploadAnswer | null): void {
  pollNow();
  const reasons = ELSEWHERE.flatMap((reason) => {
    const count = answer?.[reason] ?? 0;
    return count > 0 ? [textOf(`fileLibrary:elsewhere.${reason}`, { count, name: answer?.firstLeftOut })] : [];
  });
  if (reasons.length === 0) return;
  const leftOut = answer?.leftOut ?? [];
  addToast({
    type: 'warning',
    title: textOf('fileLibrary:notUploaded', { count: leftOut.length }),
    message: [firstNames(leftOut, MOST_NAMES), ...reasons].join('\n'),
    // Users look elsewhere during a long upload, and would take the missing files for uploaded.
    duration: 0,
  });
}

export interface DownloadableFile {
  id: string;
  boardId: ProjectId;
  boardName?: string;
  name: string;
}

export async function downloadFiles(files: readonly DownloadableFile[]): Promise<void> {
  const [first] = files;
  if (!first) return;
  if (files.length > MOST_DOWNLOADED) {
    const message = textOf('fileLibrary:downloadLimit', { count: MOST_DOWNLOADED });
    addToast({ type: 'warning', message, replaceKey: 'file-library' });
    return;
  }
  await notifyOnFailure<unknown>(files.length === 1 ? downloadOne(first) : downloadTogether(first, files));
  pollNow();
}

async function downloadOne({ id, boardId, boardName, name: fileName }: DownloadableFile) {
  const scope = await libraryScope();
  return callFileLibrary('file-library:download', { scope, boardId, boardName, id, fileName, waitForCheck: true });
}

async function downloadTogether({ boardId, boardName }: DownloadableFile, files: readonly DownloadableFile[]) {
  const items = files.map(({ name: fileName, ...file }) => ({ ...file, fileName }));
  return callFileLibrary('file-library:download-many', { scope: await libraryScope(), boardId, boardName, items });
}

/** Opens a read-only copy of the file in the computer's default program for its type. */
export async function openOutside(file: DownloadableFile): Promise<void> {
  const { id, boardId, boardName, name } = file;
  const answer = await notifyOnFailure(
    libraryScope().then((scope) =>
      callFileLibrary('file-library:download', {
        scope,
        boardId,
        boardName,
        id,
        fileName: name,
        open: true,
        waitForCheck: true,
      }),
    ),
  );
  pollNow();
  if (!answer) return;
  addToast({
    type: 'info',
    title: textOf('fileLibrary:readOnlyCopy.title', { name }),
    message: textOf('fileLibrary:readOnlyCopy.message'),
    actions: [{ label: textOf('fileLibrary:download'), onClick: () => void downloadFiles([file]) }],
    replaceKey: 'file-library-copy',
  });
}
