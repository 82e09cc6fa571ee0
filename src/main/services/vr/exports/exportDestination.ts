/**
 * The destination that the user has selected for a finished file. An existing file is replaced only if the system's
 * dialog asked about exactly this file, and only while it has not changed.
 */
import type { Stats } from 'node:fs';
import type { ChannelEvent, Desktop } from '../../../../desktop/contract.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { cleanFileName, truncateToBytes } from '../../../../shared/files/fileNames.ts';
import { sha256OfFile } from '../../../utils/contentHash.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { authorizeVrTrustedExternalPath } from '../account/vrPathBoundary.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

export type DialogHost = Pick<Desktop, 'application' | 'dialogs' | 'windows'>;

export interface VrExportSaveSelection {
  readonly finalPath: string;
  /** Null means that no file may exist there. */
  readonly overwriteProof: VrExportOverwriteProof | null;
}

/** Doesn't include the inode, because some network drives return a different one each time. */
export type VrExportOverwriteProof = Readonly<Pick<Stats, 'size' | 'mtimeMs' | 'ctimeMs'> & { sha256: string }>;

export interface ExportFileKind {
  title: string;
  buttonLabel: string;
  filterName: string;
  /** Without the dot. */
  extension: string;
  fallbackName: string;
}

/** Leaves room for the longer names of hidden files next to it. */
const MAX_PROPOSED_NAME_BYTES = 180;

/** Returns null if the user has canceled. */
export async function showExportSaveDialog(
  { application, dialogs, windows }: DialogHost,
  { sender }: ChannelEvent,
  kind: ExportFileKind,
  title: string | undefined,
): Promise<VrExportSaveSelection | null> {
  const { extension, fallbackName, filterName, buttonLabel } = kind;
  const name = truncateToBytes(cleanFileName(title ?? ''), MAX_PROPOSED_NAME_BYTES).trim() || fallbackName;
  const chosen = await dialogs.save({
    window: windows.fromPage(sender),
    title: kind.title,
    buttonLabel,
    defaultPath: files.join(application.folder('documents'), `${name}.${extension}`),
    filters: [{ name: filterName, extensions: [extension] }],
  });
  if (!chosen) return null;
  const hasExtension = chosen.toLowerCase().endsWith(`.${extension}`);
  const finalPath = await authorizeChosenPath(hasExtension ? chosen : `${chosen.trim()}.${extension}`);
  const existing = await statusOf(finalPath);
  if (!existing) return { finalPath, overwriteProof: null };
  // The dialog asked about a name without this extension, so the user has not agreed to replace this file.
  if (!hasExtension) throw codedError('vr_export_destination_exists');
  if (!existing.isFile()) throw codedError('vr_export_destination_unsafe');
  const { size, mtimeMs, ctimeMs } = existing;
  return { finalPath, overwriteProof: { size, mtimeMs, ctimeMs, sha256: await sha256OfFile(finalPath) } };
}

/** Call this again after every long step. */
export async function assertVrExportDestinationAuthorized(selection: VrExportSaveSelection): Promise<void> {
  const { finalPath, overwriteProof } = selection;
  const existing = await statusOf(finalPath);
  if (!overwriteProof) {
    if (existing) throw codedError('vr_export_destination_exists');
    return;
  }
  const { size, mtimeMs, ctimeMs, sha256 } = overwriteProof;
  // Copying programs restore the modification time of an edited file, and backup programs change only `ctimeMs`.
  const isSame =
    existing?.isFile() &&
    existing.size === size &&
    existing.mtimeMs === mtimeMs &&
    (existing.ctimeMs === ctimeMs || (await sha256OfFile(finalPath)) === sha256);
  if (!isSame) throw codedError('vr_export_destination_changed');
}

/**
 * Resolves links in the folder path, because many people store their documents on another disk behind a link. The file
 * itself must not be a link.
 */
async function authorizeChosenPath(path: string): Promise<string> {
  const resolved = files.resolve(path);
  const folder = await localFileStorageService.realpath(files.dirname(resolved));
  const context = requireVrAccountContext();
  await authorizeVrTrustedExternalPath(context, folder);
  return authorizeVrTrustedExternalPath(context, files.join(folder, files.basename(resolved)));
}

async function statusOf(path: string): Promise<Stats | null> {
  return files.lstat(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  });
}
