/** Exports a file of the library with a name and in a format that other programs can open. */
import type { ChannelEvent } from '../../../desktop/contract.ts';
import type { LibraryCalls } from '../../../shared/channels/library.ts';
import { cleanFileName } from '../../../shared/files/fileNames.ts';
import { prepareImageDownload, type ResolvedDownload } from '../file/downloadImageFormat.ts';
import type { DialogHost } from '../file/downloadSaveService.ts';
import { rememberChosenFiles } from '../file/localFileAccess.ts';
import { saveAtomically } from '../file/saveAtomically.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { LibraryAssetLocation } from './libraryFiles.ts';

type Call = LibraryCalls['library:export-item'];

/**
 * The content, name and extension to offer are settled before the dialog opens, because a
 * conversion can change all three. The file is written after the user has chosen a place.
 */
export async function exportLibraryFile(
  { filePath, ext }: LibraryAssetLocation,
  { defaultName }: Pick<Call['argument'], 'defaultName'>,
  { sender }: Pick<ChannelEvent, 'sender'>,
  { dialogs, windows }: DialogHost,
): Promise<Call['answer']> {
  const given = cleanFileName(defaultName ?? '');
  // By default the file is copied unchanged. Without a usable name, a model with the extension
  // ".fbx" is offered as "asset.fbx".
  let offered = { resolved: { copyFrom: filePath } as ResolvedDownload, name: given || `asset${ext}`, ext };
  if (ext.toLowerCase() === '.webp') {
    const prepared = await prepareImageDownload({ copyFrom: filePath }, given || 'asset.webp');
    const { resolved, defaultName: name, converted } = prepared;
    // All three values are replaced together, so the dialog filter matches the converted content;
    // an unconverted WebP keeps the plain copy.
    if (converted) offered = { resolved, name, ext: files.extname(name) };
  }
  const target = await dialogs.save({
    window: windows.fromPage(sender),
    defaultPath: offered.name,
    filters: [{ name: 'File', extensions: [offered.ext.slice(1)] }],
  });
  // A cancelled dialog is a normal answer, and nothing is written.
  if (!target) return { saved: false };
  await saveAtomically(target, offered.resolved);
  // The target is remembered after the write, so a failed save leaves no entry.
  rememberChosenFiles(target);
  return { saved: true, filePath: target, fileName: files.basename(target) };
}
