/** The channels for presentations that windows show page by page. The conversion is loaded when it is first needed. */
import type { Desktop } from '../../../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../../../bridge/channels.ts';
import { rememberChosenFiles } from '../localFileAccess.ts';
import type { ConvertedPresentations } from './convertedPresentations.ts';

/**
 * The import inside typeof is a type and is erased, so naming the service here doesn't load its
 * module.
 */
type TempFiles = ReturnType<typeof import('./presentationTempFiles.ts').createPresentationTempFiles>;
type ConvertStored = ReturnType<
  typeof import('./stored/boardDocumentPresentationConvertService.ts').createBoardDocumentPresentationConvertService
>;

/**
 * The three variables below belong to this one registration. The services are created by the first
 * call that needs them and then reused by every handler.
 */
export function registerDocumentImportHandlers(
  channels: AppChannels,
  { dialogs, windows }: Pick<Desktop, 'dialogs' | 'windows'>,
): void {
  const { ASSET, FILE } = IPC_CHANNELS;
  let tempFiles: TempFiles | null = null;
  let convertStored: ConvertStored | null = null;
  let converted: ConvertedPresentations | null = null;

  async function openConverted(): Promise<ConvertedPresentations> {
    const { createConvertedPresentations } = await import('./convertedPresentations.ts');
    // The check and the assignment run after the import without an await between them. Two calls
    // that overlap during the import therefore still get the same cache.
    converted ??= createConvertedPresentations();
    return converted;
  }

  async function open(): Promise<TempFiles> {
    const { createPresentationTempFiles } = await import('./presentationTempFiles.ts');
    // Await the cache before the assignment below. With the await on the right side of ??=, two
    // overlapping calls could both find null and create two services.
    const options = { converted: await openConverted() };
    tempFiles ??= createPresentationTempFiles(options);
    return tempFiles;
  }

  async function openStored(): Promise<ConvertStored> {
    const service = await import('./stored/boardDocumentPresentationConvertService.ts');
    // This is the same cache that the temporary files use, so a presentation converted through one
    // path is found by the other.
    const options = { converted: await openConverted() };
    convertStored ??= service.createBoardDocumentPresentationConvertService(options);
    return convertStored;
  }

  channels.handle(FILE.PPT_CREATE_TEMP, async (file) => (await open()).create(file?.name));
  channels.handle(FILE.PPT_STAGE_LOCAL_FILE, async (file) => (await open()).stageLocalFile(file?.sourcePath));
  channels.handle(FILE.PPT_APPEND_TEMP, async ({ filePath, chunk }) => ({
    ok: true,
    bytesWritten: await (await open()).append(filePath, chunk),
  }));
  channels.handle(FILE.PPT_DISCARD_TEMP, async ({ filePath }) => {
    await (await open()).discard(filePath);
    return { ok: true };
  });
  channels.handle(FILE.PPT_CONVERT_TO_PDF, async ({ filePath }) => (await open()).convertToPdf(filePath));
  channels.handle(ASSET.SAVE_TEMP, async ({ name, buffer }) => (await open()).save(name, buffer));

  // The service is itself a function, so the payload goes straight to it.
  channels.handle(FILE.BOARD_DOCUMENT_CONVERT_PRESENTATION, async (payload) => (await openStored())(payload));

  channels.handle(FILE.OPEN_PPT, async (_nothing, { sender }) => {
    const filters = [{ name: 'Presentations', extensions: ['pptx', 'ppt'] }];
    // A cancelled dialog leaves path undefined, and the window gets null.
    const [path] = await dialogs.open({ window: windows.fromPage(sender), multiple: false, filters });
    if (!path) return null;
    // Runs before the path is returned, so the file is already recorded when the window sends its
    // path back.
    rememberChosenFiles(path);
    return path;
  });
}
