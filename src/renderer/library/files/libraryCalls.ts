/** Calls the file library from pages and translates its errors. */
import type { FileLibraryCalls, LibraryAnswer, LibraryScope } from '../../../shared/channels/fileLibrary.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { currentExpectedUserId, hasDesktopBridge, invokeMain } from '../../bridge/index.ts';
import { type TextKey, textOf } from '../../locales/index.ts';
import { commonFailureKeyOf } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';

type Value<Name extends keyof FileLibraryCalls> =
  FileLibraryCalls[Name]['answer'] extends LibraryAnswer<infer Answer> ? Answer : never;

let scope: LibraryScope | null = null;

/** Throws an error with the code that the library returned. */
export async function callFileLibrary<Name extends keyof FileLibraryCalls>(
  channel: Name,
  argument: FileLibraryCalls[Name]['argument'],
): Promise<Value<Name>> {
  if (!hasDesktopBridge()) throw codedError('file_library_unavailable');
  const answer = (await invokeMain<keyof FileLibraryCalls>(channel, argument as never)) as LibraryAnswer<Value<Name>>;
  if (!answer?.ok) {
    // The user has signed in again, so the scope is outdated. The next call requests a new one.
    if (answer?.code === 'file_library_account_changed') scope = null;
    throw codedError(answer?.code ?? 'file_library_request_failed');
  }
  return answer.value;
}

export function setLibraryScope(next: LibraryScope): void {
  scope = next;
}

/** Returns the scope that identifies the current sign-in in the main process. */
export async function libraryScope(): Promise<LibraryScope> {
  const userId = currentExpectedUserId();
  if (!userId) throw codedError('file_library_account_changed');
  scope ??= (await callFileLibrary('file-library:snapshot', { userId })).scope;
  return scope;
}

export async function fileLibraryRequest(action: string, body: object): Promise<unknown> {
  return callFileLibrary('file-library:request', { scope: await libraryScope(), action, body });
}

const ERROR_TEXTS: Readonly<Record<string, TextKey>> = {
  file_library_source_changed: 'fileLibrary:errors.changed',
  file_library_source_invalid: 'fileLibrary:errors.sourceInvalid',
  ENOENT: 'fileLibrary:errors.sourceGone',
  EACCES: 'fileLibrary:errors.sourceLocked',
  EPERM: 'fileLibrary:errors.sourceLocked',
  EBUSY: 'fileLibrary:errors.sourceLocked',
  ENOSPC: 'fileLibrary:errors.diskFull',
  file_library_format_unsupported: 'fileLibrary:errors.format',
  file_library_name_invalid: 'fileLibrary:errors.name',
  file_library_file_too_large: 'fileLibrary:errors.tooLarge',
  file_library_view_too_large: 'fileLibrary:errors.tooLargeHere',
  file_library_import_too_large: 'fileLibrary:errors.tooLargeHere',
  file_library_import_not_pdf: 'fileLibrary:errors.format',
  file_library_access_denied: 'fileLibrary:errors.denied',
  file_library_write_denied: 'fileLibrary:errors.denied',
  file_library_checksum_mismatch: 'fileLibrary:errors.damaged',
  file_library_part_failed: 'fileLibrary:errors.damaged',
  file_library_item_not_found: 'fileLibrary:errors.gone',
  file_library_board_not_found: 'fileLibrary:errors.projectGone',
  file_library_download_missing: 'fileLibrary:errors.gone',
  file_library_item_changed: 'fileLibrary:errors.stale',
  file_library_category_changed: 'fileLibrary:errors.stale',
  file_library_category_removed: 'fileLibrary:errors.stale',
  file_library_category_exists: 'fileLibrary:errors.categoryExists',
  file_library_home_unavailable: 'fileLibrary:documents.homeUnavailable',
  file_library_account_changed: 'fileLibrary:errors.account',
  not_authenticated: 'fileLibrary:errors.account',
  file_library_queue_full: 'fileLibrary:errors.queueFull',
  file_library_download_busy: 'fileLibrary:errors.queueFull',
  file_library_completion_in_progress: 'fileLibrary:errors.almostDone',
  file_library_storage_unavailable: 'fileLibrary:errors.server',
  paid_ai_server_timeout: 'fileLibrary:errors.offline',
  file_library_transfer_failed: 'fileLibrary:errors.interrupted',
  file_library_retrying: 'fileLibrary:errors.retrying',
  file_library_cancel_retrying: 'fileLibrary:errors.cancelRetrying',
  file_library_request_failed: 'fileLibrary:errors.offline',
  file_library_download_failed: 'fileLibrary:errors.offline',
};

export function libraryErrorText(code: string | null): string {
  return textOf(ERROR_TEXTS[code ?? ''] ?? commonFailureKeyOf(code) ?? 'fileLibrary:errors.unknown');
}

/** For a download, the errors of the file system are about the folder in which the file should be saved. */
const FOLDER_ERRORS = ['ENOENT', 'EACCES', 'EPERM', 'EBUSY', 'EROFS', 'ENOTDIR'];

export function downloadErrorText(code: string): string {
  return FOLDER_ERRORS.includes(code) ? textOf('fileLibrary:errors.folderUnusable') : libraryErrorText(code);
}

/**
 * For actions that the user has started. Returns null after a failure, which is shown as a notification, and for a
 * download that the user cancelled in the list of transfers.
 */
export async function notifyOnFailure<Result>(work: Promise<Result>): Promise<Result | null> {
  try {
    return await work;
  } catch (error) {
    const code = codeOf(error);
    if (code !== 'file_library_download_cancelled') {
      addToast({ type: 'error', message: libraryErrorText(code), replaceKey: 'file-library' });
    }
    return null;
  }
}
