/*
 * Answers the page's requests to save a stored image, to print HTML to a PDF and to print it on
 * paper. Both kinds of printing are passed on, the PDF with the host's renderer and paper with the
 * page that asked. Saving asks for a location first, then finds the asset and copies its file
 * there. Failures while saving become an answer with an error text, so the call doesn't reject for
 * them.
 */
import type { ChannelEvent, Render } from '../../../desktop/contract.ts';
import { maskEngineNamesInFileName } from '../../../shared/ai/engineAliases.ts';
import type { Calls } from '../../../shared/channels/index.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { findOwnAssetFile } from './assets/assetOwners.ts';
import type { DialogHost } from './downloadSaveService.ts';
import { printHtmlToPdf, printHtmlToPrinter } from './htmlToPdfService.ts';
import { rememberChosenFiles } from './localFileAccess.ts';
import { saveAtomically } from './saveAtomically.ts';

type SaveCall = Calls['export:save-image-interactive'];

const FILTERS = [
  { name: 'PNG Image', extensions: ['png'] },
  { name: 'JPEG Image', extensions: ['jpg', 'jpeg'] },
  { name: 'All Files', extensions: ['*'] },
];

export function registerExportHandlers(channels: AppChannels, host: DialogHost & { render: Render }): void {
  const { EXPORT } = IPC_CHANNELS;
  channels.handle(EXPORT.SAVE_IMAGE_INTERACTIVE, (request, event) => saveImageInteractive(request, event, host));
  channels.handle(EXPORT.PAGE_PRINT_TO_PDF, (request) => printHtmlToPdf(request, host.render));
  channels.handle(EXPORT.PAGE_PRINT, (request, { sender }) => printHtmlToPrinter(request, sender));
}

/** Saves the stored bytes unchanged, whatever extension the user has selected. */
export async function saveImageInteractive(
  { assetId, defaultName }: SaveCall['argument'],
  { sender }: Pick<ChannelEvent, 'sender'>,
  { dialogs, windows }: DialogHost,
): Promise<SaveCall['answer']> {
  try {
    const defaultPath = maskEngineNamesInFileName(defaultName || 'image.png');
    const target = await dialogs.save({ window: windows.fromPage(sender), defaultPath, filters: FILTERS });
    // Canceling is no failure, so the answer has no error text.
    if (!target) return { success: false, canceled: true };
    // The asset is looked up only after the dialog, so a missing one is reported once a location
    // has been selected.
    const stored = await findOwnAssetFile(assetId);
    if (!stored) return { success: false, error: 'Asset not found' };
    await saveAtomically(target, { copyFrom: stored });
    // From here on the page may name this path in other calls, such as showing it in its folder,
    // which refuse paths they don't know.
    rememberChosenFiles(target);
    return { success: true, path: target };
  } catch (error) {
    console.warn('[export:save-image-interactive] failed:', messageOf(error));
    return { success: false, error: errorTextForPage(error, 'image_save_failed') };
  }
}
