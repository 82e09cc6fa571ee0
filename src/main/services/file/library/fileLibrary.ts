/** The file libraries in the main process: uploads and downloads, which stop together when the program closes. */

import { withDeadline } from '../../../../shared/async/deadline.ts';
import type { FileLibrarySnapshot, LibraryFileAction } from '../../../../shared/channels/fileLibrary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { FILE_LIBRARY_ACTIONS } from '../../../../shared/fileLibrary/libraryFiles.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { UnfinishedFiles } from '../../storage/unfinishedFiles.ts';
import { createDownloads } from './downloads.ts';
import type { SignedInScope } from './libraryServer.ts';
import { createUploads, type NewUploads, type UploadsOptions } from './uploads.ts';

export type FileLibrary = ReturnType<typeof createFileLibrary>;

const LONGEST_STOP_MS = 3000;

export function createFileLibrary(options: Omit<UploadsOptions, 'isClosing'> & { unfinished: UnfinishedFiles }) {
  const { server, fetch, unfinished } = options;
  let closing = false;
  const isClosing = () => closing;
  const uploads = createUploads({ ...options, isClosing });
  const downloads = createDownloads({ server, fetch, unfinished, isClosing });

  return {
    uploads,
    downloads,

    async snapshot(userId: string, watching: boolean): Promise<FileLibrarySnapshot> {
      const scope = server.capture(userId);
      const transfers = await uploads.rows(scope, { watching });
      return { scope, transfers, downloads: downloads.rows(scope) };
    },

    async request(scope: AccountScope, action: string, body: object): Promise<unknown> {
      if (!FILE_LIBRARY_ACTIONS.includes(action)) throw codedError('file_library_action_invalid');
      return server.call(scope, action, body);
    },

    enqueue(scope: SignedInScope, files: NewUploads): Promise<string[]> {
      closing = false;
      return uploads.enqueue(scope, files);
    },

    async action(scope: SignedInScope, id: string, action: LibraryFileAction, path?: string): Promise<void> {
      if (downloads.action(scope, id, action)) return;
      closing = false;
      await uploads.action(scope, id, action, path);
    },

    movingUploads: () => uploads.moving(),
    movingDownloads: () => downloads.moving(),

    /** If the program does not close after all, everything is paused but still works. */
    async prepareForShutdown(deadlineAt: number): Promise<{ ready: true } | { ready: false; error: string }> {
      closing = true;
      const ms = Math.min(LONGEST_STOP_MS, Math.max(1, deadlineAt - Date.now()));
      const code = 'file_library_shutdown_pending';
      try {
        await withDeadline(() => Promise.all([uploads.stop(), downloads.stop()]), { ms, code });
      } catch (error) {
        console.warn('[file-library] not everything could be saved before the close:', error);
        return { ready: false, error: code };
      } finally {
        closing = false;
      }
      return uploads.hasUnsaved() ? { ready: false, error: code } : { ready: true };
    },
  };
}
