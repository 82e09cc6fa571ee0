/**
 * Limits VR file access to the account's own folder. Files of other accounts and links that lead out of the folder are
 * refused.
 */
import type { Stats } from 'node:fs';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { VrAccountContext } from './vrAccountScope.ts';

const ACCOUNT_ROOT_DIRECTORY = 'vr-accounts';
const ACCOUNT_ROOT_VERSION = 'v1';
/** Folders with VR data directly in the user-data folder. The last four were used by earlier releases. */
const RESERVED_ROOTS = [
  ACCOUNT_ROOT_DIRECTORY,
  'vr-projects',
  'vr-assets',
  'vr-publish-v2-recovery',
  'vr-publish-incremental-v3-recovery',
];

type Account = Pick<VrAccountContext, 'storageKey'>;

export function accountRootOf({ storageKey }: Account): string {
  return files.join(PATHS.USER_DATA_DIR(), ACCOUNT_ROOT_DIRECTORY, ACCOUNT_ROOT_VERSION, storageKey);
}

/** Returns false if no account has ever stored a tour on this computer. */
export const hasStoredTours = (): Promise<boolean> =>
  files.exists(files.join(PATHS.USER_DATA_DIR(), ACCOUNT_ROOT_DIRECTORY));

/**
 * Checks that the account's folder and its parents are not links. They may be missing, because the first write creates
 * them.
 */
export async function assertVrAccountStorageBoundary(account: Account): Promise<void> {
  await requirePlainFolders(files.join(PATHS.USER_DATA_DIR(), ACCOUNT_ROOT_DIRECTORY), accountRootOf(account));
}

export async function assertVrAccountOwnedPathBoundary(context: VrAccountContext, path: string): Promise<void> {
  const root = accountRootOf(context);
  const resolved = files.resolve(path);
  if (isWithin(root, resolved)) {
    await requirePlainFolders(root, files.dirname(resolved));
    const status = await statusOf(resolved);
    if (status?.isSymbolicLink() || (resolved === root && status?.isDirectory() === false)) throw boundaryError();
    return;
  }
  const isReserved = RESERVED_ROOTS.some((name) => isWithin(files.join(PATHS.USER_DATA_DIR(), name), resolved));
  if (isReserved) throw boundaryError();
  if (!context.trustedExternalPaths.has(resolved)) throw codedError('vr_external_path_not_authorized');
  await requireNoLinks(resolved);
}

/**
 * Allows the current operation to use one file outside the account's folder. Call this only for paths that the user has
 * selected.
 */
export async function authorizeVrTrustedExternalPath(context: VrAccountContext, path: string): Promise<string> {
  if (!files.isAbsolute(path)) throw codedError('vr_external_path_invalid');
  const resolved = files.resolve(path);
  await requireNoLinks(resolved);
  context.trustedExternalPaths.add(resolved);
  return resolved;
}

/**
 * Allows the current operation to read a file that the user has selected. Links are resolved first, because many people
 * keep their photos on another disk behind a link.
 */
export async function authorizeChosenFile(context: VrAccountContext, path: string): Promise<string> {
  if (!files.isAbsolute(path)) throw codedError('vr_external_path_invalid');
  return authorizeVrTrustedExternalPath(context, await files.realpath(path));
}

/** Checks all folders from the first to the last, and stops at the first missing one. */
async function requirePlainFolders(first: string, last: string): Promise<void> {
  if (!isWithin(first, last)) return;
  for (const folder of pathsBetween(first, last)) {
    const status = await statusOf(folder);
    if (!status) return;
    if (!status.isDirectory()) throw boundaryError();
  }
}

async function requireNoLinks(path: string): Promise<void> {
  for (const part of pathsBetween(files.parseRoot(path), path)) {
    const status = await statusOf(part);
    if (!status) return;
    if (status.isSymbolicLink()) throw codedError('vr_external_path_unsafe');
  }
}

function pathsBetween(first: string, last: string): string[] {
  const names = files.relative(first, last).split(files.sep).filter(Boolean);
  return [first, ...names.map((_, index) => files.join(first, ...names.slice(0, index + 1)))];
}

function isWithin(folder: string, path: string): boolean {
  const relative = files.relative(folder, path);
  return relative !== '..' && !relative.startsWith(`..${files.sep}`) && !files.isAbsolute(relative);
}

/** Returns the status of the path itself, without following a link. */
async function statusOf(path: string): Promise<Stats | null> {
  return files.lstat(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  });
}

function boundaryError(): Error {
  return codedError('vr_account_storage_boundary_invalid');
}
