/**
 * The place that the user chose for a finished file. A file that is there already is replaced only if the system's dialog
 * asked about that very file, and only while it is still the same.
 */
import type { Stats } from 'node:fs';
import type { ChannelEvent, Desktop } from '../../../../desktop/contract.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { authorizeVrTrustedExternalPath } from '../account/vrPathBoundary.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { cleanFileStem, cutToBytes } from '../assets/fileNames.ts';

export type DialogHost = Pick<Desktop, 'application' | 'dialogs' | 'windows'>;

export interface VrExportSaveSelection {
  readonly finalPath: string;
  /** Null: nothing may be there. */
  readonly overwriteProof: VrExportOverwriteProof | null;
}

/**
 * Not its number on the disk, because some network drives give a file another one at every look; and not the time of its
 * attributes, which backup programs set.
 */
export type VrExportOverwriteProof = Readonly<Pick<Stats, 'size' | 'mtimeMs'>>;

export interface ExportFileKind {
  title: string;
  buttonLabel: string;
  filterName: string;
  /** Without its dot. */
  extension: string;
  fallbackName: string;
}

/** Leaves room for the names of hidden files beside it. */
const MAX_PROPOSED_NAME_BYTES = 180;

/** Null when the user cancelled. */
export async function showExportSaveDialog(
  { application, dialogs, windows }: DialogHost,
  { sender }: ChannelEvent,
  kind: ExportFileKind,
  title: string | undefined,
): Promise<VrExportSaveSelection | null> {
  const { extension, fallbackName, filterName, buttonLabel } = kind;
  const name = cutToBytes(cleanFileStem(title ?? ''), MAX_PROPOSED_NAME_BYTES).trim() || fallbackName;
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
  // The dialog asked about another name, so nobody agreed to replace this file.
  if (!hasExtension) throw codedError('vr_export_destination_exists');
  if (!existing.isFile()) throw codedError('vr_export_destination_unsafe');
  return { finalPath, overwriteProof: existing };
}

/** Call it again after every long step. */
export async function assertVrExportDestinationAuthorized(selection: VrExportSaveSelection): Promise<void> {
  const { finalPath, overwriteProof } = selection;
  const existing = await statusOf(finalPath);
  if (!overwriteProof) {
    if (existing) throw codedError('vr_export_destination_exists');
    return;
  }
  const { size, mtimeMs } = overwriteProof;
  const isSame = existing?.isFile() && existing.size === size && existing.mtimeMs === mtimeMs;
  if (!isSame) throw codedError('vr_export_destination_changed');
}

/**
 * Folders are resolved first: many people keep their documents behind a link to another disk. The file itself must not
 * be one.
 */
export async function authorizeChosenPath(path: string): Promise<string> {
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
