/** Registers all channels for files, in a fixed order. */
import type { AppWindow, Desktop } from '../../../desktop/contract.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { unfinishedFiles } from '../storage/unfinishedFiles.ts';
import { registerAssetHandlers } from './assetIpcHandlers.ts';
import { bindAssetStorePorts } from './assets/assetStorePorts.ts';
import { registerImportImageHandlers } from './assets/images/importImageIpcHandlers.ts';
import { registerClipboardHandlers } from './clipboardHandlers.ts';
import { registerBoardDocumentUploadHandlers } from './documents/index.ts';
import { registerDownloadHandlers } from './downloadSaveService.ts';
import { registerExportHandlers } from './exportService.ts';
import { registerFileDialogHandlers } from './fileDialogHandlers.ts';
import { registerFileLibraryHandlers } from './library/index.ts';
import { registerLinkPreviewHandlers } from './links/index.ts';
import { rememberChosenFiles } from './localFileAccess.ts';
import { createLocalFirstUploads, type LocalFirstUploads } from './localFirst/localFirstUploads.ts';
import { registerDocumentImportHandlers } from './presentations/index.ts';

export type FileServiceHost = Pick<
  Desktop,
  'application' | 'dialogs' | 'windows' | 'shell' | 'clipboard' | 'render' | 'schemes'
>;

/**
 * Nothing is set up until register is called. It creates the uploads that startUnfinishedUploads
 * needs, so calling that one earlier does nothing.
 */
export function createFileService(host: FileServiceHost, getMainWindow: () => AppWindow | null) {
  let uploads: LocalFirstUploads | null = null;

  return {
    register(channels: AppChannels): void {
      uploads = createLocalFirstUploads();
      // The asset store and the asset channels below must share this one uploads object. It is
      // bound before the first channel is registered, so no call can find the store without it.
      bindAssetStorePorts({ localFirst: uploads });
      // Files that the user picks inside a page don't pass through openFilesDialog, so they are
      // remembered here. Without this, later calls with their paths would be refused.
      host.windows.on('created', ({ page }) => page.on('files-picked', (paths) => rememberChosenFiles(...paths)));
      // Not awaited, so the channels don't wait for the disk. A failure is only logged, because
      // leftover files don't prevent the program from working.
      unfinishedFiles
        .removeLeftovers()
        .catch((error) => console.warn('[files] unfinished files remain:', messageOf(error)));
      registerFileDialogHandlers(channels, host);
      // The main window is passed as a function, because it may be null now and may change later.
      registerAssetHandlers(channels, { ...uploads, getMainWindow, schemes: host.schemes });
      registerBoardDocumentUploadHandlers(channels);
      registerDocumentImportHandlers(channels, host);
      registerExportHandlers(channels, host);
      registerDownloadHandlers(channels, host);
      registerClipboardHandlers(channels, host);
      registerImportImageHandlers(channels);
      registerLinkPreviewHandlers(channels, host);
      registerFileLibraryHandlers(channels, host);
    },
    /** Continues the uploads that an earlier run did not complete. */
    startUnfinishedUploads: () => uploads?.startUnfinishedUploads(),
  };
}
