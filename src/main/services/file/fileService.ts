/** Everything about files that the pages ask for, registered from here in one order. */
import type { Desktop } from '../../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { answerUnavailable, type UnbuiltChannel } from '../../bridge/unavailableChannels.ts';
import { registerAssetHandlers } from './assetIpcHandlers.ts';
import { bindAssetStorePorts } from './assets/assetStorePorts.ts';
import { registerImportImageHandlers } from './assets/importImageIpcHandlers.ts';
import { registerClipboardHandlers } from './clipboardHandlers.ts';
import { registerDownloadHandlers } from './downloadSaveService.ts';
import { registerExportHandlers } from './exportService.ts';
import { registerFileDialogHandlers } from './fileDialogHandlers.ts';
import { createLocalFirstUploads, type LocalFirstUploads } from './localFirst/localFirstUploads.ts';

const { ASSET, FILE, FILE_LIBRARY, LINK } = IPC_CHANNELS;

const DOCUMENT_CHANNELS: readonly UnbuiltChannel[] = [
  ASSET.SAVE_TEMP,
  FILE.OPEN_PPT,
  FILE.PPT_STAGE_LOCAL_FILE,
  FILE.PPT_CREATE_TEMP,
  FILE.PPT_APPEND_TEMP,
  FILE.PPT_DISCARD_TEMP,
  FILE.PPT_CONVERT_TO_PDF,
  FILE.BOARD_DOCUMENT_IMPORT_SOURCE,
  FILE.BOARD_DOCUMENT_COMPLETE_SOURCE,
  FILE.BOARD_DOCUMENT_CONVERT_PRESENTATION,
];

export type FileServiceHost = Pick<Desktop, 'dialogs' | 'windows' | 'shell' | 'clipboard' | 'render'>;

export function createFileService(host: FileServiceHost) {
  let uploads: LocalFirstUploads | null = null;

  return {
    register(channels: AppChannels): void {
      uploads = createLocalFirstUploads();
      bindAssetStorePorts({ localFirst: uploads });
      registerFileDialogHandlers(channels, host);
      registerAssetHandlers(channels, uploads);
      answerUnavailable(channels, 'board_document', DOCUMENT_CHANNELS);
      registerExportHandlers(channels, host);
      registerDownloadHandlers(channels, host);
      registerClipboardHandlers(channels, host);
      registerImportImageHandlers(channels);
      answerUnavailable(channels, 'link', Object.values(LINK));
      answerUnavailable(channels, 'file_library', Object.values(FILE_LIBRARY));
    },
    /** Goes on with what an earlier run did not get through. */
    startUnfinishedUploads: () => uploads?.startUnfinishedUploads(),
  };
}
