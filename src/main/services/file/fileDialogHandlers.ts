/** The channels for selecting files, and for showing or opening files outside the program. */

import type { ChannelEvent, Desktop } from '../../../desktop/contract.ts';
import type { OpenedFileEntry } from '../../../shared/channels/file.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { DialogHost } from './downloadSaveService.ts';
import { rememberChosenFiles, requireOpenableFile, requireReadableFile } from './localFileAccess.ts';

const PICTURES = ['jpg', 'jpeg', 'png', 'webp', 'avif', 'gif', 'bmp', 'tiff', 'tif', 'svg'];
const SPECIAL = ['psd', 'pdf', 'pptx', 'ppt'];
/** These files are too large to send to the page; other channels use their path. */
const BY_PATH = ['pdf', 'ppt', 'pptx'];
const IMAGE_FILTER = { name: 'Images', extensions: PICTURES };

export function registerFileDialogHandlers(channels: AppChannels, host: DialogHost & Pick<Desktop, 'shell'>): void {
  const { FILE } = IPC_CHANNELS;
  // A refused path and a failed read both end as an answer with an error text, not as a rejected
  // call.
  channels.handle(FILE.READ_LOCAL_FILE, async (path) => {
    try {
      return { success: true, buffer: await files.readFile(await requireReadableFile(path)) };
    } catch (error) {
      return { success: false, error: errorTextForPage(error, 'local_file_not_read') };
    }
  });
  channels.handle(FILE.OPEN_CONTAINING_FOLDER, (path) =>
    failureText(async () => {
      // Showing a folder yields no text of its own, so the empty string stands for "no error" in
      // the answer.
      host.shell.showInFolder(await requireReadableFile(path));
      return '';
    }),
  );
  channels.handle(FILE.OPEN_PATH, (path) =>
    failureText(async () => host.shell.openPath(await requireOpenableFile(path))),
  );
  channels.handle(FILE.OPEN_FILES, (options, event) => openFilesDialog(options ?? {}, event, host));
}

export async function openFilesDialog(
  { imagesOnly }: { imagesOnly?: boolean },
  { sender }: Pick<ChannelEvent, 'sender'>,
  { dialogs, windows }: DialogHost,
): Promise<OpenedFileEntry[]> {
  const all = { name: 'All Supported', extensions: [...PICTURES, ...SPECIAL] };
  // The filters only guide the dialog. What is returned for a file depends on its extension, even
  // with imagesOnly.
  const filters = imagesOnly === true ? [IMAGE_FILTER] : [all, IMAGE_FILTER, { name: 'Special', extensions: SPECIAL }];
  const paths = await dialogs.open({ window: windows.fromPage(sender), multiple: true, filters });
  // Documents go back as a path only, and the channels that read them later refuse a path that was
  // not remembered.
  rememberChosenFiles(...paths);
  // Taken once, before any file is read, so that all entries share the moment of selection and not
  // their own reading times.
  const selectionTiming = { selectedAtEpochMs: Date.now() };
  // The entries keep the order of the selection. If one file can't be read, the whole call
  // rejects.
  return Promise.all(
    paths.map(async (path): Promise<OpenedFileEntry> => {
      // Lower case makes "plan.PDF" match BY_PATH as "pdf".
      const ext = files.extname(path).slice(1).toLowerCase();
      const entry = { name: files.basename(path), ext, selectionTiming };
      return BY_PATH.includes(ext) ? { ...entry, sourcePath: path } : { ...entry, bytes: await files.readFile(path) };
    }),
  );
}

/**
 * Returns the text from the given action, or an error text if it throws, so callers get a string
 * in both cases.
 */
async function failureText(open: () => Promise<string>): Promise<string> {
  try {
    return await open();
  } catch (error) {
    return errorTextForPage(error, 'local_file_not_opened');
  }
}
