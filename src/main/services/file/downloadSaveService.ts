/** Saves a file from the asset store, this computer, a page or the web to a location that the user selects. */

import { randomUUID } from 'node:crypto';
import type { ChannelEvent, Desktop, FileFilter } from '../../../desktop/contract.ts';
import { maskEngineNamesInFileName } from '../../../shared/ai/engineAliases.ts';
import type { DownloadAnswer, DownloadRequest, DownloadSource } from '../../../shared/channels/export.ts';
import { MAX_DOWNLOAD_BUFFER_BYTES } from '../../../shared/constants/downloadLimitsData.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { mainTexts } from '../../locales/index.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { bytesOf, decodeBase64 } from '../../utils/byteSlices.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { extensionOf } from './assets/assetFolder.ts';
import { findOwnAssetFile } from './assets/assetOwners.ts';
import { resolveAssetForRead } from './assets/read/assetHealthRepairService.ts';
import {
  mayBeImageDownload,
  prepareImageDownload,
  type ResolvedDownload,
  replaceFileExt,
} from './downloadImageFormat.ts';
import { isTemporaryPdf } from './htmlToPdfService.ts';
import { rememberChosenFiles, requireReadableFile } from './localFileAccess.ts';
import { saveAtomically } from './saveAtomically.ts';
import { releasePath, reservePath } from './savePaths.ts';
import { downloadToFile } from './webDownload.ts';

export type DialogHost = Pick<Desktop, 'dialogs' | 'windows'>;
type SaveHost = DialogHost & Pick<Desktop, 'application'>;

const DATA_URL_HEAD = /^data:[^;,]*(;base64)?,$/;
const ALL_FILES: FileFilter = { name: 'All Files', extensions: ['*'] };

export function registerDownloadHandlers(channels: AppChannels, host: SaveHost): void {
  channels.handle(IPC_CHANNELS.EXPORT.SAVE_DOWNLOAD_INTERACTIVE, (request, event) =>
    saveDownloadInteractive(request, event, host),
  );
}

/**
 * Converts images to a format that other programs can open. Other files are read only after the user has selected a
 * location.
 */
async function prepareDownload({ source, defaultName, mimeType }: DownloadRequest, temporary: string[]) {
  // The name comes from a page. This also prevents it from leading to another folder.
  const name = maskEngineNamesInFileName(defaultName || `download_${Date.now()}`).normalize('NFC');
  const stored = await storedFileOf(source);
  const withExtension = stored ? replaceFileExt(name, extensionOf(stored) ?? '') : name;
  if (!mayBeImageDownload(withExtension, mimeType)) return { resolved: null, name: withExtension };
  const prepared = await prepareImageDownload(await resolveSource(source, temporary), withExtension);
  return { resolved: prepared.resolved, name: prepared.defaultName };
}

export async function saveDownloadInteractive(
  request: DownloadRequest | DownloadSource,
  { sender }: Pick<ChannelEvent, 'sender'>,
  { application, dialogs, windows }: SaveHost,
): Promise<DownloadAnswer> {
  // The request may also be a plain source with a name and a type.
  const { defaultName, mimeType, ...given } = request as Partial<DownloadRequest>;
  const source = given.source ?? (request as DownloadSource);
  /** Files that must be deleted at the end. */
  const temporary = isTemporaryPdf(source.localPath) ? [source.localPath] : [];
  let target: string | null = null;
  try {
    const { resolved, name } = await prepareDownload({ source, defaultName, mimeType }, temporary);
    const window = windows.fromPage(sender);
    const options = { window, defaultPath: name, filters: filtersFor(name, mimeType) };
    const choosePath = async (title?: string) => {
      const chosen = await dialogs.save({ ...options, ...(title && { title }) });
      return chosen && reservePath(chosen);
    };
    target = await choosePath();
    if (!target) return { success: false, canceled: true };
    const content = resolved ?? (await resolveSource(source, temporary));
    for (let isSaved = false; !isSaved; ) {
      try {
        await saveAtomically(target, content);
        isSaved = true;
      } catch (error) {
        // The temporary PDF is deleted at the end, and a large one took minutes. The chosen file may be open elsewhere.
        if (!isTemporaryPdf(source.localPath)) throw error;
        console.warn('[downloadSaveService] a PDF needs another place:', messageOf(error));
        releasePath(target);
        target = await choosePath(mainTexts(application.locale).downloads.chooseOther);
        if (!target) throw error;
      }
    }
    rememberChosenFiles(target);
    const size = await files.stat(target).then(
      (status) => status.size,
      () => null,
    );
    return { success: true, path: target, filePath: target, fileName: files.basename(target), size };
  } catch (error) {
    console.warn('[downloadSaveService] save failed:', messageOf(error));
    return { success: false, error: errorTextForPage(error, 'download_save_failed') };
  } finally {
    if (target) releasePath(target);
    for (const file of temporary) await files.removeFile(file).catch(() => {}); // The temporary folder is cleaned up later anyway.
  }
}

async function resolveSource(source: DownloadSource, temporary: string[]): Promise<ResolvedDownload> {
  const { assetId, localPath, buffer, dataUrl, base64, url } = source;
  if (assetId) return resolveAsset(source);
  if (localPath) return { copyFrom: await requireReadableFile(localPath) };
  if (buffer !== null && buffer !== undefined)
    return { buffer: requireSized(Array.isArray(buffer) ? Uint8Array.from(buffer) : bytesOf(buffer)) };
  if (dataUrl) return { buffer: await decodeDataUrl(dataUrl) };
  if (base64) return { buffer: await decodeBase64(base64) };
  if (!url && base64 === '') return { buffer: Buffer.alloc(0) };
  if (!url) throw new Error('Download source is required');
  const file = files.join(await files.ensureDir(PATHS.TEMP_DIR()), `download-${randomUUID()}`);
  temporary.push(file);
  await downloadToFile(url, file, { maxBytes: MAX_DOWNLOAD_BUFFER_BYTES });
  return { copyFrom: file };
}

/** For an asset on a board, only the server's copy is used, because the board permits reading only that one. */
async function resolveAsset(source: DownloadSource): Promise<ResolvedDownload> {
  const sharedBoardId = source.sharedBoardId || source.ownedBoardId || null;
  const copyFrom = sharedBoardId ? null : await storedFileOf(source);
  if (copyFrom) return { copyFrom };
  const context = 'asset_download';
  const { assetId } = source;
  const read = await resolveAssetForRead({ assetId, sharedBoardId, repairSource: context, r2Context: context });
  if (!read.ok) throw new Error(read.status || 'Asset not found');
  return { buffer: requireSized(read.buffer) };
}

/** Ignores an unreadable folder, because the object store may have the asset. */
async function storedFileOf({ assetId }: DownloadSource): Promise<string | null> {
  return findOwnAssetFile(assetId).catch(() => null);
}

function requireSized(bytes: Uint8Array | null): Uint8Array {
  if (!bytes) throw new Error('Invalid download buffer');
  if (bytes.length === 0 || bytes.length > MAX_DOWNLOAD_BUFFER_BYTES) throw codedError('download_buffer_too_large');
  return bytes;
}

/** The content can be as long as an image is large, so it is decoded without regular expressions. */
async function decodeDataUrl(dataUrl: string): Promise<Uint8Array> {
  const start = dataUrl.indexOf(',') + 1;
  const head = DATA_URL_HEAD.exec(dataUrl.slice(0, start));
  const content = dataUrl.slice(start);
  if (!head || content.includes('\n') || content.includes('\r')) throw new Error('Invalid data URL');
  return head[1] ? decodeBase64(content) : Buffer.from(decodeURIComponent(content));
}

function filtersFor(name: string, mimeType?: string | null): FileFilter[] {
  const extension = files.extname(name).slice(1);
  if (extension) return [{ name: `${extension.toUpperCase()} File`, extensions: [extension] }, ALL_FILES];
  if (mimeType?.includes('zip')) return [{ name: 'ZIP Archive', extensions: ['zip'] }, ALL_FILES];
  if (mimeType?.startsWith('image/')) return [{ name: 'Image', extensions: ['png', 'jpg', 'jpeg'] }, ALL_FILES];
  return [ALL_FILES];
}
